/*
 * Tests the stack in two ways. The CIsdnStack cases drive it through CPlayedUnit, which lets
 * played time pass and tells the upward messages as text; some put a hand-written far end or a
 * bare socket in place of the other side. The CIsdnStackManager cases run the real thread, and
 * CService waits for what it reports. Frames recorded on the wire are compared as lists of Q.931
 * messages, and in one case also given to tshark.
 */
#include "IsdnStack/CIsdnStackManager.h"
#include "IsdnStack/testing/Vandal.h"
#include "platform/Root.h"

#include <condition_variable>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/socket.h>

namespace JxTech
{

namespace
{

// Positions in the vector of lines, and the interface numbers in the messages. MakeCable puts the
// network side first, so 1 - nNT is nTE.
constexpr int nNT = 0;
constexpr int nTE = 1;
constexpr int nSECOND_TE = 2;

std::vector<CIsdnInterfaceInfo> MakeCable(bool bBus, ESwitchType eSwitchType = eSWITCH_DSS1_BRI)
{
    return {MakeLine(true, bBus, eSwitchType), MakeLine(false, bBus, eSwitchType)};
}

// The types of the Q.931 messages that one side has sent, each with its cause.
std::string ListMessages(const std::vector<CIsdnWire::SFrame>& rvecFrames, bool bFromNetwork)
{
    CIsdnBench list;
    const CIsdnInterfaceInfo info = MakeLine(true, false);
    for (const CIsdnWire::SFrame& rstFrame : rvecFrames)
    {
        CIsdnMessage message(info);
        // Keeps only frames of the wanted side on SAPI 0 that parse as Q.931. TEI management, on
        // another SAPI, and frames that only run the link drop out.
        if (const CLapdDlc dlc(rstFrame.m_vecOctets);
            rstFrame.m_bFromNetwork == bFromNetwork && dlc.GetSapi() == 0 && message.ParseDlc(dlc))
        {
            message.ParseIes();
            const auto* pCause = message.m_ies.GetIe<CIsdnIeCause>();
            list.Log(message.GetTypeText() + (pCause ? " #" + std::to_string(pCause->m_eValue) : ""));
        }
    }
    return list.TakeLog();
}

// For each frame a line with its message type, and what is wrong with it. Nothing without tshark.
std::optional<std::string> AskTshark(const CBoardCopy& rCopy, const std::vector<CIsdnWire::SFrame>& rvecFrames)
{
    std::string strDump;
    for (const CIsdnWire::SFrame& rstFrame : rvecFrames)
    {
        strDump += "0000 " + ToHex(rstFrame.m_vecOctets) + "\n";
    }
    rCopy.Write("/frames.txt", strDump);
    const std::string strCommand =
        "cd '" + GetRoot() +
        "' && text2pcap -q -l 203 frames.txt frames.pcap >/dev/null 2>&1 && tshark -r frames.pcap "
        "-Y 'q931 || _ws.malformed' -T fields -e q931.message_type -e _ws.malformed -e _ws.expert >verdict.txt "
        "2>/dev/null";
    // The commands are joined with &&, so a missing program gives a status other than 0 and no
    // verdict.
    return std::system(strCommand.c_str()) == 0 ? std::optional(rCopy.Read("/verdict.txt")) : std::nullopt;
}

// Sends frames that are written by hand, and answers those that come back.
class CFarEnd
{
public:
    CFarEnd(CPlayedUnit& rUnit, const char* pszSocket) : m_rUnit(rUnit), m_socket(CPacketSocket::Connect(pszSocket))
    {
        m_rUnit.Wait(300);
    }

    // Returns what the stack has told its service about the frame. Frames sent in answer stay in
    // the socket until Take.
    std::string Send(const char* pszHex)
    {
        m_socket.Send(FromHex(pszHex));
        return m_rUnit.Settle();
    }

    // Without the supervisory frames.
    std::string Take()
    {
        CIsdnBench frames;
        uint8_t auFrame[nMAX_DLC_SIZE];
        while (const std::optional<size_t> uSize = m_socket.Receive(auFrame))
        {
            // A supervisory frame has 01 in the two lowest bits of its control octet: 01 is left
            // out, while 00, an information frame, and 73, which leaves 3, stay.
            if (auFrame[2] % 4 != 1)
            {
                frames.Log(ToHex({auFrame, *uSize}));
            }
        }
        return frames.TakeLog();
    }

private:
    CPlayedUnit& m_rUnit;
    CPacketSocket m_socket;
};

// A D channel that is nothing but a socket, which takes no more than fits.
class CBareDevice final : public IPlayedDevice
{
public:
    std::optional<int> Open(int) override
    {
        int anEnds[2];
        socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK, 0, anEnds);
        m_far = CPacketSocket(anEnds[1]);
        // The far end stays with the test, which can leave it unread until the near end takes no
        // more.
        return m_nNear = anEnds[0];
    }

    CPacketSocket m_far;
    int m_nNear = -1;
};

// Plays the service on the other side of the manager's thread.
class CService final : public IIsdnCCbMessage
{
public:
    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        const std::lock_guard lock(m_mutex);
        m_dequeMessages.push_back(std::move(message));
        m_arrived.notify_all();
    }

    CIsdnCCbCall Await(int nLine, EIsdnPrimitive ePrimitive)
    {
        std::unique_lock lock(m_mutex);
        // A message that arrives may invalidate the iterator, so each check searches from the
        // start. Messages stay in the list: a second Await for the same line and primitive returns
        // the first one at once.
        auto it = m_dequeMessages.end();
        const bool bCame = m_arrived.wait_for(lock, std::chrono::seconds(30), [&] {
            it = std::ranges::find_if(m_dequeMessages, [&](const CIsdnCCbMessage& rMessage) {
                return rMessage.m_call.m_nIfNum == nLine && rMessage.m_ePrimitive == ePrimitive;
            });
            return it != m_dequeMessages.end();
        });
        EXPECT_TRUE(bCame) << CIsdnCCbMessage::ConvertPrimitiveToText(ePrimitive);
        // The lock is still held here, so the iterator is valid. After 30 seconds without the
        // message the test goes on with an empty call and a failure noted.
        return bCame ? it->m_call : CIsdnCCbCall();
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_arrived;
    std::deque<CIsdnCCbMessage> m_dequeMessages;
};

auto CountDescriptors()
{
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

} // namespace

TEST(CIsdnStack, CarriesCallsBothWaysInEveryProtocol)
{
    std::vector<CIsdnWire::SFrame> vecAll;
    for (const auto& [bBus, eSwitchType] : {std::pair(false, eSWITCH_DSS1_PRI),
                                            {false, eSWITCH_NI2},
                                            {false, eSWITCH_DMS100},
                                            {false, eSWITCH_5ESS},
                                            {false, eSWITCH_QSIG},
                                            {false, eSWITCH_DSS1_BRI},
                                            {true, eSWITCH_DSS1_BRI}})
    {
        SCOPED_TRACE(testing::Message() << "protocol " << eSwitchType << ", bus " << bBus);
        CPlayedUnit unit(MakeCable(bBus, eSwitchType));
        for (const auto& [nCaller, nClearing] : {std::pair(nTE, nTE), {nTE, nNT}, {nNT, nTE}, {nNT, nNT}})
        {
            EXPECT_TRUE(unit.Connect(nCaller, 1 - nCaller));
            EXPECT_TRUE(unit.Clear(nClearing, 1 - nClearing));
            const std::vector<CIsdnWire::SFrame> vecFrames = unit.TakeFrames();
            // Only where the caller also clears do the two lists look like this; otherwise
            // Disconnect and its answers change sides. The order of those calls is checked by
            // tshark below.
            if (nCaller == nClearing)
            {
                EXPECT_EQ(ListMessages(vecFrames, nCaller == nNT),
                          "Setup; Connect Acknowledge; Disconnect #16; Release Complete");
                EXPECT_EQ(ListMessages(vecFrames, nCaller != nNT), "Call Proceeding; Alerting; Connect; Release");
            }
            vecAll.insert(vecAll.end(), vecFrames.begin(), vecFrames.end());
        }
    }

    const std::optional<std::string> strVerdict = AskTshark(CBoardCopy(), vecAll);
    // With CI set a missing tshark is a failure, through the text "no tshark" below; elsewhere the
    // test counts as skipped.
    if (!strVerdict && std::getenv("CI") == nullptr)
    {
        GTEST_SKIP() << "There is no tshark.";
    }
    std::string strExpected;
    for (int nCall = 0; nCall < 7 * 4; ++nCall)
    {
        // Seven protocols with four calls each give 28 times these eight types, from Setup 0x05 to
        // Release Complete 0x5a. The two fields after the type are empty when tshark finds nothing
        // wrong.
        strExpected += "0x05\t\t\n0x02\t\t\n0x01\t\t\n0x07\t\t\n0x0f\t\t\n0x45\t\t\n0x4d\t\t\n0x5a\t\t\n";
    }
    EXPECT_EQ(strVerdict.value_or("no tshark"), strExpected);
}

TEST(CIsdnStack, CallsAScriptedExchange)
{
    CPlayedUnit unit({MakeLine(false, false)});
    CFarEnd exchange(unit, "/dev/isdn/bri-0.nt");
    EXPECT_EQ(exchange.Take(), "00 01 7f");
    exchange.Send("00 01 73");
    unit.Ask(0, eISDN_SETUP_REQUEST);
    EXPECT_EQ(exchange.Take(), "00 01 00 00 08 01 01 05 04 03 80 90 a3 18 01 82 70 04 80 31 30 30");
    // In the exchange's numbered frames the third octet is twice the number sent before, and the
    // fourth twice the number received. The Disconnect below has 06 04: the fourth frame, after
    // two from the stack. The call reference 01 comes back as 81, with the flag of the side that
    // did not choose it.
    EXPECT_EQ(exchange.Send("02 01 00 02 08 01 81 02 18 01 8a"), "0 Proceeding Indication");
    EXPECT_EQ(exchange.Send("02 01 02 02 08 01 81 01 1e 02 82 88"), "0 Alerting Indication");
    EXPECT_EQ(exchange.Send("02 01 04 02 08 01 81 07 29 05 18 01 02 0c 00"), "0 Setup Confirm (0)");
    EXPECT_EQ(exchange.Take(), "00 01 02 06 08 01 01 0f");
    EXPECT_EQ(exchange.Send("02 01 06 04 08 01 81 45 08 02 82 90 1e 02 82 88"), "0 Disconnect Indication #16");
    unit.Ask(0, eISDN_RELEASE_REQUEST);
    EXPECT_EQ(exchange.Take(), "00 01 04 08 08 01 01 4d");
    EXPECT_EQ(exchange.Send("02 01 08 06 08 01 81 5a"), "0 Release Confirm (0)");
}

TEST(CIsdnStack, CallsAScriptedPhone)
{
    CPlayedUnit unit({MakeLine(true, true)});
    CFarEnd phone(unit, "/dev/isdn/bri-0.te");
    phone.Take();
    unit.Ask(0, eISDN_SETUP_REQUEST);
    // No phone has a TEI yet, so the Setup goes to the broadcast address, ff in the second octet.
    EXPECT_EQ(phone.Take(), "02 ff 03 08 01 01 05 04 03 80 90 a3 18 01 82 70 04 80 31 30 30");
    phone.Send("fc ff 03 0f 12 34 01 ff");
    phone.Send("00 81 7f");
    // The answer repeats the phone's 12 34 and ends in 81, the address octet that the phone uses
    // in its frames.
    EXPECT_EQ(phone.Take(), "fe ff 03 0f 12 34 02 81; 00 81 73");
    EXPECT_EQ(phone.Send("00 81 00 00 08 01 81 01"), "0 Alerting Indication");
    EXPECT_EQ(phone.Send("00 81 02 00 08 01 81 07"), "0 Setup Confirm");
    unit.Ask(0, eISDN_SETUP_COMPLETE_REQUEST);
    EXPECT_EQ(phone.Take(), "02 81 00 04 08 01 01 0f");
    unit.Ask(0, eISDN_DISCONNECT_REQUEST);
    EXPECT_EQ(phone.Take(), "02 81 02 04 08 01 01 45 08 02 80 90");
    EXPECT_EQ(phone.Send("00 81 04 04 08 01 81 4d"), "0 Release Indication");
    EXPECT_EQ(phone.Take(), "02 81 04 06 08 01 01 5a");
}

TEST(CIsdnStack, RingsTwoPhonesOnABus)
{
    CPlayedUnit unit({MakeLine(true, true), MakeLine(false, true), MakeLine(false, true)});
    EXPECT_EQ(unit.Ask(nNT, eISDN_SETUP_REQUEST), "1 Setup Indication; 2 Setup Indication");
    EXPECT_EQ(unit.Ask(nTE, eISDN_ALERTING_REQUEST), "0 Alerting Indication");
    EXPECT_EQ(unit.Ask(nSECOND_TE, eISDN_ALERTING_REQUEST), "");
    EXPECT_EQ(unit.Ask(nSECOND_TE, eISDN_SETUP_RESPONSE), "0 Setup Confirm");
    // The call goes to the phone that answered; the other is released with cause 26, non-selected
    // user clearing.
    EXPECT_EQ(unit.Ask(nNT, eISDN_SETUP_COMPLETE_REQUEST), "2 Setup Complete Indication (0); 1 Release Indication #26");
    EXPECT_TRUE(unit.Clear(nNT, nSECOND_TE));
    EXPECT_TRUE(unit.IsIdle(nTE));
}

TEST(CIsdnStack, GoesRoundItsCallReferencesAmongStrays)
{
    CPlayedUnit unit(MakeCable(false));
    // A one-octet call reference has seven bits for its value, so 300 calls in a row pass the end
    // of the range twice.
    for (int nCall = 0; nCall < 300; ++nCall)
    {
        ASSERT_TRUE(unit.Connect(nTE, nNT)) << nCall;
        ASSERT_TRUE(unit.Clear(nTE, nNT)) << nCall;
        for (const char* pszStray : {"02 01 00 00 08 01 80 5a", "02 01 00 00 08 01 80 7d 08 02 80 9e 14 01 00"})
        {
            std::vector<uint8_t> vecStray = FromHex(pszStray);
            // Gives the stray the reference of the call just cleared, with the flag 80 of the side
            // that did not choose it: reference 5 becomes 85.
            vecStray[6] |= unit.m_mapCalls[nTE].m_nCallRef;
            // Put into the queue above the data link, so the sequence numbers in the frame play no
            // part.
            unit.m_stack.SendDlMessage({nTE, eDL_DATA_INDICATION, 0, CLapdDlc(vecStray)});
        }
        ASSERT_EQ(unit.Settle(), "");
    }
    EXPECT_TRUE(unit.IsIdle(nTE));
}

TEST(CIsdnStack, GivesUpACallThatNobodyAnswers)
{
    CPlayedUnit unit(MakeCable(false));
    unit.Ask(nTE, eISDN_SETUP_REQUEST);
    // The limit is exact: nothing after 7999 ms, and one more ends the call on both sides, after a
    // second Setup.
    EXPECT_EQ(unit.Wait(7999), "");
    EXPECT_EQ(unit.Wait(1), "1 Release Indication #18; 0 Release Indication #102");
    EXPECT_EQ(ListMessages(unit.TakeFrames(), false), "Setup; Setup; Release Complete #102");
}

TEST(CIsdnStack, KeepsACallOverAShortBreakOnly)
{
    CPlayedUnit unit(MakeCable(false));
    const auto interrupt = [&](int nMs) {
        unit.m_board->Do("Bri2 unplug");
        const std::string strMeanwhile = unit.Wait(nMs);
        unit.m_board->Do("Bri2 plug");
        return strMeanwhile + unit.Wait(60000);
    };
    ASSERT_TRUE(unit.Connect(nTE, nNT));
    for (const int nMs : {2000, 5000, 7000})
    {
        unit.TakeFrames();
        interrupt(nMs);
        EXPECT_TRUE(unit.IsActive(nTE) && unit.IsActive(nNT)) << nMs;
        // The calling side sends a single Status after a short break, and no new Setup.
        EXPECT_EQ(ListMessages(unit.TakeFrames(), false), "Status #31") << nMs;
    }

    // Ten seconds are too long: both sides release with cause 38, and the line must carry a new
    // call afterwards.
    EXPECT_EQ(interrupt(10000), "0 Release Indication #38; 1 Release Indication #38");
    EXPECT_TRUE(unit.Connect(nNT, nTE));
}

TEST(CIsdnStack, PhoneComesBackToItsCallWithTheTeiThatTheNetworkKnows)
{
    CPlayedUnit unit(MakeCable(true));
    ASSERT_TRUE(unit.Connect(nTE, nNT));
    unit.m_board->Do("Bri2 unplug");
    unit.Wait(2000);
    unit.m_board->Do("Bri2 plug");
    unit.Wait(60000);
    EXPECT_TRUE(unit.IsActive(nTE) && unit.IsActive(nNT));
}

TEST(CIsdnStack, PhoneCallsFromASleepingBusWithItsNewTei)
{
    CPlayedUnit unit(MakeCable(true));
    unit.m_board->Do("Bri2 unplug");
    unit.Wait(10000);
    // Asked for while the bus is down and no call keeps the old TEI. The Setup has to wait for the
    // plug, a new TEI and the link, all within the 4000 ms below.
    unit.Ask(nTE, eISDN_SETUP_REQUEST);
    unit.m_board->Do("Bri2 plug");
    EXPECT_EQ(unit.Wait(4000), "0 Setup Indication");
    EXPECT_EQ(unit.Ask(nNT, eISDN_PROCEEDING_REQUEST), "1 Proceeding Indication");
}

TEST(CIsdnStack, ServesTheOtherLinesWhileOneTakesNothing)
{
    constexpr int nBLOCKED = 2;
    const auto spDevice = std::make_shared<CBareDevice>();
    PlayDevice("/dev/isdn/d-3", spDevice);
    std::vector<CIsdnInterfaceInfo> vecLines = MakeCable(false);
    vecLines.push_back(MakeLine(true, false));
    vecLines.back().m_strDevice = "/dev/isdn/d-3";
    vecLines.push_back(MakeLine(true, false));
    vecLines.back().m_strDevice = "/dev/isdn/missing";
    CPlayedUnit unit(vecLines);
    PlayDevice("/dev/isdn/d-3", nullptr);
    const auto send = [&](const std::vector<uint8_t>& rvecOctets) {
        spDevice->m_far.Send(rvecOctets);
        return unit.Settle();
    };

    send(CIsdnWire::MakeControl(CIsdnWire::eACTIVATED));
    for (int nFrame = 0; nFrame < 1000; ++nFrame)
    {
        // Each frame calls for an answer that nobody reads, until the socket is full. The failing
        // write below proves it.
        send(FromHex("00 01 7f"));
    }
    ASSERT_EQ(write(spDevice->m_nNear, "", 1), -1);
    EXPECT_TRUE(unit.Connect(nTE, nNT));
    EXPECT_TRUE(unit.Clear(nTE, nNT));

    send(CIsdnWire::MakeControl(CIsdnWire::eDEACTIVATED));
    for (uint8_t auFrame[16]; spDevice->m_far.Receive(auFrame);)
    {
    }
    send(CIsdnWire::MakeControl(CIsdnWire::eACTIVATED));
    send(FromHex("02 01 73"));
    send(FromHex("00 01 7f"));
    EXPECT_EQ(send(FromHex("00 01 00 00 08 01 01 05 04 03 80 90 a3")), std::to_string(nBLOCKED) + " Setup Indication");

    unit.m_stack.DispatchCCbMsg({{3, 1}, eISDN_SETUP_REQUEST});
    EXPECT_EQ(unit.Settle(), "3 Release Indication #38");
}

TEST(CIsdnStack, CarriesTheNextCallAfterAStormOfBadMessages)
{
    for (const bool bBus : {false, true})
    {
        std::vector<CIsdnInterfaceInfo> vecLines = MakeCable(bBus);
        vecLines[nNT].m_bFacilityServices = vecLines[nTE].m_bFacilityServices = true;
        CPlayedUnit unit(vecLines);
        Vandalize(unit, 5000, 1);
        EXPECT_TRUE(unit.IsIdle(nNT) && unit.IsIdle(nTE));
        EXPECT_TRUE(unit.Connect(nTE, nNT));
        EXPECT_TRUE(unit.Clear(nTE, nNT));
    }
}

TEST(CIsdnStackManager, CarriesACallAndSendsItsLastMessageWhenItEnds)
{
    CWiredPorts ports(MakeCable(false, eSWITCH_DSS1_PRI));
    CService service;
    {
        // The end of this block destroys the manager directly after the disconnect request, which
        // must still leave.
        CIsdnStackManager manager;
        manager.Initialize(service, nullptr, ports.m_vecLines);
        ASSERT_EQ(manager.Activate(), resS_OK);
        ASSERT_EQ(manager.Activate(), resS_OK);
        service.Await(nTE, eISDN_DATA_LINK_UP);
        service.Await(nNT, eISDN_DATA_LINK_UP);

        const CIsdnCCbCall call{nTE, 1};
        manager.SendCCbMessage(ports.MakeRequest(call, eISDN_SETUP_REQUEST));
        manager.SendCCbMessage(ports.MakeRequest(service.Await(nNT, eISDN_SETUP_INDICATION), eISDN_PROCEEDING_REQUEST));
        service.Await(nTE, eISDN_PROCEEDING_INDICATION);
        manager.SendCCbMessage(ports.MakeRequest(call, eISDN_DISCONNECT_REQUEST));
    }
    const std::string strSent = ListMessages(ports.TakeFrames(), false); // On a stalled machine, with repetitions.
    EXPECT_TRUE(strSent.ends_with("Setup; Disconnect #16")) << strSent;
}

TEST(CIsdnStackManager, LeavesNoDescriptorHoweverFarItHasCome)
{
    CWiredPorts ports(MakeCable(false));
    CService service;
    ptrdiff_t nBefore = 0;
    for (int nRound = 0; nRound < 100; ++nRound)
    {
        if (nRound == 4) // The first use opens what the process then keeps.
        {
            ports.m_board->Step();
            nBefore = CountDescriptors();
        }
        CIsdnStackManager manager;
        // By the remainder: 0 only constructs, 1 also opens the devices and leaves a request
        // queued without a thread, 2 and 3 start the thread and end it at once.
        if (nRound % 4 > 0)
        {
            manager.Initialize(service, nullptr, ports.m_vecLines);
            manager.SendCCbMessage(ports.MakeRequest({nTE, 1}, eISDN_SETUP_REQUEST));
        }
        if (nRound % 4 > 1)
        {
            ASSERT_EQ(manager.Activate(), resS_OK);
        }
    }
    ports.m_board->Step();
    EXPECT_EQ(CountDescriptors(), nBefore);
}

} // namespace JxTech
