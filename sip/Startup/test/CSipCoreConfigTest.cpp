#include "Startup/test/SRunningStack.h"

#include "Network/CUdpSocket.h"
#include "SipTransport/CSipPacket.h"

namespace JxTech
{

namespace
{

using CSipCoreConfig = SRunningStack;

std::string GetUserAgent()
{
    const CNewSipPacketPtr packet = CNewSipPacketPtr::Make("OPTIONS", nullptr, nullptr);
    const CSipHeader* pHeader = packet->GetHeaderList().Get(eHDR_USER_AGENT);
    return pHeader != nullptr ? pHeader->GetValue().CStr() : "";
}

TEST_F(CSipCoreConfig, RefusesWhatNeedsARunningStack)
{
    void* pValue = nullptr;
    EXPECT_EQ(resFE_FAIL, config->SetT1(1));
    EXPECT_EQ(resFE_INVALID_STATE, config->Startup());
    EXPECT_EQ(0u, config->GetDefaultCallIdLength());
    SetThreads();
    EXPECT_EQ(resFE_INVALID_STATE, config->AddLocalAddress(localAddr, {}, {}, pValue));
    EXPECT_EQ(resFE_INVALID_STATE, config->ShutdownA());
    EXPECT_EQ(resFE_UNEXPECTED, config->SetCoreThread(resolver.activation.Get()));

    EXPECT_EQ(resS_OK, config->Startup());
    EXPECT_EQ(resFE_FAIL, config->Startup());
    EXPECT_EQ(resS_OK, config->ShutdownA());
    EXPECT_TRUE(Wait(ended));
}

TEST_F(CSipCoreConfig, NamesTheProductUntilItEnds)
{
    SetThreads();
    EXPECT_EQ(resS_OK, config->AddUserAgentToRequests(true));
    EXPECT_EQ(resS_OK, config->SetUserAgentAndServerNames("Gw", nullptr));
    EXPECT_EQ("Gw K4W SIP Stack/4.1.10.16", GetUserAgent());
    EXPECT_EQ(resS_OK, config->AppendStackVersion(false));
    EXPECT_EQ("Gw", GetUserAgent());
    EXPECT_EQ(resS_OK, config->AppendStackVersion(true));

    EXPECT_EQ(resS_OK, config->Startup());
    EXPECT_EQ(resS_OK, config->ShutdownA());
    EXPECT_TRUE(Wait(ended));
    EXPECT_EQ("", GetUserAgent());
}

TEST_F(CSipCoreConfig, CombinesOnlyHeadersThatAllowIt)
{
    SetThreads();
    EXPECT_EQ(resFE_FAIL, config->SetCommaSeparatedHeader(eHDR_CALL_ID, false));
    EXPECT_EQ(resS_OK, config->SetCommaSeparatedHeader(eHDR_VIA, false));
    EXPECT_TRUE(g_astHeaderDescriptor[eHDR_VIA].Has(eCFG_GEN_COMBINED));
    EXPECT_EQ(resS_OK, config->SetCommaSeparatedHeader(eHDR_VIA, true));
    EXPECT_FALSE(g_astHeaderDescriptor[eHDR_VIA].Has(eCFG_GEN_COMBINED));

    EXPECT_EQ(resS_OK, config->Startup());
    EXPECT_EQ(resS_OK, config->ShutdownA());
    EXPECT_TRUE(Wait(ended));
}

TEST_F(CSipCoreConfig, EndsWhateverIsUnderWay)
{
    CUdpSocket occupied;
    CSocketAddr occupiedAddr = localAddr;
    occupiedAddr.SetPort(5070);
    ASSERT_EQ(resS_OK, occupied.Create(CSocketAddr::eINET));
    ASSERT_EQ(resS_OK, occupied.Bind(&occupiedAddr, nullptr));

    for (unsigned u = 0; u < 1000; ++u)
    {
        SetThreads();
        ASSERT_EQ(resS_OK, config->Startup());
        void* pAddress = nullptr;
        ASSERT_EQ(resS_OK, config->AddLocalAddress(localAddr, {}, {}, pAddress));
        Listen(pAddress, 5060, eUDP);
        Listen(pAddress, 5070, eUDP);
        Listen(pAddress, 5060, eTCP);
        ASSERT_EQ(resS_OK, config->ShutdownA());
        ASSERT_TRUE(Wait(ended));
        ASSERT_EQ(3u, vecResults.size());
        EXPECT_TRUE(JxFailed(vecResults[1]));
        vecResults.clear();
    }
}

} // namespace

} // namespace JxTech
