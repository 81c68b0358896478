#include "cp_Hoc/HostSystem.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Csb/VornStorage.h"
#include "NetLink/CNetLinkManager.h"
#include "platform/Root.h"

#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>

namespace JxTech::HostSystem
{

namespace
{

constexpr std::string_view NEVER_SET = "(none)"; // The kernel's word.

CString GetName(int (*pfnGet)(char*, size_t), const char* pszKind)
{
    char szName[HOST_NAME_MAX + 1] = {};
    if (pfnGet(szName, sizeof szName) != 0)
    {
        const int nError = errno;
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to get system %s name. Errno is %d and error string is %s.",
                 pszKind, nError, strerror(nError));
        return {};
    }
    return szName == NEVER_SET ? "" : szName;
}

JxResult SetName(int (*pfnSet)(const char*, size_t), const char* pszKind, const CString& rstrName)
{
    if (pfnSet(rstrName.CStr(), rstrName.GetSize()) != 0)
    {
        const int nError = errno;
        JxTrace2(nullptr, g_stAllTracesNode,
                 "Failed to set system %s name to (%s). Errno is %d and error string is %s.", pszKind, rstrName.CStr(),
                 nError, strerror(nError));
        return resFE_FAIL;
    }
    return resS_OK;
}

} // namespace

CString GetSystemHostName()
{
    return GetName(gethostname, "host");
}

CString GetSystemDomainName()
{
    return GetName(getdomainname, "domain");
}

JxResult SetSystemHostName(const CString& rstrName)
{
    return SetName(sethostname, "host", rstrName);
}

JxResult SetSystemDomainName(const CString& rstrName)
{
    return SetName(setdomainname, "domain", rstrName);
}

CSocketAddr GetSystemDefaultRoute(uint8_t uFamily)
{
    CSocketAddr router;
    CNetLinkManager::Instance()->GetDefaultRouter(uFamily, router, CNetLinkManager::eROUTE_TABLE_MAIN);
    return router;
}

JxResult SetSystemDefaultRoute(uint8_t uFamily, const CString& rstrNetwork, const CSocketAddr& rRouter)
{
    if (uFamily != AF_INET6 && VornIsRunningInNfs())
    {
        return resS_OK; // The root file system hangs on this route.
    }
    const CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    rNetLink.RemoveDefaultRouter(uFamily);
    return !rRouter.IsValidAddress() || rNetLink.SetDefaultRouter(uFamily, rRouter, &rstrNetwork) ? resS_OK
                                                                                                  : resFE_FAIL;
}

const char* WriteInPlace(const CString& rstrPath, std::string_view content)
{
    FILE* const pFile = fopen(RootedPath(rstrPath).c_str(), "we");
    if (pFile == nullptr)
    {
        return "open";
    }
    const bool bFlushed = fwrite(content.data(), 1, content.size(), pFile) == content.size() && fflush(pFile) == 0;
    const bool bClosed = fclose(pFile) == 0;
    return !bFlushed ? "flush" : !bClosed ? "close" : nullptr;
}

} // namespace JxTech::HostSystem
