#pragma once

#include "Network/CSocketAddr.h"

// What the kernel and the C library know of this host. Failures are traced.
namespace JxTech::HostSystem
{

CString GetSystemHostName(); // Empty when there is none.
CString GetSystemDomainName();
JxResult SetSystemHostName(const CString& rstrName);
JxResult SetSystemDomainName(const CString& rstrName);

CSocketAddr GetSystemDefaultRoute(uint8_t uFamily); // Invalid when there is none.
// An invalid router leaves the family without one. The network's link leads to a router outside all subnets.
JxResult SetSystemDefaultRoute(uint8_t uFamily, const CString& rstrNetwork, const CSocketAddr& rRouter);

// Never by a rename: such a file may be bound over another, or be a link out of a read-only folder. Answers what
// could not be done, "open", "flush" or "close", or null; the caller traces it.
const char* WriteInPlace(const CString& rstrPath, std::string_view content);

} // namespace JxTech::HostSystem
