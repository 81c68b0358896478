/*
 * Adjusts sockets as the socket factory asks about them, judging by the list of layer names the
 * socket was made from. One static object is registered with the factory and answers for sockets
 * whose top layer is SIP. Connections over TCP lose their Nagle delay, and a TLS layer above loses
 * its automatic renegotiation; other sockets stay as they are.
 */
#include "SipTransport/CSipAsyncSocketFactoryConfigurationMgr.h"

#include "Network/IAsyncSocketOptions.h"
#include "SipTransport/SipTransportResults.h"
#include "Tls/IAsyncTlsSocket.h"

namespace JxTech
{

namespace
{

CSipAsyncSocketFactoryConfigurationMgr s_mgr;

// A layer that carries a connection, and not one that waits for some.
bool IsConnection(std::string_view type, std::string_view layer)
{
    // A listening layer carries neither the client nor the accepted option, so it does not match
    // even when its name does.
    return type.starts_with(layer) && (type.find(gs_szOPTION_CLIENT) != std::string_view::npos ||
                                       type.find(gs_szOPTION_ACCEPTED) != std::string_view::npos);
}

} // namespace

JxResult CSipAsyncSocketFactoryConfigurationMgr::EvConfigurationRequested(const char* const* ppszType, unsigned uSize,
                                                                          IAsyncSocket* pSocket)
{
    if (ppszType == nullptr || uSize == 0 || pSocket == nullptr)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSocketFactory,
                 "CSipAsyncSocketFactoryConfigurationMgr(%p)::EvConfigurationRequested-ERROR: (%X) \"%s\"", this,
                 resFE_INVALID_ARGUMENT, JxResultGetMsgStr(resFE_INVALID_ARGUMENT));
        return resFE_INVALID_ARGUMENT;
    }
    // Sockets of other users of the factory are left alone; resS_FALSE is no failure.
    if (uSize < 2 || !std::string_view(ppszType[0]).starts_with("SIP"))
    {
        return resS_FALSE;
    }
    // The layers are listed from the top down: in "SIP", "TLS, m=client", "TCP, m=client" the size
    // is 3, TLS is at 1 and TCP at 2.
    if (uSize > 2 && IsConnection(ppszType[uSize - 2], gs_szTLS))
    {
        // Peers need not agree to renegotiate.
        CEComPtr<IAsyncTlsRenegotiation> pRenegotiation;
        // This part is optional: a failure here does not change the result, which depends on the
        // TCP layer.
        if (JxSucceeded(pRenegotiation.QueryFrom(pSocket)) &&
            JxSucceeded(pRenegotiation->SetAutoRenegotiationThreshold(0)))
        {
            pRenegotiation->SetAutoRenegotiationPeriodMs(0);
        }
    }

    JxResult res = resS_FALSE;
    if (IsConnection(ppszType[uSize - 1], gs_szTCP))
    {
        CEComPtr<IAsyncSocketTcpOptions> pOptions;
        res = pOptions.QueryFrom(pSocket);
        if (JxSucceeded(res))
        {
            // SIP messages are small and wait for answers, so they should not be held back to be
            // joined with later data.
            pOptions->SetNagle(false);
            return resS_TRUE;
        }
    }
    JxTrace2(nullptr, g_stSipStackSipTransportCSocketFactory,
             "CSipAsyncSocketFactoryConfigurationMgr(%p)::EvConfigurationRequested-Error: (%X) \"%s\"", this, res,
             JxResultGetMsgStr(res));
    return res;
}

JxResult InitializeCSipAsyncSocketFactoryConfigurationMgr()
{
    CAsyncSocketFactory::RegisterConfigurationMgr(&s_mgr);
    return resS_OK;
}

void FinalizeCSipAsyncSocketFactoryConfigurationMgr()
{
    CAsyncSocketFactory::UnregisterConfigurationMgr(&s_mgr);
}

} // namespace JxTech
