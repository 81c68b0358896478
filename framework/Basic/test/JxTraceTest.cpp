/*
 * Checks how trace calls become lines: which fields a line has, how it is cut, which nodes and
 * levels let it through and which output handlers receive it. The fixture registers a node under
 * the global root, and the tests trace through it and read the lines back from m_lines. Handlers,
 * fields and levels are set through global functions, so the order of the calls within a test
 * decides what each line looks like.
 */
#include "Basic/JxTrace.h"

#include "Basic/test/CTraceLines.h"

#include <cerrno>
#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

class JxTraceTest : public testing::Test
{
protected:
    JxTraceTest() { JxTraceRegisterNode(&g_stTraceRoot, &m_stNode, "Node"); }

    CTraceLines m_lines;
    SJxTraceNode m_stNode;
};

std::string GetThreadField()
{
    char szThread[17];
    snprintf(szThread, sizeof(szThread), "%lX", pthread_self());
    return szThread;
}

TEST_F(JxTraceTest, LineHoldsItsFieldsInOrder)
{
    // The handlers return how many characters they wrote. The copy adds no null, so that count
    // alone marks the end.
    JxTraceSetSysTimeFormatHandler(
        [](char* pszBuffer, size_t uRoom) { return std::string("1234").copy(pszBuffer, uRoom); });
    JxTrace2(nullptr, m_stNode, "%s", "x");
    JxTraceSetTimeFormatHandler(
        [](char* pszBuffer, size_t uRoom) { return std::string("now ").copy(pszBuffer, uRoom); });
    JxTraceEnableAllFields();
    // Only the first 15 characters of the host name appear in the line.
    JxTraceSetHostNameField("host.example.org.more");
    JxTrace2(nullptr, m_stNode, "x");
    JxTraceDisableAllFields();
    JxTrace2(nullptr, m_stNode, "x");

    char szProcess[9];
    snprintf(szProcess, sizeof(szProcess), "%X", getpid());
    ASSERT_EQ(m_lines.Get().size(), 3u);
    EXPECT_EQ(m_lines.Get()[0], "<10> |2|||" + GetThreadField() + "|1234|1|x\n");
    EXPECT_EQ(m_lines.Get()[1],
              "<10> now host.example.or |2||" + std::string(szProcess) + "|" + GetThreadField() + "|1234|2|x\n");
    // With all fields off, the seven separators stay, so the message keeps its place.
    EXPECT_EQ(m_lines.Get()[2], "|||||||x\n");
}

TEST_F(JxTraceTest, LevelGivesPriorityAndDigit)
{
    struct SCase
    {
        uint32_t uMask;
        const char* pszStart;
    };
    // The priority is 8 plus the level, up to 15: bit 0 gives 8, and bits 7 and above give 15. The
    // digit stops at 9, which also stands for a mask of several bits such as 0x3.
    constexpr SCase astCASES[] = {
        {0x1, "<8> |0||"},
        {0x80, "<15> |7||"},
        {0x100, "<15> |8||"},
        {0x200, "<15> |9||"},
        {0x10000, "<15> |9||"},
        {0x3, "<15> |9||"},
        {uJX_TRACE_ALL_LEVELS, "<15> |9||"},
    };
    for (const SCase& rstCase : astCASES)
    {
        JxTrace(rstCase.uMask, nullptr, m_stNode, "x");
        EXPECT_TRUE(m_lines.Get().back().starts_with(rstCase.pszStart)) << m_lines.Get().back();
    }
}

TEST_F(JxTraceTest, MessageIsCutToTheLineWhateverItsLength)
{
    constexpr size_t uLONGEST_LINE = 511;
    JxTraceDisableAllFields();
    // Seven separators, 503 characters and the line end make 511, the longest line. From 504 on
    // the message loses its end, but the line end stays.
    for (size_t uLength : {0, 1, 502, 503, 504, 505, 506, 507, 2000})
    {
        const std::string strMessage(uLength, 'x');
        JxTrace2(nullptr, m_stNode, "%s", strMessage.c_str());
        EXPECT_EQ(m_lines.Get().back(), ("|||||||" + strMessage).substr(0, uLONGEST_LINE - 1) + "\n");
    }
}

TEST_F(JxTraceTest, SilentCallDoesNothing)
{
    int nEvaluated = 0;
    JxTraceDisableNode("/Node", false);
    // The increment shows whether the arguments are evaluated: a silent call must skip them too.
    JxTrace2(nullptr, m_stNode, "%d", ++nEvaluated);
    // The node is on again, so the next call is silenced by its level alone.
    JxTraceEnableNode("/Node", false);
    JxTraceDisableNodeLevel("/Node", 0x4, false);
    JxTrace2(nullptr, m_stNode, "%d", ++nEvaluated);
    EXPECT_EQ(nEvaluated, 0);
    EXPECT_TRUE(m_lines.Get().empty());

    JxTrace1(nullptr, m_stNode, "x");
    EXPECT_TRUE(m_lines.Get().back().ends_with("|1|x\n")) << "silent calls must not count";
}

TEST_F(JxTraceTest, KeepsTheErrorNumber)
{
    // The handler spoils errno on purpose; the trace call has to restore the value it found.
    JxTraceSetOutputHandler([](uint32_t, const void*, const char*, size_t) { errno = EBADF; });
    errno = ENOENT;
    JxTrace2(nullptr, m_stNode, "x");
    EXPECT_EQ(errno, ENOENT);
}

TEST_F(JxTraceTest, NullFormatterGivesEmptyLines)
{
    JxTraceSetFormatHandler(nullptr);
    JxTrace2(nullptr, m_stNode, "x");
    ASSERT_EQ(m_lines.Get().size(), 1u);
    // The output handler is still called, but even the line end is missing.
    EXPECT_EQ(m_lines.Get()[0], "");
    EXPECT_EQ(JxTraceSetFormatHandler(nullptr), nullptr);
}

TEST_F(JxTraceTest, DumpsBytesInLinesOfSixteen)
{
    // 0x7F, 0 and 0xFF are shown as dots, while the space stays a space.
    const char acDATA[] = "ABCDEFGHIJKLMNO\x7F\x00z \xFF";
    JxTraceHex(0x4, nullptr, m_stNode, acDATA, 20, "Received %d:", 20);
    // Without bytes and without a heading no line comes out, so the count below is 3.
    JxTraceHex(0x4, nullptr, m_stNode, acDATA, 0, nullptr);
    ASSERT_EQ(m_lines.Get().size(), 3u);
    EXPECT_EQ(CTraceLines::GetMessage(m_lines.Get()[0]), "Received 20:");
    EXPECT_EQ(CTraceLines::GetMessage(m_lines.Get()[1]),
              "0000 41 42 43 44 45 46 47 48 49 4A 4B 4C 4D 4E 4F 7F ABCDEFGHIJKLMNO.");
    // Twelve bytes are missing in this line: 12 * 3 = 36 spaces replace their hex digits and 12
    // their characters.
    EXPECT_EQ(CTraceLines::GetMessage(m_lines.Get()[2]),
              "0010 00 7A 20 FF " + std::string(36, ' ') + ".z ." + std::string(12, ' '));
}

TEST_F(JxTraceTest, FindsNodesByPath)
{
    SJxTraceNode stChild;
    SJxTraceNode stGrandchild;
    JxTraceRegisterNode(&m_stNode, &stChild, "Child");
    JxTraceRegisterNode(&stChild, &stGrandchild, "Grandchild");
    // Leaves just 0x40, a value that tells this node from its parents and from the 0 of a path
    // that is not found.
    JxTraceDisableNodeLevel("/Node/Child/Grandchild", ~0x40u, false);

    struct SCase
    {
        const char* pszPath;
        uint32_t uLevels;
    };
    // One slash at the end is accepted. Otherwise names must match whole and in case, and an empty
    // name between two slashes finds nothing.
    constexpr SCase astCASES[] = {
        {"/Node/Child/Grandchild", 0x40},
        {"/Node/Child/Grandchild/", 0x40},
        {"/", uJX_TRACE_ALL_LEVELS},
        {"Node", 0},
        {"/node", 0},
        {"/Nod", 0},
        {"/Node2", 0},
        {"/Node//Child", 0},
        {"", 0},
        {nullptr, 0},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(JxTraceGetNodeLevels(rstCase.pszPath), rstCase.uLevels) << (rstCase.pszPath ?: "null");
    }
}

TEST_F(JxTraceTest, NewNodeTakesItsParentsLevelsAndLeavesWithIt)
{
    SJxTraceNode stChild;
    SJxTraceNode stSibling;
    JxTraceDisableNodeLevel("/Node", ~0x5u, false);
    JxTraceDisableNode("/Node", false);
    EXPECT_TRUE(JxTraceRegisterNode(&m_stNode, &stChild, "Child"));
    EXPECT_TRUE(JxTraceRegisterNode(&m_stNode, &stSibling, "Sibling"));
    EXPECT_EQ(stChild.m_uLevels, 0x5u);
    // The levels come from the parent, but not its disabled state.
    EXPECT_TRUE(stChild.m_bEnabled);

    // Once more changes nothing for the others.
    EXPECT_TRUE(JxTraceRegisterNode(&m_stNode, &stChild, "Child"));
    EXPECT_EQ(JxTraceGetNodeLevels("/Node/Sibling"), 0x5u);

    // The child hangs below m_stNode, not directly below the root, so this is refused.
    EXPECT_FALSE(JxTraceUnregisterNode(&g_stTraceRoot, &stChild));
    EXPECT_TRUE(JxTraceUnregisterNode(&g_stTraceRoot, &m_stNode));
    // Removing the parent disables the nodes below it as well.
    EXPECT_FALSE(stChild.m_bEnabled);
    EXPECT_FALSE(stSibling.m_bEnabled);
    EXPECT_FALSE(JxTraceEnableNode("/Node", false));
}

TEST_F(JxTraceTest, MaxLevelReachesUpToItsBit)
{
    JxTraceDisableLevel(uJX_TRACE_ALL_LEVELS);
    JxTraceEnableNodeMaxLevels("/Node", 8, false);
    // 8 is bit 3, so bits 0 to 3 are on. The global levels stay at 0.
    EXPECT_EQ(JxTraceGetNodeLevels("/Node"), 0xFu);
    EXPECT_EQ(JxTraceGetLevels(), 0u);
    JxTraceEnableMaxLevels(0xFFFFFFFF);
    EXPECT_EQ(JxTraceGetLevels(), 0x1FFFDu);
}

// The context is the counter. The three handlers add 1, 10 and 100, so the sum tells which of them
// ran: 11 means the first and the second.
void CountFirst(uint32_t, const void* pContext, const char*, size_t)
{
    ++*static_cast<int*>(const_cast<void*>(pContext));
}
void CountSecond(uint32_t, const void* pContext, const char*, size_t)
{
    *static_cast<int*>(const_cast<void*>(pContext)) += 10;
}
void CountThird(uint32_t, const void* pContext, const char*, size_t)
{
    *static_cast<int*>(const_cast<void*>(pContext)) += 100;
}

TEST_F(JxTraceTest, HasRoomForTwoOutputHandlers)
{
    const auto count = [this] {
        int nCount = 0;
        JxTrace2(&nCount, m_stNode, "x");
        return nCount;
    };
    JxTraceSetOutputHandler(CountFirst);
    // Adding a handler that is there already succeeds but takes no second place, so it runs once.
    EXPECT_TRUE(JxTraceAddOutputHandler(CountFirst));
    EXPECT_EQ(count(), 1);
    EXPECT_TRUE(JxTraceAddOutputHandler(CountSecond));
    // Both places are taken; removing the first handler below makes room for this one.
    EXPECT_FALSE(JxTraceAddOutputHandler(CountThird));
    EXPECT_EQ(count(), 11);
    JxTraceRemoveOutputHandler(CountFirst);
    EXPECT_EQ(count(), 10);
    EXPECT_TRUE(JxTraceAddOutputHandler(CountThird));
    JxTraceRemoveOutputHandler(CountThird);
    EXPECT_EQ(count(), 10);
}

} // namespace
