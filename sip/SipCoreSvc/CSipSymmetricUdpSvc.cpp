#include "SipCoreSvc/CSipSymmetricUdpSvc.h"

#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/SipStackObjects.h"

namespace JxTech
{

JxResult CSipSymmetricUdpSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    if (rPacket.GetTransport() != eUDP)
    {
        return resS_OK;
    }
    if (g_pSipNetworkInterfaceList == nullptr)
    {
        return resFE_INVALID_STATE;
    }

    CSocketAddr localAddr = rPacket.GetLocalAddr();
    if (m_pListen == nullptr)
    {
        localAddr.SetPort(g_pSipNetworkInterfaceList->FindFirstListeningPort(localAddr, eUDP));
    }
    else if (const JxResult res = g_pSipNetworkInterfaceList->GetListeningAddress(m_pListen, localAddr); JxFailed(res))
    {
        return res;
    }
    rPacket.SetLocalAddr(localAddr);
    // What leaves from a port that listens must not open another socket on it.
    rPacket.AllowNewConnections(!localAddr.IsValidAddress() || localAddr.GetPort() == 0);
    return resS_OK;
}

} // namespace JxTech
