#include "ApaSip/CStateMachine.h"

#include <functional>
#include <gtest/gtest.h>
#include <map>

namespace JxTech
{

namespace
{

// Root R has A and B; A begins in its child X and also has Y. Only the root takes the event GO, and nobody LOST.
class CMachine final : public CStateMachine
{
public:
    enum
    {
        eR,
        eA,
        eB,
        eX,
        eY,
        eSTATES
    };
    enum
    {
        eGO = eEVENT_FIRST,
        eLOST,
        eEVENTS
    };

    CMachine() : CStateMachine(eEVENTS, eSTATES, ms_apfnACTIONS, ms_astSTATES, eR) {}

    // "+A" is an entry, "-A" an exit, "*A" an activity, "!A" an event.
    std::string Go(int nState)
    {
        m_strLog.clear();
        m_deeds["!R"] = [=, this] { SetNextState(nState); };
        Event(eGO);
        return m_strLog;
    }

    std::string m_strLog;
    std::map<std::string, std::function<void()>> m_deeds; // Each is done once.
    int m_nPassedUp = 0;

private:
    static void Act(IStateMachine* pOwner, void*, int nState, int nEvent, void*)
    {
        CMachine& rMachine = *static_cast<CMachine*>(pOwner);
        const std::string strAction{"+*-!"[nEvent], "RABXY"[nState]};
        rMachine.m_strLog += strAction;
        if (const auto deed = rMachine.m_deeds.extract(strAction))
        {
            deed.mapped()();
        }
    }
    void EventSentToParent(void*, int, int) override { ++m_nPassedUp; }

    static constexpr SState ms_astSTATES[] = {
        {eSTATE_NONE, eA}, {eR, eX}, {eR, eSTATE_NONE}, {eA, eSTATE_NONE}, {eA, eSTATE_NONE}};
    // clang-format off
    static constexpr Action ms_apfnACTIONS[] = {
        Act, Act, Act, Act,     nullptr,
        Act, Act, Act, nullptr, nullptr,
        Act, Act, Act, nullptr, nullptr,
        Act, Act, Act, nullptr, nullptr,
        Act, Act, Act, nullptr, NoAction};
    // clang-format on
};

TEST(CStateMachine, LeavesAndEntersWhatLiesBetweenTwoStates)
{
    CMachine machine;
    EXPECT_EQ(machine.Go(CMachine::eB), "") << "not started";
    machine.StartStateMachine();
    EXPECT_EQ(machine.m_strLog, "+R+A+X*X");

    EXPECT_EQ(machine.Go(CMachine::eY), "!R-X+Y*Y");
    EXPECT_EQ(machine.m_nPassedUp, 2);
    EXPECT_EQ(machine.Go(CMachine::eY), "!R-Y+Y*Y");
    EXPECT_EQ(machine.Go(CMachine::eB), "!R-Y-A+B*B");
    EXPECT_EQ(machine.Go(CMachine::eA), "!R-B+A+X*X");
    EXPECT_EQ(machine.Go(CMachine::eSTATE_NONE), "!R");
    EXPECT_EQ(machine.GetCurrentState(), CMachine::eX);
}

TEST(CStateMachine, FinishesATransitionBeforeTheNext)
{
    CMachine machine;
    machine.StartStateMachine();
    machine.m_deeds["-X"] = [&] { machine.SetNextState(CMachine::eY); };
    machine.m_deeds["*Y"] = [&] { machine.SetNextState(CMachine::eX); };
    EXPECT_EQ(machine.Go(CMachine::eB), "!R-X-A+B*B-B+A+Y*Y-Y+X*X");
}

TEST(CStateMachine, RefusesWhatItCannotDo)
{
    CMachine machine;
    machine.StartStateMachine();
    EXPECT_EQ(machine.Go(CMachine::eSTATES), "!R");
    machine.m_deeds["+B"] = [&] { machine.Event(CMachine::eGO); };
    EXPECT_EQ(machine.Go(CMachine::eB), "!R-X-A+B*B");

    machine.m_strLog.clear();
    machine.m_deeds["!R"] = [&] { machine.Event(CMachine::eGO); };
    for (const int nEvent : {+CMachine::eGO, +CMachine::eLOST, +CMachine::eEVENTS, -1})
    {
        machine.Event(nEvent);
    }
    EXPECT_EQ(machine.m_strLog, "!R");
}

} // namespace

} // namespace JxTech
