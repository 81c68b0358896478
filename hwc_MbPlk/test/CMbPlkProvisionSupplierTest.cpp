/*
 * Runs the supplier against a real configuration model, with a recording fake in the place of the
 * BRI ports. Each test calls Start with the ports and the flag of the board it wants, changes
 * settings through CMixManager as a user would, and then compares the result code, the calls that
 * reached the fake and the events. The supplier, the board and the listener live on the runner's
 * thread, so set-up, tear-down and the reading of events are sent there. The fake's log and the
 * event list are emptied by each reading, so an expectation covers just what came since the last
 * one.
 */
#include "hwc_MbPlk/CMbPlkProvisionSupplier.h"

#include "Config/CVornConfigurable.h"
#include "Events/IHwConfigEvents.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

namespace JxTech
{

namespace
{

using CLog = std::vector<std::string>;

// A board with BRI ports that writes down what it is told.
class CTestBriPorts final : public IMbPlkBriPorts
{
public:
    CLog TakeLog() { return std::exchange(m_log, {}); }

    // Stays as the test fills it: switching the power does not change it, so "Bri1" still reads
    // "off" after it was turned on.
    std::map<std::string, std::string> m_mapPower;
    // Makes both setters answer false; the call is logged all the same, which tells a refusal by
    // the board from a request that did not get there.
    bool m_bRefuse = false;

private:
    bool SetClockReference(const CString& rstrPort) override
    {
        m_log.push_back("clock " + std::string(rstrPort.View()));
        // A refused clock leaves the old one in place, as a later reading of the state would show.
        m_strClock = m_bRefuse ? m_strClock : rstrPort;
        return !m_bRefuse;
    }
    CString GetClockReference() override { return m_strClock; }
    bool SetPowerFeedingEnable(const CString& rstrPort, bool bEnable) override
    {
        m_log.push_back("power " + std::string(rstrPort.View()) + (bEnable ? " on" : " off"));
        return !m_bRefuse;
    }
    CString GetPowerFeedingState(const CString& rstrPort) override
    {
        // A port that the test did not name gets an empty text here, which the interface takes as
        // a state that cannot be told.
        return CString(m_mapPower[std::string(rstrPort.View())]);
    }

    CString m_strClock = "none";
    CLog m_log;
};

// The least that a component needs to carry settings: the supplier attaches to it. The fixture
// gives it up with Release and not with delete.
class CTestBoard final : public CVornConfigurable
{
    uint16_t GetNumKey() const override { return 40101; }
    const char* GetTextKey() const override { return "MbPlk"; }
    const char* GetComponentTextKey() const override { return "MbPlk"; }
    EVornStorageEntity GetCatalogEntity() const override { return eSTORAGE_ENTITY_HW_COMPONENTS; }
    EVornStorageEntity GetStorageEntity() const override { return eSTORAGE_ENTITY_HW_COMPONENTS; }
};

class CMbPlkProvisionSupplierTest : public testing::Test, private IHwConfigEvents
{
protected:
    CMbPlkProvisionSupplierTest()
    {
        InitializeVornStorage(true, false);
        CMixInitializer::Initialize(g_stMixMib);
        CMixManager::Instance()->Initialize(
            CEComPtr<IEComUnknown>::Attach(m_model.GetThread()->GetIEComUnknown()).Get());
        // Registered with the runner's thread, so the events arrive there and m_events needs no
        // lock.
        m_runner.Run(
            [this] { GetEventDispatcher<CHwConfigEventsDispatcher>().RegisterListener(this, m_runner.GetThread()); });
    }
    ~CMbPlkProvisionSupplierTest() override
    {
        // Taken down in the reverse of Start: the configuration stops and is unregistered while
        // the supplier still exists, then the supplier goes, and the board that it was attached to
        // goes last.
        m_runner.Run([this] {
            m_pBoard->StopConfig();
            m_pBoard->UnregisterConfig();
            m_pSupplier.reset();
            m_pBoard->Release();
            GetEventDispatcher<CHwConfigEventsDispatcher>().UnregisterListener(this);
        });
        // The thread ends before the model is finalized, so no task of it can still reach the
        // model.
        m_runner.Stop();
        CMixInitializer::Finalize();
    }

    // To be called once in a test, before anything is set or read; both arguments go to the
    // supplier's constructor unchanged.
    void Start(IMbPlkBriPorts* pBriPorts, bool bPortsConfiguration)
    {
        m_pSupplier = std::make_unique<CMbPlkProvisionSupplier>(pBriPorts, bPortsConfiguration);
        m_runner.Run([this] {
            EXPECT_EQ(resS_OK, m_pBoard->Initialize(m_runner.GetThread(), 0));
            // The supplier joins after the board is initialized and before it registers, so its
            // objects are there when the configuration starts.
            EXPECT_EQ(resS_OK, m_pSupplier->Initialize(m_pBoard));
            EXPECT_EQ(resS_OK, m_pBoard->RegisterConfig());
            EXPECT_TRUE(m_pBoard->StartConfig());
        });
    }

    // As a user does.
    JxResult Set(uint16_t uScalar, int32_t nValue, bool bValidateOnly = false)
    {
        // A fresh reply for each request, or a restart flag or a text left by the one before could
        // satisfy the next expectation.
        m_reply = {};
        // The wish to validate only is told twice, in the reply and as an argument, and the two
        // must agree.
        m_reply.m_bValidateOnly = bValidateOnly;
        CMixValue value;
        value.SetInt32(nValue);
        return CMixManager::Instance()->SetScalar(uScalar, &value, true, true, true, bValidateOnly, &m_reply);
    }
    JxResult SetPower(const char* pszPort, int32_t nValue, bool bValidateOnly = false)
    {
        m_reply = {};
        m_reply.m_bValidateOnly = bValidateOnly;
        CMixValue value;
        value.SetInt32(nValue);
        // The manager takes the key by address, so it needs a name that lasts through the call.
        const CMixKey key = Key(pszPort);
        return CMixManager::Instance()->SetColumnar(MixObject::MbPlkBriPorts, &key,
                                                    MixObject::MbPlkBriPortsPowerFeedingEnable, &value, true, true,
                                                    true, bValidateOnly, &m_reply);
    }
    // A reading that fails becomes the word "failed", so one comparison can check a value or show
    // that the object is absent.
    static std::string Get(uint16_t uScalar)
    {
        CMixValue value;
        const JxResult res = CMixManager::Instance()->GetScalar(uScalar, &value, true, true, false, nullptr, true);
        return JxFailed(res) ? "failed" : std::string(value.GetText());
    }
    static CMixKey Key(const char* pszPort)
    {
        CMixKey_MbPlk_BriPorts key;
        key.Set_Name(pszPort);
        return key;
    }
    // What the board has told everybody meanwhile.
    CLog TakeEvents()
    {
        CLog events;
        // The swap runs on the thread that fills the list, behind the events already queued there.
        // Run has to be finished before the return, since the task writes to a local variable.
        m_runner.Run([&] { events = std::exchange(m_events, {}); });
        return events;
    }

    const CBoardCopy m_copy;
    CRunner m_model{"Model"};
    CRunner m_runner;
    CTestBriPorts m_briPorts;
    CTestBoard* const m_pBoard = new CTestBoard;
    std::unique_ptr<CMbPlkProvisionSupplier> m_pSupplier;
    CVornConfigRequestInfo m_reply;

private:
    void EvClockReferenceChangedA(uint8_t uBoard, const CString& rstrReference) override
    {
        // The number comes first, then the port: board 0 and "bri1" give "0 bri1". to_string
        // prints the uint8_t as a number, where appending it would add a character.
        m_events.push_back(std::to_string(uBoard) + ' ' + std::string(rstrReference.View()));
    }

    CLog m_events;
};

} // namespace

// The value 300 stands for the port that the board calls "bri1" and that people see as "Bri2": the
// board's names count from 0, the visible ones from 1.
TEST_F(CMbPlkProvisionSupplierTest, SwitchesTheClockBeforeItStoresTheSetting)
{
    Start(&m_briPorts, true);
    EXPECT_EQ(CLog(), m_briPorts.TakeLog()) << "the board applies the stored value itself";
    EXPECT_EQ("none", m_pSupplier->GetClockReference());

    // A request to validate succeeds without a call to the board, so the same value must still
    // cause one when it is set in earnest.
    EXPECT_EQ(resS_OK, Set(MixObject::MbPlkClockReference, 300, true));
    EXPECT_EQ(CLog(), m_briPorts.TakeLog()) << "only asked";
    EXPECT_EQ(resS_OK, Set(MixObject::MbPlkClockReference, 300));
    EXPECT_EQ(CLog{"clock bri1"}, m_briPorts.TakeLog());
    EXPECT_EQ(CLog{"0 bri1"}, TakeEvents());
    EXPECT_EQ("Bri2", Get(MixObject::MbPlkClockReferenceState));

    // From here the board says no. The request fails, the stored reference stays at "bri1" and no
    // event goes out, so listeners do not hear of a clock that is not in use.
    m_briPorts.m_bRefuse = true;
    EXPECT_EQ(resFE_MIX_VALUE_OUT_OF_RANGE, Set(MixObject::MbPlkClockReference, 500));
    EXPECT_EQ("bri1", m_pSupplier->GetClockReference());
    EXPECT_EQ(CLog(), TakeEvents());
}

TEST_F(CMbPlkProvisionSupplierTest, SwitchesThePowerOfPortsThatCanFeed)
{
    Start(&m_briPorts, true);
    m_pSupplier->SetBriPorts({"Bri1", "Bri2"});
    m_briPorts.m_mapPower = {{"Bri1", "off"}, {"Bri2", "none"}};
    struct SCase
    {
        const char* pszPort;
        int32_t nValue;
        bool bValidateOnly;
        bool bRefuse;
        bool bAccepted;
        CLog log;
    };
    // Bri1 can feed, so its switch reaches the board unless only validation is asked. Bri2 reports
    // "none": turning it off is accepted with no call, as there is nothing to switch, and turning
    // it on is refused before the board is asked. The third case is the board's own refusal, which
    // gives the same result and text.
    const SCase astCASES[] = {
        {"Bri1", 1, true, false, true, {}},
        {"Bri1", 1, false, false, true, {"power Bri1 on"}},
        {"Bri1", 0, false, true, false, {"power Bri1 off"}},
        {"Bri2", 0, false, false, true, {}},
        {"Bri2", 1, false, false, false, {}},
        {"Bri2", 1, true, false, false, {}},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(testing::Message() << rstCase.pszPort << rstCase.nValue << rstCase.bValidateOnly
                                        << rstCase.bRefuse);
        m_briPorts.m_bRefuse = rstCase.bRefuse;
        EXPECT_EQ(rstCase.bAccepted ? resS_OK : resFE_MIX_VALUE_OUT_OF_RANGE,
                  SetPower(rstCase.pszPort, rstCase.nValue, rstCase.bValidateOnly));
        EXPECT_EQ(rstCase.bAccepted ? "" : "This port cannot feed its line.", m_reply.m_strText);
        EXPECT_EQ(rstCase.log, m_briPorts.TakeLog());
    }
    // Bri1 is still on, because the attempt to turn it off was refused and so not stored. Bri3 has
    // no row, and counts as off.
    EXPECT_TRUE(m_pSupplier->IsPowerFeedingEnabled("Bri1"));
    EXPECT_FALSE(m_pSupplier->IsPowerFeedingEnabled("Bri2"));
    EXPECT_FALSE(m_pSupplier->IsPowerFeedingEnabled("Bri3"));
}

TEST_F(CMbPlkProvisionSupplierTest, OnlyTheBoardSaysWhichPortsThereAre)
{
    Start(&m_briPorts, true);
    m_pSupplier->SetBriPorts({"Bri1", "Bri2"});
    m_briPorts.m_mapPower = {{"Bri1", "on"}};

    CMixManager& rManager = *CMixManager::Instance();
    const CMixKey newKey = Key("Bri3");
    const CMixKey oldKey = Key("Bri1");
    // The reason for a refusal is checked as well, so a failure for some other cause, such as a
    // bad key, would not pass.
    EXPECT_EQ(resFE_MIX_ROW_INSERTION_REFUSED,
              rManager.InsertRow(MixObject::MbPlkBriPorts, &newKey, true, true, false, true, false, &m_reply));
    EXPECT_EQ(resFE_MIX_ROW_DELETION_REFUSED,
              rManager.DeleteRow(MixObject::MbPlkBriPorts, &oldKey, true, false, true, false, &m_reply));
    // One call of SetBriPorts fills both tables, and the two refused requests leave them at two
    // rows each.
    for (const uint16_t uTable : {MixObject::MbPlkBriPorts, MixObject::MbPlkBriPortsStatus})
    {
        unsigned uSize = 0;
        EXPECT_EQ(resS_OK, rManager.GetTableSize(uTable, &uSize, false, nullptr));
        EXPECT_EQ(2u, uSize);
    }
    CMixValue state;
    EXPECT_EQ(resS_OK,
              rManager.GetColumnar(MixObject::MbPlkBriPortsStatus, &oldKey, MixObject::MbPlkBriPortsStatusPowerFeeding,
                                   &state, true, true, false, nullptr, true));
    // The board's "on" is shown to people as "On".
    EXPECT_EQ("On", state.GetText());
}

TEST_F(CMbPlkProvisionSupplierTest, WhatTheDevicesReadAtTheirStartNeedsARestart)
{
    Start(nullptr, true);
    EXPECT_FALSE(m_pSupplier->IsPortsBridged());
    EXPECT_TRUE(m_pSupplier->IsPartialResetAllowed());
    struct SCase
    {
        uint16_t uScalar;
        int32_t nValue;
        bool bNeedRestart;
    };
    // The order matters. 100 is the value already in force, so it needs no restart; 200 is a
    // change and does. The button's 200 is sent twice: the first is a change, the second is not,
    // and the flag must be clear again.
    constexpr SCase astCASES[] = {
        {MixObject::MbPlkPortsConfiguration, 100, false},
        {MixObject::MbPlkPortsConfiguration, 200, true},
        {MixObject::MbPlkResetButtonManagement, 200, true},
        {MixObject::MbPlkResetButtonManagement, 200, false},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(resS_OK, Set(rstCase.uScalar, rstCase.nValue));
        EXPECT_EQ(rstCase.bNeedRestart, m_reply.m_bNeedRestart) << rstCase.uScalar;
    }
    // The supplier itself gives the new values at once; the restart is for those who read them at
    // their start.
    EXPECT_TRUE(m_pSupplier->IsPortsBridged());
    EXPECT_FALSE(m_pSupplier->IsPartialResetAllowed());
}

// With neither BRI ports nor ports to bridge, the scalars of both are absent, while the one of the
// reset button remains.
TEST_F(CMbPlkProvisionSupplierTest, ABoardHasOnlyTheSettingsOfItsPorts)
{
    Start(nullptr, false);
    EXPECT_EQ("All", Get(MixObject::MbPlkResetButtonManagement));
    for (const uint16_t uScalar :
         {MixObject::MbPlkPortsConfiguration, MixObject::MbPlkClockReference, MixObject::MbPlkClockReferenceState})
    {
        EXPECT_EQ("failed", Get(uScalar)) << uScalar;
    }
    // The question is still answered without the setting behind it, so a caller need not know the
    // kind of board.
    EXPECT_FALSE(m_pSupplier->IsPortsBridged());
}

// A user can neither write nor read these objects: the write is refused and leaves the button
// enabled, and a reading fails.
TEST_F(CMbPlkProvisionSupplierTest, HiddenSettingsComeFromTheDefaultsAlone)
{
    Start(nullptr, false);
    EXPECT_TRUE(m_pSupplier->IsButtonEnabled());
    EXPECT_EQ(resFE_MIX_WRITE_FORBIDDEN, Set(MixObject::MbPlkHiddenButtonEnable, 0));
    EXPECT_TRUE(m_pSupplier->IsButtonEnabled());
    EXPECT_EQ("failed", Get(MixObject::MbPlkHiddenHwcProductNames));
}

} // namespace JxTech
