#include "Architecture/CTransition.h"
#include "Basic/JxAssert.h"

#include <gtest/gtest.h>

#include <string>

using namespace JxTech;

namespace
{

// Writes down what happens: +A entry, A> initial transition, =A current, !A activated, -A exit.
class CLoggedState : public CState
{
public:
    CLoggedState(const char* pszName, CState* pParent, std::string& rstrLog)
        : CState(pszName, pParent), m_rstrLog(rstrLog)
    {
    }

    void EntryAction() override { Log("+", this, ""); }
    void ActivatedAction() override { Log("!", this, ""); }
    void ExitAction() override { Log("-", this, ""); }
    void InitialTransitionAction() override { Log("", this, ">"); }
    void SetCurrentState(CState* pState) override { Log("=", pState, ""); }

private:
    void Log(const char* pszBefore, CState* pState, const char* pszBehind)
    {
        m_rstrLog += std::string(" ") + pszBefore + pState->GetName().CStr() + pszBehind;
    }

    std::string& m_rstrLog;
};

class CTransitionTest : public testing::Test
{
protected:
    CTransitionTest()
    {
        m_root.SetHierarchy(nullptr, &m_a);
        m_a.SetHierarchy(&m_root, &m_a1);
    }

    std::string m_strLog;
    CLoggedState m_root{"R", nullptr, m_strLog};
    CLoggedState m_a{"A", &m_root, m_strLog};
    CLoggedState m_a1{"A1", &m_a, m_strLog};
    CLoggedState m_a2{"A2", &m_a, m_strLog};
    CLoggedState m_b{"B", &m_root, m_strLog};
};

TEST_F(CTransitionTest, StartsAndEndsTheWholeMachine)
{
    m_root.StartStateMachine();
    EXPECT_EQ(m_strLog, " +R R> +A A> +A1 =A1 !A1");
    m_strLog.clear();
    m_a1.ExitToRoot();
    EXPECT_EQ(m_strLog, " -A1 -A -R");
}

TEST_F(CTransitionTest, LeavesAndEntersBelowTheCommonAncestor)
{
    const struct
    {
        CState* pSource;
        CState* pTarget;
        const char* pszLog;
    } astCASES[] = {
        {&m_a1, &m_b, " -A1 -A | +B =B !B"},      {&m_a1, &m_a2, " -A1 | +A2 =A2 !A2"},
        {&m_b, &m_a2, " -B | +A +A2 =A2 !A2"},    {&m_root, &m_a1, " | +A +A1 =A1 !A1"},
        {&m_a1, &m_a1, " -A1 | +A1 =A1 !A1"},     {&m_a1, &m_a, " -A1 -A | +A A> +A1 =A1 !A1"},
        {nullptr, &m_a2, " | +R +A +A2 =A2 !A2"},
    };
    for (const auto& rstCase : astCASES)
    {
        m_strLog.clear();
        CTransition transition(rstCase.pSource, rstCase.pTarget);
        transition.ExitState();
        m_strLog += " |";
        transition.EnterState();
        EXPECT_EQ(m_strLog, rstCase.pszLog);
    }
}

} // namespace
