#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnIe/TextIes.h"
#include "IsdnL3/CIsdnCesState.h"
#include "IsdnL3/CIsdnGlobalState.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// The network side of a bus. Its log has the messages that leave, behind their TEI, and what is reported.
class CBus : public CIsdnBench, IIsdnCCbMessage, ILapdDlMessage, IIsdnCesMgr
{
public:
    explicit CBus(const CIsdnInterfaceInfo& rInfo = MakeLine(true, true)) : m_if(rInfo) {}

    CIsdnMessage Parse(int nTei, const std::string& rstrHex)
    {
        CLapdDlc dlc(FromHex("00 00 00 00 " + rstrHex));
        dlc.SetTei(nTei);
        CIsdnMessage message(m_if.m_info);
        EXPECT_TRUE(message.ParseDlc(dlc));
        message.ParseIes();
        return message;
    }

    std::string Receive(int nTei, const std::string& rstrHex)
    {
        const CIsdnMessage message = Parse(nTei, rstrHex);
        if (CIsdnCall* pCall = m_if.GetIsdnCall(message.GetDirection(), message.m_header.m_nCallRef, nTei))
        {
            m_ces.DispatchMsg(*pCall->GetCesFromTei(nTei), message);
        }
        else
        {
            m_global.DispatchIsdnMsg(m_if.GetGlobalCall(message.GetDirection()), message);
        }
        return TakeLog();
    }

    // With the elements that the message would have.
    std::string Request(EIsdnCallDirection eDirection, EIsdnPrimitive ePrimitive, const std::string& rstrMessage,
                        const std::string& rstrChannels = "", std::optional<int> nFirst = {})
    {
        m_global.DispatchCCbMsg(m_if.GetGlobalCall(eDirection),
                                {.m_call = {},
                                 .m_ePrimitive = ePrimitive,
                                 .m_ies = Parse(0, rstrMessage).m_ies,
                                 .m_nFirst = nFirst,
                                 .m_channelIes = Parse(0, "08 00 46 " + rstrChannels).m_ies});
        return TakeLog();
    }

    CIsdnInterface m_if;
    CIsdnGlobalState m_global{*this, *this, m_mux};
    CIsdnCesState m_ces{*this, *this, m_mux};
    bool m_bDeleteCallAtRelease = false;

private:
    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        Log(CIsdnCCbMessage::ConvertPrimitiveToText(message.m_ePrimitive) +
            (message.m_nFirst ? ' ' + std::to_string(*message.m_nFirst) : ""));
    }
    void SendDlMessage(CLapdDlMessage message) override
    {
        Log(std::to_string(message.m_nTei) + ": " + ToHex(message.m_dlc.GetInformation()));
    }
    void SendMessage(CIsdnCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes, bool) override
    {
        const CIsdnHeader header = m_if.MakeHeader(rCall.m_nCallRef, rCall.m_eDirection);
        SendDlMessage(
            {0, eDL_DATA_REQUEST, nTei, CIsdnMessage::GenerateDlc(m_if.m_info, nTei, false, header, eType, rIes)});
    }
    void IntAlertingIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("alerting"); }
    void IntCallProceedingIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("proceeding"); }
    void IntConnectIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("connect"); }
    void IntProgressIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("progress"); }
    void IntInfoIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("info"); }
    void IntReleaseCompleteIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("gone"); }
    void IntReleaseIndication(CIsdnCall& rCall, CIsdnCes&, CIsdnIes) override
    {
        Log("release");
        if (m_bDeleteCallAtRelease)
        {
            m_if.ReleaseCall(rCall);
        }
    }
};

} // namespace

TEST(CIsdnMessage, ReadsItsHeaderOrIsIgnored)
{
    struct SCase
    {
        const char* m_pszFrame;
        int m_nCallRef; // -1 when it is ignored.
        EIsdnCallDirection m_eDirection = eISDN_INBOUND;
    };
    constexpr SCase astCASES[] = {
        {"02 ff 03 08 00 7b", 0},
        {"02 01 00 00 08 01 85 7b", 5, eISDN_OUTBOUND},
        {"02 01 00 00 08 02 12 34 7b", 0x1234},
        {"02 01 00 00 43 02 80 00 7b", 0, eISDN_OUTBOUND},
        {"02 01", -1},
        {"02 01 00 00 08 02 12", -1},
        {"02 01 00 00 08 01 05", -1},
        {"02 01 00 00 08 03 00 00 05 7b", -1},
        {"02 01 00 00 08 11 05 7b", -1},
        {"02 01 00 00 09 01 05 7b", -1},
    };
    const CIsdnInterfaceInfo info = MakeLine(false, false);
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.m_pszFrame);
        CIsdnMessage message(info);
        ASSERT_EQ(message.ParseDlc(CLapdDlc(FromHex(rstCase.m_pszFrame))), rstCase.m_nCallRef >= 0);
        if (rstCase.m_nCallRef >= 0)
        {
            EXPECT_EQ(message.m_header.m_nCallRef, rstCase.m_nCallRef);
            EXPECT_EQ(message.GetDirection(), rstCase.m_eDirection);
            EXPECT_EQ(message.m_eType, eISDN_MSG_INFORMATION);
        }
    }
}

TEST(CIsdnMessage, IsNeverLongerThanAPeerTakes)
{
    CIsdnIeCalledPartyNumber number;
    number.SetDigits("1001");
    CIsdnIeUserUser name;
    name.m_strInfo = CString(std::string(131, 'A'));
    const CIsdnIes ies(number, name, name);
    const CLapdDlc dlc = CIsdnMessage::GenerateDlc({}, 0, false, {5, 1, false, eISDN_PD_Q931}, eISDN_MSG_SETUP, ies);
    EXPECT_EQ(dlc.GetInformation().size(), 4u + 7 + 134);
}

TEST(CIsdnInterface, SkipsOnlyTheCallReferencesOfItsOwnCalls)
{
    CIsdnInterface line(MakeLine(false, false));
    EXPECT_EQ(line.CreateCall(CIsdnCCbCall::nNEXT_CALL_REF, eISDN_OUTBOUND, false, 0).m_nCallRef, 1);
    line.CreateCall(2, eISDN_INBOUND, false, 0);
    for (int nCallRef = 2; nCallRef <= 127; ++nCallRef)
    {
        ASSERT_EQ(line.GetNextCallRef(), nCallRef);
    }
    EXPECT_EQ(line.GetNextCallRef(), 2);
}

TEST(CIsdnCesState, AnswersEachMessageAsItsStateDemands)
{
    struct SCase
    {
        EIsdnCesState m_eState;
        const char* m_pszMessage;
        const char* m_pszLog;
        EIsdnCesState m_eNextState = m_eState;
    };
    constexpr SCase astCASES[] = {
        {eI0_NULL_STATE, "01", "", eI7_CALL_RECEIVED},
        {eI0_NULL_STATE, "4d", ""},
        {eI25_OVERLAP_RECEIVING, "02", "proceeding", eI9_INCOMING_CALL_PROCEEDING},
        {eI25_OVERLAP_RECEIVING, "7b", ""},
        {eI9_INCOMING_CALL_PROCEEDING, "01", "alerting", eI7_CALL_RECEIVED},
        {eI9_INCOMING_CALL_PROCEEDING, "7b", "info"},
        {eI9_INCOMING_CALL_PROCEEDING, "75", "64: 08 01 05 7d 08 02 82 9e 14 01 09"},
        {eI9_INCOMING_CALL_PROCEEDING, "7d", "Status Indication 1; 64: 08 01 05 4d 08 02 82 e5", eI19_RELEASE_REQUEST},
        {eI7_CALL_RECEIVED, "01", "64: 08 01 05 7d 08 02 82 e5 14 01 07"},
        {eI7_CALL_RECEIVED, "24", "64: 08 01 05 7d 08 02 82 e5 14 01 07"},
        {eI7_CALL_RECEIVED, "08", ""},
        {eI7_CALL_RECEIVED, "03", "progress"},
        {eI7_CALL_RECEIVED, "07", "connect", eI8_CONNECT_REQUEST},
        {eI7_CALL_RECEIVED, "45", "release; 64: 08 01 05 4d", eI19_RELEASE_REQUEST},
        {eI7_CALL_RECEIVED, "7d 14 01 07", ""},
        {eI7_CALL_RECEIVED, "7d 14 01 00", "Status Indication 1; release; gone", eI19_RELEASE_REQUEST},
        {eI8_CONNECT_REQUEST, "4d", "64: 08 01 05 5a; release; gone", eI19_RELEASE_REQUEST},
        {eI8_CONNECT_REQUEST, "5a", "release; gone", eI19_RELEASE_REQUEST},
        {eI19_RELEASE_REQUEST, "45", ""},
        {eI19_RELEASE_REQUEST, "4d", "gone"},
        {eI19_RELEASE_REQUEST, "7d 14 01 00", "gone"},
        {eI19_RELEASE_REQUEST, "7d 14 01 13", ""},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(std::string(CIsdnCes::ConvertStateToText(rstCase.m_eState)) + ' ' + rstCase.m_pszMessage);
        CBus bus;
        CIsdnCes& rCes = bus.m_if.CreateCall(5, eISDN_OUTBOUND, true, 0).AddCes(64);
        rCes.m_eState = rstCase.m_eState;
        EXPECT_EQ(bus.Receive(64, std::string("08 01 85 ") + rstCase.m_pszMessage), rstCase.m_pszLog);
        EXPECT_EQ(rCes.m_eState, rstCase.m_eNextState);
    }
}

TEST(CIsdnCesState, RepeatsItsReleaseOnceAndOutlivesTheCall)
{
    CBus bus;
    CIsdnCall& rCall = bus.m_if.CreateCall(5, eISDN_OUTBOUND, true, 0);
    bus.m_ces.IntReleaseRequest(rCall.AddCes(64), {});
    EXPECT_EQ(bus.Wait(60000), "64: 08 01 05 4d; 64: 08 01 05 4d; gone");

    // The call goes under one terminal's timer, and under another's message.
    bus.m_ces.IntReleaseRequest(rCall.AddCes(65), {});
    bus.m_ces.IntAlertingRequest(rCall.AddCes(66));
    bus.m_bDeleteCallAtRelease = true;
    EXPECT_EQ(bus.Receive(66, "08 01 85 45"), "65: 08 01 05 4d; release");
    EXPECT_EQ(bus.Wait(4000), "");
    EXPECT_FALSE(bus.m_mux.GetNextTimerEvent());
}

TEST(CIsdnGlobalState, AcknowledgesEachRestartToTheTerminalThatSentIt)
{
    constexpr char szALL[] = "08 01 00 46 79 01 86", szB1[] = "08 01 00 46 18 01 89 79 01 80";
    CBus bus;
    EXPECT_EQ(bus.Receive(64, szALL), "Management Restart Request");
    EXPECT_EQ(bus.Receive(65, szB1), "");
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szALL),
              "Management Restart Confirm 1; 64: 08 01 80 4e 79 01 86; Management Restart Request");
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szB1),
              "Management Restart Confirm 1; 65: 08 01 80 4e 18 01 89 79 01 80");
    EXPECT_FALSE(bus.m_mux.GetNextTimerEvent());
}

TEST(CIsdnGlobalState, GivesUpOnTheServiceAndKeepsThirtyRestartsWaiting)
{
    CBus bus(MakeLine(true, false, eSWITCH_DSS1_PRI));
    for (int nCount = 0; nCount < 40; ++nCount)
    {
        bus.Receive(0, "08 02 00 00 46 18 04 a9 83 01 82 79 01 80");
    }
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, "08 00 46 18 03 a9 83 81 79 01 80"), "");
    EXPECT_EQ(bus.Receive(0, "08 02 00 00 7d 14 01 3d"), "Status Management Indication 0");
    EXPECT_EQ(bus.Receive(0, "08 02 00 00 7d"), "Status Management Indication 1");
    EXPECT_EQ(bus.Wait(90000),
              "Timeout Indication; 0: 08 02 80 00 4e 18 03 a9 83 81 79 01 80; Management Restart Request");
    bus.Wait(29 * 90000);
    EXPECT_EQ(bus.Wait(10 * 90000), "Timeout Indication");
}

TEST(CIsdnGlobalState, KeepsTheLineClosedForNoChannelThatItLacks)
{
    CBus bus(MakeLine(true, false, eSWITCH_DSS1_PRI));
    const auto restart = [&](const char* pszConfirmed) {
        bus.Receive(0, "08 02 00 00 46 18 04 a9 83 01 9f 79 01 80");
        return bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, pszConfirmed, "", 1);
    };
    EXPECT_EQ(restart("08 00 46 18 03 a9 83 81 79 01 80"),
              "Management Restart Confirm 1; 0: 08 02 80 00 4e 18 03 a9 83 81 79 01 80");
    EXPECT_EQ(restart("08 00 46 18 02 a8 83 79 01 80"),
              "Management Restart Confirm 1; 0: 08 02 80 00 7d 08 02 82 d2 14 01 3e");
}

TEST(CIsdnGlobalState, EndsItsOwnRestartWhenBothSidesAreDoneOrThePeerIsSilent)
{
    constexpr char szRESTART[] = "08 02 00 00 46 79 01 86";
    CBus bus(MakeLine(false, false, eSWITCH_DSS1_PRI));
    const auto restart = [&] {
        return bus.Request(eISDN_OUTBOUND, eISDN_MANAGEMENT_RESTART_REQUEST, szRESTART, "18 04 a9 83 01 82");
    };
    EXPECT_EQ(restart(), "0: 08 02 00 00 46 79 01 86; Management Restart Request");
    EXPECT_EQ(restart(), "");
    bus.Receive(0, "08 02 80 00 4e 18 03 a9 83 82 79 01 80");
    bus.Receive(0, "08 02 80 00 4e 18 03 a9 83 81 79 01 80");
    EXPECT_EQ(bus.Request(eISDN_OUTBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szRESTART), "Management Restart Confirm 1");

    restart();
    bus.Request(eISDN_OUTBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szRESTART);
    EXPECT_EQ(bus.Receive(0, "08 02 80 00 4e 18 03 a9 83 82 79 01 80"), "Management Restart Confirm 0");

    restart();
    EXPECT_EQ(bus.Wait(120000), "0: 08 02 00 00 46 79 01 86");
    EXPECT_EQ(bus.Wait(120000), "Management Restart Confirm 0");

    restart();
    const CIsdnCall& rCall = bus.m_if.CreateCall(1, eISDN_INBOUND, false, 0);
    EXPECT_EQ(bus.Wait(120000), "Management Restart Confirm 0") << "a repetition would end the call";
    bus.m_if.ReleaseCall(rCall);

    restart();
    EXPECT_EQ(bus.Receive(0, "08 02 80 00 7d 08 02 82 e1 14 01 00"),
              "Status Management Indication 1; Management Restart Confirm 0");

    restart();
    bus.m_global.OnDataLinkChanged(bus.m_if.GetGlobalCall(eISDN_OUTBOUND));
    EXPECT_EQ(bus.TakeLog(), "Management Restart Confirm 0");
    EXPECT_FALSE(bus.m_mux.GetNextTimerEvent());
}

TEST(CIsdnGlobalState, AnswersWhatItCannotUseWithAStatus)
{
    constexpr char szINVALID[] = "0: 08 02 80 00 7d 08 02 82 e4 14 01 00",
                   szOUT_OF_PLACE[] = "0: 08 02 80 00 7d 08 02 82 d1 14 01 00";
    const std::pair<const char*, const char*> aCASES[] = {
        {"08 02 00 00 46", szINVALID},
        {"08 02 00 00 46 79 01 80", szINVALID},
        {"08 02 00 00 46 18 03 a9 83 81 79 01 87", szINVALID},
        {"08 02 00 00 46 18 01 a3 79 01 86", szINVALID},
        {"08 02 00 00 4e 79 01 86", szOUT_OF_PLACE},
        {"08 02 00 00 05", szOUT_OF_PLACE},
        {"08 00 62", ""},
        {"08 02 00 00 7d 14 01 3d", ""},
        {"03 02 00 00 0f 18 03 a9 83 81", szINVALID},
        {"03 02 00 00 07", ""},
        {"03 02 00 00 0f 01 01 c2 18 03 a9 83 81", "Management Service Request"},
    };
    CBus bus(MakeLine(false, false, eSWITCH_NI2));
    for (const auto& [pszMessage, pszLog] : aCASES)
    {
        EXPECT_EQ(bus.Receive(0, pszMessage), pszLog) << pszMessage;
    }
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_MANAGEMENT_SERVICE_CONFIRM, "03 00 0f 01 01 c2"),
              "0: 03 02 80 00 07 01 01 c2");
    EXPECT_EQ(bus.Receive(0, "43 02 00 00 07 01 01 c2 18 03 a9 83 81"), "Management Service Request");
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_MANAGEMENT_SERVICE_CONFIRM, "43 00 0f 01 01 c2"),
              "0: 43 02 80 00 0f 01 01 c2");

    EXPECT_EQ(CBus().Receive(64, "08 01 00 46 18 03 a9 83 85 79 01 80"), "64: 08 01 80 7d 08 02 82 e4 14 01 00");
}

} // namespace JxTech
