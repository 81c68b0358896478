#pragma once

#include "Bni/CBniService.h"
#include "Bni/SBniConnInfo.h"

namespace JxTech
{

// What the states of all families do alike.
class CInterfaceState : public CConnState
{
public:
    explicit CInterfaceState(CBniConnStateMachine& rMachine) : CConnState(rMachine) {}

    void EvInstallAgain() override;

protected:
    using enum CBniConnStateMachine::EState;
    using enum CBniConnStateMachine::ETimer;

    void GoTo(CBniConnStateMachine::EState eState) const { m_rMachine.GoTo(eState); }
    IBniProvision& GetProvision() const { return m_rService.GetProvision(); }

    SNetworkInfo& CreateNetwork(const CString& rstrNetwork, const SPrefixedAddress& rstAddress) const;
    SNetworkInfo& GetOnlyNetwork() const { return m_rConn.m_mapstNetworks.begin()->second; } // There must be one.
    EConnStatus GetNetworkStatus(const CString& rstrNetwork) const;

    // Whether the network may be installed, which its status says too. Of two interfaces in one subnet the one of the
    // lower priority gives way, or else the one that comes second; if that is the other one, it has done so now.
    bool ClaimSubnet(SNetworkInfo& rstNetwork, bool bNotify) const;
    // In the kernel. Nothing happens when it is so already. A refused installation is tried again.
    void Install(SNetworkInfo& rstNetwork) const;
    void Uninstall(const SNetworkInfo& rstNetwork) const;
    void GiveUpDuplicate(SNetworkInfo& rstNetwork) const; // Another host has the address.

    // An activated interface has its row in the status table.
    void Enlist() const;
    void Delist() const;

    // A dynamic interface holds its link, and publishes what it learns there, from the one to the other.
    void BeginDynamic(EConnType eType) const;
    void EndDynamic() const;
    void StartDhcpClient(bool bIpv6) const; // EvStartDhcpClient follows when it fails.

    SBniConnInfo& m_rConn = m_rMachine.GetConn();
    CBniService& m_rService = m_rConn.m_rService;
    const CString& m_rstrName = m_rConn.m_strName;

private:
    bool IsNfsRoot() const;
};

class CDisabledState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString& rstrNetwork) const override;
    void ActivatedAction() override;
    void EvConfigChanged() override;
    void EvStop() override; // Also for an interface that is not activated.

private:
    bool WaitsForLink(EConnType eType) const;
};

class CEnabledComplexState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void ActivatedAction() override;
    void ExitAction() override { Delist(); }
    void EvStop() override { GoTo(eDISABLED); }
    void EvConfigChanged() override { m_rMachine.PrivEv(&CConnState::EvStop); }
};

} // namespace JxTech
