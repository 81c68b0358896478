/*
 * Drives CSrtp through its interfaces and compares packets byte for byte, with those of libsrtp
 * and with its own round trips. Both directions live in the fixture's one object, so it can
 * unprotect what it has just protected. A key is added first, as packets are refused without one,
 * and the order of calls matters because the index moves on. The last test feeds CReplayList
 * alone.
 */
#include "Crypto/test/Hex.h"
#include "ECom/CEComPtr.h"
#include "Srtp/CReplayList.h"
#include "Srtp/CSrtpInitializer.h"
#include "Srtp/ISrtp.h"

#include <gtest/gtest.h>
#include <srtp2/srtp.h>

namespace JxTech
{

namespace
{

using Bytes = std::vector<uint8_t>;

// RFC 3711, B.3: the key, then the salt.
constexpr char szMASTER[] = "E1F97A0D3E018BE0D64FA32C06DE41390EC675AD498AFEEBB6960B3AABE6";

// A receiver report, and as many words behind it.
Bytes Report(unsigned uMoreWords = 5)
{
    // Version 2, type 201, a length of 1 and the SSRC. The length stays 1 whatever follows; with
    // the default 5 words the packet has 8 + 20 = 28 bytes.
    Bytes report{0x80, 201, 0, 1, 0xCA, 0xFE, 0xBA, 0xBE};
    report.resize(8 + 4 * uMoreWords, 0x33);
    return report;
}

class CSrtpTest : public testing::Test
{
protected:
    CSrtpTest()
    {
        EXPECT_EQ(resS_OK, CSrtpInitializer::Initialize());
        m_pCfg.CreateInstance(CLSID_CSrtp);
        m_pKey.QueryFrom(m_pCfg.Get());
        m_pProtect.QueryFrom(m_pCfg.Get());
    }
    ~CSrtpTest() override { CSrtpInitializer::Finalize(); }

    // The key of the RFC with another first byte, which the function may go on filling in.
    void AddKey(
        ESrtpContext eContext, uint8_t uFirst = 0xE1, const std::function<void()>& rfnMore = [] {})
    {
        CBlob blobMaster = FromHex(szMASTER);
        *blobMaster.GetFirstIndexPtr() = uFirst;
        ASSERT_EQ(resS_OK, m_pCfg->OpenMasterKey(eContext));
        m_pKey->SetMasterKey(blobMaster.Span().first(16));
        m_pKey->SetMasterSalt(blobMaster.Span().last(14));
        // Further values must go in before the key is closed, or they would be refused.
        rfnMore();
        ASSERT_EQ(resS_OK, m_pCfg->CloseMasterKey());
    }

    JxResult InPlace(JxResult (ISrtpProtect::*pfnOperation)(ISrtpProtect::SPacket&), Bytes& rPacket)
    {
        const size_t uSize = rPacket.size();
        // The vector grows before the spans are made, since a resize may move its bytes. The added
        // room is for what protection appends.
        rPacket.resize(uSize + 28);
        ISrtpProtect::SPacket stPacket{{rPacket.data(), uSize}, rPacket};
        const JxResult res = (m_pProtect.Get()->*pfnOperation)(stPacket);
        // Only a packet that was processed takes the size written; otherwise the old size comes
        // back, so that callers can compare it with the original.
        rPacket.resize(JxFailed(res) || res == resSW_SRTP_NOT_ACTIVE ? uSize : stPacket.m_out.size());
        return res;
    }

    Bytes Protected(JxResult resExpected = resS_OK, Bytes packet = Report())
    {
        EXPECT_EQ(resExpected, InPlace(&ISrtpProtect::ProtectRtcp, packet));
        return packet;
    }

    JxResult Unprotect(Bytes packet, const Bytes& rExpected = Report())
    {
        const JxResult res = InPlace(&ISrtpProtect::UnprotectRtcp, packet);
        EXPECT_TRUE(JxFailed(res) || packet == rExpected);
        return res;
    }

    CEComPtr<ISrtpCfg> m_pCfg;
    CEComPtr<ISrtpMasterKey> m_pKey;
    CEComPtr<ISrtpProtect> m_pProtect;
};

} // namespace

TEST_F(CSrtpTest, AgreesWithAForeignImplementation)
{
    CBlob blobMaster = FromHex(szMASTER);
    srtp_policy_t stPolicy{};
    srtp_crypto_policy_set_rtp_default(&stPolicy.rtp);
    srtp_crypto_policy_set_rtcp_default(&stPolicy.rtcp);
    stPolicy.ssrc.type = ssrc_any_outbound;
    // The policy only points to the key, so blobMaster must outlive srtp_create.
    stPolicy.key = blobMaster.GetFirstIndexPtr();
    srtp_t pForeign = nullptr;
    srtp_init();
    ASSERT_EQ(srtp_err_status_ok, srtp_create(&pForeign, &stPolicy));

    AddKey(eSRTP_CONTEXT_ALL);
    // libsrtp gives its first RTCP packet the index 1. The index enters both the keystream and the
    // tag, so the two sides must count alike.
    m_pCfg->SetSrtcpIndex(1);
    // The encrypted part runs from 0 to 44 bytes, so it ends both inside AES blocks of 16 and at
    // their edge.
    for (unsigned uWords = 0; uWords < 12; ++uWords)
    {
        Bytes foreign = Report(uWords);
        int nSize = static_cast<int>(foreign.size());
        foreign.resize(foreign.size() + SRTP_MAX_TRAILER_LEN + 4);
        ASSERT_EQ(srtp_err_status_ok, srtp_protect_rtcp(pForeign, foreign.data(), &nSize));
        foreign.resize(nSize);
        EXPECT_EQ(foreign, Protected(resS_OK, Report(uWords)));
        EXPECT_EQ(resS_OK, Unprotect(foreign, Report(uWords)));
    }
    srtp_dealloc(pForeign);
    srtp_shutdown();
}

TEST_F(CSrtpTest, RefusesWhatIsChangedCutOrRepeated)
{
    AddKey(eSRTP_CONTEXT_ALL);
    const Bytes packet = Protected();
    // Flips each bit in turn and cuts the packet to each shorter length, from 0 bytes on. None of
    // these may mark the index as received, or the intact packet would be refused below.
    for (size_t uBit = 0; uBit < 8 * packet.size(); ++uBit)
    {
        Bytes changed = packet;
        changed[uBit / 8] ^= 1 << uBit % 8;
        EXPECT_TRUE(JxFailed(Unprotect(changed))) << uBit;
        EXPECT_TRUE(JxFailed(Unprotect({packet.begin(), packet.begin() + uBit / 8})));
    }
    EXPECT_EQ(resS_OK, Unprotect(packet));
    EXPECT_EQ(resFE_SRTP_REPLAYED, Unprotect(packet));

    Bytes tight = Report();
    // The output is no longer than the input, which leaves no room for index and tag.
    ISrtpProtect::SPacket stPacket{tight, tight};
    EXPECT_EQ(resFE_INVALID_ARGUMENT, m_pProtect->ProtectRtcp(stPacket));
}

TEST_F(CSrtpTest, WithoutProtectionOnlyAddsTheIndex)
{
    AddKey(eSRTP_CONTEXT_ALL);
    ASSERT_EQ(resS_OK, m_pCfg->SetConfiguration(
                           eSRTP_CONTEXT_ALL,
                           {.m_uSrtcpIndex = 0xFFFFFFFF, .m_bEncryption = false, .m_bAuthentication = false}));
    Bytes expected = Report();
    // The index was cut to 31 bits, and the top bit of its word is clear because nothing is
    // encrypted. After this packet it wraps to 0.
    expected.insert(expected.end(), {0x7F, 0xFF, 0xFF, 0xFF});
    EXPECT_EQ(expected, Protected());
    EXPECT_EQ(0u, m_pCfg->GetSrtcpIndex());
    EXPECT_EQ(resS_OK, Unprotect(expected));
    EXPECT_EQ(resS_OK, Unprotect(expected));

    // The tag comes back with the authentication.
    uint16_t uOverhead = 0;
    m_pCfg->SetAuthentication(eSRTP_CONTEXT_ALL, true);
    m_pCfg->GetOverhead(eSRTP_CONTEXT_RTCP_SEND, uOverhead);
    // 4 bytes of index and 10 of tag.
    EXPECT_EQ(14, uOverhead);
    m_pCfg->SetEnable(false);
    EXPECT_EQ(Report(), Protected(resSW_SRTP_NOT_ACTIVE));
}

TEST_F(CSrtpTest, FindsAKeyByItsMkiAmongTheFourNewest)
{
    ASSERT_EQ(resS_OK, m_pCfg->SetMkiUsage(eSRTP_CONTEXT_ALL, true, 2));
    std::vector<Bytes> vecPackets;
    for (uint8_t u = 0; u < 5; ++u)
    {
        // Each packet is protected right after its key is added and carries that key's MKI, {9,
        // u}. The fifth key pushes out the first, so packet 0 finds none.
        AddKey(eSRTP_CONTEXT_ALL, u, [&] { m_pKey->SetMki(Bytes{9, u}); });
        vecPackets.push_back(Protected());
    }
    EXPECT_EQ(resFE_SRTP_NO_FITTING_KEY, Unprotect(vecPackets[0]));
    // Out of order, so that neither the newest key nor the order of arrival can decide which key
    // is used.
    for (const size_t u : {4, 1, 3, 2})
    {
        EXPECT_EQ(resS_OK, Unprotect(vecPackets[u]));
    }
}

TEST_F(CSrtpTest, AKeyServesItsIndexesForItsLifetime)
{
    Protected(resFE_SRTP_NO_MASTER_KEY);
    // The key serves four packets from index 2 on, and the exponent 1 changes the session keys
    // every 2 indexes.
    AddKey(eSRTP_CONTEXT_ALL, 1, [&] {
        m_pKey->SetFromIndex(2);
        m_pKey->SetSrtcpLifetime(4);
        m_pKey->SetKeyUsageLimit(1);
        m_pKey->SetKeyDerivationRate(1);
    });
    m_pCfg->SetKeyUsageCallback(
        eSRTP_CONTEXT_RTCP_SEND, [](uint64_t, void*, uint64_t& ruLimit) { ruLimit = 3; }, nullptr);
    // This packet comes before index 2. It is refused but uses up its index, so the next one fits.
    Protected(resFE_SRTP_NO_FITTING_KEY);
    EXPECT_EQ(resS_OK, Unprotect(Protected(resSW_SRTP_KEY_USAGE_LIMIT)));

    SSrtpContextState astStates[3];
    m_pCfg->GetConfiguration(eSRTP_CONTEXT_RTCP_SEND, astStates[0]);
    // Indexes 2 and 3 share session keys, as both give 1 when divided by 2; index 4 gives 2 and
    // gets new ones. The callback raised the limit from 1 to 3, so the third packet reports it
    // again.
    const Bytes late = Protected();
    m_pCfg->GetConfiguration(eSRTP_CONTEXT_RTCP_SEND, astStates[1]);
    EXPECT_EQ(resS_OK, Unprotect(Protected(resSW_SRTP_KEY_USAGE_LIMIT)));
    m_pCfg->GetConfiguration(eSRTP_CONTEXT_RTCP_SEND, astStates[2]);
    EXPECT_EQ(astStates[0].m_auEncryptionKey, astStates[1].m_auEncryptionKey);
    EXPECT_NE(astStates[1].m_auEncryptionKey, astStates[2].m_auEncryptionKey);
    // Index 3 arrives after index 4, so the receiver must go back to the earlier session keys.
    EXPECT_EQ(resS_OK, Unprotect(late));

    Protected();
    Protected(resFE_SRTP_KEY_EXPIRED);
}

TEST_F(CSrtpTest, RefusesAConfigurationThatIsNone)
{
    EXPECT_EQ(resFE_SRTP_NO_KEY_OPEN, m_pKey->SetMasterKey(Bytes(16)));
    EXPECT_EQ(resFE_SRTP_NO_KEY_OPEN, m_pCfg->CloseMasterKey());
    EXPECT_EQ(resFE_SRTP_NO_CONTEXT, m_pCfg->OpenMasterKey(eSRTP_CONTEXT_RTP_SEND));
    ASSERT_EQ(resS_OK, m_pCfg->OpenMasterKey(eSRTP_CONTEXT_RTCP_SEND));
    EXPECT_EQ(resFE_SRTP_OTHER_KEY_OPEN, m_pCfg->OpenMasterKey(eSRTP_CONTEXT_RTCP_RECV));
    // The key setters need the key opened above, or they would answer resFE_SRTP_NO_KEY_OPEN. The
    // 33 bytes are refused, so closing still finds no key.
    for (const JxResult res :
         {m_pKey->SetMasterKey(Bytes(33)), m_pKey->SetMasterSalt(Bytes(13)), m_pKey->SetMki(Bytes(5)),
          m_pKey->SetKeyDerivationRate(25), m_pKey->SetSrtcpLifetime(0x80000001),
          m_pCfg->SetEncryption(ESrtpContext{5}, true), m_pCfg->SetMkiUsage(eSRTP_CONTEXT_ALL, true, 5),
          m_pCfg->SetEncryptionKeyLength(eSRTP_CONTEXT_ALL, 48), m_pCfg->SetAuthKeyLength(eSRTP_CONTEXT_ALL, 101),
          m_pCfg->SetConfiguration(eSRTP_CONTEXT_ALL, {.m_uAuthTagLength = 21})})
    {
        EXPECT_EQ(resFE_INVALID_ARGUMENT, res);
    }
    EXPECT_EQ(resFE_SRTP_MASTER_KEY_NOT_SET, m_pCfg->CloseMasterKey());
}

TEST(CReplayList, AcceptsEachIndexOfItsWindowOnce)
{
    using Steps = std::vector<std::pair<uint64_t, bool>>;
    // The window holds 64 indexes: below 100 it reaches to 37, and 164 moves its lower end to 101.
    // In the second run 0x7FFFFFF0 lies 26 behind 10 across the wrap and counts as late, while
    // 0x7FFFFF00 lies 266 behind and is refused. In the third, 1 is 3 ahead of 0x7FFFFFFE.
    for (const Steps& rSteps : {Steps{{100, true},
                                      {100, false},
                                      {99, true},
                                      {99, false},
                                      {37, true},
                                      {36, false},
                                      {164, true},
                                      {101, true},
                                      {100, false}},
                                Steps{{10, true},
                                      {0x7FFFFFF0, true},
                                      {0x7FFFFFF0, false},
                                      {0x7FFFFF00, false},
                                      {0x40000010, false},
                                      {11, true}},
                                Steps{{0x7FFFFFFE, true}, {1, true}, {0x7FFFFFFE, false}, {0x7FFFFFFF, true}}})
    {
        CReplayList list(0x7FFFFFFF);
        for (const auto& [uIndex, bAccepted] : rSteps)
        {
            EXPECT_EQ(bAccepted, list.Check(uIndex)) << uIndex;
            if (bAccepted)
            {
                // Add takes no index: it records the one just checked, so it must follow its
                // Check.
                list.Add();
            }
        }
    }
}

} // namespace JxTech
