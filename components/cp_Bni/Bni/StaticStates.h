#pragma once

#include "Bni/BasicStates.h"

// The states of an interface whose address is configured. In all of them it has exactly one network.
namespace JxTech
{

class CStaticComplexState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void EntryAction() override;
    void ActivatedAction() override;
    void ExitAction() override;
    void EvIpv6LinkLocalReady() override;
    void EvStaticConfigChanged() override;
    void EvVerifyNetworkConflict() override;

private:
    bool IsUsable(bool bNotify) const;

    bool m_bStaticIpv6 = false;
};

class CStaticOkState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    void ActivatedAction() override { Install(GetOnlyNetwork()); }
    void ExitAction() override;
    void EvDadResult(const CSocketAddr& rAddress, bool bUnique) override;
    void EvStaticConfigChanged() override;
    void EvConflicting(const CString& rstrNetwork) override;

private:
    CVector<CString> GetRouters() const;
};

class CStaticInvalidConfigState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString& rstrNetwork) const override { return GetNetworkStatus(rstrNetwork); }
};

} // namespace JxTech
