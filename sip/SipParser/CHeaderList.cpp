#include "SipParser/CHeaderList.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace JxTech
{

namespace
{

constexpr size_t uUSUAL_HEADER_COUNT = 20;

} // namespace

// The text of header lines, and the lines that are whole.
struct CHeaderList::SRawData
{
    static constexpr uint16_t uNO_LINE = 0xFFFF;

    struct SLine
    {
        ESipHeaderType m_eType;
        uint16_t m_uName;
        uint16_t m_uNameSize;
        uint16_t m_uValue;
        uint16_t m_uEnd;                  // The place of the CR that ends the value.
        uint16_t m_uNextSame = uNO_LINE;  // The next line of the same header.
    };

    // Notes the lines from m_uNextLine on that are surely whole. At the end of a block the last one is, too.
    JxResult FindLines(bool bComplete);
    JxResult AddLine(unsigned uBegin, unsigned uEnd);
    std::string_view GetValue(const SLine& rstLine) const { return m_strText.View().substr(rstLine.m_uValue, rstLine.m_uEnd - rstLine.m_uValue); }
    CRawHeader GetRawHeader(const SLine& rstLine) const { return CRawHeader(m_strText, rstLine.m_uValue, rstLine.m_uEnd - rstLine.m_uValue); }

    CString m_strText;
    std::vector<SLine> m_vecLines;
    unsigned m_uNextLine = 0;
    unsigned m_uPartialLineSize = 0; // What is there of the line that has not ended.
};

// Puts names and separators between values, in the form of a message or of a URI.
class CHeaderList::CWriter
{
public:
    CWriter(CBlob& rblob, bool bUri) : m_rblob(rblob), m_bUri(bUri) {}

    void BeginHeader(std::string_view name, bool bCombined)
    {
        m_name = name;
        m_bCombined = bCombined;
        m_bFirstValue = true;
    }

    void BeginValue()
    {
        if (m_bCombined && !m_bFirstValue)
        {
            m_rblob.Append(m_bUri ? "%2c%20" : ", ");
            return;
        }
        if (!m_bFirstHeader)
        {
            m_rblob.Append(m_bUri ? "&" : "\r\n");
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

JxResult CHeaderList::SRawData::AddLine(unsigned uBegin, unsigned uEnd)
{
    const char* pcText = m_strText.CStr();
    const char* pcName = pcText + uBegin;
    const void* pvColon = std::memchr(pcName, ':', uEnd - uBegin);
    if (pvColon == nullptr || m_vecLines.size() >= uMAX_HEADER_LINES)
    {
        return resFE_UNEXPECTED;
    }
    const char* pc = static_cast<const char*>(pvColon);
    std::string_view name(pcName, static_cast<size_t>(pc - pcName));
    ESipHeaderType eType = JxConvertSipHeader(name);
    if (eType == eHDR_EXTENSION)
    {
        // Perhaps blanks in front of the colon; a name that is not in the tables must still be a token.
        const char* pcNameEnd = pcName;
        while (CToken::IsMember(*pcNameEnd, CToken::eCS_SIP_HEADER))
        {
            ++pcNameEnd;
        }
        name = {pcName, static_cast<size_t>(pcNameEnd - pcName)};
        CStringHelper::SkipLWS(pcNameEnd);
        if (name.empty() || pcNameEnd != pc)
        {
            return resFE_UNEXPECTED;
        }
        eType = JxConvertSipHeader(name);
    }
    ++pc;
    CStringHelper::SkipLWS(pc);
    const auto uValue = static_cast<uint16_t>(std::min(pc, pcText + uEnd) - pcText);
    m_vecLines.push_back({eType, static_cast<uint16_t>(uBegin), static_cast<uint16_t>(name.size()), uValue, static_cast<uint16_t>(uEnd)});
    return resS_OK;
}

JxResult CHeaderList::SRawData::FindLines(bool bComplete)
{
    const char* pcText = m_strText.CStr();
    const char* pcEnd = pcText + m_strText.GetSize();
    const char* pcLine = pcText + m_uNextLine;
    const char* pc = pcLine;
    while (const void* pvLf = std::memchr(pc, '\n', static_cast<size_t>(pcEnd - pc)))
    {
        pc = static_cast<const char*>(pvLf) + 1;
        if (pc - pcLine < 2 || pc[-2] != '\r')
        {
            return resFE_UNEXPECTED; // A bare line feed would hide a header from whoever cuts lines elsewhere.
        }
        if (pc == pcEnd && !bComplete)
        {
            break; // The next line may continue this one.
        }
        if (pc != pcEnd && CStringHelper::IsBlank(*pc))
        {
            continue;
        }
        if (const JxResult res = AddLine(static_cast<unsigned>(pcLine - pcText), static_cast<unsigned>(pc - 2 - pcText)); JxFailed(res))
        {
            return res;
        }
        pcLine = pc;
    }
    m_uNextLine = static_cast<unsigned>(pcLine - pcText);
    return resS_OK;
}

CHeaderList::CHeaderList() = default;
CHeaderList::~CHeaderList() = default;

CHeaderList::CHeaderList(const CHeaderList& rFrom) { *this = rFrom; }

CHeaderList& CHeaderList::operator=(const CHeaderList& rFrom)
{
    if (this != &rFrom)
    {
        Reset();
        CMutexLock lock(rFrom.m_mutex);
        m_vecEntries.reserve(std::max(uUSUAL_HEADER_COUNT, rFrom.m_vecEntries.size()));
        for (const SEntry& rstEntry : rFrom.m_vecEntries)
        {
            m_vecEntries.push_back({rstEntry.m_eType, rstEntry.m_uFirstLine,
                                    rstEntry.m_pHeader ? std::make_unique<CSipHeader>(*rstEntry.m_pHeader) : nullptr});
        }
        m_pReceived = rFrom.m_pReceived;
        m_pRawData = rFrom.m_pRawData ? std::make_shared<SRawData>(*rFrom.m_pRawData) : nullptr;
    }
    return *this;
}

CSipHeader& CHeaderList::Make(SEntry& rstEntry) const
{
    if (!rstEntry.m_pHeader)
    {
        std::unique_ptr<CSipHeader>* ppNext = &rstEntry.m_pHeader;
        for (unsigned uLine = rstEntry.m_uFirstLine; uLine != SRawData::uNO_LINE; uLine = m_pReceived->m_vecLines[uLine].m_uNextSame)
        {
            *ppNext = std::make_unique<CSipHeader>(rstEntry.m_eType, CString(), m_pReceived->GetRawHeader(m_pReceived->m_vecLines[uLine]));
            ppNext = &(*ppNext)->m_pNext;
        }
    }
    return *rstEntry.m_pHeader;
}

void CHeaderList::AddEntry(std::unique_ptr<CSipHeader>&& rpHeader)
{
    if (m_vecEntries.capacity() == 0)
    {
        m_vecEntries.reserve(uUSUAL_HEADER_COUNT);
    }
    const ESipHeaderType eType = rpHeader->GetType();
    m_vecEntries.push_back({eType, SRawData::uNO_LINE, std::move(rpHeader)});
}

CHeaderList::Entries::iterator CHeaderList::Find(ESipHeaderType eType)
{
    return eType == eHDR_EXTENSION ? m_vecEntries.end()
                                   : std::find_if(m_vecEntries.begin(), m_vecEntries.end(),
                                                  [eType](const SEntry& rstEntry) { return rstEntry.m_eType == eType; });
}

CHeaderList::Entries::iterator CHeaderList::Find(std::string_view name)
{
    return std::find_if(m_vecEntries.begin(), m_vecEntries.end(), [name](const SEntry& rstEntry)
    {
        const std::string_view entryName = rstEntry.m_pHeader ? rstEntry.m_pHeader->GetHeaderName() : CSipHeader::GetHeaderName(rstEntry.m_eType);
        return !name.empty() && CStringHelper::IsEqualNoCase(entryName, name);
    });
}

CHeaderList::Entries::iterator CHeaderList::FindSame(const CSipHeader& rHeader)
{
    return rHeader.GetType() != eHDR_EXTENSION ? Find(rHeader.GetType()) : Find(rHeader.GetHeaderName());
}

CSipHeader* CHeaderList::Parse(Entries::iterator it, JxResult* pres, unsigned uCount)
{
    CSipHeader* pHeader = it == m_vecEntries.end() ? nullptr : &Make(*it);
    const JxResult res = pHeader == nullptr ? resFE_SIPPARSER_HEADER_NOT_FOUND : pHeader->Parse(uCount);
    if (pres != nullptr)
    {
        *pres = res;
    }
    return pHeader;
}

const CSipHeader* CHeaderList::GetAt(unsigned uIndex) const
{
    CMutexLock lock(m_mutex);
    return uIndex < m_vecEntries.size() ? &Make(const_cast<CHeaderList*>(this)->m_vecEntries[uIndex]) : nullptr;
}

CSipHeader* CHeaderList::Get(ESipHeaderType eType, JxResult* pres, unsigned uCount) { return Parse(Find(eType), pres, uCount); }
CSipHeader* CHeaderList::Get(std::string_view name, JxResult* pres, unsigned uCount) { return Parse(Find(name), pres, uCount); }

const CSipHeader* CHeaderList::Get(ESipHeaderType eType, JxResult* pres, unsigned uCount) const
{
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
        return JxSucceeded(rHeader.RemoveNextHeader(uIndex - 1)) ? resS_OK : resFE_FAIL;
    }
    std::unique_ptr<CSipHeader> pNext = std::move(rHeader.m_pNext);
    if (pNext)
    {
        it->m_pHeader = std::move(pNext);
        return resS_OK;
    }
    m_vecEntries.erase(it);
    return resS_OK;
}

JxResult CHeaderList::RemoveHeader(ESipHeaderType eType, unsigned uIndex) { return RemoveValue(Find(eType), uIndex); }
JxResult CHeaderList::RemoveHeader(std::string_view name, unsigned uIndex) { return RemoveValue(Find(name), uIndex); }

JxResult CHeaderList::RemoveHeaderType(ESipHeaderType eType, std::unique_ptr<CSipHeader>* ppRemoved)
{
    const auto it = Find(eType);
    if (it == m_vecEntries.end())
    {
        return resFE_FAIL;
    }
    if (ppRemoved != nullptr)
    {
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
    const CHeaderList other(rOther);
    for (unsigned u = 0; u < other.GetSize(); ++u)
    {
        JX_ASSERT(JxSucceeded(ReplaceHeaderTypeWith(std::make_unique<CSipHeader>(*other.GetAt(u)))));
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
    std::stable_sort(m_vecEntries.begin(), m_vecEntries.end(),
                     [](const SEntry& rstA, const SEntry& rstB) { return g_auHeaderOrder[rstA.m_eType] < g_auHeaderOrder[rstB.m_eType]; });
}

unsigned CHeaderList::GetRawSize() const { return m_pRawData ? m_pRawData->m_strText.GetSize() : 0; }

JxResult CHeaderList::AppendRawData(const char*& rpc, const char* pcEnd)
{
    if (rpc == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!m_pRawData)
    {
        Reset();
        m_pRawData = std::make_shared<SRawData>();
        m_pRawData->m_vecLines.reserve(uUSUAL_HEADER_COUNT);
    }
    if (rpc == pcEnd)
    {
        return resS_OK;
    }

    SRawData& rstRaw = *m_pRawData;
    const char* pcBegin = rpc;
    const char* pc = rpc;
    bool bComplete = false;
    while (pc != pcEnd && !bComplete)
    {
        const void* pvLf = std::memchr(pc, '\n', static_cast<size_t>(pcEnd - pc));
        const char* pcNext = pvLf == nullptr ? pcEnd : static_cast<const char*>(pvLf) + 1;
        const unsigned uLineSize = rstRaw.m_uPartialLineSize + static_cast<unsigned>(pcNext - pc);
        const char cFirst = rstRaw.m_uPartialLineSize == 0 ? *pc : rstRaw.m_strText[rstRaw.m_strText.GetSize() - rstRaw.m_uPartialLineSize];
        pc = pcNext;
        rstRaw.m_uPartialLineSize = pvLf == nullptr ? uLineSize : 0;
        if (cFirst == '\r' && uLineSize > 1)
        {
            // A line of nothing but its end closes the block; any other line has no name.
            if (pvLf == nullptr || uLineSize != 2)
            {
                return resFE_UNEXPECTED;
            }
            bComplete = true;
        }
    }
    // The empty line is not kept.
    const size_t uTaken = static_cast<size_t>(pc - pcBegin);
    const size_t uEmptyLine = bComplete ? std::min<size_t>(2, uTaken) : 0;
    const std::string_view text(pcBegin, uTaken - uEmptyLine);
    if (std::memchr(text.data(), '\0', text.size()) != nullptr || JxFailed(rstRaw.m_strText.Append(text)))
    {
        return resFE_UNEXPECTED;
    }
    if (bComplete && uEmptyLine == 1)
    {
        rstRaw.m_strText.Resize(rstRaw.m_strText.GetSize() - 1); // Its CR came with the piece before.
    }
    rpc = pc;
    if (const JxResult res = rstRaw.FindLines(bComplete); JxFailed(res))
    {
        return res;
    }
    if (!bComplete)
    {
        return resSW_SIPPARSER_NEED_MORE_DATA;
    }
    return rstRaw.m_vecLines.empty() ? resFE_UNEXPECTED : resS_SIPPARSER_HEADERS_COMPLETE;
}

JxResult CHeaderList::CommitRawDataList(std::vector<std::unique_ptr<CSipHeader>>* pvecRefused)
{
    if (!m_pRawData || m_pRawData->m_vecLines.empty())
    {
        return resFE_SIPPARSER_INCOMPLETE_PACKET;
    }
    JX_ASSERT(IsEmpty());
    m_pReceived = std::move(m_pRawData);
    std::vector<SRawData::SLine>& rvecLines = m_pReceived->m_vecLines;

    // Each value ends with a NUL in place of its line end, so that it can be parsed where it stands.
    char* pcText = m_pReceived->m_strText.GetBuffer();
    for (const SRawData::SLine& rstLine : rvecLines)
    {
        pcText[rstLine.m_uEnd] = '\0';
    }

    JxResult res = resS_OK;
    std::array<uint16_t, eHDR_EXTENSION> auLast; // The last line of each header, where the next one is chained.
    auLast.fill(SRawData::uNO_LINE);
    m_vecEntries.reserve(std::max(uUSUAL_HEADER_COUNT, rvecLines.size()));
    for (size_t u = 0; u < rvecLines.size(); ++u)
    {
        const SRawData::SLine& rstLine = rvecLines[u];
        const ESipHeaderType eType = rstLine.m_eType;
        if (eType == eHDR_EXTENSION)
        {
            // An unknown one-letter name has no long form to be written under: the message does without it.
            const std::string_view name(pcText + rstLine.m_uName, rstLine.m_uNameSize);
            Insert(std::make_unique<CSipHeader>(eType, CString(name), m_pReceived->GetRawHeader(rstLine)));
            continue;
        }
        const auto uLine = static_cast<uint16_t>(u);
        if (auLast[eType] == SRawData::uNO_LINE)
        {
            m_vecEntries.push_back({eType, uLine, nullptr});
        }
        else if (g_astHeaderDescriptor[eType].Has(eCFG_MULTIPLE_VALUES))
        {
            rvecLines[auLast[eType]].m_uNextSame = uLine;
        }
        else
        {
            res = resSW_SIPPARSER_HEADERS_REFUSED;
            if (pvecRefused != nullptr)
            {
                pvecRefused->push_back(std::make_unique<CSipHeader>(eType, CString(), m_pReceived->GetRawHeader(rstLine)));
            }
            continue;
        }
        auLast[eType] = uLine;
    }
    return res;
}

void CHeaderList::WriteSafely(const CSipHeader& rHeader, CBlob& rblob)
{
    const unsigned uStart = rblob.GetSize();
    rHeader.Serialize(rblob);
    const CRawHeader* pRawHeader = rHeader.GetRawHeader();
    if ((pRawHeader != nullptr && pRawHeader->IsReceived()) || rblob.GetSize() == uStart)
    {
        return;
    }

    const std::string_view written = rblob.View().substr(uStart);
    if (written.find('\r') == std::string_view::npos && written.find('\n') == std::string_view::npos
        && written.find('\0') == std::string_view::npos)
    {
        return;
    }
    char* pcBegin = reinterpret_cast<char*>(rblob.GetFirstIndexPtr());
    char* pcEnd = pcBegin + rblob.GetSize();
    for (char* pc = pcBegin + uStart; pc != pcEnd; ++pc)
    {
        if (*pc == '\r' && pcEnd - pc > 2 && pc[1] == '\n' && CStringHelper::IsBlank(pc[2]))
        {
            pc += 2;
        }
        else if (*pc == '\r' || *pc == '\n' || *pc == '\0')
        {
            *pc = ' ';
        }
    }
}

void CHeaderList::Serialize(IUri::EUriType eUriType, CBlob& rblob) const
{
    const bool bUri = eUriType == IUri::eSIP || eUriType == IUri::eSIPS;
    CMutexLock lock(m_mutex);
    CWriter writer(rblob, bUri);
    for (const SEntry& rstEntry : m_vecEntries)
    {
        const bool bCombined = g_astHeaderDescriptor[rstEntry.m_eType].Has(eCFG_GEN_COMBINED);
        if (rstEntry.m_pHeader || bUri)
        {
            const CSipHeader& rHeader = Make(const_cast<SEntry&>(rstEntry));
            writer.BeginHeader(rHeader.GetHeaderName(), bCombined);
            for (const CSipHeader* pValue = &rHeader; pValue != nullptr; pValue = pValue->m_pNext.get())
            {
                writer.Write(*pValue);
            }
            continue;
        }
        writer.BeginHeader(CSipHeader::GetHeaderName(rstEntry.m_eType), bCombined);
        for (unsigned uLine = rstEntry.m_uFirstLine; uLine != SRawData::uNO_LINE; uLine = m_pReceived->m_vecLines[uLine].m_uNextSame)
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
    // Always the same one first: two threads may compare the same lists crosswise.
    const bool bThisFirst = std::less<const CHeaderList*>()(this, &rOther);
    CMutexLock lockFirst((bThisFirst ? *this : rOther).m_mutex);
    CMutexLock lockSecond((bThisFirst ? rOther : *this).m_mutex);

    auto& rThis = const_cast<CHeaderList&>(*this);
    auto& rOtherList = const_cast<CHeaderList&>(rOther);
    return m_vecEntries.size() == rOther.m_vecEntries.size()
        && std::all_of(rThis.m_vecEntries.begin(), rThis.m_vecEntries.end(), [&rThis, &rOtherList](SEntry& rstEntry)
    {
        CSipHeader& rHeader = rThis.Make(rstEntry);
        const auto it = rOtherList.FindSame(rHeader);
        return it != rOtherList.m_vecEntries.end() && rHeader.IsEquivalent(rOtherList.Make(*it));
    });
}

} // namespace JxTech
