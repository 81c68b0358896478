/*
 * Runs the NAT and firewall services with the real iptables and compares what they show with what
 * the kernel holds. PlayIptables puts a script in the place of the component's program; it logs
 * its arguments to /tmp/runs, runs the lines that a test has given and hands over to the real
 * program. TakeRuns and CountRuns read this log, so a test can state what an action costs.
 * Typically a test starts the services, edits rows with AddRule or Do, applies them and looks with
 * Ask, Column or List. TakeRuns empties the log by default, so its place among the steps decides
 * which runs count.
 */
#include "cp_NatFw/CNatFwComponent.h"

#include "ComponentBed/CRuleBed.h"
#include "Events/IButtonEvents.h"
#include "NetLink/CLocalFirewall.h"
#include "platform/Root.h"

#include <filesystem>

namespace JxTech
{

namespace
{

// Has to equal the capacity of the tables: tests fill them up to it and expect the next insertion
// to fail.
constexpr int nMAX_RULES = 20;
constexpr char szEMPTY_FILTER[] = "-P INPUT ACCEPT\n-P FORWARD ACCEPT\n-P OUTPUT ACCEPT\n";

std::string List(const std::string& rstrArguments)
{
    // Calls the real program by its path, not the logging script, so looking at the kernel adds
    // nothing to the counts.
    return COwnNetwork::Read("/usr/sbin/iptables " + rstrArguments);
}

} // namespace

class CNatFwComponentTest : public CRuleBed
{
protected:
    void SetUp() override
    {
        CRuleBed::SetUp();
        // Loads and removes nothing; the word in front tells these lines of the log from those of
        // iptables.
        m_board.PlayProgram("/sbin/modprobe", "echo \"modprobe $*\" >>" + RootedPath("/tmp/runs"));
        PlayIptables({});
    }

    void Start() { CRuleBed::Start(new CNatFwComponent, {"Lfw", "Nfw", "Nat"}); }

    // The real one, after these lines.
    void PlayIptables(const std::string& rstrBefore)
    {
        constexpr char szPROGRAM[] = "/vorn/persistent/Components/CP_NatFw/bin/iptables";
        std::filesystem::remove(RootedPath(szPROGRAM));
        // The log is written before the given lines, so a run that they end early still counts.
        // With exec the exit status is that of the real program.
        m_board.PlayProgram(szPROGRAM, "echo \"$*\" >>" + RootedPath("/tmp/runs") + '\n' + rstrBefore +
                                           "\nexec /usr/sbin/iptables \"$@\"");
    }

    // The programs that have run since the last look, with this in their arguments.
    long TakeRuns(const std::string& rstrPart = {}, bool bForget = true)
    {
        std::istringstream runs(m_board.Read("/tmp/runs"));
        long nCount = 0;
        for (std::string strRun; std::getline(runs, strRun);)
        {
            // An empty part is found in each line, so that by default all runs are counted.
            nCount += strRun.find(rstrPart) != strRun.npos;
        }
        if (bForget)
        {
            m_board.Write("/tmp/runs", "");
        }
        return nCount;
    }
    long CountRuns(const std::string& rstrPart) { return TakeRuns(rstrPart, false); }

    // Appends an activated rule.
    static void AddRule(const std::string& rstrTable, const std::string& rstrSettings)
    {
        const std::string strService = rstrTable.substr(0, 4);
        Do(strService + (rstrTable == "Nat.SNatRules"   ? "InsertSourceRule"
                         : rstrTable == "Nat.DNatRules" ? "InsertDestinationRule"
                                                        : "InsertRule"));
        // Rows end with a semicolon, so after the insertion their number is the priority of the
        // new last row: with three of them it is "[Priority=3]".
        const std::string strRows = Ask(rstrTable);
        Fill(rstrTable + "[Priority=" + std::to_string(std::ranges::count(strRows, ';')) + ']',
             "Activation=Enable " + rstrSettings);
    }

    // One column of all rows.
    static std::string Column(const std::string& rstrTable, const char* pszColumn)
    {
        std::string strCells;
        // Priorities count from 1 without gaps, so the first one that is not found ends the table.
        // An empty cell still leaves its semicolon, as in "1;;2;3;".
        for (int n = 1;; ++n)
        {
            const std::string strCell = Ask(rstrTable + "[Priority=" + std::to_string(n) + "]." + pszColumn);
            if (strCell == "CsbErrNotFound")
            {
                return strCells;
            }
            strCells += strCell + ';';
        }
    }

    static void PressPartialReset()
    {
        GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(IButtonEvents::eBUTTON_PARTIAL_RESET);
    }
};

TEST_F(CNatFwComponentTest, RunsNoProgramWithoutRulesAndHasOnlyTheLocalFirewallOnOneLink)
{
    m_spDevices->m_uLinks = 1;
    CRuleBed::Start(new CNatFwComponent, {"Lfw"});
    EXPECT_EQ(Ask("Scm.ServicesInfo[Name=Nfw].ExecState"), "CsbErrNotFound");
    EXPECT_EQ(Ask("Scm.ServicesInfo[Name=Nat].ExecState"), "CsbErrNotFound");
    EXPECT_EQ(Ask("Lfw.LocalRulesStatus"), "");
    Stop();
    EXPECT_EQ(TakeRuns(), 0);
}

TEST_F(CNatFwComponentTest, TakesOnlyTheAddressesThatMeanSomethingInAColumn)
{
    Start();
    for (const char* pszTable : {"Lfw.LocalRules", "Nfw.NetworkRules", "Nat.SNatRules", "Nat.DNatRules"})
    {
        AddRule(pszTable, {});
    }
    constexpr const char* apszTEXTS[] = {
        "",          "Lan/",       "Lan",   "10.0.0.0/8",  "10.0.0.7", "10.255.255.255/8",
        "Lan:80-90", "10.0.0.7:0", "Lan//", "2001:db8::1", "-j"};
    const std::pair<const char*, const char*> aCASES[] = {
        {"Lfw.LocalRules[Priority=1].SourceAddress", "yy-yy------"},
        {"Lfw.LocalRules[Priority=1].DestinationAddress", "y-y-y------"},
        {"Lfw.LocalRules[Priority=1].SourcePort", "y----------"},
        {"Nfw.NetworkRules[Priority=1].DestinationAddress", "yy-yy------"},
        {"Nat.SNatRules[Priority=1].SourceAddress", "yyyyy------"},
        {"Nat.SNatRules[Priority=1].DestinationAddress", "yy-yy------"},
        {"Nat.DNatRules[Priority=1].SourceAddress", "yy-yy------"},
        {"Nat.DNatRules[Priority=1].DestinationAddress", "yyyyy------"},
        {"Nat.DNatRules[Priority=1].NewAddress", "--y-y-y----"},
    };
    for (const auto& [pszCell, pszExpected] : aCASES)
    {
        std::string strTaken;
        for (const char* pszText : apszTEXTS)
        {
            strTaken += Ask(pszCell + std::string("=") + pszText).empty() ? 'y' : '-';
        }
        EXPECT_EQ(strTaken, pszExpected) << pszCell;
    }
    EXPECT_EQ(Ask("Lfw.LocalRules[Priority=1].SourceAddress=Lan"), "CsbErrSyntax");
    EXPECT_EQ(Ask("Nat.DNatRules[Priority=1].NewAddress=10.0.0.7/24"), "CsbErrSyntax");
}

TEST_F(CNatFwComponentTest, MovesRowsAndRollsEveryEditBack)
{
    Start();
    for (const char* pszPort : {"1", "2", "3"})
    {
        AddRule("Nfw.NetworkRules", std::string("ConnectionState=New SourcePort=") + pszPort);
    }
    Do("Nfw.ApplyConfig");
    const std::string strApplied = Ask("Nfw.NetworkRules");
    // Writing the value that is already there must not count as an edit; the first round below
    // expects "No".
    Do("Nfw.NetworkRules[Priority=1].SourcePort=1");
    TakeRuns();

    // Each edit starts from the rows 1;2;3. Moving the first one up leaves the order alone and is
    // still expected to count as a modification.
    const std::pair<const char*, const char*> aEDITS[] = {
        {"Nfw.NetworkRules[Priority=2].Up=Up", "2;1;3;"},
        {"Nfw.NetworkRules[Priority=1].Up=Up", "1;2;3;"},
        {"Nfw.NetworkRules[Priority=2].Down=Down", "1;3;2;"},
        {"Nfw.NetworkRules[Priority=2].Insert=Insert", "1;;2;3;"},
        {"Nfw.NetworkRules[Priority=1].Delete=Delete", "2;3;"},
        {"Nfw.NetworkRules[Priority=3].Delete=Delete", "1;2;"},
        {"Nfw.NetworkRules[Priority=3].SourcePort=9", "1;2;9;"},
        {"Nfw.NetworkRules.DeleteAllRows", ""},
        {"Nfw.InsertRule", "1;2;3;;"},
        {"Nfw.DefaultPolicy=Drop", "1;2;3;"},
    };
    for (const auto& [pszEdit, pszPorts] : aEDITS)
    {
        SCOPED_TRACE(pszEdit);
        EXPECT_EQ(Ask(pszEdit, true), "");
        EXPECT_EQ(Ask("Nfw.ConfigModifiedStatus") + Ask("Nfw.NetworkRules"), "No" + strApplied);
        Do(pszEdit);
        EXPECT_EQ(Ask("Nfw.ConfigModifiedStatus"), "Yes");
        EXPECT_EQ(Column("Nfw.NetworkRules", "SourcePort"), pszPorts);
        Do("Nfw.RollbackConfig");
        EXPECT_EQ(Ask("Nfw.NetworkRules") + Ask("Nfw.DefaultPolicy"), strApplied + "Accept");
    }
    Do("Nfw.ApplyConfig");
    // After the rollbacks the settings equal what is in force, so neither they nor this apply may
    // run a program.
    EXPECT_EQ(TakeRuns(), 0);
}

TEST_F(CNatFwComponentTest, ProgramsEachFormAndShowsWhatTheKernelHolds)
{
    AddNetwork("Lan", "lan1", "192.168.10.5");
    AddNetwork("Wan", "lan0", "10.0.0.2");
    Start();
    AddRule("Lfw.LocalRules", "SourceAddress=Lan/ DestinationAddress=Wan Protocol=Udp SourcePort=53 "
                              "DestinationPort=1000-2000 Action=Reject");
    // This rule is disabled, and the next one names a network that does not exist. Neither reaches
    // the kernel, so the ICMP rule comes second in the status, without its port.
    AddRule("Lfw.LocalRules", "Activation=Disable");
    AddRule("Lfw.LocalRules", "SourceAddress=Missing/");
    AddRule("Lfw.LocalRules", "SourceAddress=10.1.1.1 Protocol=Icmp DestinationPort=7 Action=Drop");
    AddRule("Nfw.NetworkRules", "DestinationAddress=Lan/ ConnectionState=EstablishedOrRelated");
    AddRule("Nfw.NetworkRules", "Protocol=Tcp Action=Drop");
    // Ports mean nothing for all protocols, and the status shows this rule without 5 and 7. The
    // next one, for UDP, keeps 7-9, and the third has no address and is absent.
    AddRule("Nat.SNatRules", "SourceAddress=Lan/ SourcePort=5 NewAddress=Wan:7");
    AddRule("Nat.SNatRules", "SourceAddress=Lan Protocol=Udp NewAddress=Wan:7-9");
    AddRule("Nat.SNatRules", "NewAddress=:7");
    AddRule("Nat.DNatRules", "DestinationAddress=Wan Protocol=Tcp DestinationPort=8080 NewAddress=192.168.10.20:80");
    Do("Nfw.DefaultPolicy=Drop");

    const auto expectRules = [&] {
        EXPECT_EQ(Ask("Lfw.LocalRulesStatus"), "1,192.168.10.0/24,53,10.0.0.0/24,1000-2000,Udp,Reject;"
                                               "2,10.1.1.1,,,,Icmp,Drop;");
        EXPECT_EQ(Ask("Nfw.NetworkRulesStatus"), "1,,,192.168.10.0/24,,All,EstablishedOrRelated,Accept;"
                                                 "2,,,,,Tcp,All,Drop;");
        EXPECT_EQ(Ask("Nat.SNatRulesStatus"), "1,192.168.10.0/24,,,,All,10.0.0.2;2,192.168.10.5,,,,Udp,10.0.0.2:7-9;");
        EXPECT_EQ(Ask("Nat.DNatRulesStatus"), "1,,,10.0.0.2,8080,Tcp,192.168.10.20:80;");
        EXPECT_EQ(List("-S INPUT") + List("-S FORWARD"),
                  "-P INPUT ACCEPT\n-A INPUT -j AutoInput\n"
                  "-A INPUT ! -i lo -p udp -m connmark --mark 0x1 -m u32 ! --u32 \"0x1c=0x41434b20\" -g LFWInput\n"
                  "-A INPUT -m state --state RELATED,ESTABLISHED -j ACCEPT\n"
                  "-A INPUT ! -i lo -m state ! --state INVALID -j LFWInput\n-A INPUT -i lo -j ACCEPT\n"
                  "-P FORWARD DROP\n-A FORWARD -j AutoForward\n-A FORWARD -j NFWForward\n");
    };
    for (const std::string strService : {"Nat", "Lfw", "Nfw"})
    {
        Do(strService + ".ApplyConfig");
    }
    expectRules();
    EXPECT_EQ(TakeRuns("modprobe"), 4);

    Stop();
    EXPECT_EQ(List("-S"), szEMPTY_FILTER);
    EXPECT_EQ(List("-t nat -S | grep -v '^-P'"), "");
    EXPECT_EQ(TakeRuns("modprobe -r"), 22);
    Start();
    // Nothing is applied after the restart: the rules have to come from what was stored.
    expectRules();
    EXPECT_EQ(Ask("Lfw.ConfigModifiedStatus"), "No");
}

TEST_F(CNatFwComponentTest, TellsOtherServicesWhomTheLocalFirewallLetsIn)
{
    AddNetwork("Lan", "lan1", "192.168.10.5");
    Start();
    const CSocketAddr unit("192.168.10.5", 5060);
    const auto admits = [&](const char* pszSource, uint8_t uProtocol = IPPROTO_UDP) {
        return CLocalFirewall::Instance()->Admits(uProtocol, CSocketAddr(pszSource, 5060), unit);
    };
    EXPECT_TRUE(admits("10.0.0.1"));

    AddRule("Lfw.LocalRules", "SourceAddress=10.0.0.1");
    AddRule("Lfw.LocalRules", "SourceAddress=10.0.0.0/8 Action=Reject");
    AddRule("Lfw.LocalRules", "Protocol=Udp DestinationPort=5061 Action=Drop");
    AddRule("Lfw.LocalRules", "Protocol=Udp DestinationPort=5060 Action=Drop");
    EXPECT_TRUE(admits("10.0.0.2")); // Nothing is in force yet.
    Do("Lfw.ApplyConfig");
    EXPECT_TRUE(admits("10.0.0.1"));
    EXPECT_FALSE(admits("10.0.0.2", IPPROTO_TCP));
    // Over UDP to port 5060 this source passes by the rule for 5061 and meets the one for 5060;
    // over TCP it meets none, and the policy accepts it.
    EXPECT_FALSE(admits("11.0.0.1"));
    EXPECT_TRUE(admits("11.0.0.1", IPPROTO_TCP));
    // By protocol and port the rule for 5060 would drop both of these, but neither the unit's own
    // address nor one of IPv6 is held to it.
    EXPECT_TRUE(admits("192.168.10.5")); // The unit itself.
    EXPECT_TRUE(admits("2001:db8::1"));

    Do("Lfw.DefaultPolicy=Drop");
    Do("Lfw.ApplyConfig");
    EXPECT_FALSE(admits("11.0.0.1", IPPROTO_TCP));
    Stop();
    EXPECT_TRUE(admits("11.0.0.1"));
}

TEST_F(CNatFwComponentTest, AFullTableCostsOneFlushARunForEachRuleAndOneListing)
{
    Start();
    Do("Lfw.DefaultPolicy=Drop");
    Do("Lfw.ApplyConfig");
    for (int n = 1; n <= nMAX_RULES; ++n)
    {
        AddRule("Lfw.LocalRules", "Protocol=Tcp DestinationPort=" + std::to_string(n));
    }
    TakeRuns();
    Do("Lfw.ApplyConfig");
    // CountRuns comes first because TakeRuns empties the log. The total is 23: the flush, 20 rules
    // and 2 more.
    EXPECT_EQ(CountRuns("-F"), 1);
    EXPECT_EQ(TakeRuns(), 1 + nMAX_RULES + 2); // And the policy, and the change from the old rules to them.

    // A listing lasts for five seconds, which a busy machine may need.
    const auto begin = std::chrono::steady_clock::now();
    const std::string strStatus = Ask("Lfw.LocalRulesStatus");
    EXPECT_EQ(std::ranges::count(strStatus, ';'), nMAX_RULES);
    // One listing, and one more for each full five seconds that asking took: after 12 seconds up
    // to 3 are allowed.
    EXPECT_LE(TakeRuns(), 1 + (std::chrono::steady_clock::now() - begin) / std::chrono::seconds(5));

    EXPECT_EQ(Ask("Lfw.InsertRule") + Ask("Lfw.LocalRules[Priority=1].Insert=Insert"),
              "CsbErrTableFullCsbErrTableFull");
    EXPECT_EQ(Ask("Lfw.ConfigModifiedStatus"), "No");
}

TEST_F(CNatFwComponentTest, FollowsANetworkInEveryFormThatNamesIt)
{
    Start();
    const std::pair<std::string, const char*> aCASES[] = {
        {"Lfw.LocalRules", "SourceAddress=Wan/"},
        {"Lfw.LocalRules", "DestinationAddress=Wan"},
        {"Nfw.NetworkRules", "DestinationAddress=Wan/"},
        {"Nat.SNatRules", "SourceAddress=Wan NewAddress=1.1.1.1"},
        {"Nat.DNatRules", "DestinationAddress=Wan/ NewAddress=1.1.1.1"},
        {"Nat.DNatRules", "NewAddress=Wan:80"},
    };
    for (const auto& [strTable, pszSettings] : aCASES)
    {
        SCOPED_TRACE(strTable + ' ' + pszSettings);
        AddRule(strTable, pszSettings);
        // Applied before the network exists, so its coming and going alone have to change the
        // rules.
        Do(strTable.substr(0, 4) + "ApplyConfig");
        AddNetwork("Wan", "lan0", "10.0.0.2");
        EXPECT_NE(Ask(strTable + "Status").find("10.0.0."), std::string::npos);
        RemoveNetwork("Wan");
        EXPECT_EQ(Ask(strTable + "Status"), "");
        Do(strTable + ".DeleteAllRows");
    }
}

TEST_F(CNatFwComponentTest, WhatWasAppliedFollowsItsNetworksWhileEditsWait)
{
    Start();
    AddRule("Nat.SNatRules", "NewAddress=Wan");
    AddRule("Lfw.LocalRules", "SourceAddress=Wan/ Action=Reject");
    Do("Nat.ApplyConfig");
    Do("Lfw.ApplyConfig");
    // The edits from here on are left pending. When the network appears, the rules as applied have
    // to be filled in: with the network's address, the deleted row and the old policy.
    Do("Nat.SNatRules[Priority=1].NewAddress=1.1.1.1");
    Do("Lfw.LocalRules.DeleteAllRows");
    Do("Lfw.DefaultPolicy=Drop");
    AddNetwork("Wan", "lan0", "10.0.0.2");
    EXPECT_EQ(Ask("Nat.SNatRulesStatus"), "1,,,,,All,10.0.0.2;");
    EXPECT_EQ(Ask("Lfw.LocalRulesStatus"), "1,10.0.0.0/24,,,,All,Reject;");
    EXPECT_EQ(List("-S INPUT | head -n 1"), "-P INPUT ACCEPT\n");
}

TEST_F(CNatFwComponentTest, ARollbackTakesBackWhatAFailedApplyHasDone)
{
    Start();
    AddRule("Lfw.LocalRules", "Action=Reject");
    Do("Lfw.ApplyConfig");
    Do("Lfw.LocalRules[Priority=1].Action=Drop");
    Do("Lfw.DefaultPolicy=Drop");
    // Refuses just the change of the policy, so the apply fails when it may already have replaced
    // the rule; the rollback has to put Reject back into the kernel.
    PlayIptables("case \"$*\" in *'-P INPUT DROP') exit 1 ;; esac");
    EXPECT_EQ(Ask("Lfw.ApplyConfig"), "CsbErrFailed");
    Do("Lfw.RollbackConfig");
    EXPECT_EQ(Column("Lfw.LocalRulesStatus", "Action"), "Reject;");
}

TEST_F(CNatFwComponentTest, APartialResetOpensTheRescueNetworkOnce)
{
    AddNetwork("Rescue", "lan0", "192.168.0.1");
    Start();
    Do("Lfw.DefaultPolicy=Drop");
    // Of the rules here that name the rescue network, one drops, one is disabled and one is for
    // TCP alone. The reset may take none of them for the opening it has to make.
    AddRule("Lfw.LocalRules", "SourceAddress=Rescue/ DestinationAddress=Rescue Action=Drop");
    AddRule("Nat.SNatRules", "NewAddress=1.1.1.1");
    AddRule("Nat.SNatRules", "NewAddress=2.2.2.2");
    AddRule("Nat.SNatRules", "SourceAddress=Rescue/ NewAddress=Rescue Activation=Disable");
    AddRule("Nat.DNatRules", "DestinationAddress=Rescue/ NewAddress=Rescue Protocol=Tcp");
    Do("Lfw.ApplyConfig");
    Do("Nat.ApplyConfig");
    // This pending deletion is lost with the reset, and the Drop rule stays in force, while the
    // pending row of Nfw survives: hence "NoYes".
    Do("Lfw.LocalRules.DeleteAllRows");
    Do("Nfw.InsertRule");

    // In the second round the NAT rules of the first are still there and must not be doubled,
    // while the local rule has been disabled and has to take effect again.
    for (int n = 0; n < 2; ++n)
    {
        PressPartialReset();
        EXPECT_EQ(Column("Lfw.LocalRulesStatus", "Action"), "Accept;Drop;");
        EXPECT_EQ(Column("Nat.SNatRulesStatus", "NewAddress"), "192.168.0.1;1.1.1.1;2.2.2.2;");
        EXPECT_EQ(Column("Nat.DNatRulesStatus", "Protocol"), "All;Tcp;");
        EXPECT_EQ(Ask("Lfw.ConfigModifiedStatus") + Ask("Nfw.ConfigModifiedStatus"), "NoYes");
        Do("Lfw.LocalRules[Priority=1].Activation=Disable");
        Do("Lfw.ApplyConfig");
    }
}

TEST_F(CNatFwComponentTest, APartialResetOpensTheRescueNetworkThoughTheTablesAreFull)
{
    AddNetwork("Rescue", "lan0", "192.168.0.1");
    Start();
    for (const auto& [pszTable, pszRule] :
         {std::pair("Lfw.LocalRules", "Action=Drop"), std::pair("Nat.DNatRules", "NewAddress=1.1.1.1")})
    {
        AddRule(pszTable, pszRule);
        // AddRule has made one row; 19 more that are not activated fill the table without showing
        // in the status.
        for (int n = 1; n < nMAX_RULES; ++n)
        {
            Do(std::string(pszTable, 4) + (*pszTable == 'L' ? "InsertRule" : "InsertDestinationRule"));
        }
    }
    Do("Lfw.ApplyConfig");
    Do("Nat.ApplyConfig");
    const std::string strTables = Ask("Lfw.LocalRules") + Ask("Nat.DNatRules");

    PressPartialReset();
    EXPECT_EQ(Column("Lfw.LocalRulesStatus", "Action"), "Accept;Drop;");
    EXPECT_EQ(Column("Nat.DNatRulesStatus", "NewAddress"), "192.168.0.1;1.1.1.1;");
    // The opening is in force without a row of its own; the full tables stay as they were.
    EXPECT_EQ(Ask("Lfw.LocalRules") + Ask("Nat.DNatRules"), strTables);

    // Now there is room for a row, and the opening must still appear once.
    Do("Lfw.LocalRules[Priority=20].Delete=Delete");
    Do("Lfw.ApplyConfig");
    PressPartialReset();
    EXPECT_EQ(Column("Lfw.LocalRulesStatus", "Action"), "Accept;Drop;");
}

TEST_F(CNatFwComponentTest, AProgramThatIsKilledLeavesTheEditsPendingAndHoldsNoModule)
{
    Start();
    AddRule("Lfw.LocalRules", {});
    PlayIptables("case \"$*\" in *'-i lo -j ACCEPT') kill -KILL $$ ;; esac");
    EXPECT_EQ(Ask("Lfw.ApplyConfig"), "CsbErrFailed");
    EXPECT_EQ(Ask("Lfw.ConfigModifiedStatus"), "Yes");
    // The script logs before it is killed, so the attempts themselves are counted, six in all.
    EXPECT_EQ(TakeRuns("-i lo -j ACCEPT"), 6);
    EXPECT_EQ(List("-S INPUT | head -n 1"), "-P INPUT ACCEPT\n");

    // One rule that is refused does not hold up the others, but who has written it is told.
    AddRule("Lfw.LocalRules", "Action=Reject");
    AddRule("Lfw.LocalRules", "Action=Drop");
    // Of the three rules the second is refused: the apply reports the failure, yet the first and
    // the third are in force.
    PlayIptables("case \"$*\" in *REJECT) exit 1 ;; esac");
    EXPECT_EQ(Ask("Lfw.ApplyConfig"), "CsbErrFailed");
    EXPECT_EQ(Column("Lfw.LocalRulesStatus", "Action"), "Accept;Drop;");

    Do("Lfw.LocalRules.DeleteAllRows");
    Do("Lfw.ApplyConfig");
    EXPECT_EQ(List("-S"), szEMPTY_FILTER);
}

TEST_F(CNatFwComponentTest, FiltersOnAKernelThatCanOnlyTellWhatIsEstablished)
{
    PlayIptables("case \"$*\" in *CT*|*connmark*|*u32*) exit 2 ;; esac");
    Start();
    AddRule("Lfw.LocalRules", "Action=Drop");
    Do("Lfw.ApplyConfig");
    // The rule for established connections follows at once on the policy and the jump to
    // AutoInput; the one with connmark and u32, otherwise third, is missing.
    EXPECT_EQ(List("-S INPUT | sed -n 3p"), "-A INPUT -m state --state RELATED,ESTABLISHED -j ACCEPT\n");
    EXPECT_EQ(Column("Lfw.LocalRulesStatus", "Action"), "Drop;");
}

TEST_F(CNatFwComponentTest, NeverClosesTheLinkToTheServerOfItsFiles)
{
    m_board.Write("/etc/.nfs", "");
    InitializeVornStorage(true, false);
    Start();
    AddRule("Lfw.LocalRules", "Action=Reject");
    Do("Lfw.ApplyConfig");
    // The log reaches back to before the start, so the policy must not have been set to DROP even
    // for a moment.
    EXPECT_EQ(CountRuns("INPUT DROP"), 0);
    EXPECT_EQ(List("-S INPUT | tail -n 1"), "-A INPUT -i eth0 -j ACCEPT\n");
    Stop();
    std::filesystem::remove(RootedPath("/etc/.nfs"));
    // Set up again without the file, so that the next test does not find the storage of this one.
    InitializeVornStorage(true, false);
}

} // namespace JxTech
