/*
 * Checks how the modules of the stack are brought up and taken down: in table order, back in
 * reverse order after a failure, and counted over several users.
 */
#include "SipStartup/CSipStackInitializer.h"

#include "SipStartup/SipTraceNodes.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

std::string g_log;

// The name is a template parameter, so the lambdas capture nothing and convert to plain function
// pointers. Starting logs the letter, finalizing logs it behind a '-', and '!' fails.
template <char cNAME>
constexpr SSipModule MakeModule(bool bFinalizer = true)
{
    return {"Module", [] { g_log += cNAME; return cNAME == '!' ? resFE_TIMEOUT : resS_OK; },
            bFinalizer ? +[] { g_log += '-'; g_log += cNAME; } : nullptr};
}

unsigned CountNodes(const SJxTraceNode& rstNode)
{
    unsigned uCount = 1;
    for (const SJxTraceNode* pst = rstNode.m_pstFirstChild; pst != nullptr; pst = pst->m_pstNextSibling)
    {
        uCount += CountNodes(*pst);
    }
    return uCount;
}

TEST(CSipStackInitializer, TakesBackWhatWasUpWhenAModuleFails)
{
    constexpr SSipModule astMODULES[] = {MakeModule<'a'>(), {"Nothing"},       MakeModule<'b'>(false),
                                         MakeModule<'c'>(), MakeModule<'!'>(), MakeModule<'d'>()};
    g_log.clear();
    EXPECT_EQ(resFE_TIMEOUT, CSipStackInitializer::InitializeModules(astMODULES));
    // The empty entry is passed over and 'd' is never reached. Going back, the failed '!' is not
    // finalized, 'b' has no finalizer, and 'c' goes before 'a'.
    EXPECT_EQ("abc!-c-a", g_log);
}

TEST(CSipStackInitializer, CountsItsUsersAndStartsAnew)
{
    for (unsigned u = 0; u < 2; ++u)
    {
        ASSERT_EQ(resS_OK, CSipStackInitializer::Initialize());
        ASSERT_EQ(resS_OK, CSipStackInitializer::Initialize());
        EXPECT_EQ(128u, CountNodes(g_stSipStack));
        CSipStackInitializer::Finalize();
        // One user is left, so the nodes must still be there.
        EXPECT_TRUE(JxTraceEnableNode("/SipStack/SipCoreSvc/CSipSymmetricUdpSvc/FeatureECOM", false));
        CSipStackInitializer::Finalize();
        EXPECT_FALSE(JxTraceEnableNode("/SipStack", false));
        // The surplus call must not upset the count, or the second round would fail.
        CSipStackInitializer::Finalize(); // One too many.
    }
}

} // namespace

} // namespace JxTech
