#include "LedsDevice/CLedManager.h"

#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include <gtest/gtest.h>

#include <functional>

namespace JxTech
{

namespace
{

constexpr SLedSetting stOFF = {};
constexpr SLedSetting stHARDWARE = {eLED_PATTERN_HARDWARE};
constexpr SLedSetting stON = {eLED_PATTERN_STEADY, eLED_COLOR_ON};
constexpr SLedSetting stGREEN = {eLED_PATTERN_STEADY, eLED_COLOR_GREEN};
constexpr SLedSetting stBLINKS_GREEN = {eLED_PATTERN_BLINK, eLED_COLOR_GREEN};

constexpr SLedSetting Flash(uint16_t uPhase)
{
    return {eLED_PATTERN_SHORT_FLASH, eLED_COLOR_ON, uPhase};
}
constexpr SLedSetting InTurn(uint16_t uPhase)
{
    return {eLED_PATTERN_SLOW_BLINK, eLED_COLOR_ON, uPhase};
}

class CLedManagerTest : public testing::Test
{
protected:
    ~CLedManagerTest() override
    {
        m_rButton.EvButtonStateChangedA(IButtonEvents::eBUTTON_IDLE);
        m_rComponents.EvComponentsShutdown();
    }

    void Expire()
    {
        m_unit.With<CLedManager>(
            [](ITimerServiceMgr& rManager) { rManager.EvTimerServiceMgrAwaken(false, 0, nullptr); });
    }

    // What the event makes the four LEDs show.
    void Check(const char* pszEvent, const std::function<void()>& raise, const SLedSetting (&astSettings)[4])
    {
        SCOPED_TRACE(pszEvent);
        constexpr const char* apszLEDS[] = {"/dev/led/power", "/dev/led/inuse", "/dev/led/ready", "/dev/led/eth1"};
        for (const char* pszLed : apszLEDS)
        {
            m_unit.m_board.Write(pszLed, "");
        }
        raise();
        m_unit.With([](CDcmCore&) {});
        for (unsigned u = 0; u < std::size(apszLEDS); ++u)
        {
            EXPECT_EQ(BuildLedText(astSettings[u]), m_unit.m_board.Read(apszLEDS[u])) << apszLEDS[u];
        }
    }

    CMbPlkUnit m_unit;
    CButtonEventDispatcher& m_rButton = GetEventDispatcher<CButtonEventDispatcher>();
    CComponentEventDispatcher& m_rComponents = GetEventDispatcher<CComponentEventDispatcher>();
    CFirmwarePackEventDispatcher& m_rFirmware = GetEventDispatcher<CFirmwarePackEventDispatcher>();
    CTelephonyAdminEventDispatcher& m_rTelephony = GetEventDispatcher<CTelephonyAdminEventDispatcher>();
    CIfTableEventDispatcher& m_rNetworks = GetEventDispatcher<CIfTableEventDispatcher>();
    CAutoConfigEventDispatcher& m_rAutoConfig = GetEventDispatcher<CAutoConfigEventDispatcher>();
};

} // namespace

TEST_F(CLedManagerTest, ShowsTheStateOfTheUnit)
{
    using ITelephony = ITelephonyAdminEvents;
    constexpr SLedSetting stSLOW = {eLED_PATTERN_SLOW_BLINK, eLED_COLOR_GREEN};
    constexpr SLedSetting stFAST = {eLED_PATTERN_FAST_BLINK, eLED_COLOR_GREEN};
    m_unit.Start();
    Check("an event before all have started", [&] { m_rNetworks.EvNetworkAddedA(1, {}, "Lan"); },
          {stBLINKS_GREEN, stOFF, stOFF, stHARDWARE});
    Check("started", [&] { m_rComponents.EvComponentsRestartCompleted(); }, {stGREEN, stOFF, stOFF, stHARDWARE});

    Check("enabled", [&] { m_rTelephony.EvSlotOpStateChangedA(0, ITelephony::eOP_ENABLED); },
          {stGREEN, stOFF, stGREEN, stHARDWARE});
    Check("partly enabled", [&] { m_rTelephony.EvSlotOpStateChangedA(0, ITelephony::eOP_PARTIALLY_ENABLED); },
          {stGREEN, stOFF, stFAST, stHARDWARE});
    Check("busy", [&] { m_rTelephony.EvSlotUsageStateChangedA(0, ITelephony::eUSAGE_BUSY); },
          {stGREEN, stON, stFAST, stHARDWARE});
    Check("locked", [&] { m_rTelephony.EvUnitAdminStateChangedA(ITelephony::eADMIN_LOCKED); },
          {stGREEN, {eLED_PATTERN_BLINK, eLED_COLOR_YELLOW}, stFAST, stHARDWARE});
    Check("shutting down", [&] { m_rTelephony.EvUnitAdminStateChangedA(ITelephony::eADMIN_SHUTTING_DOWN); },
          {stGREEN, {eLED_PATTERN_STEADY, eLED_COLOR_YELLOW}, stFAST, stHARDWARE});
    Check("unlocked", [&] { m_rTelephony.EvUnitAdminStateChangedA(ITelephony::eADMIN_UNLOCKED); },
          {stGREEN, stON, stFAST, stHARDWARE});
    Check("idle", [&] { m_rTelephony.EvSlotUsageStateChangedA(0, ITelephony::eUSAGE_IDLE_UNUSABLE); },
          {stGREEN, stOFF, stFAST, stHARDWARE});

    Check("one network waits", [&] { m_rAutoConfig.EvAutoConfigStartedA("A"); }, {stSLOW, stOFF, stFAST, stHARDWARE});
    Check("two networks wait", [&] { m_rAutoConfig.EvAutoConfigStartedA("B"); }, {stSLOW, stOFF, stFAST, stHARDWARE});
    Check("one is ready", [&] { m_rAutoConfig.EvAutoConfigCompletedA("A"); }, {stSLOW, stOFF, stFAST, stHARDWARE});
    Check("the other gave up", [&] { m_rAutoConfig.EvAutoConfigStoppedA("B"); }, {stGREEN, stOFF, stFAST, stHARDWARE});

    Check("recovery", [&] { m_rFirmware.EvRecoveryBootA(); }, {stFAST, stOFF, stFAST, stHARDWARE});
    Check("the end", [&] { m_rComponents.EvComponentsShutdown(); }, {stBLINKS_GREEN, stOFF, stFAST, stHARDWARE});
}

TEST_F(CLedManagerTest, GivesAllLedsToWhatIsMostUrgent)
{
    using IFirmware = IFirmwarePackEvents;
    constexpr SLedSetting stRESCUE = {eLED_PATTERN_LONG_FLASH, eLED_COLOR_ON};
    constexpr SLedSetting stBLINKS = {eLED_PATTERN_BLINK, eLED_COLOR_ON};
    const auto finish = [&](IFirmware::EInstallResult eResult) {
        m_rFirmware.EvInstallOperationResultA(eResult, 1, 0);
    };
    const auto press = [&](IButtonEvents::EButtonState eState) { m_rButton.EvButtonStateChangedA(eState); };
    m_unit.Start();
    Check("rescue", [&] { m_rNetworks.EvNetworkAddedA(1, {}, "RESCUE"); }, {stRESCUE, stOFF, stRESCUE, stHARDWARE});
    Check("failed", [&] { finish(IFirmware::eINSTALL_FAILURE); }, {InTurn(50), InTurn(50), InTurn(0), InTurn(0)});
    Check("installing", [&] { m_rFirmware.EvInstallStartedA(); }, {Flash(24), Flash(9), Flash(1), Flash(16)});
    finish(IFirmware::eINSTALL_ALREADY_IN_PROGRESS);
    Check("held for 2 s", [&] { press(IButtonEvents::eBUTTON_RESTART_ARMED); }, {stBLINKS_GREEN, stOFF, stOFF, stOFF});
    Check("held for 7 s", [&] { press(IButtonEvents::eBUTTON_PARTIAL_RESET_ARMED); },
          {stBLINKS, stBLINKS, stBLINKS, stBLINKS});
    Check("held for 12 s", [&] { press(IButtonEvents::eBUTTON_DEFAULT_RESET_ARMED); }, {stON, stON, stON, stON});

    Check("held for too long", [&] { press(IButtonEvents::eBUTTON_IDLE); }, {Flash(24), Flash(9), Flash(1), Flash(16)});
    Check("failed again", [&] { finish(IFirmware::eINSTALL_FAILURE); }, {InTurn(50), InTurn(50), InTurn(0), InTurn(0)});
    Check("some seconds later", [&] { Expire(); }, {stRESCUE, stOFF, stRESCUE, stHARDWARE});
    Check("rescued", [&] { m_rNetworks.EvNetworkRemovedA(1, {}, "Rescue"); },
          {stBLINKS_GREEN, stOFF, stOFF, stHARDWARE});
}

} // namespace JxTech
