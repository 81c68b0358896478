#include "IsdnL2/CLapdState.h"
#include "IsdnBase/testing/CIsdnBench.h"

#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

// LAPD on one line. Its log has the frames that it sends, the primitives that go up, and the letters of its errors.
class CLapd final : public CIsdnBench, ILapdDlMessage, ILapdMDlMessage, IIsdnPhMessage
{
public:
    explicit CLapd(const CIsdnInterfaceInfo& rInfo) : m_device(-1, rInfo, nullptr)
    {
        m_layer.RegisterInterface(m_device);
        if (!m_device.m_info.IsTerminalOfBus())
        {
            m_layer.DispatchMDlMsg({&m_device.GetFirstLink(), eMDL_ASSIGN_REQUEST});
        }
    }

    std::string Receive(std::string_view hex) { return Receive(CLapdDlc(FromHex(hex))); }
    std::string Receive(CLapdDlc dlc)
    {
        m_layer.DispatchPhMsg({&m_device, ePH_DATA_INDICATION, std::move(dlc)});
        return Settle();
    }
    std::string Line(EIsdnPhPrimitive ePrimitive)
    {
        m_layer.DispatchPhMsg({&m_device, ePrimitive});
        return Settle();
    }
    std::string Request(ELapdDlPrimitive ePrimitive, int nTei = 0, CLapdDlc dlc = {})
    {
        m_layer.DispatchDlMsg({0, ePrimitive, nTei, std::move(dlc)});
        return Settle();
    }
    std::string Send(uint8_t uMessage, int nTei = 0) { return Request(eDL_DATA_REQUEST, nTei, {0, 0, 0, 0, uMessage}); }

    // Hands LAPD what TEI management has sent it.
    std::string Settle()
    {
        for (const CLapdMDlMessage& rMessage : std::exchange(m_vecRequests, {}))
        {
            m_layer.DispatchMDlMsg(rMessage);
        }
        return TakeLog();
    }

    CIsdnDevice m_device;
    CLapdState m_layer{*this, *this, *this, m_mux};

private:
    void SendPhMessage(CIsdnPhMessage message) override { Log(ToHex(message.m_dlc.GetOctets())); }
    void SendDlMessage(CLapdDlMessage message) override
    {
        const std::span<const uint8_t> information = message.m_dlc.GetInformation();
        Log(information.empty() ? CLapdDlMessage::ConvertPrimitiveToText(message.m_ePrimitive) + 3
                                : "got " + ToHex(information));
    }
    void SendMDlMessage(CLapdMDlMessage message) override
    {
        if (message.m_ePrimitive != eMDL_ERROR_INDICATION)
        {
            return m_vecRequests.push_back(message);
        }
        std::string strCodes = "error ";
        for (char cCode = 'A'; cCode <= 'O'; ++cCode)
        {
            strCodes.append((message.m_nValue & MdlError(cCode)) != 0, cCode);
        }
        Log(strCodes);
    }

    std::vector<CLapdMDlMessage> m_vecRequests;
};

// The user side of a point-to-point line: its commands begin with 00, its responses with 02.
class CLapdLinkTest : public testing::Test
{
protected:
    void Establish() { ASSERT_EQ(m_lapd.Receive("02 01 7f"), "02 01 73; Establish Indication"); }

    CLapd m_lapd{MakeLine(false, false)};
};

std::string GetRi(const std::string& rstrFrame)
{
    return rstrFrame.substr(12, 5);
}

} // namespace

TEST(CLapdState, AnswersEachFrameAsItsStateDemands)
{
    struct SCase
    {
        int m_nState;
        const char* m_pszFrame;
        const char* m_pszLog;
        int m_nNextState;
    };
    constexpr SCase astCASES[] = {
        {4, "00 01 7f", "", 4}, // From another user side.
        {4, "02 03 7f", "", 4},
        {4, "42 01 7f", "", 4},
        {4, "02 ff 7f", "02 01 73; Establish Indication", 7},
        {4, "02 01 53", "02 01 1f", 4},
        {4, "00 01 73", "error CD", 4},
        {4, "00 01 0f", "00 01 7f", 5},
        {4, "00 01 1f", "", 4},
        {4, "02 01 7f 00", "error LMNO", 4},
        {4, "02 01 00 00 aa", "", 4},
        {5, "02 01 7f", "02 01 73", 5},
        {5, "00 01 63", "error D", 5},
        {5, "00 01 73", "Establish Confirm", 7},
        {5, "02 01 73", "", 5},
        {5, "00 01 1f", "Release Indication", 4},
        {5, "00 01 0f", "", 5},
        {6, "02 01 7f", "02 01 1f", 6},
        {6, "02 01 53", "02 01 73", 6},
        {6, "00 01 73", "Release Confirm", 4},
        {6, "00 01 1f", "Release Confirm", 4},
        {7, "02 01 7f", "02 01 73; error F", 7},
        {7, "02 01 53", "02 01 73; Release Indication", 4},
        {7, "00 01 1f", "error B", 7},
        {7, "00 01 0f", "error E; 00 01 7f", 5},
        {7, "00 01 87 00 00 00 00 00", "error K; 00 01 7f", 5},
        {7, "02 01 01 00 00", "error LMNO; 00 01 7f", 5},
        {7, "02 01 ff", "error LMNO; 00 01 7f", 5},
        {7, "02 01 af", "", 7},
        {7, "02 01 0d 00", "", 7},
        {7, "02 01 03 aa", "got aa", 7},
        {7, "02 01 01 01", "02 01 01 01", 7},
        {7, "00 01 01 01", "error A", 7},
        {7, "00 01 01 02", "error J; 00 01 7f", 5},
        {7, "02 01 00 00 aa", "got aa; 02 01 01 02", 7},
        {7, "02 01 00 01 aa", "got aa; 02 01 01 03", 7},
        {7, "02 01 02 00 aa", "02 01 09 00", 7},
        {8, "02 01 01 01", "02 01 01 01", 8},
        {8, "00 01 01 00", "", 8},
        {8, "00 01 01 01", "", 7},
        {8, "00 01 1f", "error B; 00 01 7f", 5},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(std::to_string(rstCase.m_nState) + ": " + rstCase.m_pszFrame);
        CLapd lapd(MakeLine(false, false));
        if (rstCase.m_nState >= 5)
        {
            lapd.Request(eDL_ESTABLISH_REQUEST);
        }
        if (rstCase.m_nState >= 6)
        {
            lapd.Receive("00 01 73");
            rstCase.m_nState == 6 ? lapd.Request(eDL_RELEASE_REQUEST) : lapd.Wait(rstCase.m_nState == 8 ? 10000 : 0);
        }
        ASSERT_EQ(lapd.m_device.GetFirstLink().m_eState, rstCase.m_nState);
        EXPECT_EQ(lapd.Receive(rstCase.m_pszFrame), rstCase.m_pszLog);
        EXPECT_EQ(lapd.m_device.GetFirstLink().m_eState, rstCase.m_nNextState);
    }
}

TEST(CLapdState, KeepsAPermanentLinkUp)
{
    CIsdnInterfaceInfo info = MakeLine(true, false);
    info.m_bPermanentLink = true;
    CLapd lapd(info);
    EXPECT_EQ(lapd.Line(ePH_ACTIVATE_INDICATION), "Physical Link Up");
    EXPECT_EQ(lapd.Wait(250), "02 01 7f");
    EXPECT_EQ(lapd.Wait(4000), "02 01 7f; 02 01 7f; 02 01 7f; error G; Release Indication");
    EXPECT_EQ(lapd.Wait(3000), "02 01 7f");
    EXPECT_EQ(lapd.Receive("02 01 73"), "Establish Confirm");
    EXPECT_EQ(lapd.Line(ePH_DEACTIVATE_INDICATION), "Release Indication; Physical Link Down");
}

TEST(CLapdState, AsksAgainAtOnceWhenTheLineComesBackDuringItsLastAttempt)
{
    CLapd link(MakeLine(false, false));
    link.Request(eDL_ESTABLISH_REQUEST);
    link.Wait(3500);
    EXPECT_EQ(link.Line(ePH_ACTIVATE_INDICATION), "Physical Link Up; 00 01 7f");
    EXPECT_EQ(link.Wait(1000), "00 01 7f");

    CLapd terminal(MakeLine(false, true));
    terminal.Request(eDL_ESTABLISH_REQUEST);
    terminal.Wait(7000);
    EXPECT_TRUE(terminal.Line(ePH_ACTIVATE_INDICATION).starts_with("Physical Link Up; fc ff 03 0f"));
}

TEST_F(CLapdLinkTest, LosesNothingThatWaitsForTheLink)
{
    EXPECT_EQ(m_lapd.Send(0xA1), "00 01 7f");
    m_lapd.Send(0xA2);
    m_lapd.Receive("02 01 03 bb");
    m_lapd.Line(ePH_ACTIVATE_INDICATION);
    m_lapd.Wait(250);
    EXPECT_EQ(m_lapd.Receive("00 01 73"), "Establish Confirm; got bb; 00 01 00 00 a1; 00 01 02 00 a2");
}

TEST_F(CLapdLinkTest, HoldsOnlyTheNewestBroadcastsAndNoneBeyondAFailure)
{
    m_lapd.Receive("02 01 03 bb");
    m_lapd.Wait(4000);
    Establish();

    m_lapd.Receive("02 01 53");
    for (uint8_t uFrame = 0; uFrame < 20; ++uFrame)
    {
        m_lapd.Receive({0x02, 0x01, 0x03, uFrame});
    }
    const std::string strLog = m_lapd.Receive("00 01 73");
    EXPECT_TRUE(strLog.starts_with("Establish Confirm; got 04;") && strLog.ends_with("got 13")) << strLog;
}

TEST_F(CLapdLinkTest, CountsFromZeroAfterItHasRestartedByItself)
{
    Establish();
    m_lapd.Receive("02 01 00 00 aa");
    EXPECT_EQ(m_lapd.Wait(14000), "00 01 01 03; 00 01 01 03; 00 01 01 03; 00 01 01 03; error I; 00 01 7f");
    m_lapd.Send(0xA1);
    EXPECT_EQ(m_lapd.Receive("00 01 73"), "00 01 00 00 a1");
    EXPECT_EQ(m_lapd.Receive("02 01 00 02 bb"), "got bb; 02 01 01 02");
}

TEST_F(CLapdLinkTest, DropsWhatWasUnderWayAtARestartButNotWhatCameDuringIt)
{
    Establish();
    m_lapd.Send(0xA1);
    EXPECT_EQ(m_lapd.Wait(4000), "00 01 00 01 a1; 00 01 00 01 a1; 00 01 00 01 a1; error I; 00 01 7f");
    m_lapd.Send(0xA2);
    EXPECT_EQ(m_lapd.Receive("00 01 73"), "Establish Indication; 00 01 00 00 a2");
}

TEST_F(CLapdLinkTest, SendsWhatWaitedDuringAPollWhenThePeerRestarts)
{
    Establish();
    m_lapd.Wait(10000);
    EXPECT_EQ(m_lapd.Send(0xA1), "");
    EXPECT_EQ(m_lapd.Receive("02 01 7f"), "02 01 73; error F; 00 01 00 00 a1");
}

TEST_F(CLapdLinkTest, MovesItsWindowOnWithEitherKindOfAcknowledgementAndRoundTheModulus)
{
    Establish();
    for (uint8_t uSent = 0; uSent < 126; ++uSent)
    {
        m_lapd.Send(0);
        m_lapd.Receive({0x00, 0x01, 0x01, static_cast<uint8_t>(2 * uSent + 2)});
    }
    for (uint8_t uMessage = 1; uMessage <= 10; ++uMessage)
    {
        EXPECT_EQ(m_lapd.Send(uMessage).empty(), uMessage > 7);
    }
    EXPECT_EQ(m_lapd.Receive("00 01 01 00"), "00 01 0a 00 08; 00 01 0c 00 09");
    EXPECT_EQ(m_lapd.Receive("02 01 00 02 aa"), "got aa; 02 01 01 02; 00 01 0e 02 0a");
}

TEST_F(CLapdLinkTest, RepeatsLostFrames)
{
    Establish();
    m_lapd.Send(0xA1);
    m_lapd.Send(0xA2);
    m_lapd.Send(0xA3);
    EXPECT_EQ(m_lapd.Receive("00 01 09 02"), "00 01 02 00 a2; 00 01 04 00 a3");
    EXPECT_EQ(m_lapd.Wait(1000), "00 01 04 01 a3");
    EXPECT_EQ(m_lapd.Receive("00 01 01 05"), "00 01 04 00 a3");
    m_lapd.Receive("00 01 01 06");
    EXPECT_EQ(m_lapd.Wait(9999), "");

    // And asks once for those of the peer.
    EXPECT_EQ(m_lapd.Receive("02 01 02 06 bb"), "02 01 09 00");
    EXPECT_EQ(m_lapd.Receive("02 01 04 06 cc"), "");
    EXPECT_EQ(m_lapd.Receive("02 01 04 07 cc"), "02 01 01 01");
}

TEST_F(CLapdLinkTest, HonoursABusyReceiverAtEitherEnd)
{
    Establish();
    m_lapd.Receive("00 01 05 00");
    EXPECT_EQ(m_lapd.Send(0xA1), "");
    EXPECT_EQ(m_lapd.Wait(1000), "00 01 01 01");
    EXPECT_EQ(m_lapd.Receive("00 01 01 01"), "00 01 00 00 a1");

    m_lapd.m_layer.SetOwnRecvBusy(m_lapd.m_device.GetFirstLink());
    EXPECT_EQ(m_lapd.Receive("02 01 00 01 aa"), "02 01 05 00; 02 01 05 01");
    m_lapd.m_layer.ClearOwnRecvBusy(m_lapd.m_device.GetFirstLink());
    EXPECT_EQ(m_lapd.Receive("02 01 00 00 aa"), "02 01 01 00; got aa; 02 01 01 02");
}

TEST(CLapdTeTeiMgmtState, GetsATeiForABroadcastAndGivesItUpWhenTold)
{
    CLapd lapd(MakeLine(false, true));
    const std::string strRi = GetRi(lapd.Receive("02 ff 03 aa"));
    EXPECT_EQ(lapd.Receive("fe ff 03 0f " + std::string(strRi == "00 00" ? "00 01" : "00 00") + " 02 83"), "");
    EXPECT_EQ(lapd.Receive("fe ff 03 0f " + strRi + " 02 81"), "00 81 7f");
    EXPECT_EQ(lapd.Receive("00 81 73"), "Establish Confirm; got aa");

    EXPECT_TRUE(lapd.Receive("fe ff 03 0f 00 00 04 ff").ends_with("05 81"));
    EXPECT_EQ(lapd.Receive("fe ff 03 0f 00 00 04 83"), "");
    EXPECT_EQ(lapd.Receive("fe ff 03 0f 00 00 06 83"), "");
    EXPECT_EQ(lapd.Receive("fe ff 03 0f 12 34 02 81"), "Release Indication"); // Another terminal has been given it.
    EXPECT_EQ(lapd.Wait(60000), "");
}

TEST(CLapdTeTeiMgmtState, KeepsAMessageUntilItHasATei)
{
    CLapd lapd(MakeLine(false, true));
    lapd.Send(0xaa);
    const std::string strRi = GetRi(lapd.Wait(2000));
    EXPECT_EQ(lapd.Receive("fe ff 03 0f " + strRi + " 02 81"), "00 81 7f");
    EXPECT_EQ(lapd.Receive("00 81 73"), "Establish Confirm; 00 81 00 00 aa");
}

TEST(CLapdTeTeiMgmtState, AsksFourTimesWithNumbersThatNoOtherUnitDraws)
{
    std::set<std::string> setRis;
    for (int nUnit = 0; nUnit < 2; ++nUnit)
    {
        CLapd lapd(MakeLine(false, true));
        for (int nRequest = 0; nRequest < 4; ++nRequest)
        {
            const std::string strFrame = nRequest == 0 ? lapd.Request(eDL_ESTABLISH_REQUEST) : lapd.Wait(2000);
            ASSERT_EQ(strFrame, "fc ff 03 0f " + GetRi(strFrame) + " 01 ff");
            setRis.insert(GetRi(strFrame));
        }
        EXPECT_EQ(lapd.Wait(2000), "");
        EXPECT_EQ(lapd.Settle(), "Release Indication");
    }
    EXPECT_GT(setRis.size(), 4u);
}

TEST(CLapdNtTeiMgmtState, GivesEachTerminalALinkAndOnlyBroadcastsOnItsOwn)
{
    CLapd lapd(MakeLine(true, true));
    EXPECT_EQ(lapd.TakeLog(), "fe ff 03 0f 00 00 06 ff");
    EXPECT_EQ(lapd.Receive("00 81 7f"), "fe ff 03 0f 00 00 06 81"); // From a terminal that has not heard it.
    EXPECT_EQ(lapd.Receive("00 7f 7f"), "");
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 12 34 01 ff"), "fe ff 03 0f 12 34 02 81");
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 12 35 01 8d"), "fe ff 03 0f 12 35 03 8d");
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 12 36 01 15"), "");
    EXPECT_EQ(lapd.Receive("00 81 7f"), "00 81 73; Establish Indication");
    EXPECT_EQ(lapd.Send(0xA1, 64), "02 81 00 00 a1");

    EXPECT_EQ(lapd.Send(0xA1, 127), "");
    EXPECT_EQ(lapd.Request(eDL_ESTABLISH_REQUEST, 127), "");
    EXPECT_EQ(lapd.Receive("00 ff 7f"), "");
    EXPECT_EQ(lapd.Request(eDL_UNIT_DATA_REQUEST, 127, {0, 0xFF, 0, 0xA2}), "02 ff 03 a2");
}

TEST(CLapdNtTeiMgmtState, FindsFreeAndDuplicateTeisWhenNoneIsLeft)
{
    constexpr char szREQUEST[] = "fc ff 03 0f 00 01 01 ff";
    CLapd lapd(MakeLine(true, true));
    for (int nTei = 64; nTei < 127; ++nTei)
    {
        lapd.Receive(szREQUEST);
    }
    EXPECT_TRUE(lapd.Receive(szREQUEST).starts_with("fe ff 03 0f 00 01 03 ff; fe ff 03 0f 00 00 04 81;"));
    lapd.Wait(1000);
    lapd.Receive("fc ff 03 0f 00 02 05 81");
    lapd.Receive("fc ff 03 0f 00 03 05 83");
    lapd.Receive("fc ff 03 0f 00 04 05 83");
    EXPECT_EQ(lapd.Wait(1000), "fe ff 03 0f 00 00 06 83");
    EXPECT_EQ(lapd.Receive(szREQUEST), "fe ff 03 0f 00 01 02 85");

    // A check that the line's end cuts short frees nothing.
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 00 00 07 81"), "fe ff 03 0f 00 00 04 81");
    lapd.Line(ePH_DEACTIVATE_INDICATION);
    EXPECT_EQ(lapd.Wait(5000), "");
    EXPECT_TRUE(lapd.m_device.m_ntEntity.m_assignedTeis[64]);
}

// Frames are drawn from a few octets each, so that most of them mean something.
TEST(CLapdState, SendsOnlyWhatItHoldsWhateverThePeerDoes)
{
    std::mt19937 random(1);
    const auto pick = [&](std::initializer_list<uint8_t> octets) { return octets.begin()[random() % octets.size()]; };
    CLapd lapd(MakeLine(false, false));
    const CLapdInterface& rLink = lapd.m_device.GetFirstLink();
    for (int nStep = 0; nStep < 50000; ++nStep)
    {
        const auto uNr = static_cast<uint8_t>(2 * (rLink.m_nVa + random() % 3) + random() % 2);
        switch (random() % 16)
        {
        case 0:
            lapd.Wait(random() % 1500);
            break;
        case 1:
            lapd.Request(random() % 2 == 0 ? eDL_ESTABLISH_REQUEST : eDL_RELEASE_REQUEST);
            break;
        case 2:
        case 3:
        case 4:
            lapd.Receive({pick({0, 2}), 1, pick({0x7F, 0x73, 0x73, 0x73, 0x1F, 0x0F, 0x53, 0x03})});
            break;
        default:
            random() % 2 == 0 ? lapd.Send(1) : lapd.Receive({pick({0, 2}), 1, pick({0, 2, 1, 1, 5, 9}), uNr});
        }
        if (rLink.IsInTransfer())
        {
            ASSERT_LE((rLink.m_nVs - rLink.m_nVa) & 127, std::min<int>(7, rLink.m_dequeI.size())) << nStep;
        }
        ASSERT_EQ(lapd.m_mux.GetNextTimerEvent().has_value(), rLink.m_eState > CLapdInterface::eTEI_ASSIGNED) << nStep;
    }
}

} // namespace JxTech
