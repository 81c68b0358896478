/*
 * Tests reading and building messages, the choice of call references, and the machine that each
 * terminal of a broadcast call has. The first three tests use the classes directly. Those of the
 * terminals run on CIsdnL3Bed, where a message goes in as hex and the log shows what was sent and
 * reported.
 */
#include "IsdnIe/TextIes.h"
#include "IsdnL3/testing/CIsdnL3Bed.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CIsdnMessage, ReadsItsHeaderOrIsIgnored)
{
    struct SCase
    {
        const char* m_pszFrame;
        int m_nCallRef; // -1 when it is ignored.
        EIsdnCallDirection m_eDirection = eISDN_INBOUND;
    };
    // The frames begin with a layer 2 header of three octets or of four. A flag set by the peer,
    // as in 85, means that this side began the call, so reference 5 is outbound. The ignored
    // frames end too early, or have a call reference length or a protocol discriminator that is
    // not accepted.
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
    // The message keeps only a reference to this, so it has to outlive each message of the loop.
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
    // These are 4 octets up to the type, 7 for the number and 134 for one name, 145 in all. A
    // second name would make 279, more than the 260 allowed, so it is left out whole.
    EXPECT_EQ(dlc.GetInformation().size(), 4u + 7 + 134);
}

// The inbound call with reference 2 does not block an outbound 2, as the two directions count
// separately. After 127 the count starts again at 1, which the outbound call still holds, so 2
// comes next.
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
        // Where a case names no next state, the state must stay as it was. This works because
        // m_eState is declared, and so initialized, first.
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
        CIsdnL3Bed bus;
        CIsdnCes& rCes = bus.m_if.CreateCall(5, eISDN_OUTBOUND, true, 0).AddCes(64);
        rCes.m_eState = rstCase.m_eState;
        // The call is outbound with reference 5, so the peer sends it as 85 and the answers carry
        // 05. The last octet of a status sent is the number of the state, such as 09 for I9.
        EXPECT_EQ(bus.Receive(64, std::string("08 01 85 ") + rstCase.m_pszMessage), rstCase.m_pszLog);
        EXPECT_EQ(rCes.m_eState, rstCase.m_eNextState);
    }
}

TEST(CIsdnCesState, RepeatsItsReleaseOnceAndOutlivesTheCall)
{
    CIsdnL3Bed bus;
    CIsdnCall& rCall = bus.m_if.CreateCall(5, eISDN_OUTBOUND, true, 0);
    bus.m_ces.IntReleaseRequest(rCall.AddCes(64), {});
    // The log also holds the first release, sent by the request above. One repetition follows, and
    // then the terminal is given up.
    EXPECT_EQ(bus.Wait(60000), "64: 08 01 05 4d; 64: 08 01 05 4d; gone");

    // The call goes under one terminal's timer, and under another's message.
    bus.m_ces.IntReleaseRequest(rCall.AddCes(65), {});
    bus.m_ces.IntAlertingRequest(rCall.AddCes(66));
    // From here on the bed deletes the call while the machine is still reporting the release.
    // Nothing may be sent to 66 afterwards, although its message would otherwise be answered with
    // a release.
    bus.m_bDeleteCallAtRelease = true;
    EXPECT_EQ(bus.Receive(66, "08 01 85 45"), "65: 08 01 05 4d; release");
    // The timer for the release of 65 was still running when the call went. It must have gone too,
    // or it would expire here on a deleted record.
    EXPECT_EQ(bus.Wait(4000), "");
    EXPECT_FALSE(bus.m_mux.GetNextTimerEvent());
}

} // namespace JxTech
