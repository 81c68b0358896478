/*
 * Implements copy-on-write text: a counted header and its characters lie in one block, and copying
 * a string only raises the count. Code that changes characters first gets a buffer of its own,
 * from MakePrivate or freshly allocated in Assign, and a change of length ends by storing the size
 * and the NUL together. Insertion goes through InsertCopies, with a shorter way in Append when the
 * buffer is already private and has room. Strings without capacity share one static block, which
 * must not be written.
 */
#include "Cap/CString.h"

#include "Basic/JxAssert.h"
#include "Cap/CMarshaler.h"
#include "Cap/CThreadStock.h"

#include <algorithm>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>
#include <strings.h>

namespace JxTech
{

namespace
{

// Most texts are this short; their buffers come from the thread's own stock.
constexpr unsigned uSMALL_CAPACITY = 32;

constexpr size_t GetBufferSize(unsigned uCapacity)
{
    return sizeof(CString::SStringInfo) + uCapacity + 1;
}

using SmallBuffers = CThreadStock<GetBufferSize(uSMALL_CAPACITY)>;

// Steps of 32: 33 gives 64, and 0 stays 0. 65535 would give 65536, which the 16-bit m_uCapacity
// cannot hold, hence the limit.
constexpr unsigned RoundUpCapacity(unsigned uCapacity)
{
    return std::min((uCapacity + 31) & ~31u, CString::uCSTRING_MAX_VALID_SIZE);
}

std::string_view ViewOf(const char* pszText)
{
    return pszText == nullptr ? std::string_view() : std::string_view(pszText);
}

} // namespace

// Constant initialisation lets static strings in other files use this block whatever the order of
// their construction. Its m_cNul is the NUL that Characters() finds behind the header.
constinit CString::SEmptyStringInfo CString::ms_stEmpty{};

CString::SStringInfo* CString::Allocate(unsigned uCapacity)
{
    // The capacity alone decides where a buffer comes from, and Free repeats this test, so
    // m_uCapacity must stay as set here for the buffer's whole life.
    void* pBuffer = uCapacity == uSMALL_CAPACITY ? SmallBuffers::Allocate() : std::malloc(GetBufferSize(uCapacity));
    if (pBuffer == nullptr)
    {
        return nullptr;
    }
    SStringInfo* pst = new (pBuffer) SStringInfo{1, static_cast<uint16_t>(uCapacity), 0};
    *pst->Characters() = '\0';
    return pst;
}

void CString::Free(SStringInfo* pst) noexcept
{
    if (pst->m_uCapacity == uSMALL_CAPACITY)
    {
        SmallBuffers::Free(pst);
        return;
    }
    std::free(pst);
}

void CString::SetSize(unsigned uSize)
{
    m_pstStringInfo->m_uSize = static_cast<uint16_t>(uSize);
    m_pstStringInfo->Characters()[uSize] = '\0';
}

// A shared buffer with enough room is copied at its old capacity; one that is too small is
// replaced by a larger one, rounded up. At capacity 0 a request for 0 succeeds without giving an
// own buffer, so callers must not write then. On failure the string is unchanged.
JxResult CString::MakePrivate(unsigned uCapacity)
{
    const unsigned uOldCapacity = GetCapacity();
    if (uCapacity <= uOldCapacity && (IsPrivate() || uOldCapacity == 0))
    {
        return resS_OK;
    }

    SStringInfo* pst = Allocate(uCapacity <= uOldCapacity ? uOldCapacity : RoundUpCapacity(uCapacity));
    if (pst == nullptr)
    {
        return resFE_OUT_OF_MEMORY;
    }
    pst->m_uSize = m_pstStringInfo->m_uSize;
    std::memcpy(pst->Characters(), CStr(), GetSize() + 1);
    Release(m_pstStringInfo);
    m_pstStringInfo = pst;
    return resS_OK;
}

CString& CString::operator=(const CString& rstrFrom) noexcept
{
    // Sharing comes before releasing: in a self-assignment the count would otherwise drop from 1
    // to 0 and free the text.
    SStringInfo* pst = Share(rstrFrom.m_pstStringInfo);
    Release(m_pstStringInfo);
    m_pstStringInfo = pst;
    return *this;
}

CString& CString::operator=(CString&& rstrFrom) noexcept
{
    // The old text moves into rstrFrom and lives until that string is changed or destroyed.
    std::swap(m_pstStringInfo, rstrFrom.m_pstStringInfo);
    return *this;
}

CString& CString::operator=(const char* pszText)
{
    Assign(ViewOf(pszText));
    return *this;
}

CString& CString::operator=(char c)
{
    Assign({&c, c == '\0' ? 0u : 1u});
    return *this;
}

JxResult CString::Assign(std::string_view text)
{
    if (!JX_ASSERT(text.size() <= uCSTRING_MAX_VALID_SIZE))
    {
        return resFE_INVALID_ARGUMENT;
    }

    const unsigned uSize = static_cast<unsigned>(text.size());
    if (uSize <= GetCapacity() && IsPrivate())
    {
        if (uSize != 0)
        {
            // The source may overlap the target, as when a string is assigned a part of itself. An
            // empty view may have a null pointer, so it is not copied at all.
            std::memmove(m_pstStringInfo->Characters(), text.data(), uSize);
        }
        SetSize(uSize);
        return resS_OK;
    }

    SStringInfo* pst = &ms_stEmpty;
    if (uSize != 0)
    {
        pst = Allocate(RoundUpCapacity(uSize));
        if (pst == nullptr)
        {
            return resFE_OUT_OF_MEMORY;
        }
        std::memcpy(pst->Characters(), text.data(), uSize);
        pst->Characters()[uSize] = '\0';
        pst->m_uSize = static_cast<uint16_t>(uSize);
    }
    // Only now may the old buffer go, since text may point into it.
    Release(m_pstStringInfo);
    m_pstStringInfo = pst;
    return resS_OK;
}

JxResult CString::ReserveCapacity(unsigned uCapacity)
{
    if (uCapacity > uCSTRING_MAX_VALID_SIZE)
    {
        return resFE_INVALID_ARGUMENT;
    }
    return uCapacity <= GetCapacity() ? resS_OK : MakePrivate(uCapacity);
}

JxResult CString::ReduceCapacity(unsigned uCapacity)
{
    // Capacity 96 holding 10 characters, asked for 0, comes down to 32; an empty text comes down
    // to the static block.
    const unsigned uNewCapacity = RoundUpCapacity(std::max(uCapacity, GetSize()));
    if (uNewCapacity >= GetCapacity())
    {
        return resS_OK;
    }

    CString strReduced;
    const JxResult res = strReduced.MakePrivate(uNewCapacity);
    if (JxFailed(res))
    {
        return res;
    }
    strReduced.Append(View());
    *this = std::move(strReduced);
    return resS_OK;
}

void CString::Resize(unsigned uSize)
{
    // Capacity 0 means the static empty block, where SetSize must not write. When the text gets
    // longer, the added characters are whatever the buffer holds.
    if (uSize <= GetCapacity() && GetCapacity() != 0 && JxSucceeded(MakePrivate(uSize)))
    {
        SetSize(uSize);
    }
}

char* CString::GetBuffer()
{
    MakePrivate(0);
    return m_pstStringInfo->Characters();
}

const char* CString::GetAt(unsigned uIndex) const
{
    return CStr() + (JX_ASSERT(uIndex <= GetSize()) ? uIndex : GetSize());
}

void CString::SetAt(unsigned uIndex, char c)
{
    if (uIndex < GetSize() && JxSucceeded(MakePrivate(0)))
    {
        m_pstStringInfo->Characters()[uIndex] = c;
    }
}

JxResult CString::InsertCopies(unsigned uIndex, unsigned uCount, std::string_view text)
{
    if (uCount == 0 || text.empty())
    {
        return resS_OK;
    }
    const unsigned uSize = GetSize();
    // The product is taken in 64 bits: 131072 copies of 32768 characters make 2^32, which would be
    // 0 in 32 bits and pass.
    if (uIndex > uSize || text.size() > uCSTRING_MAX_VALID_SIZE ||
        uint64_t{uCount} * text.size() > uCSTRING_MAX_VALID_SIZE - uSize)
    {
        return resFE_INVALID_ARGUMENT;
    }

    // A source in this string's own buffer outlives the change: while it is shared, the buffer is left alone.
    CString strKept;
    // The function objects order even unrelated pointers, which the plain operators do not
    // promise. The extra reference makes MakePrivate move to a new buffer, so text stays readable
    // until strKept is destroyed.
    if (std::less_equal<>()(CStr(), text.data()) && std::less<>()(text.data(), CStr() + uSize))
    {
        strKept = *this;
    }

    // Text that grows piece by piece gets room for more, so that it is seldom moved.
    const unsigned uInserted = uCount * static_cast<unsigned>(text.size());
    // With capacity 64 and 60 characters, adding 10 asks for 96 rather than 70. Half as much again
    // may exceed 65535; RoundUpCapacity then cuts it back, and the needed size was checked above.
    const unsigned uRoom = uSize + uInserted > GetCapacity() ? GetCapacity() + GetCapacity() / 2 : 0;
    const JxResult res = MakePrivate(std::max(uSize + uInserted, uRoom));
    if (JxFailed(res))
    {
        return res;
    }

    char* pc = m_pstStringInfo->Characters() + uIndex;
    // Two copies of "cd" at 2 in "abef": "ef" moves from 2 to 6, and the gap is filled to give
    // "abcdcdef". SetSize writes the NUL, so it is not moved.
    std::memmove(pc + uInserted, pc, uSize - uIndex);
    for (; uCount != 0; --uCount, pc += text.size())
    {
        std::memcpy(pc, text.data(), text.size());
    }
    SetSize(uSize + uInserted);
    return resS_OK;
}

JxResult CString::Insert(unsigned uIndex, unsigned uCount, const char* pszText, unsigned uLength)
{
    if (pszText == nullptr)
    {
        return resS_OK;
    }
    // Any length but uWHOLE is taken literally, NUL bytes included, so pszText must have that many
    // readable characters.
    return InsertCopies(uIndex, uCount,
                        uLength == uWHOLE ? std::string_view(pszText) : std::string_view(pszText, uLength));
}

JxResult CString::Insert(unsigned uIndex, unsigned uCount, const CString& rstrOther, unsigned uStart, unsigned uLength)
{
    // uWHOLE has no special meaning here: 0xFFFF is an ordinary length and is refused unless the
    // other text is that long.
    if (uint64_t{uStart} + uLength > rstrOther.GetSize())
    {
        return resFE_INVALID_ARGUMENT;
    }
    return InsertCopies(uIndex, uCount, rstrOther.View().substr(uStart, uLength));
}

JxResult CString::Append(std::string_view text)
{
    const unsigned uSize = GetSize();
    if (text.empty() || text.size() > GetCapacity() - uSize || !IsPrivate())
    {
        return InsertCopies(uSize, 1, text);
    }
    // A piece of this string's own text ends at or before uSize, where the target begins, so the
    // two cannot overlap.
    std::memcpy(m_pstStringInfo->Characters() + uSize, text.data(), text.size());
    SetSize(uSize + static_cast<unsigned>(text.size()));
    return resS_OK;
}

void CString::Erase(unsigned uIndex, unsigned uCount)
{
    const unsigned uSize = GetSize();
    // The range is tested first, so a call that erases nothing does not copy a shared buffer.
    if (uCount == 0 || uint64_t{uIndex} + uCount > uSize || JxFailed(MakePrivate(0)))
    {
        return;
    }
    char* pc = m_pstStringInfo->Characters() + uIndex;
    std::memmove(pc, pc + uCount, uSize - uIndex - uCount);
    SetSize(uSize - uCount);
}

void CString::TrimLeftSide(char c)
{
    // When every character is c the search answers npos, and the minimum turns that into the size:
    // the whole text goes.
    Erase(0, static_cast<unsigned>(std::min<size_t>(View().find_first_not_of(c), GetSize())));
}

void CString::TrimRightSide(char c)
{
    const unsigned uKept = static_cast<unsigned>(View().find_last_not_of(c) + 1); // "Not found" plus one is 0.
    Erase(uKept, GetSize() - uKept);
}

void CString::ToLowerCase()
{
    // Stops at the first NUL, so characters behind an embedded one keep their case. For the static
    // empty block the loop ends before any write.
    for (char* pc = GetBuffer(); *pc != '\0'; ++pc)
    {
        *pc = static_cast<char>(std::tolower(static_cast<unsigned char>(*pc)));
    }
}

void CString::ToUpperCase()
{
    for (char* pc = GetBuffer(); *pc != '\0'; ++pc)
    {
        *pc = static_cast<char>(std::toupper(static_cast<unsigned char>(*pc)));
    }
}

JxResult CString::Format(unsigned uIndex, const char* pszFormat, ...)
{
    if (uIndex > GetSize())
    {
        return resFE_INVALID_ARGUMENT;
    }

    // Formatted beside the string, since the arguments may be pieces of it.
    char szShort[512];
    va_list arguments;
    va_start(arguments, pszFormat);
    const int nLength = std::vsnprintf(szShort, sizeof(szShort), pszFormat, arguments);
    va_end(arguments);
    if (nLength < 0 || static_cast<unsigned>(nLength) > uCSTRING_MAX_VALID_SIZE - uIndex)
    {
        return resFE_INVALID_ARGUMENT;
    }

    const size_t uLength = static_cast<size_t>(nLength);
    std::unique_ptr<char[]> pszLong;
    // The length leaves out the NUL: 511 characters fit in szShort, 512 need the heap. The first
    // pass used up the arguments, so they are started anew for the second.
    if (uLength >= sizeof(szShort))
    {
        pszLong.reset(new (std::nothrow) char[uLength + 1]);
        if (pszLong == nullptr)
        {
            return resFE_OUT_OF_MEMORY;
        }
        va_start(arguments, pszFormat);
        std::vsnprintf(pszLong.get(), uLength + 1, pszFormat, arguments);
        va_end(arguments);
    }

    // Room is made before the old tail is cut, so a lack of memory leaves the text as it was.
    // Append then finds a private buffer that is large enough.
    const JxResult res = MakePrivate(uIndex + static_cast<unsigned>(nLength));
    if (JxFailed(res))
    {
        return res;
    }
    Resize(uIndex);
    return Append({pszLong ? pszLong.get() : szShort, uLength});
}

unsigned CString::FindSubstring(unsigned uStart, const char* pszPattern) const
{
    if (uStart >= GetSize() || pszPattern == nullptr || *pszPattern == '\0')
    {
        return GetSize();
    }
    // The search ends at the first NUL from uStart on, so a match behind an embedded NUL is not
    // found.
    const char* pszFound = std::strstr(CStr() + uStart, pszPattern);
    return pszFound == nullptr ? GetSize() : static_cast<unsigned>(pszFound - CStr());
}

int CString::CaseInsCmp(const char* pszText) const
{
    return strcasecmp(CStr(), pszText == nullptr ? "" : pszText);
}

namespace
{

CString Join(std::string_view a, std::string_view b)
{
    CString str;
    // One reservation serves both parts. For 40000 and 30000 characters it is held to 65535; the
    // second Append is then refused and the result is the first part alone.
    str.ReserveCapacity(static_cast<unsigned>(std::min<size_t>(a.size() + b.size(), CString::uCSTRING_MAX_VALID_SIZE)));
    str.Append(a);
    str.Append(b);
    return str;
}

} // namespace

CString operator+(const CString& rstrA, const CString& rstrB)
{
    return Join(rstrA, rstrB);
}
CString operator+(const CString& rstrA, const char* pszB)
{
    return Join(rstrA, ViewOf(pszB));
}
CString operator+(const CString& rstrA, char c)
{
    // A NUL character is appended as a real byte here, whereas assigning one gives the empty text.
    return Join(rstrA, {&c, 1});
}
CString operator+(const char* pszA, const CString& rstrB)
{
    return Join(ViewOf(pszA), rstrB);
}
CString operator+(char c, const CString& rstrB)
{
    return Join({&c, 1}, rstrB);
}

CMarshaler& operator<<(CMarshaler& rMarshaler, const CString& rstrText)
{
    // The size always fits 16 bits. It goes first because the reader needs it to make room, and it
    // lets NUL bytes through.
    const uint16_t uSize = static_cast<uint16_t>(rstrText.GetSize());
    rMarshaler.Insert(&uSize, sizeof(uSize));
    rMarshaler.Store(rstrText.CStr(), uSize);
    return rMarshaler;
}

CMarshaler& operator>>(CMarshaler& rMarshaler, CString& rstrText)
{
    uint16_t uSize = 0;
    rMarshaler.Extract(&uSize, sizeof(uSize));
    // Emptying first spares ReserveCapacity from copying the old text. If there is no room, the
    // size exceeds the capacity, Resize does nothing and the string stays empty.
    rstrText.Assign({});
    const bool bRoom = JxSucceeded(rstrText.ReserveCapacity(uSize));
    rMarshaler.Load(bRoom ? rstrText.GetBuffer() : nullptr, uSize);
    rstrText.Resize(uSize);
    return rMarshaler;
}

} // namespace JxTech
