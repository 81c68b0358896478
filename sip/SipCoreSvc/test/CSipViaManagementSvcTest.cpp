#include "SipCoreSvc/CSipViaManagementSvc.h"

#include "SipCore/testing/SListeningBed.h"
#include "SipCoreSvc/CSipSymmetricUdpSvc.h"
#include "SipCoreSvc/CSipTransactionTimerSvc.h"

#include <regex>

namespace JxTech
{

namespace
{

struct CViaManagement : testing::Test
{
    std::string GetVia() const
    {
        CBlob blob;
        bed.lastRequest->GetHeaderList().Get(eHDR_VIA)->Serialize(blob);
        return std::string(blob.View());
    }
    JxResult SendWithoutVia(ESipTransport eTransport = eUDP, uint16_t uPort = 5060)
    {
        CNewSipPacketPtr packet = MakePacket({.method = "OPTIONS", .eTransport = eTransport});
        packet->GetHeaderList().RemoveHeaderType(eHDR_VIA);
        packet->SetPeerAddr(CSocketAddr("10.0.0.2", uPort));
        return bed.Send(std::move(packet));
    }
    void ExpectVia(const char* pszPattern) const
    {
        EXPECT_TRUE(std::regex_match(GetVia(), std::regex(pszPattern))) << GetVia();
    }

    CRegisteredClasses<CSipViaManagementSvc, CSipSymmetricUdpSvc, CSipTransactionTimerSvc> classes;
    SListeningBed bed;
    void* pAddress = bed.AddInterface("10.0.0.1");
};

TEST_F(CViaManagement, MakesAViaWithABranchOfItsOwn)
{
    bed.Listen(pAddress, 5070);
    bed.MakeContext({"CSipViaManagementSvc", "CTestConnectionSvc", "CTestSvc"});
    EXPECT_EQ(resS_OK, SendWithoutVia());
    ExpectVia("SIP/2.0/UDP 10.0.0.1:5070;branch=z9hG4bK[0-9a-f]{17}");
    EXPECT_EQ(CSocketAddr("10.0.0.1"), bed.lastRequest->GetLocalAddr());
    const std::string first = GetVia();
    bed.Respond(200);

    // The next try of a request is another transaction.
    CSipViaManagementSvc::ms_bAddRport = true;
    bed.vecSent.clear();
    bed.onSend = [this](const CSipPacket&) { return bed.vecSent.size() == 1 ? resFE_FAIL : resS_OK; };
    bed.onFailure = [](const CSipPacket&, JxResult, ISipReqCtxConnectionSvc::ERetryState&) {
        return resSW_SIPCORE_MUST_RETRY;
    };
    EXPECT_EQ(resS_OK, SendWithoutVia());
    CSipViaManagementSvc::ms_bAddRport = false;
    ExpectVia("SIP/2.0/UDP 10.0.0.1:5070;branch=z9hG4bK[0-9a-f]{17}\\.[0-9a-f]{17};rport");
    EXPECT_NE(first.substr(0, 50), GetVia().substr(0, 50));
    bed.Respond(200);
}

TEST_F(CViaManagement, RefusesWhatHasNoWayOut)
{
    bed.Listen(pAddress, 5070);
    bed.MakeContext({"CSipViaManagementSvc", "CTestSvc"});
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, SendWithoutVia(eUDP, 0));
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, SendWithoutVia(eTCP)); // Nothing listens there.
    EXPECT_TRUE(bed.vecSent.empty());
}

TEST_F(CViaManagement, SendsDatagramsFromThePortThatListens)
{
    ISipContext* pContext = bed.MakeContext({"CSipViaManagementSvc", "CSipSymmetricUdpSvc", "CTestSvc"});
    void* pFirst = bed.Listen(pAddress, 5070);
    void* pSecond = bed.Listen(pAddress, 5080);
    CEComPtr<ISipSymmetricUdpSvc> svc;
    ASSERT_EQ(resS_OK, svc.QueryFrom(pContext));

    EXPECT_EQ(resS_OK, SendWithoutVia());
    EXPECT_EQ(CSocketAddr("10.0.0.1", 5070), bed.lastRequest->GetLocalAddr());
    EXPECT_FALSE(bed.lastRequest->AreNewConnectionsAllowed());
    bed.Respond(200);

    svc->SetListeningInfo(pSecond);
    EXPECT_EQ(resS_OK, SendWithoutVia());
    EXPECT_EQ(CSocketAddr("10.0.0.1", 5080), bed.lastRequest->GetLocalAddr());
    bed.Respond(200);

    // The application changes its port while the call lives.
    bed.interfaces.StopListeningA(pSecond, nullptr, nullptr);
    bed.Run();
    EXPECT_TRUE(JxFailed(SendWithoutVia()));
    svc->SetListeningInfo(nullptr);
    EXPECT_EQ(resS_OK, SendWithoutVia());
    bed.Respond(200);
    bed.interfaces.StopListeningA(pFirst, nullptr, nullptr);
}

TEST_F(CViaManagement, LeavesTransactionsTheTimersOfTheirContext)
{
    bed.Listen(pAddress, 5060);
    CEComPtr<ISipTransactionTimerSvc> timers;
    ASSERT_EQ(resS_OK,
              timers.QueryFrom(bed.MakeContext({"CSipTransactionTimerSvc", "CSipViaManagementSvc", "CTestSvc"})));
    EXPECT_EQ(500u, timers->GetT1());
    timers->SetT1(2000);
    EXPECT_EQ(resS_OK, SendWithoutVia());
    bed.Run(1999);
    EXPECT_EQ(1u, bed.vecSent.size());
    bed.Run(1);
    EXPECT_EQ(2u, bed.vecSent.size());
    bed.Respond(200);
}

} // namespace

} // namespace JxTech
