/*
 * Turns RTP packets into sound for the line and sound into RTP packets, with digits carried as
 * events and an SRTP path for each direction. Receive checks a packet and puts its samples into
 * the playout or its digit into a dialler, from which Play takes one frame a step. Send gathers
 * frames until a packet is full; an event under way takes the place of the voice. Voice and events
 * leave through SendRtp, and so share one sequence number, one SSRC and one sending path.
 */
#include "platform/played/Dsp/CDspVoice.h"

#include <algorithm>
#include <spandsp.h>
#include <utility>

namespace JxTech::PlayedDsp
{

namespace
{

enum ECodec : uint8_t
{
    eA_LAW = 8,
    eMU_LAW = 9,
};

constexpr size_t uRTP_HEAD = 12;
constexpr uint8_t uRTP_VERSION = 0x80;
constexpr uint8_t uTOP_BIT = 0x80; // The marker; the end of an event.
constexpr uint8_t uFIRST_DYNAMIC_TYPE = 96;
constexpr size_t uEVENT_SIZE = 4;

uint32_t GetLong(std::span<const uint8_t> bytes)
{
    return uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

void PutLong(uint8_t* pu, uint32_t uValue)
{
    for (int n = 0; n < 4; ++n)
    {
        pu[n] = static_cast<uint8_t>(uValue >> (24 - 8 * n));
    }
}

// Empty when there is none.
std::span<const uint8_t> GetPayload(std::span<const uint8_t> packet)
{
    // 0xD0 covers the version and the extension bit, so packets with a header extension are
    // refused, while padding is let through.
    if (packet.size() <= uRTP_HEAD || (packet[0] & 0xD0) != uRTP_VERSION)
    {
        return {};
    }
    // With 0xA2 as first byte there are two contributing sources and padding: a packet of 184
    // bytes ending in 4 has a head of 20 and a payload of 160.
    const size_t uHead = uRTP_HEAD + 4 * (packet[0] & 0x0F);
    const size_t uPadding = packet[0] & 0x20 ? packet.back() : 0;
    return uHead + uPadding < packet.size() ? packet.subspan(uHead, packet.size() - uHead - uPadding) : packet.first(0);
}

} // namespace

CDspVoice::CDspVoice(IHost& rHost, uint16_t uChannel) : m_rHost(rHost), m_uChannel(uChannel), m_uCodec(eMU_LAW)
{
    m_auCodecs[0] = eMU_LAW;
    m_auCodecs[8] = eA_LAW;
}

void CDspVoice::Obey(const SMessage& rst)
{
    switch (rst.m_uId)
    {
    case eENCAP_CONFIG:
        m_uSsrc = rst.Has(1) ? rst.GetLong(2) : m_uSsrc;
        m_uTimeStamp = rst.Has(2) ? rst.GetLong(4) : m_uTimeStamp;
        m_uSequence = rst.Has(7) ? rst[12] : m_uSequence;
        // Gathered samples are dated backwards from the time stamp, so they cannot outlive a
        // change of it.
        m_uUnsent = rst.Has(2) ? 0 : m_uUnsent;
        break;
    case eENCODE_CONFIG:
        m_uCodec = rst.Has(1) ? static_cast<uint8_t>(rst[3]) : m_uCodec;
        m_uPayloadType = rst.Has(2) ? rst[4] & 0x7F : m_uPayloadType;
        m_uPacketFrames = rst.Has(3) ? std::clamp<size_t>(rst[5], 1, uLONGEST_FRAMES) : m_uPacketFrames;
        break;
    case eP2P_TO_PKT_CONFIG:
        // Send tells that an interval is over by a remainder below one step, which needs an
        // interval of at least a step.
        m_uEventEveryMs = rst[15] != 0 ? std::max<uint32_t>(rst[15], uSTEP_MS) : m_uEventEveryMs;
        m_uEventType = rst[18] != 0 ? rst[18] & 0x7F : m_uEventType;
        break;
    case eVP_CONFIG:
        m_playout.SetDelayMs(rst.Has(1) ? rst[3] : GetDelayMs());
        break;
    case ePROFILE_DEFINE:
        return DefineProfiles(rst);
    case eSECURITY_CTRL:
        return ConfigureSecurity(rst);
    case eSECURITY_KEY_CTRL:
        return SetKey(rst);
    case eSEND_P2P_PACKET:
        return SendHostEvent(rst);
    default:
        break;
    }
}

void CDspVoice::DefineProfiles(const SMessage& rst)
{
    for (size_t uProfile = 0; uProfile < (rst[0] & 0x1Fu); ++uProfile)
    {
        const size_t uAt = 8 + 2 * uProfile;
        const uint8_t uPayloadType = rst[uAt] & 0x7F;
        m_auCodecs[uPayloadType] = rst.GetByte(uAt, 0);
        if (uProfile == rst.GetByte(1, 1))
        {
            m_uCodec = rst.GetByte(uAt, 0);
            m_uPayloadType = uPayloadType;
            m_uPacketFrames = std::max(rst[uAt + 1] >> 2 & 0xF, 1);
        }
    }
}

void CDspVoice::ConfigureSecurity(const SMessage& rst)
{
    if (rst[2] & 4)
    {
        m_sending.Forget();
        m_receiving.Forget();
    }
    m_sending.Configure(rst[2] & 1, rst[3]);
    m_receiving.Configure(rst[2] & 2, rst[5]);
}

void CDspVoice::SetKey(const SMessage& rst)
{
    CSrtpPath::TKey key;
    for (size_t u = 0; u < key.size(); ++u)
    {
        key[u] = rst.GetByte(3, u);
    }
    (rst[1] == 1 ? m_sending : m_receiving).SetKey(key);
}

void CDspVoice::Stop()
{
    m_playout.Reset();
    m_heardDigits.Stop();
    m_sentEvent.reset();
    m_uUnsent = 0;
    m_bMarker = true;
}

// From the network

bool CDspVoice::Receive(std::span<uint8_t> packet)
{
    const size_t uSize = packet.size() < uRTP_HEAD ? packet.size() : m_receiving.Pass(packet.data(), packet.size());
    const std::span<const uint8_t> payload = GetPayload(packet.first(uSize));
    if (payload.empty())
    {
        // Pass returns 0 for a packet it refuses; what it lets through without a readable payload
        // counts as the other kind.
        ++(uSize == 0 ? m_stCounters.m_uNotAuthentic : m_stCounters.m_uUnreadable);
        return false;
    }
    ++m_stCounters.m_uReceived;
    m_stCounters.m_uReceivedOctets += payload.size();

    const uint8_t uPayloadType = packet[1] & 0x7F;
    const uint8_t uCodec = m_auCodecs[uPayloadType];
    const uint32_t uTimeStamp = GetLong(packet.subspan(4));
    if (uPayloadType >= uFIRST_DYNAMIC_TYPE && payload.size() == uEVENT_SIZE)
    {
        return ReceiveEvent(uTimeStamp, payload);
    }
    if (uCodec == eA_LAW || uCodec == eMU_LAW)
    {
        std::array<int16_t, uLONGEST_PACKET> anSamples;
        std::ranges::transform(payload, anSamples.begin(), [&](uint8_t uSample) {
            return uCodec == eA_LAW ? alaw_to_linear(uSample) : ulaw_to_linear(uSample);
        });
        m_stCounters.m_uLate +=
            !m_playout.Put(GetLong(packet.subspan(8)), uTimeStamp, {anSamples.data(), payload.size()});
    }
    return false;
}

// All packets of an event have its time stamp.
bool CDspVoice::ReceiveEvent(uint32_t uTimeStamp, std::span<const uint8_t> payload)
{
    constexpr uint8_t uFLASH = 16;
    constexpr uint32_t uDIGIT_MS = 70;
    constexpr uint32_t uPAUSE_MS = 50;
    constexpr size_t uMOST_WAITING = 64;

    // The first packet alone makes the digit, so its repeats and end packets add nothing, and the
    // digit is played with a fixed length, as the true one is not yet known.
    if (std::exchange(m_uHeardEventAt, uTimeStamp) == uTimeStamp)
    {
        return false;
    }
    if (payload[0] < strDIGITS.size() && m_heardDigits.CountWaiting() < uMOST_WAITING)
    {
        m_heardDigits.Dial(strDIGITS.substr(payload[0], 1), uDIGIT_MS, uPAUSE_MS, GetPeak(-10), GetPeak(-8));
    }
    return payload[0] == uFLASH;
}

TFrame CDspVoice::Play()
{
    TFrame frame = m_playout.Get();
    if (m_heardDigits.IsBusy())
    {
        frame = {};
        m_heardDigits.AddTo(frame);
    }
    return frame;
}

// To the network

void CDspVoice::Send(const TFrame* pFrame)
{
    // Time goes on in silence and during events too, so the far end can tell a gap from a loss.
    m_uTimeStamp += uFRAME_SAMPLES;
    if (pFrame == nullptr || m_sentEvent)
    {
        m_uUnsent = 0;
        m_bMarker = true;
        // True when the duration has just reached or passed a multiple of the interval: at steps
        // of 10 ms and an interval of 25, 30 leaves 5 and sends, 40 leaves 15 and does not, 50
        // leaves 0 and sends.
        if (m_sentEvent && (m_sentEvent->m_uMs += uSTEP_MS) % m_uEventEveryMs < uSTEP_MS)
        {
            SendEvent(false, false);
        }
        return;
    }
    std::ranges::copy(*pFrame, m_anUnsent.begin() + m_uUnsent);
    m_uUnsent += uFRAME_SAMPLES;
    if (m_uUnsent >= m_uPacketFrames * uFRAME_SAMPLES)
    {
        SendVoice();
    }
}

void CDspVoice::SendVoice()
{
    // The buffer is emptied even for another codec, which sends nothing, or Send would write past
    // its end.
    const size_t uCount = std::exchange(m_uUnsent, 0);
    if (m_uCodec == eA_LAW || m_uCodec == eMU_LAW)
    {
        std::array<uint8_t, uLONGEST_FRAMES * uFRAME_SAMPLES> auCoded;
        std::transform(m_anUnsent.begin(), m_anUnsent.begin() + uCount, auCoded.begin(), [&](int16_t nSample) {
            return m_uCodec == eA_LAW ? linear_to_alaw(nSample) : linear_to_ulaw(nSample);
        });
        // The stamp is that of the first sample: Send has counted the packet's samples already, so
        // 1160 less 160 gives 1000.
        SendRtp(m_uPayloadType, std::exchange(m_bMarker, false), m_uTimeStamp - uCount, {auCoded.data(), uCount});
    }
}

void CDspVoice::Unsay()
{
    // Zeros instead of removal keep the count, and with it the packet's size and time.
    std::fill_n(m_anUnsent.begin(), m_uUnsent, 0);
}

void CDspVoice::BeginEvent(char cDigit)
{
    // The time stamp is fixed here for the whole event, and the frame just heard is its first
    // step.
    m_sentEvent = {static_cast<uint8_t>(strDIGITS.find(cDigit)), m_uTimeStamp, uSTEP_MS};
    SendEvent(true, false);
}

void CDspVoice::EndEvent()
{
    constexpr int nTIMES = 3; // RFC 4733.
    // Without an event the loop does not run, so a digit that was never sent may be ended too.
    for (int n = 0; m_sentEvent && n < nTIMES; ++n)
    {
        SendEvent(false, true);
    }
    m_sentEvent.reset();
}

void CDspVoice::SendEvent(bool bFirst, bool bEnd)
{
    constexpr uint32_t uVOLUME = 10;
    uint8_t auPayload[uEVENT_SIZE];
    // Code 5 after 50 ms at 8 samples a ms gives 05 0A 01 90. The duration stops at 65535 rather
    // than wrapping.
    PutLong(auPayload, m_sentEvent->m_uCode << 24 | ((bEnd ? uTOP_BIT : 0) | uVOLUME) << 16 |
                           std::min<uint32_t>(m_sentEvent->m_uMs * uSAMPLES_PER_MS, UINT16_MAX));
    SendRtp(m_uEventType, bFirst, m_sentEvent->m_uTimeStamp, auPayload);
}

void CDspVoice::SendHostEvent(const SMessage& rst)
{
    uint8_t auPayload[uEVENT_SIZE];
    PutLong(auPayload, rst.GetLong(10));
    SendRtp(m_uEventType, true, m_uTimeStamp, auPayload);
}

void CDspVoice::SendRtp(uint8_t uPayloadType, bool bMarker, uint32_t uTimeStamp, std::span<const uint8_t> payload)
{
    alignas(4) std::array<uint8_t, uLONGEST_PACKET> auPacket;
    static_assert(uRTP_HEAD + uLONGEST_FRAMES * uFRAME_SAMPLES + CSrtpPath::uTRAILER_ROOM <= uLONGEST_PACKET);
    PutLong(&auPacket[0],
            uint32_t{uRTP_VERSION} << 24 | ((bMarker ? uTOP_BIT : 0) | uPayloadType) << 16 | m_uSequence++);
    PutLong(&auPacket[4], uTimeStamp);
    PutLong(&auPacket[8], m_uSsrc);
    std::ranges::copy(payload, &auPacket[uRTP_HEAD]);
    // Pass works in place, may lengthen the packet and returns its new size. With 0 nothing is
    // sent or counted, yet the sequence number is used up.
    if (const size_t uSize = m_sending.Pass(auPacket.data(), uRTP_HEAD + payload.size()))
    {
        ++m_stCounters.m_uSent;
        m_stCounters.m_uSentOctets += payload.size();
        m_rHost.SendPacket(m_uChannel, {auPacket.data(), uSize});
    }
}

} // namespace JxTech::PlayedDsp
