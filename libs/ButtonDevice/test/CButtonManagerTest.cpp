/*
 * Plays presses by rewriting the button's file on a running unit and compares the events with the
 * expected numbers. The manager works on the core's thread and the listener on the runner's, so
 * the tests wait on a semaphore for each event and read the list on the runner's thread. Expiries
 * are mostly called by hand, which spares the seconds of a real hold.
 */
#include "ButtonDevice/CButtonManager.h"

#include "hwc_MbPlk/testing/CMbPlkUnit.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using CStates = std::vector<int>; // As IButtonEvents::EButtonState numbers them.

class CButtonManagerTest : public testing::Test, private IButtonEvents
{
protected:
    CButtonManagerTest() { GetEventDispatcher<CButtonEventDispatcher>().RegisterListener(this, m_runner.GetThread()); }
    ~CButtonManagerTest() override
    {
        m_runner.Run([this] { GetEventDispatcher<CButtonEventDispatcher>().UnregisterListener(this); });
    }

    // Writes the whole file, so the lines read at the start have to be given again with each new
    // state.
    void Write(const char* pszState, const char* pszOthers = "boot_state=off\npoll=enable\n")
    {
        m_unit.m_board.Write("/dev/reset_button", std::string("state=") + pszState + '\n' + pszOthers);
    }
    // As if the time to the next stage had passed.
    void Expire()
    {
        m_unit.With<CButtonManager>(
            [](ITimerServiceMgr& rManager) { rManager.EvTimerServiceMgrAwaken(false, 0, nullptr); });
    }
    // What has been told since the last time; waits for so many.
    CStates TakeStates(size_t uCount)
    {
        while (uCount-- > 0)
        {
            EXPECT_TRUE(m_semTold.Wait(uPATIENCE_MS));
        }
        // An empty call, so that changes raised before it are served first. Events beyond those
        // awaited then show up in the list.
        m_unit.With([](CDcmCore&) {});
        CStates states;
        m_runner.Run([&] { states = std::exchange(m_states, {}); });
        return states;
    }

    CMbPlkUnit m_unit;

private:
    void EvButtonStateChangedA(EButtonState eState) override
    {
        m_states.push_back(eState);
        // Signalled after the push, so a waiter that gets through finds the event in the list.
        m_semTold.Signal();
    }

    CRunner m_runner;
    CStates m_states;
    CSemaphore m_semTold{0, 1000};
};

} // namespace

TEST_F(CButtonManagerTest, TheLengthOfAHoldSaysWhatItsReleaseAsksFor)
{
    struct SCase
    {
        bool bPartialReset;
        unsigned uStages;
        CStates states;
    };
    // 2 is the press and 1 is idle; 4, 6 and 8 arm the restart, the partial and the default reset,
    // and 3, 5 and 7 ask for them. {true, 2} gives 2, 4, 6 and, on release, 5. {false, 2} leaves
    // out 6 and ends in 7. In the cases that go through 8 and end in 1, the last expiry tells the
    // 1 and the release adds nothing.
    const SCase astCASES[] = {
        {true, 0, {2, 1}},          {true, 1, {2, 4, 3}},  {true, 2, {2, 4, 6, 5}},  {true, 3, {2, 4, 6, 8, 7}},
        {true, 4, {2, 4, 6, 8, 1}}, {false, 1, {2, 4, 3}}, {false, 2, {2, 4, 8, 7}}, {false, 3, {2, 4, 8, 1}},
    };
    m_unit.Start();
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(testing::Message() << rstCase.bPartialReset << rstCase.uStages);
        m_unit.With<CButtonManager>([&](CButtonManager& rManager) {
            rManager.Stop();
            rManager.Start(rstCase.bPartialReset);
        });
        Write("on");
        EXPECT_EQ(CStates{2}, TakeStates(1));
        Write("on"); // Nothing new.
        for (unsigned u = 0; u < rstCase.uStages; ++u)
        {
            Expire();
        }
        Write("off");
        // The first state was taken above, before the expiries.
        EXPECT_EQ(CStates(rstCase.states.begin() + 1, rstCase.states.end()), TakeStates(rstCase.states.size() - 1));
    }
}

// The one test that waits for the real timer, which takes two seconds to get from 2 to 4.
TEST_F(CButtonManagerTest, TheFirstStageComesByItself)
{
    m_unit.Start();
    Write("on");
    EXPECT_EQ((CStates{2, 4}), TakeStates(2));
}

TEST_F(CButtonManagerTest, HeldAtBootItAsksForTheFactorySettings)
{
    struct SCase
    {
        const char* pszState;
        const char* pszOthers;
        CStates states;
        bool bFactorySettings;
    };
    // The 7 comes twice because it is told before and after the core is asked. The second case has
    // no polling and does the same. In the third the button is already released; in the fourth it
    // was pressed after the boot, and an ordinary hold begins.
    const SCase astCASES[] = {
        {"on", "boot_state=on\npoll=enable\n", {7, 7}, true},
        {"on", "boot_state=on\n", {7, 7}, true},
        {"off", "boot_state=on\npoll=enable\n", {}, false},
        {"on", "boot_state=off\npoll=enable\n", {2}, false},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(std::string(rstCase.pszState) + rstCase.pszOthers);
        // Written before the start, as the state at boot is read just once, in the manager's
        // Start.
        Write(rstCase.pszState, rstCase.pszOthers);
        m_unit.Start();
        EXPECT_EQ(rstCase.states, TakeStates(rstCase.states.size()));
        m_unit.With([&](CDcmCore& rCore) { EXPECT_EQ(rstCase.bFactorySettings, rCore.IsFactorySettingsRequested()); });
        m_unit.Stop();
    }
}

} // namespace JxTech
