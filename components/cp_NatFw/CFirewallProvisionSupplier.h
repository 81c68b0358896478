#pragma once

#include "Mix/Owners/CMixOwnerScalar.h"
#include "cp_NatFw/CFilterProvisionSupplier.h"

namespace JxTech
{

// A firewall: one table of rules for one chain, and the policy for the packets that no rule takes.
class CFirewallProvisionSupplier : public CFilterProvisionSupplier
{
protected:
    using SRule = CNatFwCtrl::SRule;

    struct SFirewall
    {
        CNatFwCtrl::EFeature m_eFeature;
        CNatFwCtrl::SChain m_stChain;
        const char* m_pszListingFile;
        EAddressForm m_eDestinationForm;
        SObjects m_stObjects;
        SUnalignedUInt16 m_uSourceAddress; // The columns of the addresses; the other texts are ports.
        SUnalignedUInt16 m_uDestinationAddress;
    };

    // Both outlive it. The scalar is the derived one's, and not yet built.
    CFirewallProvisionSupplier(CNatFwCtrl& rCtrl, const SFirewall& rstFirewall, CMixOwnerInt32Scalar* pDefaultPolicy);

    virtual std::vector<SRule> GetActiveRules() const = 0; // Those of the rows.

    void AddStatus(SUnalignedUInt16 uTable, CVornMixNumberedTableStub::CCells (*pfnShow)(const SRule&));
    JxResult ProgramRules(FIsOutdated& risOutdated) override;
    // Those in force, without the ones whose networks have no address now.
    std::vector<SRule> ResolveRules() const;
    int32_t GetPolicyInForce() const { return m_nDefaultPolicy; }

private:
    void TakeRules() final;
    bool IsEnabled() const final;
    bool IsValidText(SUnalignedUInt16 uColumnar, const CString& rstrText) const final;
    bool NamesNetwork(const CString& rstrNetwork) const final;
    void ReadStatus() final;
    void SaveConfig() final;
    JxResult RestoreConfig() final;

    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) final;

    const SFirewall& m_rstFirewall;
    CMixOwnerInt32Scalar* const m_pDefaultPolicy;
    int32_t m_nSavedDefaultPolicy = CNatFwCtrl::eACTION_ACCEPT;
    int32_t m_nDefaultPolicy = CNatFwCtrl::eACTION_ACCEPT; // These two are in force.
    std::vector<SRule> m_vecRules;
    std::vector<SRule> m_vecStatusRules;
    CVornMixNumberedTableStub m_rulesStatus;
};

} // namespace JxTech
