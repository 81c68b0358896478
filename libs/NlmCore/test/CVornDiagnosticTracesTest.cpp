/*
 * Tests the two operator settings through what they cause: the level masks, the lines that reach
 * syslog, the trace nodes of the libraries and the events. The fixture listens with a syslog
 * handler, which hears lines as they are queued, so no server is needed. The settings object is
 * shared by the whole process, so each test has to leave it as it was.
 */
#include "NlmCore/CVornDiagnosticTraces.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Events/INotificationEvents.h"
#include "NlmCore/NlmCoreSyslog.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace JxTech
{

namespace
{

constexpr uint32_t uALL = 0xFFFFFFFF;

class CVornDiagnosticTracesTest : public testing::Test
{
protected:
    CVornDiagnosticTracesTest()
    {
        NlmCoreRegisterSyslogHanlder(
            [](void* pOpaque, std::string_view line) {
                const size_t uNumber = line.find('['); // It counts on from test to test.
                // Cuts the number with its brackets and the space behind it, 7 characters: "Cdr
                // [0000] on 1" becomes "Cdr on 1".
                static_cast<std::vector<std::string>*>(pOpaque)->push_back(std::string(line).erase(uNumber, 7));
            },
            &m_vecLines);
    }
    ~CVornDiagnosticTracesTest() override
    {
        // Back to the defaults for the next test. The handler goes too, before the vector that it
        // fills is destroyed.
        m_rTraces.SetDiagnosticTracesEnable(false);
        m_rTraces.SetDiagnosticTracesFilter("");
        NlmCoreRegisterSyslogHanlder(nullptr, nullptr);
    }

    CVornDiagnosticTraces& m_rTraces = *CVornDiagnosticTraces::Instance();
    std::vector<std::string> m_vecLines;
};

TEST_F(CVornDiagnosticTracesTest, ReadsTheFilter)
{
    struct SCase
    {
        const char* pszFilter;
        EJxPackageId eId;
        uint32_t uMask;
    };
    // 85 has a row in the package table but no enumerator; 30 has neither.
    constexpr auto eCAS_PROV = static_cast<EJxPackageId>(85);
    constexpr auto eUNNAMED = static_cast<EJxPackageId>(30);
    // A filter leaves packages that it does not name at every level, and so does an incomplete
    // pair such as "180=". A level that does not exist, 33 or -1, silences the package. Number 620
    // reaches two of its packages here, and "x" reads as 0, the number of the packages without
    // one.
    constexpr SCase astCASES[] = {
        {"", ePACKAGE_CDR, uALL},
        {"180=1", ePACKAGE_CDR, 0x3F},
        {"180=1", ePACKAGE_UNIT, uALL},
        {"180=3", ePACKAGE_CDR, 45},
        {"180=32", ePACKAGE_CDR, 0x20},
        {"180=33", ePACKAGE_CDR, 0},
        {"180=-1", ePACKAGE_CDR, 0},
        {"620=8", ePACKAGE_MIPT_PROV, 0x38},
        {"620=8", eCAS_PROV, 0x38},
        {" 110 =  4,,180 = 16 ", ePACKAGE_CDR, 0x30},
        {"180=4 180=2", ePACKAGE_CDR, 0x3E},
        {"rubbish 180=4", ePACKAGE_CDR, 0x3C},
        {"180==, 110=4", ePACKAGE_CDR, uALL},
        {"180==, 110=4", ePACKAGE_CALL_MANAGER, 0x3C},
        {"x=0", eUNNAMED, 0},
        {"x=0", ePACKAGE_CDR, uALL},
        {"180=", ePACKAGE_CDR, uALL},
    };
    for (const SCase& rstCase : astCASES)
    {
        m_rTraces.SetDiagnosticTracesFilter(rstCase.pszFilter);
        // While the traces are off the filter is stored, but the mask stays zero.
        EXPECT_EQ(0u, m_rTraces.GetPackageTracesLevelMask(rstCase.eId));
        m_rTraces.SetDiagnosticTracesEnable(true);
        EXPECT_EQ(rstCase.uMask, m_rTraces.GetPackageTracesLevelMask(rstCase.eId))
            << '"' << rstCase.pszFilter << "\" " << rstCase.eId;
        m_rTraces.SetDiagnosticTracesEnable(false);
    }
}

TEST_F(CVornDiagnosticTracesTest, SendsOnlyWhatTheOperatorWants)
{
    // Counts the evaluated arguments: the lines that are off must not raise it, so the first line
    // sent says 1.
    unsigned uEvaluated = 0;
    VornDiagnosticTrace(ePACKAGE_CDR, eTRACE_ERROR, "off %u", ++uEvaluated);
    // Level 8 gives the mask 0x38, which leaves out eTRACE_INFO, 0x04, and holds eTRACE_ERROR,
    // 0x10.
    m_rTraces.SetDiagnosticTracesFilter("180=8");
    m_rTraces.SetDiagnosticTracesEnable(true);
    VornDiagnosticTrace(ePACKAGE_CDR, eTRACE_INFO, "off %u", ++uEvaluated);
    VornDiagnosticTrace(ePACKAGE_CDR, eTRACE_ERROR, "on %u", ++uEvaluated);
    VornDiagnosticTrace(static_cast<EJxPackageId>(30), eTRACE_DEBUG, "on %u", ++uEvaluated);
    EXPECT_EQ((std::vector<std::string>{"<187>syslog: Cdr on 1", "<191>syslog: unknown on 2"}), m_vecLines);
}

TEST_F(CVornDiagnosticTracesTest, SendsTheFrameworksLinesWhileUnitTraces)
{
    // The framework's level 0x004 becomes an error in syslog, hence the 187 below: 184 + 3.
    const auto trace = [] { JxTraceLine(0x004, nullptr, "framework"); };
    trace();
    m_rTraces.SetDiagnosticTracesEnable(true);
    trace();
    // Silences Unit alone. The traces stay on, yet the framework's lines stop, so only the second
    // call is heard.
    m_rTraces.SetDiagnosticTracesFilter("680=0");
    trace();
    ASSERT_EQ(1u, m_vecLines.size());
    EXPECT_TRUE(m_vecLines[0].starts_with("<187>syslog: system ")) << m_vecLines[0];
    EXPECT_TRUE(m_vecLines[0].ends_with("framework")) << m_vecLines[0];
}

TEST_F(CVornDiagnosticTracesTest, LetsALibraryTraceWhileItsPackageDoes)
{
    SJxTraceNode stMikey;
    JxTraceRegisterNode(&g_stTraceRoot, &stMikey, "Mikey");
    // Cleared, so that only the settings can turn the node on.
    stMikey.m_uLevels = 0;
    const auto isOn = [&] { return stMikey.IsOn(0x100); };
    m_rTraces.SetDiagnosticTracesEnable(true);
    EXPECT_TRUE(isOn());
    // Mikey has filter number 0, so its own package is now silent while Unit still traces.
    m_rTraces.SetDiagnosticTracesFilter("0=0");
    EXPECT_FALSE(isOn());
    // The other way round: Mikey's package traces again, but Unit does not, and the library needs
    // both.
    m_rTraces.SetDiagnosticTracesFilter("680=0");
    EXPECT_FALSE(isOn());
    // The node lives on the stack and must leave the tree before the test returns.
    JxTraceUnregisterNode(&g_stTraceRoot, &stMikey);
}

TEST_F(CVornDiagnosticTracesTest, TellsOfEachChangeOnce)
{
    struct SListener : INotificationEvents
    {
        void EvDiagnosticTracesEnableChangedA(bool bEnabled) override { m_strHeard += bEnabled ? "on " : "off "; }
        void EvDiagnosticTracesFilterChangedA(const CString& rstrFilter) override { m_strHeard += rstrFilter + ' '; }
        CString m_strHeard;
    } listener;
    CRunner runner;
    auto& rDispatcher = GetEventDispatcher<CNotificationEventDispatcher>();
    rDispatcher.RegisterListener(&listener, runner.GetThread());
    m_rTraces.SetDiagnosticTracesEnable(true);
    // Sets the same value again, which must raise no event; so does the second filter below.
    m_rTraces.SetDiagnosticTracesEnable(true);
    m_rTraces.SetDiagnosticTracesFilter("180=8");
    m_rTraces.SetDiagnosticTracesFilter("180=8");
    m_rTraces.SetDiagnosticTracesEnable(false);
    // Taken off on the thread that hears the events; the text below expects those raised before to
    // have arrived by then.
    runner.Run([&] { rDispatcher.UnregisterListener(&listener); });
    EXPECT_EQ("on 180=8 off ", listener.m_strHeard);
}

} // namespace

} // namespace JxTech
