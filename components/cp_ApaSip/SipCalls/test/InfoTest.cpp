/*
 * Plays a peer that sends INFO and other requests inside an answered call, and checks the
 * gateway's response, what the line hears and that the call lives on.
 */
#include "SCallsBed.h"

namespace JxTech
{

using CInfoTest = CCallTest;

TEST_F(CInfoTest, DigitsTravelByInfoWhenTheLineIsSetSo)
{
    const std::string type = "Content-Type: application/dtmf-relay\r\n";
    SCall call = ConnectOutgoing();
    Tell<CCallMessageInfoDtmf>(call, CString("1"));
    Send(call, "INFO", "Signal=5\r\nDuration=100\r\n", type);
    EXPECT_EQ("400 ", Take());

    // Up to here the line's digit sent no INFO and the peer's INFO got 400; with both flags on,
    // the same request is answered 200 and reaches the line.
    m_caps.m_bDtmfBySignalling = m_settings.m_bDtmfViaInfoDtmfRelay = true;
    Send(call, "INFO", "Signal=5\r\nDuration=100\r\n", type);
    Send(call, "INFO", "Signal=x\r\n", type);
    Tell<CCallMessageInfoDtmf>(call, CString("#"));
    EXPECT_HAS(Last(), "Signal= #");
    Reply("INFO", 481);
    EXPECT_EQ("<digits:5 200 415 INFO ", Take());
}

TEST_F(CInfoTest, AnswersEveryOtherRequestAndKeepsTheCall)
{
    SCall call = ConnectIncoming();
    const std::string softswitch = "Content-Type: application/broadsoft\r\n";
    const std::array<std::string, 4> aCases[] = {
        {"INFO", "event flashhook", softswitch, "<flash 200 "},
        {"INFO", "play tone CallWaitingTone1", softswitch, "400 "},
        {"INFO", "", "AOC: type=active;charging;charging-info=pulse;recorded-units=3\r\n", "<charge 200 "},
        {"INFO", "", "AOC: nonsense\r\n", "400 "},
        {"INFO", "", "", "415 "},
        {"OPTIONS", "", "", "405 "},
        {"MESSAGE", "", "", "405 "},
        {"UPDATE", "", "", "200 "},
        {"PRACK", "", "RAck: 1 1 INVITE\r\n", "405 "},
    };
    // The cases share one call, so after the INVITE's 101 the CSeq runs from 102 to 110, and a
    // refusal must not disturb the request after it.
    for (const auto& [method, body, headers, outcome] : aCases)
    {
        Send(call, method, body, headers);
        EXPECT_EQ(outcome, Take()) << method << headers << body;
    }
    EXPECT_EQ("both", Sound(call));
}

} // namespace JxTech
