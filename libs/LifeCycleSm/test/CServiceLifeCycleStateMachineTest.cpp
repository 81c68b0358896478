#include "LifeCycleSm/CServiceLifeCycleStateMachine.h"

#include <gtest/gtest.h>

#include <string>

namespace JxTech
{

namespace
{

// Writes down what the machine asks for.
class CMachine : public CServiceLifeCycleStateMachine
{
public:
    CMachine() : CServiceLifeCycleStateMachine("Test") {}

    void SetDesired(EDesiredState eDesired)
    {
        m_eDesired = eDesired;
        PrivEvDesiredStateChanged();
    }
    std::string TakeLog() { return std::exchange(m_strLog, {}); }

    bool m_bCanStart = true;
    bool m_bCanStop = true;
    EDesiredState m_eDesired = eDESIRED_STARTED;

private:
    bool CanStart() override { return m_bCanStart; }
    bool CanStop() override { return m_bCanStop; }
    EDesiredState GetDesiredState() override { return m_eDesired; }
    void OnStateChanged() override { m_strLog += std::to_string(GetCurrentState()) + ' '; }
    void DoStart() override { m_strLog += "start "; }
    void DoStop() override { m_strLog += "stop "; }
    void OnTerminate() override { m_strLog += "end "; }
    void OnStopNeeded() override { m_strLog += "stop-needed "; }
    void OnStartedIdle() override { m_strLog += "started "; }
    void OnAckServiceStopping(uint16_t uKey) override { m_strLog += "ack" + std::to_string(uKey) + ' '; }

    std::string m_strLog;
};

using M = CMachine;

// What an event does in each state of rest, by the text of what the machine asked for and where it went.
enum EEvent
{
    eWANT_START,
    eWANT_STOP,
    eWANT_END,
    eMAY,
    eMAY_NOT,
    eSTARTED,
    eSTART_FAILED,
    eSTOP_ENDED,
    eACK,
    eTIMEOUT
};

void Feed(CMachine& rMachine, EEvent eEvent)
{
    switch (eEvent)
    {
    case eWANT_START:
        rMachine.SetDesired(M::eDESIRED_STARTED);
        break;
    case eWANT_STOP:
        rMachine.SetDesired(M::eDESIRED_STOPPED);
        break;
    case eWANT_END:
        rMachine.SetDesired(M::eDESIRED_END);
        break;
    case eMAY:
    case eMAY_NOT:
        rMachine.m_bCanStart = rMachine.m_bCanStop = eEvent == eMAY;
        rMachine.PrivEvStateChanged();
        break;
    case eSTARTED:
        rMachine.PrivEvStartCompleted(true);
        break;
    case eSTART_FAILED:
        rMachine.PrivEvStartCompleted(false);
        break;
    case eSTOP_ENDED:
        rMachine.PrivEvStopCompleted(false);
        break;
    case eACK:
        rMachine.PrivEvAckServiceStopping(5);
        break;
    case eTIMEOUT:
        rMachine.PrivEvTimeout();
        break;
    }
}

} // namespace

TEST(CServiceLifeCycleStateMachine, AnswersEachEventByItsState)
{
    struct SCase
    {
        std::vector<EEvent> vecEvents; // After Start with the wish to run.
        M::EState eState;
        const char* pszLog; // Of the last event.
    };
    const SCase astCASES[] = {
        {{eTIMEOUT}, M::eSTATE_NOT_RESPONDING, "6 "},
        {{eSTART_FAILED}, M::eSTATE_STOPPED_IDLE, "2 "},
        {{eWANT_STOP}, M::eSTATE_STARTING, ""},
        {{eWANT_STOP, eSTARTED}, M::eSTATE_STOPPING, "stop-needed stop "},
        {{eWANT_END, eSTART_FAILED}, M::eSTATE_NONE, "end 0 "},
        {{eSTARTED}, M::eSTATE_STARTED_IDLE, "started 8 "},
        {{eSTARTED, eTIMEOUT}, M::eSTATE_STARTED_IDLE, ""},
        {{eSTARTED, eACK}, M::eSTATE_STARTED_IDLE, ""},
        {{eSTARTED, eMAY_NOT}, M::eSTATE_STOP_PENDING, "stop-needed 10 "},
        {{eSTARTED, eMAY_NOT, eACK}, M::eSTATE_STOP_PENDING, "ack5 "},
        {{eSTARTED, eMAY_NOT, eMAY}, M::eSTATE_STOPPING, "stop "},
        {{eSTARTED, eWANT_STOP, eSTOP_ENDED}, M::eSTATE_STOPPED_IDLE, "2 "},
        {{eSTARTED, eWANT_STOP, eWANT_START, eSTOP_ENDED}, M::eSTATE_STARTING, "start "},
        {{eSTARTED, eWANT_STOP, eTIMEOUT}, M::eSTATE_NOT_RESPONDING, "6 "},
        {{eSTARTED, eWANT_END, eTIMEOUT}, M::eSTATE_NONE, "6 end 0 "},
        {{eSTARTED, eWANT_END, eSTOP_ENDED}, M::eSTATE_NONE, "end 0 "},
        {{eTIMEOUT, eSTARTED}, M::eSTATE_STARTED_IDLE, "started 8 "},
        {{eTIMEOUT, eSTART_FAILED}, M::eSTATE_STOPPED_IDLE, "2 "},
        {{eTIMEOUT, eWANT_START}, M::eSTATE_STARTING, "start "},
        {{eTIMEOUT, eWANT_END}, M::eSTATE_NONE, "end 0 "},
        {{eSTART_FAILED, eMAY}, M::eSTATE_STOPPED_IDLE, ""},
        {{eSTART_FAILED, eWANT_START}, M::eSTATE_STARTING, "start "},
        {{eSTART_FAILED, eWANT_END}, M::eSTATE_NONE, "end 0 "},
        {{eSTART_FAILED, eWANT_END, eWANT_START}, M::eSTATE_NONE, ""},
    };
    for (const SCase& rstCase : astCASES)
    {
        CMachine machine;
        machine.Start();
        EXPECT_EQ("start ", machine.TakeLog());
        std::string strEvents;
        for (const EEvent eEvent : rstCase.vecEvents)
        {
            machine.TakeLog();
            Feed(machine, eEvent);
            strEvents += std::to_string(eEvent) + ' ';
        }
        EXPECT_EQ(rstCase.eState, machine.GetCurrentState()) << strEvents;
        EXPECT_EQ(rstCase.pszLog, machine.TakeLog()) << strEvents;
    }
}

TEST(CServiceLifeCycleStateMachine, WaitsUntilItMayStart)
{
    for (const EEvent eEvent : {eMAY, eWANT_STOP, eWANT_END, eTIMEOUT})
    {
        CMachine machine;
        machine.m_bCanStart = false;
        machine.Start();
        EXPECT_EQ("4 ", machine.TakeLog());
        EXPECT_TRUE(machine.CheckCurrentStateWithParenthood(M::eSTATE_STOPPED));
        EXPECT_FALSE(machine.CheckCurrentStateWithParenthood(M::eSTATE_STARTED));
        EXPECT_FALSE(machine.CheckCurrentStateWithParenthood(M::eSTATE_NONE));
        Feed(machine, eEvent);
        EXPECT_EQ(eEvent == eMAY         ? "start "
                  : eEvent == eWANT_STOP ? "2 "
                  : eEvent == eWANT_END  ? "end 0 "
                                         : "",
                  machine.TakeLog());
    }
}

TEST(CServiceLifeCycleStateMachine, StaysStoppedOnAWishThatItDoesNotKnow)
{
    CMachine machine;
    machine.m_eDesired = static_cast<M::EDesiredState>(3);
    machine.Start();
    EXPECT_EQ(M::eSTATE_STOPPED, machine.GetCurrentState());
    machine.SetDesired(M::eDESIRED_END);
    EXPECT_EQ("end 0 ", machine.TakeLog());
}

} // namespace JxTech
