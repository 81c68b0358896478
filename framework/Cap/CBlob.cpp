#include "Cap/CBlob.h"

#include "Basic/JxAssert.h"
#include "Cap/CMarshaler.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <utility>

namespace JxTech
{

namespace
{

// uCount (1-8) bits of a stream from bit uPosition on, as a number. They lie within one or two bytes.
unsigned GetBits(const uint8_t* pu, uint64_t uPosition, unsigned uCount)
{
    pu += uPosition / 8;
    const unsigned uOffset = uPosition % 8;
    const unsigned uWord = pu[0] << 8 | (uOffset + uCount > 8 ? pu[1] : 0);
    return uWord >> (16 - uOffset - uCount) & ((1u << uCount) - 1);
}

// Copies bits between streams. The bits before uTo stay, those behind the last one in its byte become 0.
void CopyBits(uint8_t* puTo, uint64_t uTo, const uint8_t* puFrom, uint64_t uFrom, uint64_t uBits)
{
    while (uBits != 0)
    {
        const unsigned uOffset = uTo % 8;
        const unsigned uCount = static_cast<unsigned>(std::min<uint64_t>(8 - uOffset, uBits));
        uint8_t& ru = puTo[uTo / 8];
        ru =
            static_cast<uint8_t>((ru & ~(0xFFu >> uOffset)) | GetBits(puFrom, uFrom, uCount) << (8 - uOffset - uCount));
        uTo += uCount;
        uFrom += uCount;
        uBits -= uCount;
    }
}

} // namespace

CBlob::CBlob(const void* pData, unsigned uSize, unsigned uMinCapacity)
{
    ReserveCapacity(std::max(uSize, uMinCapacity));
    if (uSize != 0 && JX_ASSERT(pData != nullptr))
    {
        Append(pData, uSize);
    }
}

CBlob::CBlob(CBlob&& rblobFrom) noexcept
{
    *this = std::move(rblobFrom);
}

CBlob::~CBlob()
{
    std::free(m_puData);
}

CBlob& CBlob::operator=(const CBlob& rblobFrom)
{
    if (this == &rblobFrom)
    {
        return *this;
    }
    EraseAll();
    if (JxSucceeded(Append(rblobFrom.m_puData, rblobFrom.m_uSize)))
    {
        m_uReadIndex = rblobFrom.m_uReadIndex;
        m_uReadBitOffset = rblobFrom.m_uReadBitOffset;
        m_uAppendIndex = rblobFrom.m_uAppendIndex;
        m_uAppendBitOffset = rblobFrom.m_uAppendBitOffset;
    }
    return *this;
}

CBlob& CBlob::operator=(CBlob&& rblobFrom) noexcept
{
    std::swap(m_puData, rblobFrom.m_puData);
    std::swap(m_uSize, rblobFrom.m_uSize);
    std::swap(m_uCapacity, rblobFrom.m_uCapacity);
    std::swap(m_uReadIndex, rblobFrom.m_uReadIndex);
    std::swap(m_uReadBitOffset, rblobFrom.m_uReadBitOffset);
    std::swap(m_uAppendIndex, rblobFrom.m_uAppendIndex);
    std::swap(m_uAppendBitOffset, rblobFrom.m_uAppendBitOffset);
    return *this;
}

JxResult CBlob::SetCapacity(unsigned uCapacity)
{
    void* pData = std::realloc(m_puData, uCapacity);
    if (pData == nullptr)
    {
        return resFE_OUT_OF_MEMORY;
    }
    m_puData = static_cast<uint8_t*>(pData);
    m_uCapacity = uCapacity;
    return resS_OK;
}

JxResult CBlob::ReserveCapacity(unsigned uCapacity)
{
    return uCapacity <= m_uCapacity ? resS_OK : SetCapacity(uCapacity);
}

JxResult CBlob::ReduceCapacity(unsigned uCapacity)
{
    uCapacity = std::max(uCapacity, m_uSize);
    if (uCapacity >= m_uCapacity)
    {
        return resS_OK;
    }
    if (uCapacity == 0)
    {
        std::free(std::exchange(m_puData, nullptr));
        m_uCapacity = 0;
        return resS_OK;
    }
    return SetCapacity(uCapacity);
}

JxResult CBlob::Resize(unsigned uSize)
{
    if (uSize > m_uCapacity)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uSize = uSize;
    if (m_uAppendIndex >= uSize)
    {
        m_uAppendBitOffset = 0; // The byte that was open for more bits is gone.
    }
    return resS_OK;
}

bool CBlob::Holds(const void* pData) const
{
    const uint8_t* pu = static_cast<const uint8_t*>(pData);
    return std::less_equal<>()(m_puData, pu) && std::less<>()(pu, m_puData + m_uSize);
}

JxResult CBlob::Insert(unsigned uIndex, const void* pData, unsigned uSize)
{
    if (uIndex > m_uSize || (pData == nullptr && uSize != 0))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (uSize == 0)
    {
        return resS_OK;
    }

    if (Holds(pData))
    {
        const CBlob blobSource(pData, uSize);
        return blobSource.m_uSize == uSize ? Insert(uIndex, blobSource.m_puData, uSize) : resFE_OUT_OF_MEMORY;
    }

    if (uSize > m_uCapacity - m_uSize)
    {
        // Half as much again, so that a blob grown piece by piece is seldom moved.
        const uint64_t uNeeded = uint64_t{m_uSize} + uSize;
        const uint64_t uRoomy = std::min<uint64_t>(std::max<uint64_t>(uNeeded, m_uCapacity * uint64_t{3} / 2), uTO_END);
        if (uNeeded > uTO_END || (JxFailed(SetCapacity(static_cast<unsigned>(uRoomy))) &&
                                  JxFailed(SetCapacity(static_cast<unsigned>(uNeeded)))))
        {
            return resFE_OUT_OF_MEMORY;
        }
    }
    uint8_t* pu = m_puData + uIndex;
    std::memmove(pu + uSize, pu, m_uSize - uIndex);
    std::memcpy(pu, pData, uSize);
    m_uSize += uSize;
    return resS_OK;
}

JxResult CBlob::Insert(unsigned uIndex, const CBlob& rblobOther, unsigned uStart, unsigned uCount)
{
    if (uStart > rblobOther.m_uSize)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const unsigned uRest = rblobOther.m_uSize - uStart;
    if (uCount == uTO_END)
    {
        uCount = uRest;
    }
    return uCount > uRest ? resFE_INVALID_ARGUMENT : Insert(uIndex, rblobOther.m_puData + uStart, uCount);
}

void CBlob::Erase(unsigned uIndex, unsigned uCount)
{
    if (uIndex >= m_uSize)
    {
        return;
    }
    uCount = std::min(uCount, m_uSize - uIndex);
    std::memmove(m_puData + uIndex, m_puData + uIndex + uCount, m_uSize - uIndex - uCount);
    Resize(m_uSize - uCount);
}

// The place of the next unread bit.
uint64_t CBlob::GetReadPosition() const
{
    return uint64_t{m_uReadIndex} * 8 - (m_uReadBitOffset == 0 ? 0 : 8 - m_uReadBitOffset);
}

void CBlob::SetReadPosition(uint64_t uPosition)
{
    m_uReadIndex = static_cast<unsigned>((uPosition + 7) / 8);
    m_uReadBitOffset = uPosition % 8;
}

const uint8_t* CBlob::ReadNoCopy(unsigned uSize)
{
    const unsigned uUnread = m_uSize - std::min(m_uReadIndex, m_uSize);
    if (uSize > uUnread || uUnread == 0)
    {
        return nullptr;
    }
    const uint8_t* pu = m_puData + m_uReadIndex;
    m_uReadIndex += uSize;
    m_uReadBitOffset = 0;
    return pu;
}

void* CBlob::Read(void* pDestination, unsigned uSize)
{
    if (pDestination == nullptr || uSize == 0)
    {
        return nullptr;
    }
    const uint8_t* pu = ReadNoCopy(uSize);
    return pu == nullptr ? nullptr : std::memcpy(pDestination, pu, uSize);
}

JxResult CBlob::SetReadIndex(unsigned uIndex)
{
    if (uIndex >= m_uSize && uIndex != 0)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uReadIndex = uIndex;
    m_uReadBitOffset = 0;
    return resS_OK;
}

uint64_t CBlob::GetUnreadBits() const
{
    const uint64_t uEnd = uint64_t{m_uSize} * 8;
    return uEnd - std::min(GetReadPosition(), uEnd);
}

JxResult CBlob::AppendBits(const uint8_t* puSource, unsigned uBits, unsigned uStartBit)
{
    if (!JX_ASSERT(puSource != nullptr) || !JX_ASSERT(uStartBit < 8))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (uBits == 0)
    {
        return resS_OK;
    }
    if (Holds(puSource))
    {
        const CBlob blobSource(*this);
        return AppendBits(blobSource.m_puData + (puSource - m_puData), uBits, uStartBit);
    }

    // A byte that is full, or has others behind it, takes no more bits.
    if (m_uAppendBitOffset == 0 || m_uAppendIndex + 1 != m_uSize)
    {
        m_uAppendIndex = m_uSize;
        m_uAppendBitOffset = 0;
    }
    const uint64_t uPosition = uint64_t{m_uAppendIndex} * 8 + m_uAppendBitOffset;
    const uint64_t uEnd = uPosition + uBits;
    const uint64_t uNewSize = (uEnd + 7) / 8;
    if (uNewSize > uTO_END)
    {
        return resFE_OUT_OF_MEMORY;
    }
    if (uNewSize > m_uCapacity)
    {
        const JxResult res =
            SetCapacity(static_cast<unsigned>(std::min<uint64_t>(uNewSize + uNewSize / 2 + 4, uTO_END)));
        if (JxFailed(res))
        {
            return res;
        }
    }
    CopyBits(m_puData, uPosition, puSource, uStartBit, uBits);
    m_uSize = static_cast<unsigned>(uNewSize);
    m_uAppendIndex = static_cast<unsigned>(uEnd / 8);
    m_uAppendBitOffset = uEnd % 8;
    return resS_OK;
}

JxResult CBlob::RealignAppendBits(unsigned uAlignment)
{
    if (!JX_ASSERT(uAlignment != 0))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Bits that follow whole bytes begin a new one, so that the first ones may not end at the border.
    static constexpr uint8_t auZEROS[32] = {};
    for (;;)
    {
        const uint64_t uPosition = uint64_t{m_uAppendIndex} * 8 + m_uAppendBitOffset;
        const uint64_t uMissing = (uAlignment - uPosition % uAlignment) % uAlignment;
        if (uMissing == 0)
        {
            return resS_OK;
        }
        const unsigned uPart = static_cast<unsigned>(std::min<uint64_t>(uMissing, sizeof(auZEROS) * 8));
        if (const JxResult res = AppendBits(auZEROS, uPart, 0); JxFailed(res))
        {
            return res;
        }
    }
}

void CBlob::ReadBits(uint8_t* puDestination, unsigned uBits, unsigned uStartBit)
{
    if (!JX_ASSERT(puDestination != nullptr) || !JX_ASSERT(uStartBit < 8))
    {
        return;
    }
    const uint64_t uPosition = GetReadPosition();
    const uint64_t uUnreadBits = GetUnreadBits();
    SkipReadBits(uBits);
    CopyBits(puDestination, uStartBit, m_puData, uPosition, std::min<uint64_t>(uBits, uUnreadBits));
}

void CBlob::SkipReadBits(unsigned uSizeInBits)
{
    const uint64_t uUnreadBits = GetUnreadBits();
    const uint64_t uSkipped = JX_ASSERT(uUnreadBits >= uSizeInBits) ? uSizeInBits : uUnreadBits;
    if (uSkipped != 0)
    {
        SetReadPosition(GetReadPosition() + uSkipped);
    }
}

void CBlob::RealignReadBits(unsigned uAlignment)
{
    if (JX_ASSERT(uAlignment != 0))
    {
        SkipReadBits(static_cast<unsigned>((uAlignment - GetReadPosition() % uAlignment) % uAlignment));
    }
}

CMarshaler& operator<<(CMarshaler& rMarshaler, const CBlob& rblob)
{
    const uint32_t uSize = rblob.GetSize();
    rMarshaler.Insert(&uSize, sizeof(uSize));
    rMarshaler.Store(rblob.GetFirstIndexPtr(), uSize);
    return rMarshaler;
}

CMarshaler& operator>>(CMarshaler& rMarshaler, CBlob& rblob)
{
    uint32_t uSize = 0;
    rMarshaler.Extract(&uSize, sizeof(uSize));
    const bool bRoom = JxSucceeded(rblob.ReserveCapacity(uSize));
    rMarshaler.Load(bRoom ? rblob.GetFirstIndexPtr() : nullptr, uSize);
    rblob.Resize(bRoom ? uSize : 0);
    return rMarshaler;
}

} // namespace JxTech
