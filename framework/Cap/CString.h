#pragma once

#include "Basic/Result.h"
#include "Cap/Text.h"

#include <atomic>
#include <concepts>
#include <cstring>
#include <string_view>

namespace JxTech
{

class CMarshaler;

// Text of at most 65535 bytes, always followed by a NUL.
//
// Copies share one buffer until one of them changes, on whatever threads they are; one object belongs to
// one thread at a time. Text may hold NUL bytes: GetSize() and View() count them, C functions stop there.
class CString
{
public:
    static constexpr unsigned uCSTRING_MAX_VALID_SIZE = 0xFFFF;
    // As a length: all of the text up to its NUL.
    static constexpr unsigned uWHOLE = 0xFFFF;

    CString() noexcept : m_pstStringInfo(&ms_stEmpty) {}
    CString(const CString& rstrFrom) noexcept : m_pstStringInfo(Share(rstrFrom.m_pstStringInfo)) {}
    CString(CString&& rstrFrom) noexcept : m_pstStringInfo(rstrFrom.m_pstStringInfo)
    {
        rstrFrom.m_pstStringInfo = &ms_stEmpty;
    }
    CString(const char* pszText) : CString() { *this = pszText; }
    CString(const char* pszText, unsigned uLength) : CString() { Insert(0, 1, pszText, uLength); }
    explicit CString(std::string_view text) : CString() { Assign(text); }
    ~CString() { Release(m_pstStringInfo); }

    CString& operator=(const CString& rstrFrom) noexcept;
    CString& operator=(CString&& rstrFrom) noexcept;
    CString& operator=(const char* pszText); // Null is the empty text.
    CString& operator=(char c);

    // Replaces the text, from a source that may lie in this string. Refused when too long: the text stays.
    JxResult Assign(std::string_view text);

    unsigned GetSize() const { return m_pstStringInfo->m_uSize; }
    unsigned GetCapacity() const { return m_pstStringInfo->m_uCapacity; }
    bool IsEmpty() const { return GetSize() == 0; }
    const char* CStr() const { return m_pstStringInfo->Characters(); }
    std::string_view View() const { return {CStr(), GetSize()}; }
    operator std::string_view() const { return View(); }

    // Capacity grows in steps of 32 characters.
    JxResult ReserveCapacity(unsigned uCapacity);
    JxResult ReduceCapacity(unsigned uCapacity);

    // Sets the size within the capacity (else nothing); for text written through GetBuffer().
    void Resize(unsigned uSize);
    // The writable characters, capacity + 1 of them; none may be written at capacity 0.
    char* GetBuffer();

    const char* GetAt(unsigned uIndex) const;                         // Up to the place of the NUL.
    void SetAt(unsigned uIndex, char c);                              // Ignored past the end.
    char operator[](unsigned uIndex) const { return CStr()[uIndex]; } // uIndex <= GetSize()

    // Inserts the first uLength characters of a text uCount times.
    JxResult Insert(unsigned uIndex, unsigned uCount, const char* pszText, unsigned uLength = uWHOLE);
    JxResult Insert(unsigned uIndex, unsigned uCount, const CString& rstrOther, unsigned uStart, unsigned uLength);
    JxResult Append(std::string_view text);
    void Erase(unsigned uIndex, unsigned uCount); // Nothing when the run does not lie within the text.
    void EraseAll() { *this = CString(); }

    void TrimLeftSide(char c);
    void TrimRightSide(char c);
    void ToLowerCase();
    void ToUpperCase();

    // Replaces the text from uIndex on by a printf-style one.
    [[gnu::format(printf, 3, 4)]] JxResult Format(unsigned uIndex, const char* pszFormat, ...);

    CString& operator+=(char c)
    {
        Append({&c, 1});
        return *this;
    }
    CString& operator+=(const char* pszText)
    {
        Append(pszText == nullptr ? std::string_view() : std::string_view(pszText));
        return *this;
    }
    CString& operator+=(const CString& rstrText)
    {
        Append(rstrText.View());
        return *this;
    }
    CString& operator+=(std::string_view text)
    {
        Append(text);
        return *this;
    }

    // The place of the first occurrence at or after uStart; the size when there is none.
    unsigned FindSubstring(unsigned uStart, const char* pszPattern) const;
    int CaseInsCmp(const char* pszText) const; // Negative, 0 or positive.

    // What a buffer of shared text holds in front of its characters.
    struct SStringInfo
    {
        std::atomic<uint32_t> m_uRefCount; // 0: the shared empty text, never counted nor freed.
        uint16_t m_uCapacity;              // Without the NUL.
        uint16_t m_uSize;

        char* Characters() { return reinterpret_cast<char*>(this + 1); }
        const char* Characters() const { return reinterpret_cast<const char*>(this + 1); }
    };

private:
    struct SEmptyStringInfo : SStringInfo
    {
        char m_cNul = '\0';
    };
    static SEmptyStringInfo ms_stEmpty;

    static SStringInfo* Share(SStringInfo* pst) noexcept
    {
        if (pst != &ms_stEmpty)
        {
            pst->m_uRefCount.fetch_add(1, std::memory_order_relaxed);
        }
        return pst;
    }
    static void Release(SStringInfo* pst) noexcept
    {
        if (pst != &ms_stEmpty && pst->m_uRefCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
        {
            Free(pst);
        }
    }
    static SStringInfo* Allocate(unsigned uCapacity); // Null when there is no memory.
    static void Free(SStringInfo* pst) noexcept;

    // Nobody else can begin to share a buffer that only this string holds.
    bool IsPrivate() const { return m_pstStringInfo->m_uRefCount.load(std::memory_order_acquire) == 1; }
    JxResult MakePrivate(unsigned uCapacity); // An own buffer of at least this capacity.
    void SetSize(unsigned uSize);             // On a private buffer.
    JxResult InsertCopies(unsigned uIndex, unsigned uCount, std::string_view text);

    SStringInfo* m_pstStringInfo;
};

inline bool operator==(const CString& rstrA, const CString& rstrB)
{
    return rstrA.View() == rstrB.View();
}
inline bool operator==(const CString& rstrA, const char* pszB)
{
    return rstrA.View() == (pszB == nullptr ? "" : pszB);
}
// A template takes only what is a CString already: `view == "literal"` would otherwise make one to get here.
template <std::derived_from<CString> STRING>
bool operator==(const STRING& rstrA, std::string_view b)
{
    return rstrA.View() == b;
}
inline bool operator<(const CString& rstrA, const CString& rstrB)
{
    return rstrA.View() < rstrB.View();
}

CString operator+(const CString& rstrA, const CString& rstrB);
CString operator+(const CString& rstrA, const char* pszB);
CString operator+(const CString& rstrA, char c);
CString operator+(const char* pszA, const CString& rstrB);
CString operator+(char c, const CString& rstrB);

CMarshaler& operator<<(CMarshaler& rMarshaler, const CString& rstrText);
CMarshaler& operator>>(CMarshaler& rMarshaler, CString& rstrText);

} // namespace JxTech
