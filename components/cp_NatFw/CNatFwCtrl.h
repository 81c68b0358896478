#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"
#include "cp_NatFw/OpenConnections.h"

#include <bitset>
#include <set>
#include <string_view>
#include <vector>

namespace JxTech
{

// The kernel's packet filter, as the two firewalls and NAT share it: all that runs "iptables".
//
// With everything enabled the built-in chains hold, in this order:
//
//   INPUT         AutoInput, accept what is established, LFWInput but for what comes from "lo", accept that. What only
//                 a SIP response has established goes to LFWInput too
//   FORWARD       AutoForward, NFWForward
//   POSTROUTING   AutoPostRouting, NATPostRouting
//   PREROUTING    AutoPreRouting, NATPreRouting
//
// The table "raw" has the kernel follow the transfers of TFTP and FTP, which come from another port than was asked;
// OUTPUT marks the connections that a SIP response opens, and those on which the unit sends SIP requests.
//
// Each chain of rules leads to one of two others, "LFWInputA" or "LFWInputB". New rules are written into the one that
// is out of use, and take effect all at once: a stranger never meets a part of them.
//
// The first feature that is enabled empties the tables and makes these chains, and the last one takes them away. A
// unit without any runs no program. Each operation waits for its programs; one thread uses it.
class CNatFwCtrl
{
public:
    // A service, which tells whether its settings ask for the packet filter.
    class IUser
    {
    public:
        virtual bool IsEnabled() const = 0;

    protected:
        ~IUser() = default;
    };

    enum EFeature
    {
        eLOCAL_FIREWALL,
        eNETWORK_FIREWALL,
        eNAT,
        eFEATURE_COUNT
    };

    struct SChain
    {
        const char* m_pszTable;
        const char* m_pszName;
    };
    static constexpr SChain ms_stLFW_INPUT{"filter", "LFWInput"};
    static constexpr SChain ms_stNFW_FORWARD{"filter", "NFWForward"};
    static constexpr SChain ms_stNAT_POSTROUTING{"nat", "NATPostRouting"};
    static constexpr SChain ms_stNAT_PREROUTING{"nat", "NATPreRouting"};

    // The numbers are those of the configuration.
    enum : int32_t
    {
        ePROTOCOL_ALL = 100,
        ePROTOCOL_TCP = 200,
        ePROTOCOL_UDP = 300,
        ePROTOCOL_ICMP = 400,

        eSTATE_ALL = 100,
        eSTATE_NEW = 200,
        eSTATE_ESTABLISHED_OR_RELATED = 300,

        eACTION_ACCEPT = 100,
        eACTION_REJECT = 200,
        eACTION_DROP = 300
    };

    enum ENatType
    {
        eNAT_TYPE_SOURCE,
        eNAT_TYPE_DESTINATION
    };

    // The packets that a rule is for. An empty text is any; a range of ports is "1000-2000".
    struct SMatch
    {
        CString m_strSourceAddress;
        CString m_strSourcePort;
        CString m_strDestinationAddress;
        CString m_strDestinationPort;
        int32_t m_nProtocol = 0;

        bool operator==(const SMatch&) const = default;
    };

    struct SRule : SMatch
    {
        int32_t m_nConnectionState = eSTATE_ALL;
        int32_t m_nAction = 0;

        bool operator==(const SRule&) const = default;
    };

    struct SNatRule : SMatch
    {
        CString m_strNewAddress; // A host, perhaps with ":" and ports.
    };

    void Attach(const IUser* pUser) { m_vecUsers.push_back(pUser); }
    void Detach(const IUser* pUser) { std::erase(m_vecUsers, pUser); }

    // Hook a feature's chains into the built-in ones, and out again with their rules. They do nothing while no user is
    // enabled, unless they are forced. The first failure ends them.
    JxResult Enable(EFeature eFeature, bool bForce);
    JxResult Disable(EFeature eFeature, bool bForce);

    // Of a firewall: eACTION_ACCEPT or eACTION_DROP. It fails while the chains do not exist.
    JxResult SetDefaultPolicy(EFeature eFirewall, int32_t nAction) const;

    // Puts these in the place of the chain's rules, each as the arguments behind "-A CHAIN". One that is refused holds
    // up no other, but makes a failure. It does nothing while the chains do not exist.
    JxResult ReplaceRules(const SChain& rstChain, const std::vector<CVector<CString>>& rvecRules);

    void ForgetConnections(const FIsOutdated& isOutdated) const; // Null: none.

    // What a chain really holds, by way of a file of this name in the component's volatile folder.
    JxResult GetRules(const SChain& rstChain, const char* pszFileName, std::vector<SRule>& rvecRules) const;
    JxResult GetNatRules(const SChain& rstChain, const char* pszFileName, std::vector<SNatRule>& rvecRules) const;

private:
    static constexpr unsigned m_uMAX_IPTABLES_RETRIES = 5;

    static JxResult ExecuteRule(const char* pszTable, const CVector<CString>& rvecArguments,
                                const CString& rstrOutput = {});
    static JxResult SetPolicy(const SChain& rstChain, int32_t nAction);
    static JxResult Flush(const SChain& rstChain);

    bool IsFirewallEnabled() const;
    void InitializeChains(const SChain* pstClosed); // That one drops everything from the first moment.
    JxResult InstallJumps(EFeature eFeature) const;
    void LoadModules() const;
    void UnloadModules();
    CString GetChainOfRules(const SChain& rstChain, bool bInUse) const;
    template <class RULE>
    JxResult ReadChain(const SChain& rstChain, const char* pszFileName, std::vector<RULE>& rvecRules) const;

    std::vector<const IUser*> m_vecUsers;
    bool m_bChainsCreated = false;
    std::set<std::string_view> m_setOnB;   // The chains whose rules stand in their second one.
    std::bitset<eFEATURE_COUNT> m_enabled; // Their jumps are installed, and they hold the modules.
};

} // namespace JxTech
