#include "Network/JxTraceNetwork.h"

#include "Basic/JxTrace.h"
#include "Network/LocalAddresses.h"

#include <cstring>

namespace JxTech
{

namespace
{

// The field has no NUL when the text fills it.
bool FillHostNameField(char* pszField, const char*, size_t uFieldSize)
{
    std::strncpy(pszField, GetLocalIPAddr(CSocketAddr::InetAnyAddress()).GetAddress(false).CStr(), uFieldSize);
    return true;
}

} // namespace

JxResult InitializeJxTraceNetwork()
{
    g_pfnFillHostNameField = &FillHostNameField;
    return resS_OK;
}

} // namespace JxTech
