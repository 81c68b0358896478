#include "Dim/Core/Message.h"

namespace JxTech
{

void dimp_pack_8to16_be(std::span<uint16_t> words, std::span<const uint8_t> bytes)
{
    for (size_t uIndex = 0; uIndex < std::min(bytes.size(), 2 * words.size()); ++uIndex)
    {
        uint16_t& ruWord = words[uIndex / 2];
        ruWord = static_cast<uint16_t>(uIndex % 2 == 0 ? bytes[uIndex] << 8 : ruWord | bytes[uIndex]);
    }
}

void dimp_unpack_16to8_be(std::span<uint8_t> bytes, std::span<const uint16_t> words)
{
    for (size_t uIndex = 0; uIndex < std::min(bytes.size(), 2 * words.size()); ++uIndex)
    {
        bytes[uIndex] = static_cast<uint8_t>(words[uIndex / 2] >> (uIndex % 2 == 0 ? 8 : 0));
    }
}

size_t SMessageView::dimp_partition_msg() const
{
    struct STail
    {
        uint16_t m_uId;
        uint8_t m_uWordsBefore;
    };
    constexpr STail astTAILS[] = {{eMSG_PCMPKT_TRACE, 0},       {eMSG_DEBUG_INFO, 0},   {eMSG_RECEIVE_P2P_PACKET, 10},
                                  {eMSG_RTCP_STATUS_REPORT, 7}, {eMSG_MDM_AT_CMD, 2},   {eMSG_MDM_AT_CMD_IND, 2},
                                  {eMSG_MDM_AT_RESP_IND, 2},    {eMSG_MDM_AT_RESP, 3},  {eMSG_DOWNLOAD_RESULT, 9},
                                  {eMSG_RTCP_SDES_STR, 2},      {eMSG_RTCP_SEND_PKT, 4}};

    // The request for a PCM trace is one word, and has the id of the samples that answer it.
    const STail* pstTail = std::ranges::find(astTAILS, m_uId, &STail::m_uId);
    if (pstTail == std::end(astTAILS) || (m_uId == eMSG_PCMPKT_TRACE && m_words.size() == 1))
    {
        return m_words.size();
    }
    return std::min<size_t>(pstTail->m_uWordsBefore, m_words.size());
}

std::span<const uint8_t> SMessageView::GetByteTail() const
{
    const std::span<const uint16_t> tail = From(dimp_partition_msg());
    return {reinterpret_cast<const uint8_t*>(tail.data()), tail.size_bytes()};
}

SMessageView SMessageView::GetPart(size_t uIndex) const
{
    const std::span<const uint16_t> rest = From(uIndex + uPART_HEADER_WORDS);
    const size_t uWords = std::max((*this)[uIndex + 2], uPART_HEADER_WORDS) - uPART_HEADER_WORDS;
    return {m_uAddress, (*this)[uIndex], (*this)[uIndex + 1], rest.first(std::min(uWords, rest.size()))};
}

void SFreeMessage::operator()(SHostMessage* pMessage) const
{
    pMessage->~SHostMessage();
    gg_free(pMessage);
}

CMessagePtr SHostMessage::New(uint16_t uAddress, uint16_t uId, size_t uCapacity)
{
    void* pBlock = gg_malloc(sizeof(SHostMessage) + 2 * uCapacity);
    if (pBlock == nullptr)
    {
        return nullptr;
    }
    return CMessagePtr(new (pBlock) SHostMessage{nullptr, uAddress, uId, 0, static_cast<uint16_t>(uCapacity)});
}

std::span<uint16_t> SHostMessage::AddPart(uint16_t uId, uint16_t uTransId, size_t uWords)
{
    const size_t uLength = uPART_HEADER_WORDS + uWords;
    m_uWords += static_cast<uint16_t>(uLength);
    std::ranges::copy(Words(uId, uTransId, uLength), GetWords().last(uLength).begin());
    return GetWords().last(uWords);
}

CMessagePtr dimp_build_dsp_ctl_msg(uint16_t uAddress, uint16_t uId, std::span<const uint16_t> words,
                                   std::span<const uint16_t> further)
{
    CMessagePtr spMessage = SHostMessage::New(uAddress, uId, words.size() + further.size());
    if (spMessage == nullptr)
    {
        DimSpy(4, "DIM: *:*, Cannot allocate Control Message Buffer");
        return nullptr;
    }
    spMessage->m_uWords = spMessage->m_uCapacity;
    std::ranges::copy(further, std::ranges::copy(words, spMessage->GetWords().begin()).out);
    return spMessage;
}

} // namespace JxTech
