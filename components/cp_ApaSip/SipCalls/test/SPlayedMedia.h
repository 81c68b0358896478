/*
 * Stands in for the DSP in front of a real RTP engine, so that a test can ask whether sound
 * passes. The IPacketCtrl callbacks keep the current connection of a channel in m_mapVoice.
 * GetSound reads that record, sends packets from the peer's socket and from the channel, and
 * counts what arrives: the engine hands incoming packets back through ProcessIncomingPacket,
 * outgoing ones land in the peer's socket. A channel has to be started before it can be changed or
 * heard.
 */
#pragma once

#include "LineControl/LineControls.h"
#include "MediaTransport/testing/MediaBench.h"
#include "RtpEngine/CRtpEngine.h"
#include "Srtp/CSrtpInitializer.h"
#include "T38/CT38Connection.h"

#include <gtest/gtest.h>
#include <map>
#include <unistd.h>

namespace JxTech
{

// The real RTP engine and T.38, between a played DSP and a socket of the peer.
struct SPlayedMedia final : IPacketCtrl, private IRtpIncomingPacket, private IT38IncomingPacket
{
    SPlayedMedia()
    {
        CSrtpInitializer::Initialize();
        EXPECT_EQ(resS_OK, m_pEngine->Initialize(nullptr, this, m_tick));
        m_pEngine->SetRtpBasePort(0);
        m_pEngine->SetSrtpBasePort(0);
        CT38Connection::Instance()->Initialize(this, 0, 0, uTEST_CHANNELS);
    }
    // Undoes the constructor in reverse. The engine is released in the body, while m_tick, which
    // it was given, still exists.
    ~SPlayedMedia()
    {
        CT38Connection::Instance()->Terminate();
        m_pEngine->Release();
        CSrtpInitializer::Finalize();
    }

    // Tries both ways between a channel and the peer: "both", "in", "out" or "none".
    std::string GetSound(unsigned uChannel, uint16_t uOurPort)
    {
        // Leaves early because operator[] below would add an empty connection for an unknown
        // channel, and IsVoiceStartedS would then report it as started.
        if (!m_mapVoice.contains(uChannel))
        {
            return "none";
        }
        const CConnectionOptions& rOptions = m_mapVoice[uChannel];
        const EEncodingName eLaw =
            (rOptions.m_uCodec & uVOICE_CODE_PCMA) != 0 ? eENCODING_NAME_PCMA : eENCODING_NAME_PCMU;
        const uint8_t uPayload = m_pEngine->GetPayloadType(eLaw, static_cast<uint16_t>(uChannel),
                                                           rOptions.m_uConnectionId, eENCODING_MODE_SEND);
        // 160 bytes of PCMA or PCMU are 160 samples, so the timestamp advances by 160 with each
        // sequence number.
        const Bytes voice(160, 1);

        m_uHeard = 0;
        m_uSequence += 100; // So far ahead that the engine waits for nothing before it.
        for (int n = 0; n < 3; ++n, ++m_uSequence)
        {
            m_stPeer.m_rtp->Send(uOurPort, MakePacket(uPayload, m_uSequence, 160 * m_uSequence, voice)->GetBytes());
            m_tick.Tick([&] {
                m_pEngine->ProcessOutgoingPacket(static_cast<uint16_t>(uChannel), rOptions.m_uConnectionId,
                                                 MakePacket(uPayload, m_uSequence, 160 * m_uSequence, voice));
            });
        }
        bool bOut = false;
        while (m_stPeer.m_rtp->HasDatagram())
        {
            // An empty one is only for firewalls.
            if (const Bytes datagram = m_stPeer.m_rtp->Receive(); !datagram.empty())
            {
                bOut = true;
                // The low seven bits of the second RTP byte are the payload type and the top one
                // is the marker: 0x88 gives 8.
                m_uLastPayload = datagram[1] & 0x7F;
            }
        }
        return m_uHeard != 0 ? (bOut ? "both" : "in") : bOut ? "out" : "none";
    }

    bool IsOpen(unsigned uCallId) const
    {
        int nSocket = -1;
        // A call counts as open if the engine has a socket under its id or under the id with the
        // top bit set, such as 5 or 0x80000005.
        return JxSucceeded(m_pEngine->GetSocketHandle(RTP_INVALID_CHANNELID, uCallId, nSocket)) ||
               JxSucceeded(m_pEngine->GetSocketHandle(RTP_INVALID_CHANNELID, uCallId | 0x80000000, nSocket));
    }
    // Tries to bind a socket of its own to the port: failing to get it means that it is in use.
    bool IsFaxOpen() const { return !CUdpPeer(Loopback(m_uFaxPort)).IsBound(); }

    void StartVoiceCommunicationA(unsigned uChannel, const CConnectionOptions& rOptions) override
    {
        // The entry has to exist first, since ChangeConnectionPropertiesA expects to find the
        // channel.
        ChangeConnectionPropertiesA(uChannel, m_mapVoice[uChannel] = rOptions);
    }
    void ChangeConnectionPropertiesA(unsigned uChannel, const CConnectionOptions& rOptions) override
    {
        EXPECT_TRUE(m_mapVoice.contains(uChannel));
        m_mapVoice[uChannel] = rOptions;
        if (rOptions.m_bSrtpEnabled)
        {
            EXPECT_EQ(resS_OK, m_pEngine->SetSessionSecurity(rOptions, static_cast<uint16_t>(uChannel),
                                                             rOptions.m_uConnectionId));
        }
    }
    void StopVoiceCommunicationA(unsigned uChannel, uint32_t uConnectionId) override
    {
        // Both numbers must match, so a late stop for an old connection leaves a newer one on the
        // same channel alone.
        std::erase_if(m_mapVoice,
                      [=](const auto& r) { return r.first == uChannel && r.second.m_uConnectionId == uConnectionId; });
    }
    void IsVoiceStartedS(unsigned uChannel, bool* pbStarted) override { *pbStarted = m_mapVoice.contains(uChannel); }
    void StartT38FirewallKeepAliveA(unsigned) override {}
    void StopT38FirewallKeepAliveA(unsigned) override {}
    void T38PathIsFunctionnalA(unsigned) override { ++m_uFaxStarts; }
    void EnableVoicePlayoutStatisticA(unsigned, bool) override {}
    void GetAveragePlayoutDelayS(unsigned, int*) override {}

    CHandTick m_tick;
    CRtpEngine* const m_pEngine = new CRtpEngine(uTEST_CHANNELS, 2);
    SRtpPeer m_stPeer;
    // Process 45678 gets 10000 + 5678 = 15678. The range is 10000 to 29999, and processes running
    // side by side mostly get different ports.
    const uint16_t m_uFaxPort =
        static_cast<uint16_t>(10000 + getpid() % 20000); // Below those that the kernel hands out.
    std::map<unsigned, CConnectionOptions> m_mapVoice;   // By channel.
    unsigned m_uFaxStarts = 0;
    uint8_t m_uLastPayload = 0; // That the peer has received.
    uint16_t m_uSequence = 1;   // Of both ways.

private:
    void ProcessIncomingPacket(uint16_t, uint32_t, std::unique_ptr<CRtpPacket>) override { ++m_uHeard; }
    void ProcessIncomingPacket(uint16_t, uint32_t, std::span<const uint8_t>, bool) override {}

    unsigned m_uHeard = 0;
};

} // namespace JxTech
