#include "EthDevice/CEthManager.h"

#include "DcmCore/BoardDevices.h"
#include "DcmCore/RunTool.h"
#include "Kernel/CFile.h"

namespace JxTech
{

namespace
{

// A bridge has no driver, so it gets a driver file here.
constexpr char szBRIDGE_FOLDER[] = "/tmp/dev/";
constexpr char szBRIDGE_FILE[] = "/tmp/dev//bridge0-0";
constexpr CFile::EMode uBRIDGE_FILE_MODE = 0600;

CString ReadLinkOfPort(const CString& rstrPort)
{
    CVector<CString> vecstrLink;
    CDriverParser(rstrPort).GetVectorValue("link", "device", vecstrLink, false);
    return JX_ASSERT(!vecstrLink.IsEmpty()) ? *vecstrLink[0] : CString();
}

bool WriteBridgeFile(const char* pszBridge)
{
    CFileTools::MakeDirectory(szBRIDGE_FOLDER); // It may be there from the last start.
    CFile file;
    const CString strInterface = CString("interface=") + pszBridge;
    return JX_ASSERT(JxSucceeded(
               file.Open(szBRIDGE_FILE, CFile::eWRITE_ONLY | CFile::eCREATE | CFile::eTRUNCATE, uBRIDGE_FILE_MODE))) &&
           JX_ASSERT(file.Write(strInterface.CStr(), strInterface.GetSize()) ==
                     static_cast<int>(strInterface.GetSize()));
}

void BuildBridge(const char* pszBridge, const CVector<CString>& rvecstrLink)
{
    RunTool("brctl", {"addbr", pszBridge});
    RunTool("brctl", {"setfd", pszBridge, "0"});
    for (const CString& rstrLink : rvecstrLink)
    {
        CString strInterface;
        if (CDriverParser(rstrLink).GetScalarValue("interface", strInterface, false))
        {
            RunTool("brctl", {"addif", pszBridge, strInterface});
        }
    }
    RunTool("ifconfig", {pszBridge, "up"});
}

} // namespace

void CEthManager::OnComponentAdded(const CVornHwComponent::SInstance& rstBoard, const char* pszBridge)
{
    CDriverParser board(rstBoard.m_strDeviceFile);
    for (const SBoardDevice& rstPort : ReadBoardDevices(board, "linkport"))
    {
        m_vecPorts.Append({GetPortDisplayName(GetCore(), rstBoard, rstPort.m_strName), rstPort.m_strDevice,
                           pszBridge != nullptr ? szBRIDGE_FILE : ReadLinkOfPort(rstPort.m_strDevice),
                           rstBoard.m_uPortIndex});
    }

    CVector<CString> vecstrLink;
    board.GetVectorValue("link", "device", vecstrLink, true);
    if (pszBridge == nullptr)
    {
        for (const CString& rstrLink : vecstrLink)
        {
            m_vecLinks.Append({{}, rstrLink, rstBoard.m_uPortIndex});
        }
    }
    else if (WriteBridgeFile(pszBridge))
    {
        m_vecLinks.Append({{}, szBRIDGE_FILE, rstBoard.m_uPortIndex});
        BuildBridge(pszBridge, vecstrLink);
    }
}

void CEthManager::OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard)
{
    EraseDevicesOf(rstBoard, m_vecPorts);
    EraseDevicesOf(rstBoard, m_vecLinks);
}

} // namespace JxTech
