/*
 * Builds a core with the main board on a copy of the board's files and takes it down again. The
 * configuration model lives as long as the unit, while the core lives from Start to Stop, so
 * settings and driver lines outlast a stop.
 */
#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include "Csb/VornStorage.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "hwc_MbPlk/CMbPlk.h"

#include <sstream>

namespace JxTech
{

CMbPlkUnit::CMbPlkUnit()
{
    InitializeVornStorage(true, false);
    CMixInitializer::Initialize(g_stMixMib);
    m_model.Activate("Model", 0);
    CMixManager::Instance()->Initialize(CEComPtr<IEComUnknown>::Attach(m_model.GetIEComUnknown()).Get());
}

CMbPlkUnit::~CMbPlkUnit()
{
    Stop();
    CMixInitializer::Finalize();
}

void CMbPlkUnit::Start(const std::string& strDriverLines)
{
    constexpr char szDRIVER_FILE[] = "/dev/userport/userport0";
    // A plain file takes what the driver is told in the place of its first line.
    std::string strText = "clock_reference=none\n" + strDriverLines;
    std::istringstream board(m_board.Read(szDRIVER_FILE));
    for (std::string strLine; std::getline(board, strLine);)
    {
        // A test brings the lines that it wants.
        strText += strLine.starts_with("fxx") ? "" : strLine + '\n';
    }
    m_board.Write(szDRIVER_FILE, strText);
    m_pCore = std::make_unique<CDcmCore>();
    m_pCore->AttachHwComponent(new CMbPlk);
    m_pCore->StartS();
    m_spLink = std::make_shared<CVornListenerLink<CDcmCore>>(m_pCore.get(), *m_pCore);
}

void CMbPlkUnit::Stop()
{
    if (m_pCore != nullptr)
    {
        // The link is detached on the core's own thread, and so before StopS. A second Stop finds
        // no core and does nothing.
        With([this](CDcmCore&) { m_spLink->Detach(); });
        m_pCore->StopS();
        m_pCore.reset();
    }
}

} // namespace JxTech
