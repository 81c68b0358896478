/*
 * Checks the negotiation of a whole session through CSessionManager, partly with two parties in
 * one process that pass SDP text to one another. SParty wraps a manager and its configuration,
 * with helpers to offer, answer and take an answer, and notes the faults that the manager reports.
 * Other tests feed hand-written SDP built by Sdp() and compare lines picked out by Lines(). They
 * cover the order of lines, refusals, version numbers, address families, keys and how damaged
 * input is borne.
 */
#include "SdpTools/CSessionManager.h"

#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

// One side of a session, with A-law and mu-law on one kind of line.
struct SParty : ISdpObserver
{
    explicit SParty(ESrtpKeyManagement eKeyMgmt = eKEY_MGMT_NONE,
                    std::vector<CSocketAddr> vecAddresses = {CSocketAddr("192.0.2.1")})
    {
        const ETransportProtocol eTransport = eKeyMgmt == eKEY_MGMT_NONE ? eTRANSPORT_RTP : eTRANSPORT_SRTP;
        m_rConfiguration.GetSrtpHelper().SetSrtpCapabilities(eENCRYPTION_AES_CM, eKeyMgmt);
        // Two parties need different SSRCs, because with MIKEY the SSRC tells which session
        // belongs to whom.
        m_rConfiguration.GetSrtpHelper().SetLocalSsrc(std::random_device()());
        m_rConfiguration.SetSupportedAudioCodecs(eTransport, {ePAYLOAD_PCMA, ePAYLOAD_PCMU});
        for (const SMediaKind stKind : {AudioOver(eTransport), stT38_IMAGE})
        {
            m_rConfiguration.SetAddr(stKind, vecAddresses);
            m_rConfiguration.SetPort(stKind, stKind == stT38_IMAGE ? 6004 : 5004);
            m_rConfiguration.Enable(stKind, stKind != stT38_IMAGE);
            m_rConfiguration.SetReadyToReceive(stKind, true, false);
            m_rConfiguration.SetReadyToSend(stKind, true);
        }
    }

    std::string Offer()
    {
        CBlob blob;
        EXPECT_EQ(resS_OK, m_manager.GenerateOffer(blob, eOFFER_FROM_CONFIGURATION));
        return std::string(blob.View());
    }
    // Empty when there is none.
    std::string Answer(const std::string& offer)
    {
        CBlob blob;
        const bool bAnswered =
            JxSucceeded(m_manager.InterpretOffer(offer, m_bChanged)) &&
            JxSucceeded(m_manager.GenerateAnswer(blob, m_bChanged, {.m_bAllowMultipleActive = true}));
        return bAnswered ? std::string(blob.View()) : "";
    }
    JxResult Take(const std::string& answer) { return m_manager.InterpretAnswer(answer, m_bChanged, false); }
    const CNegotiationResult& Result() const { return m_manager.GetNegotiationResult(); }

    // The faults are added up in order, so a comparison with "SDES " also proves that nothing else
    // was reported.
    void EvMikeyProtocolError() override { m_faults += "MIKEY "; }
    void EvSdesProtocolError() override { m_faults += "SDES "; }
    void EvWrongKeyManagementProtocol() override { m_faults += "other "; }

    // Has to stand before m_rConfiguration, which is initialized from it. Since it is also given
    // the address of this object, a party must not be copied.
    CSessionManager m_manager{true, false, this};
    CSessionConfiguration& m_rConfiguration = m_manager.GetConfiguration();
    bool m_bChanged = false;
    std::string m_faults;
};

std::string Sdp(const std::string& media)
{
    return "v=0\r\no=- 1 1 IN IP4 192.0.2.2\r\ns=-\r\nc=IN IP4 192.0.2.2\r\nt=0 0\r\n" + media + "\r\n";
}

// All lines that begin so, with "|" behind each.
std::string Lines(const std::string& sdp, const std::string& start)
{
    std::string lines;
    // Searching from the line break on finds matches at the start of a line and not in its middle.
    // It also means that the first line of the text cannot be found.
    for (size_t uAt = sdp.find('\n' + start); uAt != sdp.npos; uAt = sdp.find('\n' + start, uAt + 1))
    {
        lines += sdp.substr(uAt + 1, sdp.find('\r', uAt) - uAt - 1) + '|';
    }
    return lines;
}

uint64_t GetVersion(const std::string& sdp)
{
    std::string skipped;
    uint64_t uVersion = 0;
    std::istringstream(Lines(sdp, "o=")) >> skipped >> skipped >> uVersion;
    return uVersion;
}

} // namespace

TEST(CSessionManagerTest, AnswersEachOfferedLineInItsPlace)
{
    // A refused line keeps its place and its formats and gets port 0. Accepted codecs come in the
    // order of the party and not of the offer, hence 8 0 for an offer of 18 0 8, and a dynamic
    // number such as 110 is matched by name and clock rate, with the case of the name ignored.
    const std::pair<const char*, const char*> aCases[] = {
        {"m=audio 9 RTP/AVP 18 0 8", "m=audio 5004 RTP/AVP 8 0|"},
        {"m=audio 9 RTP/AVP 110\r\na=rtpmap:110 pcmu/8000", "m=audio 5004 RTP/AVP 110|"},
        {"m=audio 9 RTP/AVP 110\r\na=rtpmap:110 PCMU/16000", "m=audio 0 RTP/AVP 110|"},
        {"m=video 9 RTP/AVP 31\r\nm=audio 9 RTP/AVP 0", "m=video 0 RTP/AVP 31|m=audio 5004 RTP/AVP 0|"},
        {"m=audio 9 RTP/AVP 0\r\nm=audio 11 RTP/AVP 8", "m=audio 5004 RTP/AVP 0|m=audio 0 RTP/AVP 8|"},
        {"m=audio 9 RTP/SAVP 0\r\nm=audio 11 RTP/AVP 8", "m=audio 0 RTP/SAVP 0|m=audio 5004 RTP/AVP 8|"},
        {"m=audio 9 RTP/AVP 0\r\nc=IN IP6 2001:db8::2", "m=audio 0 RTP/AVP 0|"},
        {"m=audio 9 RTP/AVP 0\r\nc=IN IP4 far.example.com", "m=audio 0 RTP/AVP 0|"},
        {"m=audio 9 RTP/AVPF 0", "m=audio 5004 RTP/AVPF 0|"},
        {"m=audio 9 UDP/TLS/RTP/SAVPF 0", "m=audio 0 UDP/TLS/RTP/SAVPF 0|"},
        {"m=image 9 udptl t38", "m=image 6004 udptl t38|"},
        {"m=audio 9 RTP/AVP 0\r\nm=image 9 udptl t38\r\na=T38FaxUdpEC:t38UDPFEC",
         "m=audio 5004 RTP/AVP 0|m=image 0 udptl t38|"},
    };
    for (const auto& [pszOffered, pszAnswered] : aCases)
    {
        SParty party;
        party.m_rConfiguration.Enable(stT38_IMAGE, true);
        EXPECT_EQ(pszAnswered, Lines(party.Answer(Sdp(pszOffered)), "m=")) << pszOffered;
    }
}

TEST(CSessionManagerTest, RefusesAnAnswerThatDoesNotFitAndKeepsWhatWasAgreed)
{
    // The offer has an audio and an image line in this order, and each answer breaks one rule: too
    // few lines, swapped lines, a codec not offered, an unusable address or a T.38 error
    // correction that is refused.
    const std::pair<const char*, JxResult> aCases[] = {
        {"m=audio 7 RTP/AVP 8", resFE_SDPTOOLS_MEDIA_COUNT},
        {"m=image 7 udptl t38\r\nm=audio 7 RTP/AVP 8", resFE_SDPTOOLS_MEDIA_MISMATCH},
        {"m=audio 7 RTP/AVP 18\r\nm=image 0 udptl t38", resFE_SDPTOOLS_NO_COMMON_CODEC},
        {"m=audio 7 RTP/AVP 8\r\nc=IN IP4 ::1\r\nm=image 0 udptl t38", resFE_SDPTOOLS_CONNECTION_DATA},
        {"m=audio 7 RTP/AVP 8\r\nc=IN IP4 far.example.com\r\nm=image 0 udptl t38", resFE_SDPTOOLS_CONNECTION_DATA},
        {"m=audio 0 RTP/AVP 8\r\nm=image 7 udptl t38\r\na=T38FaxUdpEC:t38UDPFEC", resFE_SDPTOOLS_T38_ERROR_CONTROL},
    };
    SParty party;
    party.Answer(Sdp("m=audio 9 RTP/AVP 0"));
    party.m_rConfiguration.Enable(stT38_IMAGE, true);
    for (const auto& [pszAnswer, res] : aCases)
    {
        party.Offer();
        EXPECT_EQ(res, party.Take(Sdp(pszAnswer))) << pszAnswer;
        // Port 9 comes from the offer that was answered at the start; port 7 of the refused
        // answers must not show up.
        EXPECT_EQ(9, party.Result().GetPort(stRTP_AUDIO));
    }

    party.m_manager.m_bAllowLessMedia = true;
    party.Offer();
    EXPECT_EQ(resS_OK, party.Take(Sdp("m=audio 7 RTP/AVP 8")));
    EXPECT_EQ(7, party.Result().GetPort(stRTP_AUDIO));
}

TEST(CSessionManagerTest, AFaxUsesNoAbilityThatOnlyThePeerHas)
{
    for (const char* pszAbilities : {"", "a=T38FaxFillBitRemoval", "a=T38FaxFillBitRemoval:0",
                                     "a=T38FaxFillBitRemoval:1\r\na=T38FaxTranscodingMMR"})
    {
        // The same text serves as an offer to one party and as an answer to another.
        const std::string peer = Sdp(std::string("m=audio 0 RTP/AVP 8\r\nm=image 7 udptl t38\r\n") + pszAbilities);
        SParty answering;
        answering.m_manager.m_bItuT38ParametersFormat = true;
        answering.m_rConfiguration.Enable(stT38_IMAGE, true);
        const std::string answer = answering.Answer(peer);
        EXPECT_EQ("m=audio 0 RTP/AVP 8|m=image 6004 udptl t38|", Lines(answer, "m=")) << peer;
        // The test sets neither ability for the party, so its answer must not mention them
        // whatever the peer says.
        EXPECT_EQ("", Lines(answer, "a=T38FaxFill") + Lines(answer, "a=T38FaxTrans")) << peer;

        SParty offering;
        offering.m_rConfiguration.Enable(stT38_IMAGE, true);
        offering.Offer();
        EXPECT_EQ(resS_OK, offering.Take(peer)) << peer;
    }
}

TEST(CSessionManagerTest, TheVersionCountsTheChangesThatThePeerHasSeen)
{
    SParty party;
    SParty peer;
    const std::string first = party.Offer();
    party.Take(peer.Answer(first));
    EXPECT_EQ(first, party.Offer());
    party.Take(peer.Answer(first));
    EXPECT_FALSE(party.m_bChanged);

    party.m_rConfiguration.SetReadyToReceive(stRTP_AUDIO, false, false);
    EXPECT_EQ(GetVersion(first) + 1, GetVersion(party.Offer()));
    party.m_manager.OfferRefused();
    party.m_rConfiguration.SetReadyToSend(stRTP_AUDIO, false);
    // The refused offer had used up the first new version, which the peer has seen, so this one is
    // 2 above the start and not 1.
    EXPECT_EQ(GetVersion(first) + 2, GetVersion(party.Offer()));

    // By an error, or by an answer that does not fit.
    party.m_manager.RestoreNegotiationBackup();
    CBlob blobRefresh;
    party.m_manager.GenerateOffer(blobRefresh, eOFFER_LAST_SENT);
    // Going back to what was agreed also needs a new number, since the peer has seen the one
    // before.
    EXPECT_EQ(GetVersion(first) + 3, GetVersion(std::string(blobRefresh.View())));
    EXPECT_NE(resS_OK, party.Take(Sdp("m=image 7 udptl t38")));
    EXPECT_EQ(GetVersion(first) + 4, GetVersion(party.Offer()));
}

TEST(CSessionManagerTest, OfTwoAddressFamiliesThePeerTakesOne)
{
    // The order of the addresses sets the order of the lines, with IPv6 first. The peer has just
    // IPv4, so it refuses line one and takes line two.
    SParty party(eKEY_MGMT_NONE, {CSocketAddr("2001:db8::1"), CSocketAddr("192.0.2.1")});
    party.m_manager.m_bAnatEnabled = true;
    const std::string offer = party.Offer();
    EXPECT_NE("", Lines(offer, "a=group:ANAT"));

    const std::string answer = SParty(eKEY_MGMT_NONE, {CSocketAddr("192.0.2.2")}).Answer(offer);
    EXPECT_EQ("m=audio 0 RTP/AVP 8 0|m=audio 5004 RTP/AVP 8 0|", Lines(answer, "m="));
    EXPECT_EQ(resS_OK, party.Take(answer));
    EXPECT_EQ("192.0.2.2", party.Result().GetAddr(stRTP_AUDIO));
    EXPECT_EQ("192.0.2.1", party.Result().GetLocalAddress(stRTP_AUDIO)->GetAddress(false));
}

TEST(CSessionManagerTest, SaysWhyASecureLineIsRefused)
{
    const std::string line = "m=audio 9 RTP/SAVP 0\r\n";
    // The 40 letters have the proper length for a key, so the unsupported suite is what the third
    // case fails on.
    const std::tuple<ESrtpKeyManagement, std::string, const char*> aCases[] = {
        {eKEY_MGMT_SDES, SParty(eKEY_MGMT_MIKEY).Offer(), "other "},
        {eKEY_MGMT_MIKEY, SParty(eKEY_MGMT_SDES).Offer(), "other "},
        {eKEY_MGMT_SDES, Sdp(line + "a=crypto:1 F8_128_HMAC_SHA1_80 inline:" + std::string(40, 'A')), "SDES "},
        {eKEY_MGMT_MIKEY, Sdp(line + "a=key-mgmt:mikey AQAFgAAAAAEBAAAAAAAAAAAAAAA="), "MIKEY "},
    };
    for (const auto& [eKeyMgmt, offer, pszFault] : aCases)
    {
        SParty party(eKeyMgmt);
        EXPECT_TRUE(Lines(party.Answer(offer), "m=").starts_with("m=audio 0 ")) << offer;
        EXPECT_EQ(pszFault, party.m_faults) << offer;
        EXPECT_FALSE(party.Result().GetSrtpKeys());
    }
}

TEST(CSessionManagerTest, KeysStayPairedWhenAnOfferIsRepeated)
{
    for (const ESrtpKeyManagement eKeyMgmt : {eKEY_MGMT_SDES, eKEY_MGMT_MIKEY})
    {
        SParty party(eKeyMgmt);
        SParty peer(eKeyMgmt);
        const std::string offer = party.Offer();
        const std::string answer = peer.Answer(offer);
        ASSERT_EQ(resS_OK, party.Take(answer));
        party.Offer();
        party.m_manager.OfferRefused(); // It leaves a new version behind, and with MIKEY new keys.

        // As a session refresh does, from either side.
        for (const auto& [pFrom, pTo] : {std::pair{&party, &peer}, {&peer, &party}})
        {
            CBlob blobOffer;
            CBlob blobAnswer;
            bool bChanged = true;
            pFrom->m_manager.GenerateOffer(blobOffer, eOFFER_LAST_SENT);
            pTo->m_manager.InterpretOffer(blobOffer.View(), bChanged);
            EXPECT_EQ(pTo == &party && eKeyMgmt == eKEY_MGMT_SDES, bChanged); // Its last one was an offer.
            // An offer that brings no change is answered with the last SDP again; otherwise a new
            // answer is made, and its keys have to match as well.
            bChanged ? pTo->m_manager.GenerateAnswer(blobAnswer, bChanged, {})
                     : pTo->m_manager.GetLastSentSdp(blobAnswer);
            EXPECT_EQ(resS_OK, pFrom->Take(std::string(blobAnswer.View())));
            // What one side sends with is what the other receives with. value() throws if a side
            // has no keys, which fails the test.
            EXPECT_EQ(party.Result().GetSrtpKeys().value().m_stTx, peer.Result().GetSrtpKeys().value().m_stRx);
            EXPECT_EQ(party.Result().GetSrtpKeys().value().m_stRx, peer.Result().GetSrtpKeys().value().m_stTx);
        }
    }
}

TEST(CSessionManagerTest, WhateverThePeerSendsTheNextOfferIsSound)
{
    // The fixed seed repeats the same draws, but the keyed offers hold new keys in each run, so a
    // failure prints the text that led to it.
    std::mt19937 random(1);
    for (const ESrtpKeyManagement eKeyMgmt : {eKEY_MGMT_NONE, eKEY_MGMT_SDES, eKEY_MGMT_MIKEY})
    {
        const std::string sound =
            SParty(eKeyMgmt).Offer() + "a=mid:1\r\nm=image 9 udptl t38\r\na=T38MaxBitRate:9600\r\n";
        for (int nRound = 0; nRound < 500; ++nRound)
        {
            std::string sdp = sound;
            // One to three edits replace up to 7 characters with up to 7 others from the sound
            // text, so they can insert, delete or overwrite.
            for (unsigned u = 1 + random() % 3; u > 0; --u)
            {
                const size_t uAt = random() % sdp.size();
                sdp.replace(uAt, random() % 8, sound.substr(random() % sound.size(), random() % 8));
            }
            SParty party(eKeyMgmt);
            // The damaged text is tried as an offer and then as an answer.
            party.Answer(sdp);
            party.Offer();
            party.Take(sdp);
            ASSERT_EQ(resS_OK, CSessionDescription().Parse(party.Offer())) << sdp;
        }
    }
}

} // namespace JxTech
