#pragma once

#include "Dim/Core/MessageIds.h"
#include "DimHostPort/ILayoutManager.h"
#include "DimOs/Memory.h"

#include <algorithm>
#include <array>

namespace JxTech
{

// An address is the DSP's number above a field of six bits: 0 for the DSP itself, a channel's number plus one, or this.
inline constexpr uint16_t uFIELD_ALL_CHANNELS = 63;

constexpr uint16_t MakeAddress(uint16_t uDsp, uint16_t uField)
{
    return static_cast<uint16_t>(uDsp << 6 | (uField & uFIELD_ALL_CHANNELS));
}

// Each part of a compound begins with its id, its transaction id and its length with these three.
inline constexpr uint16_t uPART_HEADER_WORDS = 3;

constexpr uint16_t High(uint32_t uValue)
{
    return static_cast<uint16_t>(uValue >> 16);
}

constexpr uint16_t Low(uint32_t uValue)
{
    return static_cast<uint16_t>(uValue);
}

constexpr bool HasBit(uint32_t uBits, unsigned uBit)
{
    return (uBits >> uBit & 1) != 0;
}

// Each value cut to a word.
template <class... T>
constexpr std::array<uint16_t, sizeof...(T)> Words(T... values)
{
    return {static_cast<uint16_t>(values)...};
}

// Two bytes to a word, the first in the high half. As much as fits.
void dimp_pack_8to16_be(std::span<uint16_t> words, std::span<const uint8_t> bytes);
void dimp_unpack_16to8_be(std::span<uint8_t> bytes, std::span<const uint16_t> words);

// Looks at a message that lies elsewhere. Parameters that it does not carry read as 0.
struct SMessageView
{
    uint16_t operator[](size_t uIndex) const { return uIndex < m_words.size() ? m_words[uIndex] : 0; }
    uint32_t Long(size_t uIndex) const { return uint32_t{(*this)[uIndex]} << 16 | (*this)[uIndex + 1]; }
    std::span<const uint16_t> From(size_t uIndex) const { return m_words.subspan(std::min(uIndex, m_words.size())); }

    uint16_t GetLength() const { return static_cast<uint16_t>(uMESSAGE_HEADER_WORDS + m_words.size()); }
    uint16_t GetDsp() const { return m_uAddress >> 6; }
    uint16_t GetChannelField() const { return m_uAddress & uFIELD_ALL_CHANNELS; }

    // A few messages end in a string of bytes, which lies in their words as it came. Answers how many are true words.
    size_t dimp_partition_msg() const;
    std::span<const uint8_t> GetByteTail() const;

    // Of a compound: the part that begins at that parameter, as a message of its own.
    SMessageView GetPart(size_t uIndex) const;

    // The parts of a compound, or the message itself.
    template <class TFunction>
    void ForEachPart(TFunction fn) const
    {
        if (m_uId != eMSG_COMPOUND_MSG)
        {
            fn(*this);
            return;
        }
        for (size_t uIndex = 0; uIndex < m_words.size();)
        {
            const SMessageView stPart = GetPart(uIndex);
            fn(stPart);
            uIndex += uPART_HEADER_WORDS + stPart.m_words.size();
        }
    }

    uint16_t m_uAddress = 0;
    uint16_t m_uId = 0;
    uint16_t m_uTransId = 0;
    std::span<const uint16_t> m_words;
};

struct SHostMessage;

struct SFreeMessage
{
    void operator()(SHostMessage* pMessage) const;
};

using CMessagePtr = std::unique_ptr<SHostMessage, SFreeMessage>;

// A message on its way to a DSP, in a block of the kit. Its parameters follow it there.
struct SHostMessage
{
    static CMessagePtr New(uint16_t uAddress, uint16_t uId, size_t uCapacity); // Null without memory.

    std::span<uint16_t> GetWords() { return {reinterpret_cast<uint16_t*>(this + 1), m_uWords}; }
    SMessageView GetView() { return {m_uAddress, m_uId, m_uTransId, GetWords()}; }

    // Of a compound: a new part, with its parameters cleared. There must be room.
    std::span<uint16_t> AddPart(uint16_t uId, uint16_t uTransId, size_t uWords);

    CMessagePtr m_spNext; // What did not fit; it is queued as a message of its own.
    uint16_t m_uAddress = 0;
    uint16_t m_uId = 0;
    uint16_t m_uTransId = 0;
    uint16_t m_uCapacity = 0;
    uint16_t m_uWords = 0;
    uint16_t m_uSentWords = 0;
    uint16_t m_uClass = 0; // 0: that of its queue.
};

// The parameters are the words and then the further words. Null, with a trace, without memory.
CMessagePtr dimp_build_dsp_ctl_msg(uint16_t uAddress, uint16_t uId, std::span<const uint16_t> words,
                                   std::span<const uint16_t> further = {});

} // namespace JxTech
