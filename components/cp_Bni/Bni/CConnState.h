#pragma once

#include "Architecture/CState.h"
#include "Bni/Networks.h"
#include "NetLink/INetLinkEventMgr.h"

namespace JxTech
{

class CBniConnStateMachine;

enum class EConnStatus
{
    eDISABLED,
    eNETWORK_CONFLICT, // Another host has the address.
    eLINK_DOWN,
    eACTIVE,
    eWAITING_RESPONSE,
    eINVALID_CONFIG // Among other things: another interface of the unit has the subnet.
};

// Base of the states of CBniConnStateMachine. An event that a state does not override goes to its parent.
class CConnState : public CState
{
public:
    using SRouterAdvertisement = INetLinkEventMgr::SRouterAdvertisement;

    explicit CConnState(CBniConnStateMachine& rMachine) : m_rMachine(rMachine) {}

    // Of one of the interface's networks, while this is the current state.
    virtual EConnStatus GetStatus(const CString& rstrNetwork) const { return EConnStatus::eACTIVE; }

    virtual void EvStop() { Pass(&CConnState::EvStop); }
    virtual void EvConfigChanged() { Pass(&CConnState::EvConfigChanged); }
    virtual void EvStaticConfigChanged() { Pass(&CConnState::EvStaticConfigChanged); } // Address or router alone.

    // The kernel has deleted an address of this interface.
    virtual void EvNetworkRemoved(const CSocketAddr& rAddress) { Pass(&CConnState::EvNetworkRemoved, rAddress); }
    // An interface of a higher priority takes the subnet; some other interface has given one up.
    virtual void EvConflicting(const CString& rstrNetwork) { Pass(&CConnState::EvConflicting, rstrNetwork); }
    virtual void EvVerifyNetworkConflict() { Pass(&CConnState::EvVerifyNetworkConflict); }
    // Whether no other host has the address, by arping or by the kernel.
    virtual void EvDadResult(const CSocketAddr& rAddress, bool bUnique)
    {
        Pass(&CConnState::EvDadResult, rAddress, bUnique);
    }

    virtual void EvInstallAgain() { Pass(&CConnState::EvInstallAgain); }

    virtual void EvIpv6LinkLocalReady() { Pass(&CConnState::EvIpv6LinkLocalReady); }
    virtual void EvIpv6SolicitationTimeout() { Pass(&CConnState::EvIpv6SolicitationTimeout); }
    virtual void EvIpv6LifetimeEnded() { Pass(&CConnState::EvIpv6LifetimeEnded); }
    virtual void EvIpv6RouterAdvertisementReceived(const SRouterAdvertisement& rst)
    {
        Pass(&CConnState::EvIpv6RouterAdvertisementReceived, rst);
    }

    virtual void EvPppRestart() { Pass(&CConnState::EvPppRestart); }
    virtual void EvPppConfigChanged() { Pass(&CConnState::EvPppConfigChanged); }
    virtual void EvPppConnected(const SPrefixedAddress& rst) { Pass(&CConnState::EvPppConnected, rst); }
    virtual void EvPppClosedByPeer() { Pass(&CConnState::EvPppClosedByPeer); }
    virtual void EvPppPeerNotResponding() { Pass(&CConnState::EvPppPeerNotResponding); }
    virtual void EvPppAuthenticationFailed() { Pass(&CConnState::EvPppAuthenticationFailed); }
    virtual void EvPppNegotiationFailed() { Pass(&CConnState::EvPppNegotiationFailed); }
    virtual void EvPppDaemonExited() { Pass(&CConnState::EvPppDaemonExited); }
    virtual void EvPppOnTimer() { Pass(&CConnState::EvPppOnTimer); }

    virtual void EvStartDhcpClient() { Pass(&CConnState::EvStartDhcpClient); }
    virtual void EvDhcpAck(const SPrefixedAddress& rst) { Pass(&CConnState::EvDhcpAck, rst); }
    virtual void EvDhcpRenew(const SPrefixedAddress& rst) { Pass(&CConnState::EvDhcpRenew, rst); }
    virtual void EvDhcpNak() { Pass(&CConnState::EvDhcpNak); }
    virtual void EvDhcpLeaseExpired() { Pass(&CConnState::EvDhcpLeaseExpired); }
    virtual void EvDhcpReleaseTimeout() { Pass(&CConnState::EvDhcpReleaseTimeout); }
    virtual void EvDhcp6Ack(const SPrefixedAddress& rst) { Pass(&CConnState::EvDhcp6Ack, rst); }
    virtual void EvDhcp6Renew(const SPrefixedAddress& rst) { Pass(&CConnState::EvDhcp6Renew, rst); }
    virtual void EvDhcp6Nak() { Pass(&CConnState::EvDhcp6Nak); }
    // For the IPv6 any address: all leases.
    virtual void EvDhcp6LeaseExpired(const CSocketAddr& rAddress) { Pass(&CConnState::EvDhcp6LeaseExpired, rAddress); }

protected:
    CBniConnStateMachine& m_rMachine;

private:
    void SetCurrentState(CState* pState) final;

    void Pass(auto pfnEvent, const auto&... arguments)
    {
        if (GetParent() != nullptr)
        {
            (static_cast<CConnState*>(GetParent())->*pfnEvent)(arguments...);
        }
    }
};

} // namespace JxTech
