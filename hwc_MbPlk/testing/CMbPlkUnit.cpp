#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include "Csb/VornStorage.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "hwc_MbPlk/CMbPlk.h"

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
    m_board.Write(szDRIVER_FILE, "clock_reference=none\n" + strDriverLines + m_board.Read(szDRIVER_FILE));
    m_pCore = std::make_unique<CDcmCore>();
    m_pCore->AttachHwComponent(new CMbPlk);
    m_pCore->StartS();
    m_spLink = std::make_shared<CVornListenerLink<CDcmCore>>(m_pCore.get(), *m_pCore);
}

void CMbPlkUnit::Stop()
{
    if (m_pCore != nullptr)
    {
        With([this](CDcmCore&) { m_spLink->Detach(); });
        m_pCore->StopS();
        m_pCore.reset();
    }
}

} // namespace JxTech
