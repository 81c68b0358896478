#pragma once

#include "Bni/BasicStates.h"
#include "Csb/CVornSystemCall.h"

// The states of an interface that leases an IPv4 address. It has one network in DhcpOk and DhcpInvalidConfig.
namespace JxTech
{

class CDhcpComplexState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void EntryAction() override;
    void ExitAction() override;
    void EvStop() override { GoTo(eDHCP_RELEASING); }
    void EvDhcpNak() override { m_rMachine.PrivEv(&CConnState::EvDhcpLeaseExpired); }
    void EvDhcpLeaseExpired() override;
};

class CDhcpWaitingResponseState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString&) const override { return EConnStatus::eWAITING_RESPONSE; }
    void EntryAction() override { m_rConn.m_bDhcpReleasePending = false; }
    void EvDhcpAck(const SPrefixedAddress& rstLease) override;
    // So far the server has given the address without a usable mask.
    void EvDhcpRenew(const SPrefixedAddress& rstLease) override { EvDhcpAck(rstLease); }
    void EvDhcpLeaseExpired() override {}
    void EvStartDhcpClient() override { GoTo(eDHCP_COMPLEX); }
};

class CDhcpOkState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void EntryAction() override;
    void ActivatedAction() override;
    void ExitAction() override { m_arpingCall.Cancel(); }
    void EvDadResult(const CSocketAddr& rAddress, bool bUnique) override;
    void EvDhcpRenew(const SPrefixedAddress& rstLease) override;
    void EvConflicting(const CString& rstrNetwork) override;

private:
    void RunArping(const CString& rstrArguments, CVornSystemCall::CDone done);

    CVornSystemCall m_arpingCall;
};

class CDhcpInvalidConfigState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString&) const override { return EConnStatus::eINVALID_CONFIG; }
    // In the subnet of the other interface somebody else would be taken for the router.
    void EntryAction() override { m_rConn.m_autoConfig.OnRoutersReceived({}); }
    void ExitAction() override { m_rMachine.StopTimer(eTIMER_DHCP_RELEASE); }
    void EvStop() override;
    void EvDhcpReleaseTimeout() override { GoTo(eDHCP_RELEASING); }
    void EvVerifyNetworkConflict() override { TryAgain(false); }
    void EvDhcpRenew(const SPrefixedAddress& rstLease) override;

private:
    void TryAgain(bool bNotify);
};

class CDhcpReleasingState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void ActivatedAction() override;
};

} // namespace JxTech
