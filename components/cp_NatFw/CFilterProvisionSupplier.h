#pragma once

#include "Config/Stubs/CVornMixNumberedTableStub.h"
#include "Mix/MixTableUtilities.h"
#include "RuleTables/CRuleProvisionSupplier.h"
#include "RuleTables/RuleAddresses.h"
#include "cp_NatFw/CNatFwCtrl.h"

namespace JxTech
{

// What the firewalls and NAT do alike: their activated rows become the rules of chains, which follow the networks that
// they name. Their status tables show what the chains really hold.
class CFilterProvisionSupplier : public CRuleProvisionSupplier, private CNatFwCtrl::IUser
{
public:
    ~CFilterProvisionSupplier() override { m_rCtrl.Detach(this); }

    void Start();
    void Stop() { m_rCtrl.Disable(m_eFeature, true); }
    void OnNetworkChanged(const CString& rstrNetwork);

protected:
    static constexpr char szRESCUE_ADDRESS[] = "Rescue"; // The network that a partial reset brings up.
    static constexpr char szRESCUE_SUBNET[] = "Rescue/";
    static constexpr int32_t nENABLE = 1; // The activation of a row.

    CFilterProvisionSupplier(CNatFwCtrl& rCtrl, CNatFwCtrl::EFeature eFeature, const SObjects& rstObjects);

    // Takes the activated rows over as the rules that are in force from now on, whatever is edited later.
    virtual void TakeRules() = 0;
    bool IsEnabled() const override = 0; // From these rules. The neighbours ask it too.
    virtual bool IsValidText(SUnalignedUInt16 uColumnar, const CString& rstrText) const = 0;
    virtual bool NamesNetwork(const CString& rstrNetwork) const = 0;
    // Puts the rules in the place of those that the chains hold. It also tells which connections they would treat
    // otherwise than the kernel does; null when they meet every packet.
    virtual JxResult ProgramRules(FIsOutdated& risOutdated) = 0;
    virtual void ReadStatus() = 0;

    JxResult RestoreConfig() override;
    void RefreshStatus(); // Before every look at it.
    // For a partial reset: drops the pending edits, lets the rows be changed, and applies them.
    void Rescue(const std::function<void()>& ensureRescueRules);
    // Sees to it that an activated row holds the rescue rule, at this place or above it. False: the table is full.
    static bool EnsureRescueRow(auto& rTable, const auto& isRescueRule, const auto& writeRescueRule, unsigned uPlace)
    {
        unsigned uPosition = 0;
        while (uPosition < rTable.GetRowCount() && !isRescueRule(*rTable.GetRowAt(uPosition)))
        {
            ++uPosition;
        }
        if (uPosition == rTable.GetRowCount())
        {
            if (JxFailed(MixTableAppendRow(rTable)))
            {
                return false;
            }
            writeRescueRule(*rTable.GetRowAt(uPosition));
        }
        rTable.GetRowAt(uPosition)->m_Activation.Set(nENABLE, true);
        for (; uPosition > uPlace; --uPosition)
        {
            SwapRows(rTable.GetRowAt(uPosition - 1), rTable.GetRowAt(uPosition));
        }
        return true;
    }

    // The columns that all tables have.
    static CNatFwCtrl::SMatch ReadMatch(const auto& rRow)
    {
        return {rRow.m_SourceAddress.Get(), rRow.m_SourcePort.Get(), rRow.m_DestinationAddress.Get(),
                rRow.m_DestinationPort.Get(), rRow.m_Protocol.Get()};
    }
    static void WriteMatch(auto& rRow, const CNatFwCtrl::SMatch& rstMatch)
    {
        rRow.m_SourceAddress.Set(rstMatch.m_strSourceAddress, true);
        rRow.m_SourcePort.Set(rstMatch.m_strSourcePort, true);
        rRow.m_DestinationAddress.Set(rstMatch.m_strDestinationAddress, true);
        rRow.m_DestinationPort.Set(rstMatch.m_strDestinationPort, true);
        rRow.m_Protocol.Set(rstMatch.m_nProtocol, true);
    }
    static CVornMixNumberedTableStub::CCells ShowMatch(const CNatFwCtrl::SMatch& rst, const auto&... target)
    {
        return CVornMixNumberedTableStub::MakeCells(rst.m_strSourceAddress, rst.m_strSourcePort,
                                                    rst.m_strDestinationAddress, rst.m_strDestinationPort,
                                                    rst.m_nProtocol, target...);
    }
    static bool NamesNetwork(const CNatFwCtrl::SMatch& rstMatch, const CString& rstrNetwork);
    // False when one of its networks has no address now: the rule waits for it.
    static bool Resolve(CNatFwCtrl::SMatch& rstMatch, EAddressForm eSource, EAddressForm eDestination);

    CNatFwCtrl& m_rCtrl;
    const CNatFwCtrl::EFeature m_eFeature;

private:
    JxResult CheckText(SUnalignedUInt16 uColumnar, const CString& rstrText, CVornConfigRequestInfo& rReply,
                       bool bInitializing) final;
    JxResult ApplyConfig() final;
    JxResult ApplyEdits();
    JxResult ApplyRules();

    bool m_bApplyFailed = false;                 // The rules in force are those of edits that still wait.
    std::optional<uint64_t> m_uLastStatusReadMs; // Nothing when the chains have changed since.
};

} // namespace JxTech
