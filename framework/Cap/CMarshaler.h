#pragma once

#include "Basic/Result.h"
#include "Cap/CPool.h"

#include <cstddef>
#include <cstring>
#include <type_traits>

namespace JxTech
{

// The arguments of one message to another thread: what goes in first comes out first.
//
// Always taken from its pool with CPool<CMarshaler>::New() and given back with Delete(). It belongs to the
// sender until it is posted, to the receiver afterwards, who takes out everything that was put in.
class CMarshaler
{
public:
    CMarshaler() { ResetMembers(); }
    ~CMarshaler() { ReleaseSegments(); }
    CMarshaler(const CMarshaler& rFrom) : CMarshaler() { *this = rFrom; }
    CMarshaler& operator=(const CMarshaler& rFrom);

    void Insert(const void* pData, size_t uSize)
    {
        if (uSize <= static_cast<size_t>(m_puInsertEnd - m_puInsert)) [[likely]]
        {
            std::memcpy(m_puInsert, pData, uSize);
            m_puInsert += uSize;
            return;
        }
        InsertAcross(static_cast<const uint8_t*>(pData), uSize);
    }
    void Store(const void* pData, size_t uSize) { Insert(pData, uSize); }

    // Taking more than there is fails an assertion; the missing bytes read as zero.
    void Extract(void* pBuffer, size_t uSize);
    bool Load(void* pBuffer, size_t uSize) { Extract(pBuffer, uSize); return true; }

    bool IsEmpty() const { return m_puInsert == m_puExtract; }
    size_t GetUnreadSize() const;
    void Clear() { ReleaseSegments(); ResetMembers(); }

private:
    void ResetMembers();
    void ReleaseSegments();
    void InsertAcross(const uint8_t* puData, size_t uSize);

    static constexpr size_t uFIRST_SEGMENT_SIZE = 60;
    static constexpr size_t uSEGMENT_SIZE = 76;

    uint8_t* m_puInsert;
    uint8_t* m_puInsertEnd;
    uint8_t* m_puExtract;
    uint8_t* m_puExtractEnd;
    uint8_t m_auFirstSegment[uFIRST_SEGMENT_SIZE + 4]; // The link behind it stays aligned.
    void* m_pNextSegment;

    friend struct SMarshalerSegment;
};

// Plain values travel as their bytes; strings, blobs and other classes bring their own operators.
template <typename T>
    requires(std::is_trivially_copyable_v<T>)
CMarshaler& operator<<(CMarshaler& rMarshaler, const T& rValue)
{
    rMarshaler.Insert(&rValue, sizeof(T));
    return rMarshaler;
}

template <typename T>
    requires(std::is_trivially_copyable_v<T>)
CMarshaler& operator>>(CMarshaler& rMarshaler, T& rValue)
{
    rMarshaler.Extract(&rValue, sizeof(T));
    return rMarshaler;
}

JxResult InitializeCMarshaler();
void FinalizeCMarshaler();

} // namespace JxTech
