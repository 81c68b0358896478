/*
 * Pins down how call properties keep numbers and texts, and how a call peer prints them for the
 * log. A property can hold a number and a text at once, and some translate a named text into its
 * number on the way in. The cases cover refused input, merging, ordering and the exact log line.
 */
#include "CallManager/CCall.h"
#include "Cap/CBlob.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CCallProperties, KeepsANamedValueAsItsNumber)
{
    CCallProperties properties;
    EXPECT_TRUE(properties.SetPropertyStr(uCP_NPI, "NATIONAL"));
    // Refused, because this property takes names here and not digits. The 8 stored by the line
    // before must survive.
    EXPECT_FALSE(properties.SetPropertyStr(uCP_NPI, "1"));
    EXPECT_EQ(properties.GetInt(uCP_NPI), 8);
    EXPECT_EQ(properties.GetStr(uCP_NPI).View(), "national");

    CString strText = "untouched";
    EXPECT_FALSE(properties.SetPropertyStr(uCP_SIP_SRC_PORT, "5060"));
    properties.SetPropertyInt(uCP_SIP_SRC_PORT, 5060);
    // The port has no text form, so the read fails and leaves the output argument as it was.
    EXPECT_FALSE(properties.GetPropertyStr(uCP_SIP_SRC_PORT, strText));
    EXPECT_EQ(strText.View(), "untouched");

    int nValue = 0;
    EXPECT_FALSE(CCallProperties::Convert(uCP_SIP_PRIVACY, "id", nValue)) << "its names are only for reading";
}

TEST(CCallProperties, TellsAnEmptyTextFromNone)
{
    CCallProperties properties;
    CString strText;
    properties.SetPropertyInt(uCP_EARLY_CONNECT, 1);
    EXPECT_FALSE(properties.GetPropertyStr(uCP_EARLY_CONNECT, strText));
    // An empty text counts as present. Clearing it brings back "none" without touching the number
    // 1 kept beside it.
    properties.SetPropertyStr(uCP_EARLY_CONNECT, "");
    EXPECT_TRUE(properties.GetPropertyStr(uCP_EARLY_CONNECT, strText));
    properties.ClearPropertyStr(uCP_EARLY_CONNECT);
    EXPECT_FALSE(properties.GetPropertyStr(uCP_EARLY_CONNECT, strText));
    EXPECT_EQ(properties.GetInt(uCP_EARLY_CONNECT), 1);
}

TEST(CCallProperties, MergesReplacesAndComparesWhateverTheOrder)
{
    CCallProperties first;
    first.SetPropertyStr(uCP_HOST, "<ip>");
    first.SetPropertyStr(uCP_NAME, "at <ip>");
    first.SetPropertyStr(uCP_E164, "1");
    CCallProperties second;
    second.SetPropertyStr(uCP_E164, "2");
    second.SetPropertyInt(uCP_TON, 2);
    // No integers against one, so first is smaller although it has three texts against one.
    EXPECT_TRUE(first < second) << "the count of integers decides first";

    first.Merge(second);
    first.ReplaceMacro("<ip>", "10.0.0.1");
    // The value from second wins for e164. The macro gives way in host, where it is the whole
    // text, but stays inside the longer name.
    EXPECT_EQ(first.ToString().View(), "ton=national|e164=2|name=at <ip>|host=10.0.0.1");

    second.SetPropertyStr(uCP_NAME, "at <ip>");
    second.SetPropertyStr(uCP_HOST, "10.0.0.1");
    EXPECT_TRUE(first == second && !(first < second));
    second.SetPropertyStr(uCP_HOST, "10.0.0.2");
    EXPECT_TRUE(first < second && !(second < first));
}

TEST(CCallPeer, WritesItselfForSyslog)
{
    CCallPeer peer;
    peer.SetCallId(7);
    peer.SetInterfaceId({"Port3", CCallInterfaceId::nINT_TYPE_FXO});
    peer.SetHuntTimeoutMs(5000);
    peer.SetHuntCause({17, 34});
    peer.GetProperties().SetPropertyStr(uCP_E164, "1001");
    // 130 has no name, so it is printed as a bare number.
    peer.GetProperties().SetPropertyInt(130, -4);
    peer.GetProperties().SetPropertyInt(uCP_LAST_DIV_PNT, 2);
    // 3723999 ms is 1 h, 2 min, 3 s and 999 ms; the log drops the fraction.
    peer.GetProperties().SetPropertyInt(uCP_TIME, 3723999);
    // The date is a Julian day number: 2451545 is 1 January 2000.
    peer.GetProperties().SetPropertyInt(uCP_DATE, 2451545);

    CBlob text;
    peer.AppendTo(text);
    EXPECT_EQ(
        text.View(),
        "CID:7 IID:fxo-Port3 CP:date=01.01.2000 UTC,time=01:02:03 UTC,ldivpnt=2,130=-4,e164=1001, hunt:T5000,C17,C34,");
}

} // namespace JxTech
