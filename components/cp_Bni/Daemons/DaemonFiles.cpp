#include "Daemons/DaemonFiles.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Config/ReplaceFile.h"
#include "Csb/VornStorage.h"
#include "Network/CSocketAddr.h"
#include "platform/Root.h"

#include <unistd.h>

namespace JxTech::DaemonFiles
{

namespace
{

constexpr char szCOMPONENT[] = "CP_Bni";
constexpr size_t uMAX_ADDRESS_SIZE = 64;

CString GetPath(EVornStorageType eType, EVornStorageClass eClass, const char* pszName)
{
    return VornGetRepositoryPath(eType, eClass, eSTORAGE_ENTITY_COMPONENTS, szCOMPONENT, pszName);
}

CString GetLastAddressPath(const CString& rstrLink, bool bIpv6)
{
    const CString strName = (bIpv6 ? "last_ip6_addr_" : "last_ip_addr_") + rstrLink;
    return GetPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, strName.CStr());
}

} // namespace

void MakeFolders()
{
    for (const EVornStorageType eType : {eSTORAGE_TYPE_VOLATILE, eSTORAGE_TYPE_PERSISTENT})
    {
        VornMakeRepositoryDir(eType, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS, szCOMPONENT);
    }
}

CString GetProgramPath(const char* pszName)
{
    return GetPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, pszName);
}

CString GetRunPath(const CString& rstrName)
{
    return GetPath(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, rstrName.CStr());
}

CString Rooted(const CString& rstrPath)
{
    return CString(RootedPath(rstrPath));
}

bool Write(const CString& rstrPath, std::string_view content)
{
    if (JxFailed(ReplaceFile(rstrPath, content)))
    {
        JxTrace3(nullptr, g_stAllTracesNode, "Cannot open file %s for writing.", rstrPath.CStr());
        return false;
    }
    return true;
}

void Remove(const CString& rstrPath)
{
    unlink(RootedPath(rstrPath).c_str());
}

bool Exists(const CString& rstrPath)
{
    return access(RootedPath(rstrPath).c_str(), F_OK) == 0;
}

CString Quote(std::string_view value)
{
    CString strQuoted = "\"";
    for (const char c : value)
    {
        if (c == '"' || c == '\\')
        {
            strQuoted += '\\';
        }
        if (c != '\n' && c != '\r')
        {
            strQuoted += c;
        }
    }
    return strQuoted + '"';
}

CString ReadLastIpAddress(const CString& rstrLink, bool bIpv6)
{
    std::string strText;
    ReadWholeFile(GetLastAddressPath(rstrLink, bIpv6), strText, uMAX_ADDRESS_SIZE);
    const CSocketAddr address(strText.c_str(), 0, CSocketAddr::eBASE_BY_PREFIX, true);
    const bool bUsable = address.IsValidAddress() && (address.GetAddressFamily() == CSocketAddr::eINET6) == bIpv6;
    return bUsable ? address.GetAddress(false) : CString();
}

void WriteLastIpAddress(const CString& rstrLink, const CString& rstrAddress, bool bIpv6)
{
    if (ReadLastIpAddress(rstrLink, bIpv6) != rstrAddress) // It lies in flash.
    {
        Write(GetLastAddressPath(rstrLink, bIpv6), rstrAddress);
    }
}

} // namespace JxTech::DaemonFiles
