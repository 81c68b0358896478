/*
 * Collects the header lines of a message and keeps them as a list with one entry for each header.
 * AppendRawData takes text in pieces of any size and cuts it into lines; CommitRawDataList then
 * groups the lines into entries. A known header stays an index into that text until someone needs
 * it, and Make then builds its chain of values, linked by m_pNext. As even reading may build
 * objects, the const methods take the mutex, while the others leave it to the caller to be alone
 * with the list.
 */
#include "SipParser/CHeaderList.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>

namespace JxTech
{

namespace
{

// Written out again, it would begin a header for whoever cuts lines there.
bool HasLoneCr(std::string_view text)
{
    // "a\r\nb" passes, while "a\rb" and a CR at the very end are found.
    size_t uCr = text.find('\r');
    while (uCr != text.npos && text.substr(uCr + 1).starts_with('\n'))
    {
        uCr = text.find('\r', uCr + 2);
    }
    return uCr != text.npos;
}

bool IsToken(std::string_view text)
{
    // An empty text passes too, so a caller must rule it out where it matters.
    return std::ranges::all_of(text, [](char c) { return CToken::IsMember(c, CToken::eCS_SIP_HEADER); });
}

struct SLessNoCase
{
    // Makes "X-Id" and "x-id" the same key of the map used when lines are committed.
    bool operator()(std::string_view a, std::string_view b) const
    {
        return std::ranges::lexicographical_compare(a, b, {}, CStringHelper::ToLower, CStringHelper::ToLower);
    }
};

} // namespace

// The text of header lines, and where each of them stands in it.
struct CHeaderList::SRawData
{
    // Ends a chain of lines, and marks an entry that was added as an object and has no line.
    static constexpr uint16_t uNO_LINE = 0xFFFF;

    struct SLine
    {
        uint16_t m_uName;
        uint16_t m_uEnd; // The place of the CR that ends the value.
        uint16_t m_uNameSize = 0;
        uint16_t m_uValue = 0;
        uint16_t m_uNextSame = uNO_LINE; // The next line of the same header.
        ESipHeaderType m_eType = eHDR_EXTENSION;
    };

    JxResult Append(const char*& rpc, const char* pcEnd);
    JxResult ReadName(SLine& rstLine) const;
    std::string_view GetValue(const SLine& rstLine) const
    {
        return m_strText.View().substr(rstLine.m_uValue, rstLine.m_uEnd - rstLine.m_uValue);
    }
    CRawHeader GetRawHeader(const SLine& rstLine) const
    {
        return CRawHeader(m_strText, rstLine.m_uValue, rstLine.m_uEnd - rstLine.m_uValue);
    }

    CString m_strText;
    CStockedVector<SLine, uUSUAL_COUNT> m_vecLines; // The last one may go on in the next piece of text.
    unsigned m_uNamedLines = 0;                     // So many are surely whole, and their names are read.
    // Places count from the start of the whole text, so a line may begin in one piece and end in a
    // later one.
    size_t m_uOpenLine = 0;                         // Where the line begins that has no end yet.
};

// Puts names and separators between values, in the form of a message or of a URI.
class CHeaderList::CWriter
{
public:
    CWriter(CBlob& rblob, bool bUri) : m_rblob(rblob), m_bUri(bUri) {}

    void BeginHeader(std::string_view name, bool bCombined)
    {
        // Only a view is kept, so the name must live until the last value of this header is
        // written.
        m_name = name;
        m_bCombined = bCombined;
        m_bFirstValue = true;
    }

    void BeginValue()
    {
        // Values of a combined header follow on the same line, as in "Allow: INVITE, ACK".
        // Otherwise each value repeats the name.
        if (m_bCombined && !m_bFirstValue)
        {
            m_bUri ? m_rblob.Append("%2c%20") : m_rblob.Append(", ");
            return;
        }
        // The separator goes in front of each line but the first, so nothing stands behind the
        // last one; the caller has to add the final line end of a message.
        if (!m_bFirstHeader)
        {
            m_bUri ? m_rblob.Append("&") : m_rblob.Append("\r\n");
        }
        m_bFirstHeader = false;
        m_bFirstValue = false;
        if (m_bUri)
        {
            CToken(CToken::eCS_SIPURI_HEADER, m_name).Serialize(m_rblob);
            m_rblob.Append("=");
            return;
        }
        m_rblob.Append(m_name);
        m_rblob.Append(": ");
    }

    void Write(const CSipHeader& rValue)
    {
        BeginValue();
        if (!m_bUri)
        {
            WriteSafely(rValue, m_rblob);
            return;
        }
        // Written on its own first, because the whole value must be escaped before it may stand
        // between the '&' and '=' of a URI.
        CBlob blobValue;
        rValue.Serialize(blobValue);
        CToken(CToken::eCS_SIPURI_HEADER, blobValue.View()).Serialize(m_rblob);
    }

private:
    CBlob& m_rblob;
    const bool m_bUri;
    std::string_view m_name;
    bool m_bCombined = false;
    bool m_bFirstHeader = true;
    bool m_bFirstValue = true;
};

JxResult CHeaderList::SRawData::ReadName(SLine& rstLine) const
{
    const char* pcText = m_strText.CStr();
    const char* pcName = pcText + rstLine.m_uName;
    // The search stops at the end of the line; otherwise a line without a colon would borrow one
    // from the next.
    const void* pvColon = std::memchr(pcName, ':', rstLine.m_uEnd - rstLine.m_uName);
    if (pvColon == nullptr)
    {
        return resFE_UNEXPECTED;
    }
    const char* pc = static_cast<const char*>(pvColon);
    std::string_view name(pcName, static_cast<size_t>(pc - pcName));
    // Tried with everything in front of the colon first, which settles known names without a look
    // at each character.
    rstLine.m_eType = JxConvertSipHeader(name);
    if (rstLine.m_eType == eHDR_EXTENSION)
    {
        // Perhaps blanks in front of the colon; a name that is not in the tables must still be a token.
        const char* pcNameEnd = CToken::SkipMembers(pcName, CToken::eCS_SIP_HEADER);
        name = {pcName, static_cast<size_t>(pcNameEnd - pcName)};
        CStringHelper::SkipLWS(pcNameEnd);
        // Behind the name and its blanks only the colon may follow: "Foo : x" passes, "Foo Bar: x"
        // does not.
        if (name.empty() || pcNameEnd != pc)
        {
            return resFE_UNEXPECTED;
        }
        // The second try is without the blanks, so that "Via : x" is still known as a Via.
        rstLine.m_eType = JxConvertSipHeader(name);
    }
    ++pc;
    CStringHelper::SkipLWS(pc);
    rstLine.m_uNameSize = static_cast<uint16_t>(name.size());
    // With an empty value the skipping of blanks may run over the line end. The limit keeps the
    // value from starting behind its end, so its size becomes 0 and does not wrap around.
    rstLine.m_uValue = std::min(static_cast<uint16_t>(pc - pcText), rstLine.m_uEnd);
    return resS_OK;
}

JxResult CHeaderList::SRawData::Append(const char*& rpc, const char* pcEnd)
{
    // The loop only finds line ends in the piece; its text joins m_strText afterwards, and names
    // are read last, because they need the joined text.
    const char* const pcPiece = rpc;
    const size_t uPiece = m_strText.GetSize();
    // Reads a place that may lie in the earlier text or in the piece at hand. A CR can end one
    // piece while its LF begins the next.
    const auto At = [this, pcPiece, uPiece](size_t uPlace) {
        return uPlace < uPiece ? m_strText.CStr()[uPlace] : pcPiece[uPlace - uPiece];
    };

    JxResult res = resSW_SIPPARSER_NEED_MORE_DATA;
    while (res == resSW_SIPPARSER_NEED_MORE_DATA && rpc != pcEnd)
    {
        const void* pvLf = std::memchr(rpc, '\n', static_cast<size_t>(pcEnd - rpc));
        // Without a line feed the rest of the piece belongs to the open line, and the loop ends.
        rpc = pvLf == nullptr ? pcEnd : static_cast<const char*>(pvLf) + 1;
        const size_t uEnd = uPiece + static_cast<size_t>(rpc - pcPiece);
        const size_t uSize = uEnd - m_uOpenLine;
        const char cFirst = At(m_uOpenLine);
        // A CR that is the last character so far decides nothing yet; its LF may come with the
        // next piece.
        if (cFirst == '\r' && uSize > 1)
        {
            // A line of nothing but its end closes the block; any other line has no name.
            res = pvLf != nullptr && uSize == 2 && !m_vecLines.empty() ? resS_SIPPARSER_HEADERS_COMPLETE
                                                                       : resFE_UNEXPECTED;
        }
        else if (pvLf != nullptr)
        {
            // A bare line feed would hide a header from whoever cuts lines elsewhere.
            if (uSize < 2 || At(uEnd - 2) != '\r' || uEnd > CString::uCSTRING_MAX_VALID_SIZE)
            {
                res = resFE_UNEXPECTED;
            }
            else if (CStringHelper::IsBlank(cFirst) && !m_vecLines.empty())
            {
                // A line that begins with a blank continues the one before. In "Subject: a\r\n
                // b\r\n" the end of the single line moves from 10 to 14.
                m_vecLines.back().m_uEnd = static_cast<uint16_t>(uEnd - 2);
            }
            else
            {
                m_vecLines.push_back({static_cast<uint16_t>(m_uOpenLine), static_cast<uint16_t>(uEnd - 2)});
            }
            m_uOpenLine = uEnd;
        }
    }

    // Only what was consumed is kept. Text behind the empty line, such as a body, stays with the
    // caller, and rpc points to it.
    const std::string_view text(pcPiece, static_cast<size_t>(rpc - pcPiece));
    // A NUL is refused because values are later ended by one, and it would cut a value short.
    if (text.find('\0') != std::string_view::npos || JxFailed(m_strText.Append(text)) ||
        m_vecLines.size() > uMAX_HEADER_LINES)
    {
        return resFE_UNEXPECTED;
    }
    // This waits until the block is complete, since before that a CR at the end may only lack its
    // LF.
    if (res == resS_SIPPARSER_HEADERS_COMPLETE && HasLoneCr(m_strText.View()))
    {
        return resFE_UNEXPECTED;
    }
    // A line can be continued until the next one begins, so the last one gets its name only when
    // the block is complete.
    const unsigned uOpenLines = res == resS_SIPPARSER_HEADERS_COMPLETE ? 0 : 1;
    for (; m_uNamedLines + uOpenLines < m_vecLines.size(); ++m_uNamedLines)
    {
        if (const JxResult resName = ReadName(m_vecLines[m_uNamedLines]); JxFailed(resName))
        {
            return resName;
        }
    }
    return res;
}

CHeaderList::CHeaderList() = default;
CHeaderList::~CHeaderList() = default;

CHeaderList::CHeaderList(const CHeaderList& rFrom)
{
    *this = rFrom;
}

CHeaderList& CHeaderList::operator=(const CHeaderList& rFrom)
{
    if (this != &rFrom)
    {
        // Only the source is locked; nobody else may use the target during the copy.
        Reset();
        CMutexLock lock(rFrom.m_mutex);
        m_vecEntries.reserve(std::max(uUSUAL_COUNT, rFrom.m_vecEntries.size()));
        for (const SEntry& rstEntry : rFrom.m_vecEntries)
        {
            // An entry that is not built yet stays so in the copy. Its line number remains valid,
            // as both lists refer to the same received text.
            m_vecEntries.push_back({rstEntry.m_eType, rstEntry.m_uFirstLine,
                                    rstEntry.m_pHeader ? std::make_unique<CSipHeader>(*rstEntry.m_pHeader) : nullptr});
        }
        // Committed text is only read from then on, so both lists can share it. Text still being
        // collected would grow in both, so that is copied.
        m_pReceived = rFrom.m_pReceived;
        m_pRawData = rFrom.m_pRawData ? std::make_shared<SRawData>(*rFrom.m_pRawData) : nullptr;
    }
    return *this;
}

CSipHeader& CHeaderList::Make(SEntry& rstEntry) const
{
    if (!rstEntry.m_pHeader)
    {
        // Points to where the next value belongs, first in the entry and then in the value before,
        // so the chain keeps the order of the lines.
        std::unique_ptr<CSipHeader>* ppNext = &rstEntry.m_pHeader;
        for (unsigned uLine = rstEntry.m_uFirstLine; uLine != SRawData::uNO_LINE;
             uLine = m_pReceived->m_vecLines[uLine].m_uNextSame)
        {
            *ppNext = std::make_unique<CSipHeader>(rstEntry.m_eType, CString(),
                                                   m_pReceived->GetRawHeader(m_pReceived->m_vecLines[uLine]));
            ppNext = &(*ppNext)->m_pNext;
        }
    }
    // An entry has a first line or an object. Whoever moves the object out must refill or erase
    // the entry before it is used again.
    return *rstEntry.m_pHeader;
}

void CHeaderList::AddEntry(std::unique_ptr<CSipHeader>&& rpHeader)
{
    if (m_vecEntries.capacity() == 0)
    {
        m_vecEntries.reserve(uUSUAL_COUNT);
    }
    // Taken before the header is moved into the entry.
    const ESipHeaderType eType = rpHeader->GetType();
    m_vecEntries.push_back({eType, SRawData::uNO_LINE, std::move(rpHeader)});
}

CHeaderList::Entries::iterator CHeaderList::Find(ESipHeaderType eType)
{
    // The extension type is shared by all names outside the tables, so it cannot tell which header
    // is meant.
    return eType == eHDR_EXTENSION
               ? m_vecEntries.end()
               : std::find_if(m_vecEntries.begin(), m_vecEntries.end(),
                              [eType](const SEntry& rstEntry) { return rstEntry.m_eType == eType; });
}

CHeaderList::Entries::iterator CHeaderList::Find(std::string_view name)
{
    return std::find_if(m_vecEntries.begin(), m_vecEntries.end(), [name](const SEntry& rstEntry) {
        // An entry without an object is of a known type, as extensions are built when committed,
        // so the table gives its name and nothing has to be built.
        const std::string_view entryName =
            rstEntry.m_pHeader ? rstEntry.m_pHeader->GetHeaderName() : CSipHeader::GetHeaderName(rstEntry.m_eType);
        return !name.empty() && IsEqualNoCase(entryName, name);
    });
}

CHeaderList::Entries::iterator CHeaderList::FindSame(const CSipHeader& rHeader)
{
    return rHeader.GetType() != eHDR_EXTENSION ? Find(rHeader.GetType()) : Find(rHeader.GetHeaderName());
}

CSipHeader* CHeaderList::Parse(Entries::iterator it, bool bNamed, JxResult* pres, unsigned uCount)
{
    CSipHeader* pHeader = nullptr;
    // Not found is reported only for a question that names a header; asking for the extension type
    // or an empty name is unexpected.
    JxResult res = bNamed ? resFE_SIPPARSER_HEADER_NOT_FOUND : resFE_UNEXPECTED;
    if (it != m_vecEntries.end())
    {
        // Most headers have one value, and are asked for again and again.
        pHeader = it->m_pHeader ? it->m_pHeader.get() : &Make(*it);
        // The shortcut holds for a single value that is already parsed and a count of at most one.
        // A header whose parsing fails is still returned, so the result has to be looked at.
        res = !pHeader->m_pNext && uCount <= 1 && pHeader->HasValue() ? resS_OK : pHeader->Parse(uCount);
    }
    if (pres != nullptr)
    {
        *pres = res;
    }
    return pHeader;
}

const CSipHeader* CHeaderList::GetAt(unsigned uIndex) const
{
    CMutexLock lock(m_mutex);
    // Builds the header but does not parse it. The lock is for the building, which changes the
    // entry.
    return uIndex < m_vecEntries.size() ? &Make(const_cast<CHeaderList*>(this)->m_vecEntries[uIndex]) : nullptr;
}

CSipHeader* CHeaderList::Get(ESipHeaderType eType, JxResult* pres, unsigned uCount)
{
    return Parse(Find(eType), eType != eHDR_EXTENSION, pres, uCount);
}

CSipHeader* CHeaderList::Get(std::string_view name, JxResult* pres, unsigned uCount)
{
    return Parse(Find(name), !name.empty(), pres, uCount);
}

const CSipHeader* CHeaderList::Get(ESipHeaderType eType, JxResult* pres, unsigned uCount) const
{
    // Covers parsing as well, which also changes the header. The method called does not lock, so
    // the mutex is taken once.
    CMutexLock lock(m_mutex);
    return const_cast<CHeaderList*>(this)->Get(eType, pres, uCount);
}

const CSipHeader* CHeaderList::Get(std::string_view name, JxResult* pres, unsigned uCount) const
{
    CMutexLock lock(m_mutex);
    return const_cast<CHeaderList*>(this)->Get(name, pres, uCount);
}

JxResult CHeaderList::Insert(std::unique_ptr<CSipHeader>&& rpHeader, EInsertPosition ePosition)
{
    if (!rpHeader)
    {
        // On this and the next refusal the header stays with the caller, as it has not been moved
        // yet.
        return resFE_INVALID_ARGUMENT;
    }
    if (rpHeader->GetHeaderName().empty())
    {
        return resFE_UNEXPECTED;
    }
    const auto it = FindSame(*rpHeader);
    if (it == m_vecEntries.end())
    {
        AddEntry(std::move(rpHeader));
        return resS_OK;
    }
    if (ePosition == eINSERT_BOTTOM)
    {
        return Make(*it).AppendNextHeader(std::move(rpHeader));
    }
    // The old values must exist as objects before they can be hung behind the new one; a bare line
    // number would be lost.
    Make(*it);
    const JxResult res = rpHeader->AppendNextHeader(std::move(it->m_pHeader));
    if (JxSucceeded(res))
    {
        it->m_pHeader = std::move(rpHeader);
    }
    return res;
}

JxResult CHeaderList::RemoveValue(Entries::iterator it, unsigned uIndex)
{
    if (it == m_vecEntries.end())
    {
        return resFE_FAIL;
    }
    CSipHeader& rHeader = Make(*it);
    if (uIndex != 0)
    {
        // Index 0 is the head of the chain, so value 2 is number 1 among those that follow it.
        return JxSucceeded(rHeader.RemoveNextHeader(uIndex - 1)) ? resS_OK : resFE_FAIL;
    }
    // Taken out before the assignment below destroys the old head, which owns it.
    std::unique_ptr<CSipHeader> pNext = std::move(rHeader.m_pNext);
    if (pNext)
    {
        it->m_pHeader = std::move(pNext);
        return resS_OK;
    }
    // The last value takes its entry along, so no entry is left without a value.
    m_vecEntries.erase(it);
    return resS_OK;
}

JxResult CHeaderList::RemoveHeader(ESipHeaderType eType, unsigned uIndex)
{
    return RemoveValue(Find(eType), uIndex);
}
JxResult CHeaderList::RemoveHeader(std::string_view name, unsigned uIndex)
{
    return RemoveValue(Find(name), uIndex);
}

JxResult CHeaderList::RemoveHeaderType(ESipHeaderType eType, std::unique_ptr<CSipHeader>* ppRemoved)
{
    const auto it = Find(eType);
    if (it == m_vecEntries.end())
    {
        return resFE_FAIL;
    }
    if (ppRemoved != nullptr)
    {
        // The caller gets the whole chain, so values that are still lines must be built first.
        // Without a receiver that work is spared.
        Make(*it);
        *ppRemoved = std::move(it->m_pHeader);
    }
    m_vecEntries.erase(it);
    return resS_OK;
}

JxResult CHeaderList::RemoveHeaderType(std::string_view name)
{
    const auto it = Find(name);
    if (it == m_vecEntries.end())
    {
        return resFE_FAIL;
    }
    m_vecEntries.erase(it);
    return resS_OK;
}

JxResult CHeaderList::ReplaceHeaderTypeWith(std::unique_ptr<CSipHeader>&& rpHeader)
{
    if (!rpHeader || rpHeader->GetHeaderName().empty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (const auto it = FindSame(*rpHeader); it != m_vecEntries.end())
    {
        // The new header goes to the end of the list and not to the place of the old one; all old
        // values are dropped.
        m_vecEntries.erase(it);
    }
    AddEntry(std::move(rpHeader));
    return resS_OK;
}

void CHeaderList::ReplaceHeaders(const CHeaderList& rOther)
{
    if (this == &rOther)
    {
        return;
    }
    // The headers are moved out below, which the source must not notice.
    CHeaderList copy(rOther);
    for (SEntry& rstEntry : copy.m_vecEntries)
    {
        copy.Make(rstEntry);
        JX_ASSERT(JxSucceeded(ReplaceHeaderTypeWith(std::move(rstEntry.m_pHeader))));
    }
}

JxResult CHeaderList::Append(std::unique_ptr<CHeaderList> pOther)
{
    if (!pOther)
    {
        return resFE_INVALID_ARGUMENT;
    }
    JxResult res = resS_OK;
    for (auto it = pOther->m_vecEntries.rbegin(); it != pOther->m_vecEntries.rend(); ++it)
    {
        pOther->Make(*it);
        // A header that cannot be inserted does not stop the others; the worst result is reported.
        res = JxRGetWorstOf(res, Insert(std::move(it->m_pHeader)));
    }
    return res;
}

void CHeaderList::Reset()
{
    m_vecEntries.clear();
    m_pRawData.reset();
    m_pReceived.reset();
}

void CHeaderList::Sort()
{
    // By insertion: the headers are few and nearly in order, and equal ones must keep theirs.
    const auto getOrder = [](const SEntry& rstEntry) { return g_auHeaderOrder[rstEntry.m_eType]; };
    for (auto it = m_vecEntries.begin(); it != m_vecEntries.end(); ++it)
    {
        // With the orders 1, 3, 2, 2 the first 2 moves in front of the 3, and the second one stops
        // behind the first.
        for (auto itPlace = it; itPlace != m_vecEntries.begin() && getOrder(*itPlace) < getOrder(itPlace[-1]);
             --itPlace)
        {
            std::iter_swap(itPlace, itPlace - 1);
        }
    }
}

JxResult CHeaderList::AppendRawData(const char*& rpc, const char* pcEnd)
{
    if (rpc == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The first piece of a new block drops whatever the list held, also the headers of a block
    // committed before.
    if (!m_pRawData)
    {
        Reset();
        m_pRawData = std::make_shared<SRawData>();
        m_pRawData->m_vecLines.reserve(uUSUAL_COUNT);
    }
    return rpc == pcEnd ? resS_OK : m_pRawData->Append(rpc, pcEnd);
}

JxResult CHeaderList::CommitRawDataList(std::vector<std::unique_ptr<CSipHeader>>* pvecRefused)
{
    // Lines that are surely whole are enough, even if the block was never completed; an open last
    // line is then left out.
    if (!m_pRawData || m_pRawData->m_uNamedLines == 0)
    {
        return resFE_SIPPARSER_INCOMPLETE_PACKET;
    }
    JX_ASSERT(IsEmpty());
    // Leaves m_pRawData null, so the next piece of text starts a new block.
    m_pReceived = std::move(m_pRawData);
    const std::span<SRawData::SLine> lines(m_pReceived->m_vecLines.data(), m_pReceived->m_uNamedLines);

    // Each value ends with a NUL in place of its line end, so that it can be parsed where it stands.
    char* pcText = m_pReceived->m_strText.GetBuffer();
    for (const SRawData::SLine& rstLine : lines)
    {
        // Overwrites the CR and keeps the length, so that all stored places remain right.
        pcText[rstLine.m_uEnd] = '\0';
    }

    JxResult res = resS_OK;
    std::array<uint16_t, eHDR_EXTENSION> auLast; // The last line of each header, where the next one is chained.
    auLast.fill(SRawData::uNO_LINE);
    // The same for those that are not in the tables. A stranger may send a thousand names: comparing each with all
    // others would take longer than everything else.
    std::map<std::string_view, CSipHeader*, SLessNoCase> mapLastExtensions;
    m_vecEntries.reserve(std::max(uUSUAL_COUNT, lines.size()));
    for (size_t u = 0; u < lines.size(); ++u)
    {
        const SRawData::SLine& rstLine = lines[u];
        const ESipHeaderType eType = rstLine.m_eType;
        if (eType == eHDR_EXTENSION)
        {
            // The view stays valid during the whole loop, because the text is no longer changed.
            const std::string_view name(pcText + rstLine.m_uName, rstLine.m_uNameSize);
            auto pHeader = std::make_unique<CSipHeader>(eType, CString(name), m_pReceived->GetRawHeader(rstLine));
            // An unknown one-letter name has no long form to be written under: the message does without it.
            if (!pHeader->GetHeaderName().empty())
            {
                CSipHeader*& rpLast = mapLastExtensions[name];
                // The map remembers the last value and not the first, so a new one is appended
                // without walking the chain. The pointer outlives the move, which passes on
                // ownership and leaves the object in place.
                CSipHeader* const pPrevious = std::exchange(rpLast, pHeader.get());
                pPrevious != nullptr ? void(pPrevious->AppendNextHeader(std::move(pHeader)))
                                     : AddEntry(std::move(pHeader));
            }
            continue;
        }
        const auto uLine = static_cast<uint16_t>(u);
        if (auLast[eType] == SRawData::uNO_LINE)
        {
            m_vecEntries.push_back({eType, uLine, nullptr});
        }
        else if (g_astHeaderDescriptor[eType].Has(eCFG_MULTIPLE_VALUES))
        {
            lines[auLast[eType]].m_uNextSame = uLine;
        }
        else
        {
            // Of a header that allows a single value the first line wins. The rest is still
            // committed, and the caller can have the refused lines to judge them.
            res = resSW_SIPPARSER_HEADERS_REFUSED;
            if (pvecRefused != nullptr)
            {
                pvecRefused->push_back(
                    std::make_unique<CSipHeader>(eType, CString(), m_pReceived->GetRawHeader(rstLine)));
            }
            // Skips the update below, so a refused line never becomes part of a chain.
            continue;
        }
        auLast[eType] = uLine;
    }
    return res;
}

void CHeaderList::WriteSafely(const CSipHeader& rHeader, CBlob& rblob)
{
    // Only what this call appends may be changed, not the headers written before it.
    const unsigned uStart = rblob.GetSize();
    rHeader.Serialize(rblob);
    const CRawHeader* pRawHeader = rHeader.GetRawHeader();
    // Received text was checked for stray line ends when it was collected, and its folded lines
    // may stay. A value made here gets its line ends blanked, so that it cannot begin another
    // header.
    if (pRawHeader == nullptr || !pRawHeader->IsReceived())
    {
        CStringHelper::BlankLineEnds(rblob, uStart);
    }
}

void CHeaderList::Serialize(IUri::EUriType eUriType, CBlob& rblob, std::span<const ESipHeaderType> leftOut) const
{
    const bool bUri = eUriType == IUri::eSIP || eUriType == IUri::eSIPS;
    CMutexLock lock(m_mutex);
    CWriter writer(rblob, bUri);
    for (const SEntry& rstEntry : m_vecEntries)
    {
        // The comparison is by type, so the extension type in this list leaves out all headers
        // that are not in the tables.
        if (std::find(leftOut.begin(), leftOut.end(), rstEntry.m_eType) != leftOut.end())
        {
            continue;
        }
        const bool bCombined = g_astHeaderDescriptor[rstEntry.m_eType].Has(eCFG_GEN_COMBINED);
        // A header that nobody asked for is copied from the received text further down, without
        // building it. The form of a URI needs the object, as each value must be escaped.
        if (rstEntry.m_pHeader || bUri)
        {
            const CSipHeader& rHeader = Make(const_cast<SEntry&>(rstEntry));
            // A name that comes from a URI may have held anything behind its escapes, also a whole line.
            if (!bUri && rstEntry.m_eType == eHDR_EXTENSION && !IsToken(rHeader.GetHeaderName()))
            {
                continue;
            }
            writer.BeginHeader(rHeader.GetHeaderName(), bCombined);
            for (const CSipHeader* pValue = &rHeader; pValue != nullptr; pValue = pValue->m_pNext.get())
            {
                writer.Write(*pValue);
            }
            continue;
        }
        // The name comes from the table, however it was spelled when received.
        writer.BeginHeader(CSipHeader::GetHeaderName(rstEntry.m_eType), bCombined);
        for (unsigned uLine = rstEntry.m_uFirstLine; uLine != SRawData::uNO_LINE;
             uLine = m_pReceived->m_vecLines[uLine].m_uNextSame)
        {
            writer.BeginValue();
            rblob.Append(m_pReceived->GetValue(m_pReceived->m_vecLines[uLine]));
        }
    }
}

bool CHeaderList::operator==(const CHeaderList& rOther) const
{
    if (this == &rOther)
    {
        return true;
    }
    // The headers of a URI may hold URIs with headers, and each level would double the work.
    constexpr unsigned uDEEPEST_STRUCTURE = 2;
    // Counts the comparisons nested on this thread, which come about when IsEquivalent meets a URI
    // with headers of its own.
    thread_local unsigned uDepth = 0;
    // From here on the texts are compared, so the order of headers counts as well. This stands
    // before the locks, since Serialize takes them itself.
    if (uDepth == uDEEPEST_STRUCTURE)
    {
        CBlob blobThis;
        CBlob blobOther;
        Serialize(IUri::eSIP, blobThis);
        rOther.Serialize(IUri::eSIP, blobOther);
        return blobThis.View() == blobOther.View();
    }

    // Always the same one first: two threads may compare the same lists crosswise.
    const bool bThisFirst = std::less<const CHeaderList*>()(this, &rOther);
    CMutexLock lockFirst((bThisFirst ? *this : rOther).m_mutex);
    CMutexLock lockSecond((bThisFirst ? rOther : *this).m_mutex);

    auto& rThis = const_cast<CHeaderList&>(*this);
    auto& rOtherList = const_cast<CHeaderList&>(rOther);
    ++uDepth;
    // As a header has one entry in each list, equal sizes and a partner for each entry are enough,
    // in any order.
    const bool bEqual =
        m_vecEntries.size() == rOther.m_vecEntries.size() &&
        std::all_of(rThis.m_vecEntries.begin(), rThis.m_vecEntries.end(), [&rThis, &rOtherList](SEntry& rstEntry) {
            // Builds headers in both lists although they are const, which is why both locks are
            // held.
            CSipHeader& rHeader = rThis.Make(rstEntry);
            const auto it = rOtherList.FindSame(rHeader);
            return it != rOtherList.m_vecEntries.end() && rHeader.IsEquivalent(rOtherList.Make(*it));
        });
    --uDepth;
    return bEqual;
}

} // namespace JxTech
