#pragma once

#include "Bni/BasicStates.h"

// The states of an interface that runs PPPoE. It has one network in PppOk and PppConflict, which the daemon installs.
namespace JxTech
{

class CPppComplexState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void EntryAction() override { BeginDynamic(eCONN_TYPE_PPP); }
    void ExitAction() override;
    void EvPppConfigChanged() override;
    void EvPppRestart() override { GoTo(ePPP_CONNECTING); }
};

class CPppConnectingState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString&) const override { return EConnStatus::eWAITING_RESPONSE; }
    void ActivatedAction() override;
    void EvPppConnected(const SPrefixedAddress& rstAddress) override;
    void EvPppAuthenticationFailed() override { GoTo(ePPP_INVALID_CONFIG); }
    void EvPppNegotiationFailed() override { GoTo(ePPP_RETRY_INTERVAL); }
    void EvPppDaemonExited() override { GoTo(ePPP_RETRY_INTERVAL); }
};

class CPppOkState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void EntryAction() override;
    void ExitAction() override;
    void EvPppConnected(const SPrefixedAddress& rstAddress) override;
    void EvPppClosedByPeer() override { GoTo(ePPP_RETRY_INTERVAL); }
    void EvPppPeerNotResponding() override { GoTo(ePPP_RETRY_INTERVAL); }
    void EvPppNegotiationFailed() override { GoTo(ePPP_RETRY_INTERVAL); }
    void EvPppDaemonExited() override { GoTo(ePPP_RETRY_INTERVAL); }
    void EvConflicting(const CString&) override { GoTo(ePPP_CONFLICT); }

private:
    int m_nPppIfIndex = -1;
};

class CPppRetryIntervalState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString&) const override { return EConnStatus::eWAITING_RESPONSE; }
    void EntryAction() override;
    void ExitAction() override { m_rMachine.StopTimer(eTIMER_PPP_RETRY); }
    void EvPppOnTimer() override { GoTo(ePPP_CONNECTING); }
};

// Only another setting leads out of it.
class CPppInvalidConfigState : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString&) const override { return EConnStatus::eINVALID_CONFIG; }
    void EntryAction() override { m_rConn.m_pppDaemon.StopPppDaemon(); }
};

class CPppConflictState final : public CPppInvalidConfigState
{
public:
    using CPppInvalidConfigState::CPppInvalidConfigState;

    void EvVerifyNetworkConflict() override;
};

} // namespace JxTech
