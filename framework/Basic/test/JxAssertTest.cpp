/*
 * Checks that a failed JX_ASSERT traces its message and the call stack, and that steps of the
 * failure can be replaced or silenced through the handler setters. The fixture keeps the trace
 * lines in memory, and the tests compare them with the expected text.
 */
#include "Basic/JxAssert.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/test/CTraceLines.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

class JxAssertTest : public testing::Test
{
protected:
    // m_lines is built before this body runs, and that resets the trace tree; nodes registered
    // earlier would be lost.
    JxAssertTest()
    {
        InitializeJxAssert();
        JxTraceRegisterNode(&g_stTraceRoot, &g_stAssert, "Assert");
        JxTraceRegisterNode(&g_stTraceRoot, &g_stAllTracesNode, "All");
    }
    ~JxAssertTest() override { FinalizeJxAssert(); }

    CTraceLines m_lines;
};

TEST_F(JxAssertTest, TracesTheCheckAndItsCallers)
{
    // The failing check must stay on the very next line, as its line number is compared.
    const unsigned uLine = __LINE__ + 1;
    EXPECT_FALSE(JX_ASSERT(1 + 1 == 3));
    EXPECT_TRUE(JX_ASSERT(1 + 1 == 2));

    // A message, the start, at least one frame and the end; also guards the indexes below.
    ASSERT_GT(m_lines.Get().size(), 3u);
    EXPECT_EQ(CTraceLines::GetMessage(m_lines.Get()[0]),
              "Assertion Failed (1 + 1 == 3)  [" + std::to_string(uLine) + "]JxAssertTest.cpp");
    EXPECT_TRUE(m_lines.Get()[1].find("Start dumping call stack") != std::string::npos);
    EXPECT_TRUE(m_lines.Get().back().ends_with("|End dumping call stack\n"));
    const auto it = std::ranges::find_if(
        m_lines.Get(), [](const std::string& rstr) { return rstr.find("testing::Test::Run()") != std::string::npos; });
    EXPECT_NE(it, m_lines.Get().end()) << "readable names of the callers";
}

TEST_F(JxAssertTest, ShowsWhatIsMissing)
{
    // Without the call stack the message is the last line, where the loop looks for it.
    JxAssertSetCallStackTraceHandler(nullptr);
    struct SCase
    {
        const char* pszExpression;
        int nError;
        const char* pszMessage;
        const char* pszFile;
        const char* pszLine;
    };
    constexpr SCase astCASES[] = {
        {"a", 5, nullptr, nullptr, "Assertion Failed (errno == 5)  [7]unknown file"},
        {nullptr, 0, "message", "File.cpp", "Assertion Failed (?) message [7]File.cpp"},
    };
    for (const SCase& rstCase : astCASES)
    {
        JxAssertFailed(rstCase.pszExpression, rstCase.nError, rstCase.pszMessage, rstCase.pszFile, 7);
        EXPECT_EQ(CTraceLines::GetMessage(m_lines.Get().back()), rstCase.pszLine);
    }
}

TEST_F(JxAssertTest, EachStepCanBeReplacedAndSilenced)
{
    int nCalls = 0;
    const SAssertFinalBehaviorHandler stFinal = {[](void* pOpaque) { ++*static_cast<int*>(pOpaque); }, &nCalls};
    JxAssertSetFinalBehaviorHandler(&stFinal);

    const SAssertTraceHandler stFormer = JxAssertSetTraceHandler(nullptr);
    EXPECT_NE(stFormer.m_pfn, nullptr);
    JX_ASSERT(false);
    EXPECT_EQ(nCalls, 1);
    EXPECT_NE(m_lines.Get().at(0).find("Start dumping call stack"), std::string::npos);

    const size_t uLines = m_lines.Get().size();
    // Without a function the whole failure is silent: the final step does not run again either, so
    // nCalls stays 1.
    const SAssertFailHandler stSilent = {nullptr, &nCalls};
    JxAssertSetFailHandler(&stSilent);
    JX_ASSERT(false);
    EXPECT_EQ(nCalls, 1);
    EXPECT_EQ(m_lines.Get().size(), uLines);
}

} // namespace
