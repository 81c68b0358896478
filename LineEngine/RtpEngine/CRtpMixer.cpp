/*
 * Mixes the G.711 voice of a line with that of up to two network parties. From AddSession on, each
 * party's end system receives the packets of its session and queues them; the packets from the DSP
 * set the pace. For each of these, ProcessOutgoingPacket adds up the oldest queued voices, passes
 * the sum to the line, then adds the line's voice and lets every party send the sum less its own.
 * The transport and the parties must be in place before ConferenceIn. Nothing here locks, so
 * callers must keep network packets, DSP packets and control calls from overlapping.
 */
#include "RtpEngine/CRtpMixer.h"

#include "Crypto/CSecurePrng.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "RtpEngine/CRtpPayloadConverter.h"

#include <algorithm>

// The format must be a literal, as it is joined to the prefix. Inside an end system the traced id
// is that of the party, not of the mixer, because it comes from "this".
#define TRACE_MIXER(level, format, ...)                                                                                \
    VornDiagnosticTrace(ePACKAGE_RTP, level, "CRtpMixer[0x%08x]::" format, ToTraceId(this) __VA_OPT__(, ) __VA_ARGS__)
// Traces an error of the operation, and is resFE_FAIL.
#define REFUSE(operation, ...) (TRACE_MIXER(eTRACE_ERROR, operation "() - Error: " __VA_ARGS__), resFE_FAIL)

namespace JxTech
{

namespace
{

// G.711 has one byte per sample, so this is also the payload size in bytes. At 8000 samples a
// second it makes 30 ms; a packet of 20 ms, with 160 bytes, is not mixed.
constexpr unsigned uSAMPLES = 240;
constexpr unsigned uMAX_SESSIONS = 2;

// Keeps the low 32 bits to suit %08x, so on a 64-bit platform the id is not a full address.
unsigned ToTraceId(const void* p)
{
    return static_cast<unsigned>(reinterpret_cast<uintptr_t>(p));
}

bool IsG711(EEncodingName eEncoding)
{
    return eEncoding == eENCODING_NAME_PCMU || eEncoding == eENCODING_NAME_PCMA;
}

// Any number other than that of PCMA counts as u-law, so callers must have checked or rewritten
// the payload type before.
const CRtpPayloadConverter& GetLaw(uint8_t uPayloadType)
{
    return uPayloadType == uRTP_PAYLOAD_TYPE_PCMA ? CRtpPayloadConverter::Alaw() : CRtpPayloadConverter::Ulaw();
}

// The voices of a cycle, added up.
class CSum
{
public:
    // Takes null. With -1 the voice is taken out.
    void Add(const CRtpPacket* pPacket, int nSign = 1)
    {
        if (pPacket != nullptr)
        {
            const CRtpPayloadConverter& rLaw = GetLaw(pPacket->GetPayloadType());
            std::ranges::transform(m_anSamples, pPacket->GetPayload(), m_anSamples.begin(),
                                   [&](int32_t nSum, uint8_t uCode) { return nSum + nSign * rLaw.Decode(uCode); });
        }
    }

    // Behind a header, in the law that it names.
    void WriteInto(CRtpPacket& rPacket) const
    {
        const CRtpPayloadConverter& rLaw = GetLaw(rPacket.GetPayloadType());
        rPacket.Resize(RTP_FIX_HEADER_SIZE + uSAMPLES);
        std::ranges::transform(m_anSamples, rPacket.BeginPayload(), [&](int32_t nSum) {
            // Without the clamp a sum of 40000 would wrap to -25536 in the cast; with it the
            // result is 32767.
            return rLaw.Encode(static_cast<int16_t>(std::clamp<int32_t>(nSum, INT16_MIN, INT16_MAX)));
        });
    }

private:
    // Sums stay wide and unclamped so that a voice can be taken out exactly: 30000 + 10000 - 30000
    // leaves 10000, whereas a sum cut to 32767 would leave 2767. Three 16-bit voices fit easily.
    std::array<int32_t, uSAMPLES> m_anSamples{};
};

} // namespace

// One remote party. Its queue evens out between the network's pace and the DSP's.
class CRtpMixer::CMixerEndSystem final : public IRtpIncomingPacket
{
public:
    // The former destination is read in the initializer list, before the body installs this
    // object. In the reverse order it would save itself, and the destructor would leave the
    // session pointing at a dead object.
    CMixerEndSystem(CRtpSession& rSession, EEncodingName eOutgoingEncoding)
        : m_rSession(rSession), m_pFormerDestination(rSession.GetIncomingPacketDestinationPointer()),
          m_uPayloadType(eOutgoingEncoding == eENCODING_NAME_PCMA ? uRTP_PAYLOAD_TYPE_PCMA : uRTP_PAYLOAD_TYPE_PCMU)
    {
        m_vecQueue.reserve(uQUEUE_SIZE);
        m_rSession.SetIncomingPacketDestination(this);
    }

    ~CMixerEndSystem() { m_rSession.SetIncomingPacketDestination(m_pFormerDestination); }

    CRtpSession& GetSession() const { return m_rSession; }
    const CRtpPacket* GetOldest() const { return m_vecQueue.empty() ? nullptr : m_vecQueue.front().get(); }

    void ProcessIncomingPacket(uint16_t, uint32_t, std::unique_ptr<CRtpPacket> pPacket) override
    {
        // The number in the packet has meaning only through the session's receive configuration,
        // so it is translated before the law is judged.
        const EEncodingName eEncoding =
            m_rSession.GetEncodingConfig().GetEncodingName(pPacket->GetPayloadType(), eENCODING_MODE_RECV);
        if (!IsG711(eEncoding) || pPacket->GetPayloadSize() != uSAMPLES)
        {
            if (eEncoding >= eENCODING_NAME_MIN_CODEC)
            {
                TRACE_MIXER(eTRACE_DEBUG,
                            "ProcessIncomingPacket() - Warning: Packet with invalid size or encoding deleted. Size= "
                            "%u, Payload type= %u \n",
                            pPacket->GetPayloadSize(), pPacket->GetPayloadType());
            }
            // A packet that can't be mixed also discards the voice queued before it. The party
            // then counts as silent until a usable packet arrives.
            m_vecQueue.clear();
            return;
        }
        if (m_vecQueue.size() == uQUEUE_SIZE)
        {
            // Dropping the oldest packet, not the new one, limits the delay to five packets, or
            // 150 ms.
            TakeOldest();
        }
        // From here on the number says the law, whatever it was on the network.
        pPacket->SetPayloadType(eEncoding == eENCODING_NAME_PCMA ? uRTP_PAYLOAD_TYPE_PCMA : uRTP_PAYLOAD_TYPE_PCMU);
        m_vecQueue.push_back(std::move(pPacket));
    }

    // The party gets the sum without its own voice, in the packet that brought that.
    void Send(CSum sum, uint16_t uChannelId, uint32_t uTimestamp)
    {
        // The marker must be read now, since WriteHeader below writes a new header over the same
        // packet.
        const bool bMarker = GetOldest() != nullptr && GetOldest()->GetMarker();
        // This has to precede TakeOldest, after which GetOldest would give the next packet. With
        // voices A = 100, B = 50 and line = 10, the sum is 160, and A gets 60 while B gets 110.
        // The sum is a copy, so the other party is not affected.
        sum.Add(GetOldest(), -1);
        // One packet leaves the queue per cycle, even if the SSRC can't be had afterwards. A
        // silent party gets a new packet, so it still hears the others.
        std::unique_ptr<CRtpPacket> pPacket = m_vecQueue.empty() ? CRtpPacket::Allocate() : TakeOldest();
        uint32_t uSsrc = 0;
        if (pPacket != nullptr && JxSucceeded(m_rSession.GetRtpSsrc(uSsrc)))
        {
            pPacket->WriteHeader(m_uPayloadType, 0, uTimestamp, uSsrc);
            pPacket->SetMarker(bMarker);
            sum.WriteInto(*pPacket);
            m_rSession.ProcessOutgoingPacket(uChannelId, m_rSession.GetSessionId(), std::move(pPacket));
        }
    }

private:
    static constexpr size_t uQUEUE_SIZE = 5;

    // The queue must not be empty; both callers check that first.
    std::unique_ptr<CRtpPacket> TakeOldest()
    {
        std::unique_ptr<CRtpPacket> pPacket = std::move(m_vecQueue.front());
        m_vecQueue.erase(m_vecQueue.begin());
        return pPacket;
    }

    CRtpSession& m_rSession;
    IRtpIncomingPacket* const m_pFormerDestination;
    const uint8_t m_uPayloadType;
    std::vector<std::unique_ptr<CRtpPacket>> m_vecQueue;
};

CRtpMixer::CRtpMixer() : m_uSsrc(DrawRandom())
{
    // Made now, and not in the middle of a tick.
    CRtpPayloadConverter::Ulaw();
    CRtpPayloadConverter::Alaw();
}

CRtpMixer::~CRtpMixer()
{
    // The sessions go inactive while the end systems still exist. Only afterwards are the members
    // destroyed, which restores the former destinations.
    if (m_bConferencing)
    {
        ConferenceOut();
    }
}

JxResult CRtpMixer::SetEndSystemTransport(IRtpIncomingPacket* pTransport)
{
    // ProcessOutgoingPacket uses the transport without a check, so it may not become null during a
    // conference.
    if (m_bConferencing && pTransport == nullptr)
    {
        return REFUSE("SetEndSystemTransport", "param IEndSystemTransport* = 0x%08x\n", 0);
    }
    m_pIEndSystemTransport = pTransport;
    return resS_OK;
}

JxResult CRtpMixer::AddSession(CRtpSession* pSession, EEncodingName eOutgoingEncoding)
{
    if (pSession == nullptr)
    {
        return REFUSE("AddSession", "param pSession = 0x%08x\n", 0);
    }
    if (!IsG711(eOutgoingEncoding))
    {
        return REFUSE("AddSession", "param eOutgoingEncoding = %d\n", eOutgoingEncoding);
    }
    // The packets of a secure session can be neither read nor written here.
    if (pSession->GetMode() != CRtpSession::eINACTIVE || pSession->IsSecure() || HasSession(*pSession))
    {
        return REFUSE("AddSession", "session state is invalid = %d\n", pSession->IsOpen());
    }
    if (m_vecEndSystems.size() == uMAX_SESSIONS)
    {
        return REFUSE("AddSession", "mixer capabilities limited to %d session.\n", uMAX_SESSIONS);
    }
    if (m_bConferencing)
    {
        return REFUSE("AddSession", "already conferencing.\n");
    }
    // Incoming packets are redirected from this moment, before ConferenceIn. The session must
    // outlive its end system, which keeps a reference to it.
    m_vecEndSystems.push_back(std::make_unique<CMixerEndSystem>(*pSession, eOutgoingEncoding));
    return resS_OK;
}

JxResult CRtpMixer::RemoveSession(CRtpSession* pSession)
{
    if (pSession == nullptr)
    {
        return REFUSE("RemoveSession", "param pSession = 0x%08x\n", 0);
    }
    if (m_bConferencing)
    {
        return REFUSE("RemoveSession", "already conferencing.\n");
    }
    if (std::erase_if(m_vecEndSystems, [&](const auto& pParty) { return &pParty->GetSession() == pSession; }) == 0)
    {
        return REFUSE("RemoveSession", "param pSession = 0x%08x not found.\n", ToTraceId(pSession));
    }
    return resS_OK;
}

bool CRtpMixer::HasSession(const CRtpSession& rSession) const
{
    return std::ranges::any_of(m_vecEndSystems, [&](const auto& pParty) { return &pParty->GetSession() == &rSession; });
}

JxResult CRtpMixer::ConferenceIn()
{
    if (m_pIEndSystemTransport == nullptr)
    {
        return REFUSE("ConferenceIn", "member m_pIEndSystemTransport = 0x%08x.\n", 0);
    }
    if (m_vecEndSystems.empty())
    {
        return REFUSE("ConferenceIn", "need at least 1 session to start conference.\n");
    }
    // The modes of the sessions are left alone here, although ConferenceOut makes them inactive.
    m_bConferencing = true;
    return resS_OK;
}

JxResult CRtpMixer::ConferenceOut()
{
    // The parties stay in the mixer, so ConferenceIn can start again without adding them anew.
    // Without parties the result is resFE_FAIL.
    m_bConferencing = false;
    JxResult res = resFE_FAIL;
    for (const auto& pParty : m_vecEndSystems)
    {
        res = pParty->GetSession().Modify(CRtpSession::eINACTIVE);
    }
    return res;
}

void CRtpMixer::ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uConnectionId, std::unique_ptr<CRtpPacket> pPacket)
{
    if (!m_bConferencing)
    {
        return;
    }
    const uint8_t uPayloadType = pPacket->GetPayloadType();
    if (pPacket->GetPayloadSize() != uSAMPLES ||
        (uPayloadType != uRTP_PAYLOAD_TYPE_PCMU && uPayloadType != uRTP_PAYLOAD_TYPE_PCMA))
    {
        TRACE_MIXER(eTRACE_DEBUG,
                    "ProcessOutgoingPacket() - Warning: Packet with invalid size / encoding deleted. Size= %u, Payload "
                    "type= %u \n",
                    pPacket->GetPayloadSize(), uPayloadType);
        return;
    }

    CSum sum;
    bool bAnybodySpeaks = false;
    for (const auto& pParty : m_vecEndSystems)
    {
        sum.Add(pParty->GetOldest());
        bAnybodySpeaks = bAnybodySpeaks || pParty->GetOldest() != nullptr;
    }

    // Neither number advances when nothing is sent, so the line sees no gap in the sequence after
    // silence or hold.
    if (auto pToLine = bAnybodySpeaks && !m_bLineOnHold ? CRtpPacket::Allocate() : nullptr)
    {
        pToLine->WriteHeader(uPayloadType, m_uSequence++, m_uTimestamp, m_uSsrc);
        m_uTimestamp += uSAMPLES;
        sum.WriteInto(*pToLine);
        m_pIEndSystemTransport->ProcessIncomingPacket(uChannelId, uConnectionId, std::move(pToLine));
    }

    // Added only after the line's packet was written, so the line does not hear itself. On hold
    // the parties still hear each other.
    sum.Add(m_bLineOnHold ? nullptr : pPacket.get());
    for (const auto& pParty : m_vecEndSystems)
    {
        // Send removes packets from the queues, so it must follow the loop that summed them.
        pParty->Send(sum, uChannelId, pPacket->GetTimestamp());
    }
}

} // namespace JxTech
