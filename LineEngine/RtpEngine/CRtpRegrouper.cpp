/*
 * Holds the state for joining and cutting packets: the current codec, one packet that is too short
 * yet, and a queue of finished ones. A derived class calls Follow to take over a packet's codec,
 * then Complete and Split, which hand full packets to Emit for a number and a place in the queue.
 * Sizes and durations come from GetCodec, so the current encoding must be a codec by then.
 */
#include "RtpEngine/CRtpRegrouper.h"

#include "Crypto/CSecurePrng.h"
#include "MediaTransport/MediaClock.h"

#include <algorithm>

namespace JxTech
{

CRtpRegrouper::CRtpRegrouper(const CRtpEncodingConfig& rConfig, EEncodingMode eDirection)
    : m_rConfig(rConfig), m_eDirection(eDirection)
{
    // Enough for the largest packet in the smallest pieces, so that the queue never grows.
    constexpr unsigned uSMALLEST_PAYLOAD = 10;
    m_vecQueue.reserve(RTP_RAW_PACKET_SIZE / uSMALLEST_PAYLOAD + 2);
    Reset();
}

const CRtpRegrouper::SCodec& CRtpRegrouper::GetCodec() const
{
    static constexpr SCodec s_stG723_53 = {30, 20, 4, 1, 4, 1, 1};
    // The rows follow the order of the encoding names. A frame of PCMU here is 1 ms of 8 bytes, so
    // 10 to 100 frames are 10 to 100 ms.
    static constexpr SCodec s_astCODECS[eENCODING_NAME_MAX_CODEC - eENCODING_NAME_MIN_CODEC] = {
        {1, 8, 0, 10, 100, 10, 30}, // PCMU
        {1, 8, 0, 10, 100, 10, 30}, // PCMA
        {30, 24, 4, 1, 4, 1, 1},    // G.723.1 at 6.3 kbit/s
        {1, 5, 0, 10, 100, 10, 20}, // G.726 at 40 kbit/s
        {1, 4, 0, 10, 100, 10, 20}, // 32
        {1, 3, 0, 10, 100, 10, 20}, // 24
        {1, 2, 0, 10, 100, 10, 20}, // 16
        {10, 10, 2, 1, 10, 2, 2}};  // G.729
    const bool bLowRate = m_eG723FrameType == eG723_53 || m_eG723FrameType == eG723_RESERVED;
    return m_eEncoding == eENCODING_NAME_G723 && bLowRate ? s_stG723_53
                                                          : s_astCODECS[m_eEncoding - eENCODING_NAME_MIN_CODEC];
}

uint32_t CRtpRegrouper::GetDuration(unsigned uPayloadSize) const
{
    const SCodec& rstCodec = GetCodec();
    // The division comes last, so that part of a frame still counts: 160 bytes of PCMU are 160 * 1
    // / 8 = 20 ms.
    return uPayloadSize * rstCodec.m_uFrameMs * uRTP_UNITS_PER_MS / rstCodec.m_uFrameSize;
}

CRtpRegrouper::EG723FrameType CRtpRegrouper::GetFrameType(const CRtpPacket& rPacket)
{
    return rPacket.GetPayloadSize() == 0 ? eG723_SID : static_cast<EG723FrameType>(rPacket.GetPayload()[0] & 3);
}

EEncodingName CRtpRegrouper::GetEncoding(const CRtpPacket& rPacket) const
{
    return m_rConfig.GetEncodingName(rPacket.GetPayloadType(), m_eDirection);
}

bool CRtpRegrouper::Follow(EEncodingName eEncoding, const CRtpPacket& rPacket)
{
    const EG723FrameType eType = eEncoding == eENCODING_NAME_G723 ? GetFrameType(rPacket) : m_eG723FrameType;
    // A silence frame does not tell the rate, so it leaves the current one alone.
    if (eEncoding == m_eEncoding && (eType == m_eG723FrameType || eType == eG723_SID))
    {
        return false;
    }
    m_eEncoding = eEncoding;
    m_eG723FrameType = eType;
    return true;
}

std::unique_ptr<CRtpPacket> CRtpRegrouper::GetNextPacket()
{
    if (m_uNext < m_vecQueue.size())
    {
        // Packets are taken by index, and the queue is emptied only once all are out, so its
        // reserved room is kept.
        return std::move(m_vecQueue[m_uNext++]);
    }
    m_vecQueue.clear();
    m_uNext = 0;
    return nullptr;
}

void CRtpRegrouper::Reset()
{
    Drop();
    m_uSequence = static_cast<uint16_t>(DrawRandom());
}

void CRtpRegrouper::Drop()
{
    // The sequence number stays, so a change of settings leaves no gap in the numbering.
    m_vecQueue.clear();
    m_uNext = 0;
    m_pIncompletePacket.reset();
}

void CRtpRegrouper::Emit(std::unique_ptr<CRtpPacket> pPacket)
{
    if (pPacket != nullptr)
    {
        pPacket->SetSequence(++m_uSequence);
        m_vecQueue.push_back(std::move(pPacket));
    }
}

std::unique_ptr<CRtpPacket> CRtpRegrouper::Complete(std::unique_ptr<CRtpPacket> pPacket, unsigned uPayloadSize)
{
    // The held packet must exist and be shorter than the full size, or this would wrap. With 80 of
    // 160 bytes held and 240 coming in, 80 are taken and 160 are left, dated 10 ms later.
    const unsigned uMissing = uPayloadSize - m_pIncompletePacket->GetPayloadSize();
    const unsigned uTaken = std::min(uMissing, pPacket->GetPayloadSize());
    m_pIncompletePacket->Append(pPacket->GetPayload().first(uTaken));
    if (uTaken == uMissing)
    {
        Emit(std::move(m_pIncompletePacket));
    }
    if (uTaken == pPacket->GetPayloadSize())
    {
        return nullptr;
    }
    pPacket->ErasePayloadFront(uTaken);
    pPacket->SetTimestamp(pPacket->GetTimestamp() + GetDuration(uTaken));
    return pPacket;
}

std::unique_ptr<CRtpPacket> CRtpRegrouper::Split(std::unique_ptr<CRtpPacket> pPacket, unsigned uPayloadSize)
{
    std::unique_ptr<CRtpPacket> pRest = CRtpPacket::Allocate();
    if (pRest != nullptr)
    {
        pRest->WriteHeader(pPacket->GetPayloadType(), 0, pPacket->GetTimestamp() + GetDuration(uPayloadSize),
                           pPacket->GetSsrc());
        // The tail is copied before the packet is shortened. The sequence number 0 above gives way
        // to the one from Emit.
        pRest->Append(pPacket->GetPayload().subspan(uPayloadSize));
        pPacket->Resize(pPacket->GetHeaderSize() + uPayloadSize);
        Emit(std::move(pPacket));
    }
    return pRest;
}

} // namespace JxTech
