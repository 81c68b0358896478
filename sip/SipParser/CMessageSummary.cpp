/*
 * Reads and writes a message summary body: a status line, an optional account line, counts by
 * message class and, behind an empty line, blocks of message headers. Parse clears the object and
 * passes one cursor through these sections in that order, each helper leaving it where the next
 * begins. A failure clears the object again, so a caller does not see a half-read body. Serialize
 * writes the sections in the same order.
 */
#include "SipParser/CMessageSummary.h"

#include <algorithm>
#include <cstring>

namespace JxTech
{

namespace
{

constexpr std::string_view aszMESSAGE_CLASSES[] = {
    "voice-message", "fax-message", "pager-message", "multimedia-message", "text-message", "video-message", "none"};

bool SkipLineEnd(const char*& rpc)
{
    CStringHelper::SkipLWS(rpc);
    // rpc[1] is read only once rpc[0] proved to be a CR, so a text that ends here is not read past
    // its NUL.
    if (rpc[0] != '\r' || rpc[1] != '\n')
    {
        return false;
    }
    rpc += 2;
    return true;
}

// "name:" with the white space behind it; the cursor stays when the line begins otherwise.
bool ParseName(const char*& rpc, CToken& rtokName)
{
    // Work goes on in a copy of the cursor, so a caller can try a line for one name and read it
    // again for another.
    const char* pc = rpc;
    if (JxFailed(rtokName.Parse(pc)) || *pc != ':')
    {
        return false;
    }
    ++pc;
    CStringHelper::SkipLWS(pc);
    rpc = pc;
    return true;
}

// "new/old"
bool ParseCounts(const char*& rpc, uint32_t& ruNew, uint32_t& ruOld)
{
    // "2/8" gives 2 and 8. On failure the cursor and the first count may already have changed, so
    // the caller must give up the line.
    CToken tok(CToken::eCS_SIP_HEADER);
    return JxSucceeded(tok.Parse(rpc)) && JxSucceeded(tok.GetUint32(ruNew)) &&
           JxSucceeded(CStringHelper::SkipToData(rpc, '/')) && JxSucceeded(tok.Parse(rpc)) &&
           JxSucceeded(tok.GetUint32(ruOld));
}

void AppendCounts(CString& rstr, uint32_t uNew, uint32_t uOld)
{
    rstr.Format(rstr.GetSize(), "%u/%u", uNew, uOld);
}

} // namespace

CMessageSummary& CMessageSummary::operator=(const CMessageSummary& rFrom)
{
    if (this != &rFrom)
    {
        m_bMessagesWaiting = rFrom.m_bMessagesWaiting;
        m_pAccount = rFrom.m_pAccount ? rFrom.m_pAccount->GenerateCopy() : nullptr;
        m_vecLines = rFrom.m_vecLines;
        m_headerList = rFrom.m_headerList;
    }
    return *this;
}

void CMessageSummary::Reset()
{
    m_bMessagesWaiting = false;
    m_pAccount.reset();
    m_vecLines.clear();
    m_headerList.Reset();
}

JxResult CMessageSummary::Parse(const char*& rpc)
{
    Reset();
    const JxResult res = ParseFields(rpc);
    if (JxFailed(res))
    {
        Reset();
    }
    return res;
}

JxResult CMessageSummary::ParseFields(const char*& rpc)
{
    CToken tokName(CToken::eCS_SIP_HEADER);
    CToken tokWaiting(CToken::eCS_SIP_HEADER);
    if (!ParseName(rpc, tokName) || !(tokName == "Messages-Waiting") || JxFailed(tokWaiting.Parse(rpc)) ||
        !SkipLineEnd(rpc))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Any other word than "yes" is no error and reads as false.
    m_bMessagesWaiting = tokWaiting == "yes";

    const char* pcLine = rpc;
    if (ParseName(rpc, tokName) && tokName == "Message-Account" && *rpc != '\0')
    {
        if (JxFailed(CUriFactory::ParseUri(IUri::eALLOW_SPECIAL_CHARACTERS, rpc, m_pAccount)) || !SkipLineEnd(rpc))
        {
            return resFE_INVALID_ARGUMENT;
        }
        pcLine = rpc;
    }
    // When the line just tried was no account line, this goes back to its start, so that the loop
    // below reads it as a message class.
    rpc = pcLine;

    // ParseName fails at the empty line or at the end of the text and leaves the cursor there for
    // ParseMessageHeaders.
    while (ParseName(rpc, tokName))
    {
        if (const JxResult res = ParseSummaryLine(tokName, rpc); JxFailed(res))
        {
            return res;
        }
    }
    return ParseMessageHeaders(rpc);
}

JxResult CMessageSummary::ParseSummaryLine(const CString& rstrClass, const char*& rpc)
{
    const bool bKnown =
        std::any_of(std::begin(aszMESSAGE_CLASSES), std::end(aszMESSAGE_CLASSES),
                    [&rstrClass](std::string_view name) { return IsEqualNoCase(rstrClass.View(), name); });
    SSummaryLine stLine;
    stLine.m_strMessageClass = rstrClass;
    if (!bKnown || m_vecLines.size() >= uMAX_HEADER_LINES || !ParseCounts(rpc, stLine.m_uNew, stLine.m_uOld))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Urgent counts are optional, but behind a "(" they must be complete: "2/8 (0/2)" gives 2, 8,
    // 0 and 2.
    if (JxSucceeded(CStringHelper::SkipToData(rpc, '(')) &&
        (!ParseCounts(rpc, stLine.m_uNewUrgent, stLine.m_uOldUrgent) || JxFailed(CStringHelper::SkipToData(rpc, ')'))))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!SkipLineEnd(rpc))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_vecLines.push_back(std::move(stLine));
    return resS_OK;
}

JxResult CMessageSummary::ParseMessageHeaders(const char*& rpc)
{
    while (rpc[0] == '\r' && rpc[1] == '\n')
    {
        rpc += 2;
        if (*rpc == '\0' || *rpc == '\r')
        {
            continue;
        }
        // A block of headers ends with an empty line or with the text.
        const char* pcBlock = rpc;
        const char* pcEnd = std::strstr(rpc, CStringHelper::ms_pszDOUBLECRLF);
        // The cursor stops between the two CRLFs: the first still belongs to the block, and the
        // second starts the next turn of the loop.
        rpc = pcEnd == nullptr ? rpc + std::strlen(rpc) : pcEnd + 2;
        // The block was cut in front of its empty line, and the header list must see one to report
        // the headers as complete.
        const CString strBlock =
            CString(std::string_view(pcBlock, static_cast<size_t>(rpc - pcBlock))) + CStringHelper::ms_pszCRLF;
        const char* pc = strBlock.CStr();
        CHeaderList headers;
        if (headers.AppendRawData(pc, strBlock.CStr() + strBlock.GetSize()) != resS_SIPPARSER_HEADERS_COMPLETE ||
            JxFailed(headers.CommitRawDataList(nullptr)))
        {
            return resFE_INVALID_ARGUMENT;
        }
        // The limit holds for the headers of all blocks together, as they end up in one list.
        if (m_headerList.GetSize() + headers.GetSize() > uMAX_HEADER_LINES)
        {
            return resFE_INVALID_ARGUMENT;
        }
        for (unsigned u = 0; u < headers.GetSize(); ++u)
        {
            m_headerList.Insert(std::make_unique<CSipHeader>(*headers.GetAt(u)));
        }
    }
    return *rpc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

void CMessageSummary::Serialize(CBlob& rblob) const
{
    rblob.Append(m_bMessagesWaiting ? "Messages-Waiting: yes\r\n" : "Messages-Waiting: no\r\n");
    if (m_pAccount)
    {
        rblob.Append("Message-Account: ");
        m_pAccount->Serialize(rblob);
        rblob.Append(CStringHelper::ms_pszCRLF);
    }
    for (const SSummaryLine& rstLine : m_vecLines)
    {
        CString strLine = rstLine.m_strMessageClass + ": ";
        AppendCounts(strLine, rstLine.m_uNew, rstLine.m_uOld);
        // Urgent counts of 0 and 0 are left out. A line without them parses to the same zeros, so
        // nothing is lost.
        if (rstLine.m_uNewUrgent != 0 || rstLine.m_uOldUrgent != 0)
        {
            strLine += " (";
            AppendCounts(strLine, rstLine.m_uNewUrgent, rstLine.m_uOldUrgent);
            strLine += ')';
        }
        rblob.Append(strLine.View());
        rblob.Append(CStringHelper::ms_pszCRLF);
    }
    if (!m_headerList.IsEmpty())
    {
        rblob.Append(CStringHelper::ms_pszCRLF);
        m_headerList.Serialize(IUri::eABSOLUTE, rblob);
        rblob.Append(CStringHelper::ms_pszCRLF);
    }
}

} // namespace JxTech
