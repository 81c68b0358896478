#include "cp_NatFw/CNatFwCtrl.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Config/ReplaceFile.h"
#include "Csb/CSynchronousCommand.h"
#include "Csb/VornStorage.h"
#include "cp_NatFw/CNatFwComponent.h"
#include "cp_NatFw/RuleTexts.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using SChain = CNatFwCtrl::SChain;

constexpr char szFILTER[] = "filter";
constexpr char szNAT[] = "nat";
constexpr char szRAW[] = "raw";

constexpr SChain stINPUT{szFILTER, "INPUT"};
constexpr SChain stFORWARD{szFILTER, "FORWARD"};
constexpr SChain stOUTPUT{szFILTER, "OUTPUT"};
constexpr SChain stPOSTROUTING{szNAT, "POSTROUTING"};
constexpr SChain stPREROUTING{szNAT, "PREROUTING"};

constexpr SChain stAUTO_POSTROUTING{szNAT, "AutoPostRouting"};

// The place for rules that come before the operator's.
constexpr SChain ms_astAUTO_CHAINS[] = {
    {szFILTER, "AutoInput"}, {szFILTER, "AutoForward"}, stAUTO_POSTROUTING, {szNAT, "AutoPreRouting"}};
constexpr SChain ms_astRULE_CHAINS[] = {CNatFwCtrl::ms_stLFW_INPUT, CNatFwCtrl::ms_stNFW_FORWARD,
                                        CNatFwCtrl::ms_stNAT_POSTROUTING, CNatFwCtrl::ms_stNAT_PREROUTING};

struct SBaseRule
{
    SChain m_stChain;
    std::initializer_list<const char*> m_rule;
    bool m_bOptional = false; // The kernel may refuse it.
};

struct SFeature
{
    const SChain* m_pstPolicyChain; // Null: it is no firewall.
    std::initializer_list<SBaseRule> m_rules;
    std::initializer_list<SChain> m_chains; // All that these fill.
};

// In the order of EFeature.
constexpr SFeature ms_astFEATURES[] = {
    {&stINPUT,
     {{stINPUT, {"-j", "AutoInput"}},
      // What only a SIP response has opened, but for the "ACK " of a call that has just been answered.
      {stINPUT,
       {"!", "-i", "lo", "-p", "udp", "-m", "connmark", "--mark", "1", "-m", "u32", "!", "--u32", "28=0x41434b20", "-g",
        "LFWInput"},
       true},
      {stINPUT, {"-m", "state", "--state", "ESTABLISHED,RELATED", "-j", "ACCEPT"}},
      // A rule against everybody would cut the unit off from itself.
      {stINPUT, {"!", "-i", "lo", "-m", "state", "!", "--state", "INVALID", "-j", "LFWInput"}},
      {stINPUT, {"-i", "lo", "-j", "ACCEPT"}}},
     {stINPUT}},
    {&stFORWARD, {{stFORWARD, {"-j", "AutoForward"}}, {stFORWARD, {"-j", "NFWForward"}}}, {stFORWARD}},
    {nullptr,
     // The unit's own packets to its neighbours have the right source, also where these are translated themselves.
     {{stAUTO_POSTROUTING, {"-m", "addrtype", "--src-type", "LOCAL", "--limit-iface-out", "-j", "ACCEPT"}, true},
      {stPOSTROUTING, {"-j", "AutoPostRouting"}},
      {stPREROUTING, {"-j", "AutoPreRouting"}},
      {stPOSTROUTING, {"-j", "NATPostRouting"}},
      {stPREROUTING, {"-j", "NATPreRouting"}}},
     {stPOSTROUTING, stPREROUTING, stAUTO_POSTROUTING}},
};

// The unit's files are on a server: that link stays open.
constexpr SBaseRule ms_stNFS_RULE{stINPUT, {"-i", "eth0", "-j", "ACCEPT"}};

// What the kernel shall know of the connections that it follows. It may refuse each of them.
constexpr SBaseRule ms_astTRACKING_RULES[] = {
    // The unit repeats a SIP response that nobody acknowledges. When a new rule has shut its receiver out, that opens a
    // connection from inside, and whatever he sends would count as an answer. So the rules judge what has the mark 1,
    // until the unit asks him something: then it has the mark 2. In numbers: "SIP/", and the beginnings of REGISTER,
    // INVITE, OPTIONS and SUBSCRIBE. This comes first: what the kernel has followed before it stays without a mark.
    {stOUTPUT,
     {"-p", "udp", "-m", "conntrack", "!", "--ctstatus", "CONFIRMED", "-m", "u32", "--u32", "28=0x5349502f", "-j",
      "CONNMARK", "--set-mark", "1"}},
    {stOUTPUT,
     {"-p", "udp", "-m", "connmark", "!", "--mark", "2", "-m", "u32", "--u32",
      "28=0x52454749,0x494e5649,0x4f505449,0x53554253", "-j", "CONNMARK", "--set-mark", "2"}},
    // The files of TFTP and FTP come over connections of their own, which only the kernel's helpers know to belong to
    // what was asked. Since Linux 4.7 it uses them where a rule says so; an older one needs no rules for it.
    {{szRAW, "OUTPUT"}, {"-p", "udp", "--dport", "69", "-j", "CT", "--helper", "tftp"}},
    {{szRAW, "OUTPUT"}, {"-p", "tcp", "--dport", "21", "-j", "CT", "--helper", "ftp"}},
    {{szRAW, "PREROUTING"}, {"-p", "udp", "--dport", "69", "-j", "CT", "--helper", "tftp"}},
    {{szRAW, "PREROUTING"}, {"-p", "tcp", "--dport", "21", "-j", "CT", "--helper", "ftp"}},
};

// The kernel loads the others by itself.
constexpr const char* ms_apszLOADED_MODULES[] = {"nf_nat_ftp", "nf_nat_tftp", "nf_conntrack_ftp", "nf_conntrack_tftp"};
constexpr const char* ms_apszUNLOADED_MODULES[] = {
    "xt_CT",        "iptable_raw",  "xt_connmark",       "xt_u32", // Of the tracking rules.
    "nf_nat_ftp",   "nf_nat_tftp",  "xt_tcpudp",         "xt_state",         "xt_mark",
    "ipt_addrtype", "ipt_REJECT",   "iptable_filter",    "iptable_nat",      "nf_nat",
    "ip_tables",    "xt_conntrack", "nf_conntrack_tftp", "nf_conntrack_ftp", "nf_conntrack_ipv4",
    "x_tables",     "nf_conntrack", "nf_defrag_ipv4"};

CString GetComponentFile(EVornStorageType eType, EVornStorageClass eClass, const char* pszFileName)
{
    return VornGetRepositoryPath(eType, eClass, eSTORAGE_ENTITY_COMPONENTS, CNatFwComponent::szNAME, pszFileName);
}

CString GetIptables()
{
    return GetComponentFile(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, "iptables");
}

// For what the kernel may refuse.
void TryCommand(const CString& rstrProgram, const CVector<CString>& rvecArguments, bool bQuiet)
{
    CSynchronousCommand command(rstrProgram.CStr(), rvecArguments);
    if (bQuiet)
    {
        command.DiscardOutput();
    }
    if (!command.Succeeds())
    {
        JxTrace1(nullptr, g_stAllTracesNode, "CNatFwCtrl::SystemCall: Failed to execute \"%s\". Return code:%d",
                 command.GetCommandLine().CStr(), command.GetWaitStatus());
    }
}

// A kernel that has the modules built in refuses them all, and filters nevertheless.
void RunModprobe(const CVector<CString>& rvecArguments, bool bQuiet)
{
    TryCommand("/sbin/modprobe", rvecArguments, bQuiet);
}

CVector<CString> WriteAppend(const SBaseRule& rst)
{
    CVector<CString> vecArguments{"-A", rst.m_stChain.m_pszName};
    for (const char* const pszArgument : rst.m_rule)
    {
        vecArguments.Append(pszArgument);
    }
    return vecArguments;
}

void TryRule(const SBaseRule& rst)
{
    CVector<CString> vecArguments{"-t", rst.m_stChain.m_pszTable};
    vecArguments.Insert(vecArguments.GetSize(), WriteAppend(rst));
    TryCommand(GetIptables(), vecArguments, true);
}

void RemoveTrackingRules()
{
    TryCommand(GetIptables(), {"-t", szRAW, "-F"}, true);
    TryCommand(GetIptables(), {"-t", stOUTPUT.m_pszTable, "-F", stOUTPUT.m_pszName}, true);
}

// Stops at the first failure.
JxResult ForEach(const auto& rRange, const auto& step)
{
    for (const auto& rElement : rRange)
    {
        if (const JxResult res = step(rElement); JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

} // namespace

JxResult CNatFwCtrl::ExecuteRule(const char* pszTable, const CVector<CString>& rvecArguments, const CString& rstrOutput)
{
    const CString strProgram = GetIptables();
    for (unsigned uRetry = 0;; ++uRetry)
    {
        CSynchronousCommand command(strProgram.CStr(), {"-t", pszTable});
        command.AppendArguments(rvecArguments);
        command.SetOutput(rstrOutput);
        if (command.Succeeds())
        {
            return resS_OK;
        }
        if (uRetry == m_uMAX_IPTABLES_RETRIES)
        {
            JxTrace2(nullptr, g_stAllTracesNode, "CNatFwCtrl::ExecuteRule: Failed to execute: %s",
                     command.GetCommandLine().CStr());
            JX_ASSERT(uRetry < m_uMAX_IPTABLES_RETRIES);
            return resFE_FAIL;
        }
    }
}

JxResult CNatFwCtrl::SetPolicy(const SChain& rstChain, int32_t nAction)
{
    return ExecuteRule(rstChain.m_pszTable, {"-P", rstChain.m_pszName, GetActionKeyword(nAction)});
}

JxResult CNatFwCtrl::Flush(const SChain& rstChain)
{
    return ExecuteRule(rstChain.m_pszTable, {"-F", rstChain.m_pszName});
}

// The features

bool CNatFwCtrl::IsFirewallEnabled() const
{
    return std::ranges::any_of(m_vecUsers, &IUser::IsEnabled);
}

JxResult CNatFwCtrl::Enable(EFeature eFeature, bool bForce)
{
    if (!bForce && (m_enabled[eFeature] || !IsFirewallEnabled()))
    {
        return resS_OK;
    }

    // A unit that has its files on a server would lose them with the first dropped packet.
    const bool bNfs = eFeature == eLOCAL_FIREWALL && VornIsRunningInNfs();
    InitializeChains(bNfs ? nullptr : ms_astFEATURES[eFeature].m_pstPolicyChain);
    if (const JxResult res = InstallJumps(eFeature); JxFailed(res))
    {
        // Closed, but without its rules, it would shut everybody out.
        if (const SChain* const pstChain = ms_astFEATURES[eFeature].m_pstPolicyChain)
        {
            SetPolicy(*pstChain, eACTION_ACCEPT);
        }
        return res;
    }
    if (eFeature == eLOCAL_FIREWALL)
    {
        TrackOpenConnections();
    }
    if (bNfs)
    {
        ExecuteRule(ms_stNFS_RULE.m_stChain.m_pszTable, WriteAppend(ms_stNFS_RULE));
    }
    m_enabled[eFeature] = true;
    return resS_OK;
}

JxResult CNatFwCtrl::InstallJumps(EFeature eFeature) const
{
    const SFeature& rstFeature = ms_astFEATURES[eFeature];
    if (eFeature == eNETWORK_FIREWALL && JxFailed(SetPolicy(stFORWARD, eACTION_DROP)))
    {
        return resFE_FAIL;
    }
    if (rstFeature.m_pstPolicyChain != nullptr && m_bChainsCreated && JxFailed(Flush(*rstFeature.m_pstPolicyChain)))
    {
        return resFE_FAIL;
    }
    LoadModules();
    return ForEach(rstFeature.m_rules, [](const SBaseRule& rst) {
        if (rst.m_bOptional)
        {
            TryRule(rst);
            return resS_OK;
        }
        return ExecuteRule(rst.m_stChain.m_pszTable, WriteAppend(rst));
    });
}

JxResult CNatFwCtrl::Disable(EFeature eFeature, bool bForce)
{
    if (!IsFirewallEnabled() && !(bForce && m_bChainsCreated))
    {
        return resS_OK;
    }

    const SFeature& rstFeature = ms_astFEATURES[eFeature];
    InitializeChains(nullptr);
    if (rstFeature.m_pstPolicyChain != nullptr && JxFailed(SetPolicy(*rstFeature.m_pstPolicyChain, eACTION_ACCEPT)))
    {
        return resFE_FAIL;
    }
    if (m_bChainsCreated && JxFailed(ForEach(rstFeature.m_chains, &Flush)))
    {
        return resFE_FAIL;
    }
    if (m_enabled[eFeature])
    {
        m_enabled[eFeature] = false;
        UnloadModules();
    }
    return resS_OK;
}

void CNatFwCtrl::InitializeChains(const SChain* pstClosed)
{
    if (m_bChainsCreated)
    {
        return;
    }
    constexpr std::pair<const char*, const char*> aCLEARING[] = {
        {szFILTER, "-F"}, {szNAT, "-F"}, {szFILTER, "-X"}, {szNAT, "-X"}};
    const auto clear = [](const auto& rStep) { return ExecuteRule(rStep.first, {rStep.second}); };
    const auto create = [](const SChain& rst) { return ExecuteRule(rst.m_pszTable, {"-N", rst.m_pszName}); };
    const auto createForRules = [&](const SChain& rst) {
        const CString strUsed = GetChainOfRules(rst, true);
        const CString strUnused = GetChainOfRules(rst, false);
        return ForEach(
            std::initializer_list<CVector<CString>>{
                {"-N", strUsed}, {"-N", strUnused}, {"-N", rst.m_pszName}, {"-A", rst.m_pszName, "-j", strUsed}},
            [&](const CVector<CString>& rvec) { return ExecuteRule(rst.m_pszTable, rvec); });
    };
    m_setOnB.clear();
    // Those of a process that was killed protect the unit until then.
    m_bChainsCreated = (pstClosed == nullptr || JxSucceeded(SetPolicy(*pstClosed, eACTION_DROP))) &&
                       JxSucceeded(ForEach(aCLEARING, clear)) && JxSucceeded(ForEach(ms_astAUTO_CHAINS, create)) &&
                       JxSucceeded(ForEach(ms_astRULE_CHAINS, createForRules));
}

void CNatFwCtrl::LoadModules() const
{
    if (m_enabled.any())
    {
        return;
    }
    for (const char* const pszModule : ms_apszLOADED_MODULES)
    {
        RunModprobe({pszModule}, false);
    }
    RemoveTrackingRules(); // Those of a process that was killed.
    std::ranges::for_each(ms_astTRACKING_RULES, TryRule);
}

void CNatFwCtrl::UnloadModules()
{
    if (m_enabled.any() || !m_bChainsCreated)
    {
        return;
    }
    for (const char* const pszTable : {szFILTER, szNAT})
    {
        if (JxSucceeded(ExecuteRule(pszTable, {"-F"})))
        {
            ExecuteRule(pszTable, {"-X"});
        }
    }
    RemoveTrackingRules();
    for (const char* const pszModule : ms_apszUNLOADED_MODULES)
    {
        RunModprobe({"-r", pszModule}, true);
    }
    m_bChainsCreated = false;
}

// Rules

JxResult CNatFwCtrl::SetDefaultPolicy(EFeature eFirewall, int32_t nAction) const
{
    return m_bChainsCreated ? SetPolicy(*ms_astFEATURES[eFirewall].m_pstPolicyChain, nAction) : resFE_FAIL;
}

CString CNatFwCtrl::GetChainOfRules(const SChain& rstChain, bool bInUse) const
{
    return CString(rstChain.m_pszName) + (m_setOnB.contains(rstChain.m_pszName) == bInUse ? "B" : "A");
}

JxResult CNatFwCtrl::ReplaceRules(const SChain& rstChain, const std::vector<CVector<CString>>& rvecRules)
{
    if (!m_bChainsCreated)
    {
        return resS_OK;
    }
    const CString strNew = GetChainOfRules(rstChain, false);
    JxResult resWorst = ExecuteRule(rstChain.m_pszTable, {"-F", strNew});
    if (JxFailed(resWorst))
    {
        return resWorst;
    }
    for (const CVector<CString>& rvecRule : rvecRules)
    {
        CVector<CString> vecArguments{"-A", strNew};
        vecArguments.Insert(vecArguments.GetSize(), rvecRule);
        resWorst = JxRGetWorstOf(resWorst, ExecuteRule(rstChain.m_pszTable, vecArguments));
    }
    if (const JxResult res = ExecuteRule(rstChain.m_pszTable, {"-R", rstChain.m_pszName, "1", "-j", strNew});
        JxFailed(res))
    {
        return res;
    }
    if (m_setOnB.erase(rstChain.m_pszName) == 0)
    {
        m_setOnB.insert(rstChain.m_pszName);
    }
    return resWorst;
}

void CNatFwCtrl::ForgetConnections(const FIsOutdated& isOutdated) const
{
    if (m_bChainsCreated && isOutdated)
    {
        JxTech::ForgetConnections(isOutdated);
    }
}

template <class RULE>
JxResult CNatFwCtrl::ReadChain(const SChain& rstChain, const char* pszFileName, std::vector<RULE>& rvecRules) const
{
    rvecRules.clear();
    if (!m_bChainsCreated)
    {
        return resS_OK;
    }
    const CString strFile = GetComponentFile(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, pszFileName);
    if (const JxResult res = ExecuteRule(rstChain.m_pszTable, {"-nvxL", GetChainOfRules(rstChain, true)}, strFile);
        JxFailed(res))
    {
        return res;
    }
    std::string strListing;
    return ReadWholeFile(strFile, strListing) ? ReadListing(strListing, rvecRules) : resS_OK;
}

JxResult CNatFwCtrl::GetRules(const SChain& rstChain, const char* pszFileName, std::vector<SRule>& rvecRules) const
{
    return ReadChain(rstChain, pszFileName, rvecRules);
}

JxResult CNatFwCtrl::GetNatRules(const SChain& rstChain, const char* pszFileName,
                                 std::vector<SNatRule>& rvecRules) const
{
    return ReadChain(rstChain, pszFileName, rvecRules);
}

} // namespace JxTech
