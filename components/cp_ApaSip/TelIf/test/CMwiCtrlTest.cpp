/*
 * Checks how a message-waiting state given for a user reaches the observers of the endpoints that
 * belong to this user. The fixture is the observer itself and writes what it hears into one
 * string, which Take returns and clears, so an expectation sees just the calls since the last one.
 * The tests work through separate controller instances to show that these share their state.
 */
#include "TelIf/CMwiCtrl.h"

#include "ECom/CEComPtr.h"

#include <gtest/gtest.h>

namespace JxTech
{

class CMwiCtrlTest : public testing::Test, public IMwiObserver
{
protected:
    CMwiCtrlTest() { CMwiCtrl::InitializeCMwiCtrl(); }
    ~CMwiCtrlTest() override { CMwiCtrl::FinalizeCMwiCtrl(); }

    static CEComPtr<IMwiCtrl> Create()
    {
        CEComPtr<IMwiCtrl> spCtrl;
        spCtrl.CreateInstance(CLSID_CMwiCtrl);
        return spCtrl;
    }
    std::string Take() { return std::exchange(m_strHeard, {}); }

    void EvMwiStateChanged(const CString& rstrEndpoint, IMwiCtrl::EState eState,
                           IMwiCtrl::EActivation eActivation) override
    {
        // One call becomes the endpoint, the state and the activation: "A13" is endpoint A with
        // messages waiting (1) and the visual indication (3).
        m_strHeard += rstrEndpoint.CStr() + std::to_string(eState) + std::to_string(eActivation);
    }

    std::string m_strHeard;
};

TEST_F(CMwiCtrlTest, TellsTheEndpointsOfAUserThatShowMessages)
{
    const CEComPtr<IMwiCtrl> spSip = Create();
    const CEComPtr<IMwiCtrl> spLines = Create();
    spSip->SetMwiUser("A", "100", true);
    spSip->SetMwiUser("B", "100", true);
    spLines->SetMwiObserver("C", IMwiCtrl::eTONE, this, true);
    EXPECT_FALSE(spSip->UpdateMwiState("", IMwiCtrl::eMESSAGES_WAITING));
    // False because nobody can show it: A and B have the user but no observer yet, and C has an
    // observer but no user.
    EXPECT_FALSE(spSip->UpdateMwiState("100", IMwiCtrl::eMESSAGES_WAITING));

    spLines->SetMwiObserver("A", IMwiCtrl::eVISUAL, this, true);
    spLines->SetMwiObserver("B", IMwiCtrl::eDISABLED, this, true);
    EXPECT_EQ(Take(), "A13B11") << "what came before they listened";
    EXPECT_TRUE(spSip->UpdateMwiState("100", IMwiCtrl::eNO_MESSAGE_WAITING));
    // B has its indication disabled and does not hear of the change, though it was told the state
    // when its observer was set.
    EXPECT_EQ(Take(), "A23");

    spSip->SetMwiUser("A", "100", false);
    spLines->SetMwiObserver("A", IMwiCtrl::eTONE, this, true);
    EXPECT_EQ(Take(), "");
}

TEST_F(CMwiCtrlTest, ShowsNobodyTheMessagesOfTheEndpointsFormerUser)
{
    const CEComPtr<IMwiCtrl> spCtrl = Create();
    spCtrl->SetMwiObserver("A", IMwiCtrl::eVISUAL, this, true);
    spCtrl->SetMwiUser("A", "100", true);
    spCtrl->UpdateMwiState("100", IMwiCtrl::eMESSAGES_WAITING);
    EXPECT_EQ(Take(), "A13");

    // The SIP side sets all names anew when it starts again.
    spCtrl->SetMwiUser("A", "100", false);
    EXPECT_FALSE(spCtrl->UpdateMwiState("100", IMwiCtrl::eNO_MESSAGE_WAITING));
    spCtrl->SetMwiUser("A", "100", true);
    EXPECT_EQ(Take(), "");

    spCtrl->SetMwiUser("A", "200", true);
    // The new user has no messages, so the indication left by the former one is taken back.
    EXPECT_EQ(Take(), "A23");
    spCtrl->SetMwiObserver("A", IMwiCtrl::eVISUAL, this, true);
    EXPECT_EQ(Take(), "");
}

TEST_F(CMwiCtrlTest, BeginsEmptyWhenAllHaveLetGo)
{
    // The temporary pointer lets go at the end of this statement, so no instance holds the shared
    // state when the next one is created.
    Create()->SetMwiUser("A", "100", true);
    const CEComPtr<IMwiCtrl> spCtrl = Create();
    spCtrl->SetMwiObserver("A", IMwiCtrl::eTONE, this, true);
    EXPECT_FALSE(spCtrl->UpdateMwiState("100", IMwiCtrl::eMESSAGES_WAITING));
}

} // namespace JxTech
