#pragma once

#include "Basic/JxAssert.h"
#include "Cap/CPool.h"

#include <cstddef>
#include <cstring>
#include <type_traits>

namespace JxTech
{

// The arguments of one message to another thread: what goes in first comes out first.
//
// Always taken from its pool with CPool<CMarshaler>::New() and given back with Delete(). It belongs to the
// sender until it is posted, to the receiver afterwards, who takes out everything that was put in. Who drops
// one unread clears it first.
class CMarshaler
{
public:
    CMarshaler() { ResetMembers(); }
    CMarshaler(const CMarshaler& rFrom) : CMarshaler() { *this = rFrom; }
    ~CMarshaler()
    {
        JX_ASSERT(IsEmpty());
        ReleaseSegments();
    }
    CMarshaler& operator=(const CMarshaler& rFrom); // What is still unread in the other one.

    void Insert(const void* pData, size_t uSize)
    {
        if (uSize <= static_cast<size_t>(m_puInsertEnd - m_puInsert)) [[likely]]
        {
            Copy(m_puInsert, pData, uSize);
            m_puInsert += uSize;
            return;
        }
        InsertAcross(static_cast<const uint8_t*>(pData), uSize);
    }
    void Store(const void* pData, size_t uSize) { Insert(pData, uSize); }

    // Taking more than there is fails an assertion; the missing bytes read as zero. Into null: skips them.
    void Extract(void* pBuffer, size_t uSize)
    {
        if (uSize <= GetUnreadInSegment() && pBuffer != nullptr) [[likely]]
        {
            Copy(pBuffer, m_puExtract, uSize);
            m_puExtract += uSize;
            return;
        }
        ExtractAcross(static_cast<uint8_t*>(pBuffer), uSize);
    }
    bool Load(void* pBuffer, size_t uSize)
    {
        Extract(pBuffer, uSize);
        return true;
    }

    bool IsEmpty() const { return m_puInsert == m_puExtract; }
    size_t GetUnreadSize() const;
    void Clear()
    {
        ReleaseSegments();
        ResetMembers();
    }

private:
    static constexpr size_t uFIRST_SEGMENT_SIZE = 60;
    static constexpr size_t uSEGMENT_SIZE = 76;

    // The link to the next segment, null in the last one, stands aligned behind the data of each.
    static constexpr size_t uLINK_OFFSET = 4;
    static uint8_t*& LinkBehind(uint8_t* puEnd) { return *reinterpret_cast<uint8_t**>(puEnd + uLINK_OFFSET); }

    static void Copy(void* pTo, const void* pFrom, size_t uSize)
    {
        if (uSize != 0)
        {
            std::memcpy(pTo, pFrom, uSize);
        }
    }

    void ResetMembers()
    {
        m_puInsert = m_puExtract = m_auFirstSegment;
        m_puInsertEnd = m_puExtractEnd = m_auFirstSegment + uFIRST_SEGMENT_SIZE;
        LinkBehind(m_puInsertEnd) = nullptr;
    }
    void ReleaseSegments()
    {
        if (LinkBehind(m_auFirstSegment + uFIRST_SEGMENT_SIZE) != nullptr)
        {
            ReleaseFurtherSegments();
        }
    }
    size_t GetUnreadInSegment() const
    {
        return static_cast<size_t>((m_puExtractEnd == m_puInsertEnd ? m_puInsert : m_puExtractEnd) - m_puExtract);
    }

    void ReleaseFurtherSegments();
    void InsertAcross(const uint8_t* puData, size_t uSize);
    void ExtractAcross(uint8_t* puBuffer, size_t uSize);

    uint8_t* m_puInsert;
    uint8_t* m_puInsertEnd;
    uint8_t* m_puExtract;
    uint8_t* m_puExtractEnd;
    alignas(void*) uint8_t m_auFirstSegment[uFIRST_SEGMENT_SIZE + uLINK_OFFSET + sizeof(void*)];
};

// Plain values travel as their bytes; strings, blobs and other classes bring their own operators.
template <typename T>
requires(std::is_trivially_copyable_v<T>) CMarshaler& operator<<(CMarshaler& rMarshaler, const T& rValue)
{
    rMarshaler.Insert(&rValue, sizeof(T));
    return rMarshaler;
}

template <typename T>
requires(std::is_trivially_copyable_v<T>) CMarshaler& operator>>(CMarshaler& rMarshaler, T& rValue)
{
    rMarshaler.Extract(&rValue, sizeof(T));
    return rMarshaler;
}

JxResult InitializeCMarshaler();
void FinalizeCMarshaler();

} // namespace JxTech
