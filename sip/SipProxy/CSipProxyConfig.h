#pragma once

#include "Cap/CVector.h"
#include "SipParser/CHostPort.h"

namespace JxTech
{

// What the proxy services of one proxy have in common. It is set up before a service gets it.
class CSipProxyConfig
{
public:
    // By it the proxy knows again what it wrote into a message. Proxies that stand in for each other have the same one.
    CString m_strProxyKey = "px";
    // All that name this proxy; the first one is written into Via.
    CVector<CHostPort> m_vecLocalAddresses;
    // Credentials for it end here. Empty: all go on.
    CString m_strRealm;
};

} // namespace JxTech
