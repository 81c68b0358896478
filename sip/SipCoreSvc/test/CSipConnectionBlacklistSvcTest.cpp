/*
 * Checks the blacklist of destinations, first by direct calls and then through requests sent in
 * contexts with different services. Destinations named in setDead fail, and SendAndTake returns
 * the packets that left together with the events that followed. Time passes only as the bed runs,
 * so expiry can be tested to the millisecond.
 */
#include "SipCoreSvc/test/SLocationBed.h"

namespace JxTech
{

namespace
{

TEST(SipConnectionBlacklist, KeepsADestinationForItsTimeSinceTheLastFailure)
{
    SLocationBed location;
    CSipConnectionBlacklist& rBlacklist = location.blacklist;
    const CSocketAddr address("fe80::1", 5060);
    CSocketAddr otherScope = address;
    // Address, port, transport and scope all count: an entry for one scope does not cover the same
    // address in another.
    otherScope.SetScopeId(7);
    rBlacklist.SetBlacklistDuration(1000);
    EXPECT_EQ(resS_OK, rBlacklist.AddToBlacklist(address, eTCP));
    EXPECT_TRUE(rBlacklist.IsBlacklisted(address, eTCP));
    EXPECT_FALSE(rBlacklist.IsBlacklisted(address, eUDP));
    EXPECT_FALSE(rBlacklist.IsBlacklisted(CSocketAddr("fe80::1", 5061), eTCP));
    EXPECT_FALSE(rBlacklist.IsBlacklisted(otherScope, eTCP));

    location.bed.Run(600);
    // The new failure at 600 ms starts the 1000 ms again. The entry is therefore still there at
    // 1599 ms and gone at 1600 ms.
    EXPECT_EQ(resSW_SIPCORESVC_ALREADY_BLACKLISTED, rBlacklist.AddToBlacklist(address, eTCP));
    location.bed.Run(999);
    EXPECT_TRUE(rBlacklist.IsBlacklisted(address, eTCP));
    location.bed.Run(1);
    EXPECT_FALSE(rBlacklist.IsBlacklisted(address, eTCP));
    EXPECT_EQ(resFE_FAIL, rBlacklist.RemoveFromBlacklist(address, eTCP));
}

TEST(SipConnectionBlacklist, LetsAServerThatComesBackServeAgain)
{
    SLocationBed location;
    location.blacklist.SetBlacklistDuration(2000);
    CServerLocator::SetSupportedSipTransport(eUDP);
    location.MakeContext("192.0.2.1", {"CSipTargetReuseSvc", "CSipConnectionBlacklistSvc"});
    location.setDead = {"UDP:192.0.2.1:5060"};
    EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 event:503(local) ", location.SendAndTake());
    location.setDead.clear();
    // The tries at 500, 1000 and 1500 ms are refused without a packet. They do not prolong the
    // entry, so at 2000 ms the server is asked again.
    for (int n = 0; n < 3; ++n)
    {
        location.bed.Run(500);
        EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, location.Send());
        EXPECT_EQ("", location.bed.Take());
    }
    location.bed.Run(500);
    EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 ", location.SendAndTake());
}

TEST(SipConnectionBlacklist, PassesOverTargetsThatFailedUnlessAllDid)
{
    SLocationBed location;
    location.MakeContext("192.0.2.1", {"CSipServerLocationSvc", "CSipConnectionBlacklistSvc"});
    location.setDead = {"UDP:192.0.2.1:5060"};
    // UDP fails and is listed, and the same request goes on to TCP.
    EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 OPTIONS TCP:192.0.2.1:5060 ", location.SendAndTake());
    location.setDead = {"TCP:192.0.2.1:5060"};
    // UDP is passed over at first and not tried after TCP has failed either, so the request ends
    // here.
    EXPECT_EQ("OPTIONS TCP:192.0.2.1:5060 event:503(local) ", location.SendAndTake());
    // Both targets are listed now, so the list is disregarded and the usual order applies.
    EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 ", location.SendAndTake());
    location.bed.Respond(200); // Who answers is taken off the list.
    EXPECT_EQ("event:200 ", location.bed.Take());
    EXPECT_FALSE(location.blacklist.IsBlacklisted(CSocketAddr("192.0.2.1", 5060), eUDP));
}

TEST(SipConnectionBlacklist, LetsResponsesPass)
{
    SLocationBed location;
    location.MakeContext("192.0.2.1", {"CSipTargetReuseSvc", "CSipConnectionBlacklistSvc"});
    // The peer is listed before its request arrives, and the response must still go out to it.
    location.blacklist.AddToBlacklist(CSocketAddr("192.0.2.7", 5060), eUDP);
    location.bed.Receive(*MakePacket({.method = "OPTIONS", .sentBy = "192.0.2.7"}));
    EXPECT_EQ(resS_OK, location.bed.serverControl->SendResponse(200, nullptr, nullptr, nullptr));
    EXPECT_EQ("event:OPTIONS 200 UDP:192.0.2.7:5060 ", location.bed.Take());
}

TEST(SipConnectionBlacklist, IsNotForPacketsThatNeverLeft)
{
    SLocationBed location;
    location.MakeContext("192.0.2.1", {"CSipTargetReuseSvc", "CSipConnectionBlacklistSvc", "CTestConnectionSvc"});
    // The UDP packet is refused before it is sent. The request moves on to TCP, but this says
    // nothing about the destination, so UDP must not be listed.
    location.bed.onUpdate = [](ISipRequestContext&, CSipPacket& rPacket) {
        return rPacket.GetTransport() == eUDP ? resFE_FAIL : resS_OK;
    };
    EXPECT_EQ("failed:80028400 OPTIONS TCP:192.0.2.1:5060 ", location.SendAndTake());
    EXPECT_FALSE(location.blacklist.IsBlacklisted(CSocketAddr("192.0.2.1", 5060), eUDP));
}

TEST(SipConnectionBlacklist, NeedsAServiceThatLocatesServers)
{
    SLocationBed location;
    ISipContext* const pContext = location.bed.MakeContext({});
    // The context has no other services, so attaching must fail.
    EXPECT_TRUE(JxFailed(pContext->AttachService(CSipConnectionBlacklistSvc::ms_clsid)));
}

} // namespace

} // namespace JxTech
