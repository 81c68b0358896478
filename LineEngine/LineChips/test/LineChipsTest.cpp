/*
 * Runs the chip drivers and the line signalling service against a played chip, with no hardware. A
 * test calls the driver or ticks the service, sets the handset through the chip's status, and then
 * compares the recorded commands, the registers or the events told. The second fixture builds on
 * the first, so its service works on ports that are already initialised.
 */
#include "LineChips/Cas.h"
#include "LineChips/testing/CPlayedLineChip.h"
#include "platform/Root.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using Commands = std::vector<CPlayedLineChip::Command>;

constexpr char szSPI[] = "/dev/spi0";
constexpr uint8_t uCODE_OFF = 0;
constexpr uint8_t uCODE_ACTIVE = 2;
constexpr uint8_t uCODE_RINGING = 5;
constexpr uint8_t uCODE_STANDBY = 7; // Of the chip without thresholds, on hook.

// Ports 0 and 1 are phones, the first with thresholds, and port 2 is a network line. Each is that channel of the chip.
class HwSdk : public testing::Test
{
protected:
    // The board and the played chip are members and so exist before this body runs. Four ports are
    // set up but three initialised: port 3 is in range yet unused, and port 4 is out of range.
    HwSdk()
    {
        m_board.Write("/dev/line", "");
        m_nLine = OpenDevice("/dev/line", O_RDWR);
        HWSDK_FXXsetup(4);
        int nPort = 0;
        for (const char* pszChipset : {"PEF4264", "PEF4268", "CPC5622"})
        {
            EXPECT_EQ(HWSDK_SUCCESS, HWSDK_FXXinit(nPort, {szSPI, nPort, pszChipset, 10 + nPort, m_nLine}));
            ++nPort;
        }
        // Takes the commands of the start away, so that a test's own record begins empty.
        m_vecStart = m_spChip->TakeCommands();
    }

    ~HwSdk() override
    {
        // The ports are shut down while the chip is still there to record it. The line's handle is
        // closed after that, since the driver does not own it.
        EXPECT_EQ(HWSDK_SUCCESS, HWSDK_FXXterminate());
        EXPECT_EQ(uCODE_OFF, m_spChip->GetModeCode(2));
        close(m_nLine);
        PlayDevice(szSPI, nullptr);
    }

    EHookState ReadHook(unsigned uPort, uint8_t uStatus, bool bRingTrip = false)
    {
        m_spChip->SetStatus(uPort, uStatus, bRingTrip);
        // Stays unknown if the driver gives no reading.
        EHookState eState = eHOOK_STATE_UNKNOWN;
        HWSDK_SlicReadHookState(&eState, uPort);
        return eState;
    }

    CBoardCopy m_board;
    // Must stay below the board, which its initialiser uses.
    const std::shared_ptr<CPlayedLineChip> m_spChip = CPlayedLineChip::Install(m_board, szSPI);
    int m_nLine;
    Commands m_vecStart;
};

// Global because the service's callback captures nothing. The fixture clears it, so events of one
// test do not reach the next.
std::string g_strEvents;

// The service on port 1. Events are told as "d2" (detect, with its code), "s5" (state control) and "p3" (pulses).
class Cas : public HwSdk
{
protected:
    Cas()
    {
        g_strEvents.clear();
        m_stService.m_stLocalMem.m_nFxxFd = m_nLine;
        Command({eCAS_CMD_CONFIGURE, eCAS_MODE_POTS, 1});
        // The empty profile, sent before the port is enabled, must be refused.
        EXPECT_EQ(-1, Play({}));
        Command({eCAS_CMD_FLASH_TIME, 30, 110});
        Command({eCAS_CMD_ENABLE, 1});
    }

    int Command(const HSZCMD& rstCommand) { return casIO(&m_stService.m_stLocalMem, &rstCommand); }
    int Play(const HSZCASPROFILE& rstProfile)
    {
        return Command({.m_eCommand = eCAS_CMD_PROFILE, .m_pstProfile = &rstProfile});
    }

    // Holds the line in one state by a profile of a single step, and gives the service two ticks
    // to take it up.
    void Rest(uint16_t uWord)
    {
        Play({0, 0, {{uWord, 0}}});
        Run(2);
    }

    void Run(unsigned uTicks)
    {
        while (uTicks-- > 0)
        {
            casBlk(&m_stService);
        }
    }

    // Ticks lifted and put down, in turn.
    std::string Handset(std::initializer_list<unsigned> ticks)
    {
        // Each call begins with the handset lifted, whatever the last one left. A leading 0 skips
        // that, as no tick runs before it is put down: {0, 50} is just 50 ticks down. An empty
        // list leaves the handset alone and collects the events so far.
        bool bLifted = true;
        for (const unsigned uTicks : ticks)
        {
            m_spChip->SetStatus(1, std::exchange(bLifted, !bLifted) ? CPlayedLineChip::uSTATUS_LIFTED : 0);
            Run(uTicks);
        }
        return std::exchange(g_strEvents, "");
    }

    HSZCASSRV m_stService{[](const HSZEVT& rstEvent) {
                              const bool bPulses = rstEvent.m_eType == eCAS_EVENT_PULSE_DIGIT;
                              // The three event types follow one another from the detect event, so
                              // their distance from it picks the letter.
                              g_strEvents +=
                                  "dsp"[rstEvent.m_eType - eCAS_EVENT_DETECT] +
                                  std::to_string(bPulses ? rstEvent.m_uData : GetCasEventCode(rstEvent.m_uData) + 0);
                          },
                          {}};
};

} // namespace

TEST_F(HwSdk, ResetsADeviceOnceAndPutsEachPortIntoItsSlot)
{
    // Three ports share the device, yet the reset command may appear once.
    EXPECT_EQ(1, std::ranges::count(m_vecStart, CPlayedLineChip::Command{0x40}));
    EXPECT_EQ("softreset", m_board.Read("/dev/line"));
    // Byte 0x45 addresses channel 0 and 0x60 is the offset. The marks say entry 18 of the list,
    // country 7, which is the default, and set A.
    EXPECT_EQ((CPlayedLineChip::Command{0x45, 0x60, 18, 7, 'A', 0, 0, 0, 0, 0}), m_vecStart.at(20));
    for (unsigned uPort = 0; uPort < 3; ++uPort)
    {
        EXPECT_EQ(10 + uPort, m_spChip->GetRegister(uPort, 0x21));
        EXPECT_EQ(10 + uPort, m_spChip->GetRegister(uPort, 0x25));
        EXPECT_EQ(uPort == 2 ? uCODE_ACTIVE : uCODE_OFF, m_spChip->GetModeCode(uPort));
    }
}

TEST_F(HwSdk, RefusesBeforeItSendsAnything)
{
    // Without its coefficients the network line's chip on port 3 cannot be initialised. The file
    // must go before the list below, whose calls all run before the first comparison.
    std::filesystem::remove(RootedPath(GetCoefficientPath(EChipKind::eDAA)));
    for (const EHwSdkResult result :
         {HWSDK_FXXinit(3, {szSPI, 3, "OTHER", 0, m_nLine}), HWSDK_FXXinit(3, {"/dev/none", 3, "PEF4264", 0, m_nLine}),
          HWSDK_FXXinit(3, {szSPI, 3, "CPC5622", 0, m_nLine}), HWSDK_FXXinit(4, {szSPI, 4, "PEF4264", 0, m_nLine}),
          HWSDK_SlicSetMode(eSLIC_MODE_ACTIVE, 3), HWSDK_SlicSetMode(ESlicMode{8}, 0),
          HWSDK_SlicSetGain(eSLIC_GAIN_INPUT, 13, 0), HWSDK_SlicSetGain(eSLIC_GAIN_INPUT, 0, 2),
          HWSDK_DaaSetGain(eSLIC_GAIN_INPUT, 0, 0), HWSDK_SlicSetCountry(ESlicCountry{24}, 0),
          HWSDK_SlicSetCurrent(19, 0), HWSDK_SlicSetCurrentLimits(true, 0, 26, 25, 0),
          HWSDK_SlicSetGlobalCurrentLimits(true, 20, 33), HWSDK_SlicSetHookThresholdCurrents(0, 0, 0, 0, 0, 1),
          HWSDK_SlicTtxEnable(ETtxState{2}, 0), HWSDK_SlicSetVmwiNeon(ESlicVmwiNeonCmd{4}, 0)})
    {
        EXPECT_EQ(HWSDK_FAILURE, result);
    }
    EXPECT_EQ(Commands(), m_spChip->TakeCommands());
}

TEST_F(HwSdk, WritesTheCoefficientsOfEachPortsChipAndCountry)
{
    ASSERT_EQ(HWSDK_SUCCESS, HWSDK_SlicSetCountry(ESlicCountry{20}, 1));
    EXPECT_EQ(0x08, m_spChip->GetRegister(1, 0x16) & 0x08);
    // Only port 0 gets limits and an offset; port 1 keeps its current unlimited.
    HWSDK_SlicSetCurrentLimits(true, -3, 20, 25, 0);
    m_spChip->TakeCommands();

    EXPECT_EQ(HWSDK_SUCCESS, HWSDK_SlicSetGain(eSLIC_GAIN_OUTPUT, -2, uHWSDK_ALL_PORTS));
    EXPECT_EQ(HWSDK_SUCCESS, HWSDK_DaaSetGain(eSLIC_GAIN_INPUT, 12, uHWSDK_ALL_PORTS));
    EXPECT_EQ(HWSDK_SUCCESS, HWSDK_SlicSetRingAmplitude(eSLIC_RING_AMPLITUDE_1, 1));
    EXPECT_EQ(HWSDK_SUCCESS, HWSDK_SlicSetCurrent(30, uHWSDK_ALL_PORTS));
    EXPECT_EQ(HWSDK_SUCCESS, HWSDK_SlicSetHookThresholdCurrents(7, 10, -1, 5, 55, uHWSDK_ALL_PORTS));
    // A gain's place in its list is the gain plus 12: -2 dB is entry 10 and 12 dB is entry 24.
    // Port 1 shows country 20 and the others 7. The ring amplitude has two bytes of data, so the
    // set's letter is cut off. The thresholds go to port 0 alone: with all ports asked, the chip
    // without them is passed over and the call still succeeds.
    EXPECT_EQ((Commands{{0x45, 0x28, 10, 7, 'A'},
                        {0x4D, 0x28, 10, 20, 'B'},
                        {0x55, 0x30, 24, 7, 'C'},
                        {0x4D, 0x74, 1, 20},
                        {0x45, 0x80, 0x25, 0x29, 0x93, 0xB2, 0x23},
                        {0x4D, 0x80, 0xCB, 0x29, 0x9B, 0x32, 0x1A},
                        {0x45, 0x88, 0x7B, 0xB0, 0x27, 0x08, 0xB0, 0x37, 0x30, 0x00}}),
              m_spChip->TakeCommands());

    HWSDK_SlicSetCompanding(eSLIC_COMPANDING_ULAW, 0);
    EXPECT_EQ(0x91, m_spChip->GetRegister(0, 0x17));
}

TEST_F(HwSdk, FollowsTheHandsetAndThePolarity)
{
    HWSDK_SlicSetMode(eSLIC_MODE_ON_HOOK, 1);
    // Reversed polarity on hook needs the active code, and asking for on hook again must not undo
    // it.
    HWSDK_SlicSetPolarity(eSLIC_POLARITY_REVERSED, 1);
    HWSDK_SlicSetMode(eSLIC_MODE_ON_HOOK, 1);
    EXPECT_EQ(uCODE_ACTIVE, m_spChip->GetModeCode(1));
    EXPECT_EQ(0x10, m_spChip->GetRegister(1, 0x15));
    HWSDK_SlicSetPolarity(eSLIC_POLARITY_NORMAL, 1);
    EXPECT_EQ(uCODE_STANDBY, m_spChip->GetModeCode(1));

    EXPECT_EQ(eHOOK_STATE_OFF_HOOK, ReadHook(1, CPlayedLineChip::uSTATUS_LIFTED));
    // A ring asked for while the handset is up must not reach the line. Putting the handset down
    // then leads to standby.
    HWSDK_SlicSetMode(eSLIC_MODE_RINGING, 1);
    EXPECT_EQ(uCODE_ACTIVE, m_spChip->GetModeCode(1));
    EXPECT_EQ(eHOOK_STATE_ON_HOOK, ReadHook(1, 0));
    EXPECT_EQ(uCODE_STANDBY, m_spChip->GetModeCode(1));

    // A false ring trip breaks the ring for three readings.
    HWSDK_SlicSetMode(eSLIC_MODE_RINGING, 1);
    ReadHook(1, 0, true);
    for (unsigned u = 0; u < 3; ++u)
    {
        EXPECT_EQ(uCODE_ACTIVE, m_spChip->GetModeCode(1));
        ReadHook(1, 0);
    }
    EXPECT_EQ(uCODE_RINGING, m_spChip->GetModeCode(1));
}

TEST_F(HwSdk, GivesUpOnAChipThatNeverSettles)
{
    // This status has the changing bit set at every reading, so the driver stops after ten
    // commands.
    EXPECT_EQ(eHOOK_STATE_UNKNOWN, ReadHook(0, 0xFF));
    EXPECT_EQ(10u, m_spChip->TakeCommands().size());
}

TEST_F(Cas, PlaysAProfileWithItsLoop)
{
    // Ring and transmission twice, then idle with an event, for good.
    Play({2, 2, {{0x4200, 30}, {0x410A, 20}, {0x3E5A, 10}}});
    Run(1);
    std::string strModes;
    for (unsigned u = 0; u < 13; ++u)
    {
        Run(1);
        strModes += std::to_string(m_spChip->GetModeCode(1));
    }
    EXPECT_EQ("5552255522777", strModes);
    EXPECT_EQ("s5", Handset({}));
}

TEST_F(Cas, TellsWhatTheHandsetDoes)
{
    Rest(0x3E0A);
    // A lift of 5 ticks is too short to count; 12 ticks and down again is told as d3, and 16 ticks
    // up as d2.
    EXPECT_EQ("", Handset({0, 50, 5, 50}));
    EXPECT_EQ("d3", Handset({12, 50}));
    EXPECT_EQ("d2", Handset({16}));
    // Breaks of 6 ticks with 4 between them belong to one digit, so three of them make p3. After
    // 40 ticks up the digit is complete, and the next break alone makes p1.
    EXPECT_EQ("p3p1", Handset({50, 6, 4, 6, 4, 6, 40, 6, 40}));

    Rest(0x9E0A);
    // The flash window was set to 30 and 110: 29 ticks down tell nothing, 30 and 109 a flash, and
    // 120 that the handset was put down.
    EXPECT_EQ("", Handset({10, 29, 20}));
    EXPECT_EQ("d4", Handset({10, 30, 20}));
    EXPECT_EQ("d4", Handset({10, 109, 20}));
    EXPECT_EQ("d1", Handset({10, 120}));
    EXPECT_EQ(uCODE_STANDBY, m_spChip->GetModeCode(1));
}

TEST_F(Cas, ARingEndsOnlyForAHandsetThatStaysUp)
{
    Play({0, 0, {{0x4000, 2000}}});
    // Two lifts of 13 ticks do not add up, because the handset was down between them. One more
    // tick makes 14 in a row, which ends the ring.
    EXPECT_EQ("", Handset({0, 5, 13, 5, 13}));
    EXPECT_EQ("d2", Handset({1}));
    // Longer than the 200 ticks of the ring's step, so the ring would be back if the profile were
    // still playing.
    Run(300);
    EXPECT_EQ(uCODE_ACTIVE, m_spChip->GetModeCode(1));
    HSZCASSTATUS stStatus;
    Command({.m_eCommand = eCAS_CMD_STATUS, .m_pstStatus = &stStatus});
    EXPECT_EQ(0x8020, stStatus.m_uStateWord);

    Command({eCAS_CMD_ENABLE, 0});
    EXPECT_EQ("", Handset({0, 300}));
}

TEST_F(Cas, TimesANetworkLineByItsReading)
{
    Command({eCAS_CMD_CONFIGURE, eCAS_MODE_PSTN, 2});
    // Sets the reading by hand and its tick count to zero, so that it is timed from here. The
    // handset that this lifts is on port 1, while the service now works on port 2; the call serves
    // to run the ticks and collect the events.
    const auto read = [&](ECasSignalling eReading, unsigned uTicks) {
        m_stService.m_stLocalMem.m_stStatus.m_uHook = eReading;
        m_stService.m_stLocalMem.m_stStatus.m_uTicks = 0;
        return Handset({uTicks});
    };
    EXPECT_EQ("", Handset({700}));
    EXPECT_EQ("d5", read(eCAS_SIGNAL_RING, 100));
    EXPECT_EQ("d6d14", read(eCAS_SIGNAL_OFF_HOOK, 700));
    Rest(0x3E0A);
    EXPECT_EQ("d9", read(eCAS_SIGNAL_REVERSED, 200));
    EXPECT_EQ("d10", read(eCAS_SIGNAL_OFF_HOOK, 200));
}

} // namespace JxTech
