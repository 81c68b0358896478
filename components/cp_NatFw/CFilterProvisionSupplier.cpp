/*
 * Turns the activated rows of a rule table into the rules of kernel chains and keeps the two in
 * step. TakeRules copies the rows, IsEnabled judges that copy, and the controller then enables or
 * disables the feature before or after ProgramRules fills the chains. Pending edits therefore stay
 * without effect until they are applied. Start, OnNetworkChanged and Rescue take the mutex
 * themselves.
 */
#include "cp_NatFw/CFilterProvisionSupplier.h"

#include "Config/FrameworkMessages.h"
#include "Kernel/CTimer.h"

namespace JxTech
{

namespace
{

constexpr uint64_t uSTATUS_LIFETIME_MS = 5000; // Each reading runs a program.

} // namespace

CFilterProvisionSupplier::CFilterProvisionSupplier(CNatFwCtrl& rCtrl, CNatFwCtrl::EFeature eFeature,
                                                   const SObjects& rstObjects)
    : CRuleProvisionSupplier(rstObjects), m_rCtrl(rCtrl), m_eFeature(eFeature)
{
    m_rCtrl.Attach(this);
}

void CFilterProvisionSupplier::Start()
{
    const CMutexLock lock(GetMutex());
    // IsEnabled answers from the rules taken here, so this comes first.
    TakeRules();
    if (IsEnabled())
    {
        // Enable creates the chains. Without them ReplaceRules would do nothing and
        // SetDefaultPolicy would fail.
        m_rCtrl.Enable(m_eFeature, false);
        ApplyRules();
    }
    else
    {
        m_rCtrl.Disable(m_eFeature, false);
    }
}

JxResult CFilterProvisionSupplier::ApplyConfig()
{
    TakeRules();
    const JxResult res = ApplyEdits();
    // RestoreConfig needs this: after a failure the copy already holds the rules of the edits, not
    // those of the saved rows.
    m_bApplyFailed = JxFailed(res);
    return res;
}

JxResult CFilterProvisionSupplier::ApplyEdits()
{
    if (!IsEnabled())
    {
        // Connections can be forgotten only while the chains exist, and Disable may remove them.
        // The force is needed because IsEnabled is already false here: if no other user is enabled
        // either, Disable would otherwise return at once.
        ApplyRules();
        return m_rCtrl.Disable(m_eFeature, true);
    }
    if (const JxResult res = m_rCtrl.Enable(m_eFeature, false); JxFailed(res))
    {
        return res;
    }
    return ApplyRules();
}

JxResult CFilterProvisionSupplier::ApplyRules()
{
    FIsOutdated isOutdated;
    const JxResult res = ProgramRules(isOutdated);
    // Also after a failure, as some of the rules may have changed. An empty function forgets
    // nothing.
    m_rCtrl.ForgetConnections(isOutdated);
    m_uLastStatusReadMs.reset();
    return res;
}

JxResult CFilterProvisionSupplier::RestoreConfig()
{
    const JxResult res = CRuleProvisionSupplier::RestoreConfig();
    // Edits that were never applied have not reached the copy, so dropping them needs no new
    // rules. After a failed attempt the restored rows must be taken again.
    if (JxSucceeded(res) && m_bApplyFailed)
    {
        m_bApplyFailed = false;
        TakeRules();
        ApplyRules();
    }
    return res;
}

void CFilterProvisionSupplier::OnNetworkChanged(const CString& rstrNetwork)
{
    const CMutexLock lock(GetMutex());
    if (!rstrNetwork.IsEmpty() && NamesNetwork(rstrNetwork))
    {
        // The rules are not taken anew, which would let pending edits in. Their names are only
        // resolved again.
        ApplyRules();
    }
}

void CFilterProvisionSupplier::Rescue(const std::function<void()>& ensureRescueRules)
{
    const CMutexLock lock(GetMutex());
    JX_ASSERT(JxSucceeded(RollbackConfig()));
    ensureRescueRules();
    TakeRules();
    ApplyRules();
}

void CFilterProvisionSupplier::RefreshStatus()
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    // A reading made at 10000 ms still serves at 15000, and at 15001 the chains are read again.
    // The time is noted whether or not the reading succeeds.
    if (!m_uLastStatusReadMs || uNowMs - *m_uLastStatusReadMs > uSTATUS_LIFETIME_MS)
    {
        m_uLastStatusReadMs = uNowMs;
        ReadStatus();
    }
}

JxResult CFilterProvisionSupplier::CheckText(SUnalignedUInt16 uColumnar, const CString& rstrText,
                                             CVornConfigRequestInfo& rReply, bool)
{
    if (IsValidText(uColumnar, rstrText))
    {
        return resS_OK;
    }
    BuildReply(rReply, ms_stERR_SYNTAX);
    return resFE_MIX_VALUE_OUT_OF_RANGE;
}

bool CFilterProvisionSupplier::NamesNetwork(const CNatFwCtrl::SMatch& rstMatch, const CString& rstrNetwork)
{
    return GetNamedNetwork(rstMatch.m_strSourceAddress) == rstrNetwork ||
           GetNamedNetwork(rstMatch.m_strDestinationAddress) == rstrNetwork;
}

bool CFilterProvisionSupplier::Resolve(CNatFwCtrl::SMatch& rstMatch, EAddressForm eSource, EAddressForm eDestination)
{
    // Both ends are resolved before either is written, so a match that has to wait keeps its
    // names.
    const std::optional<CString> strSource = ResolveRuleAddress(rstMatch.m_strSourceAddress, eSource);
    const std::optional<CString> strDestination = ResolveRuleAddress(rstMatch.m_strDestinationAddress, eDestination);
    if (!strSource || !strDestination)
    {
        return false;
    }
    rstMatch.m_strSourceAddress = *strSource;
    rstMatch.m_strDestinationAddress = *strDestination;
    return true;
}

} // namespace JxTech
