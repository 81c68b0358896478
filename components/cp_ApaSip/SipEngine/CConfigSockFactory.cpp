#include "SipEngine/CConfigSockFactory.h"

#include "Network/IAsyncSocketOptions.h"
#include "SipBase/CSipModule.h"

namespace JxTech
{

namespace
{

bool IsConnection(std::string_view type)
{
    return (type.starts_with(gs_szTCP) || type.starts_with(gs_szTLS)) &&
           (type.find(gs_szOPTION_CLIENT) != type.npos || type.find(gs_szOPTION_ACCEPTED) != type.npos);
}

} // namespace

JxResult CConfigSockFactory::EvConfigurationRequested(const char* const* ppszType, unsigned uSize,
                                                      IAsyncSocket* pSocket)
{
    if (uSize == 0 || std::string_view(ppszType[0]) != "SIP")
    {
        return resS_FALSE;
    }

    const bool bMarked = Mark(*pSocket);
    if (uSize < 2 || !IsConnection(ppszType[1]))
    {
        return bMarked ? resS_TRUE : resFE_FAIL;
    }
    // An accepted connection has the marking of its listening socket already.
    const auto tcp = GetInterface<IAsyncSocketTcpOptions>(pSocket);
    if (!tcp)
    {
        return resFE_FAIL;
    }
    tcp->SetConnectTimeoutMs(m_stOptions.m_uTcpConnectTimeoutMs);
    return resS_TRUE;
}

bool CConfigSockFactory::Mark(IAsyncSocket& rSocket) const
{
    const auto qos = GetInterface<IAsyncSocketQualityOfServiceOptions>(&rSocket);
    if (!qos)
    {
        return false;
    }
    // Only the board's kernel knows the user priority.
    const JxResult res = qos->Set8021QUserPriority(m_stOptions.m_bUserPriority, m_stOptions.m_uUserPriority);
    return (JxSucceeded(res) || res == resFE_TAVIKFW_NET_SOCK_NOPROTOOPT) &&
           JxSucceeded(qos->SetTos(m_stOptions.m_uTos)) &&
           JxSucceeded(qos->SetTrafficClass(m_stOptions.m_uTrafficClass));
}

} // namespace JxTech
