/*
 * Gathers a SIP message from received bytes, makes start line, headers and body of it, and writes
 * it out again. Text collects in m_strRawStartLine until the line end has come; what follows goes
 * to the header list, and a later commit parses both. The body arrives separately as a blob, and a
 * structured form of it is made on demand and kept. Once that form has MIME headers, writing takes
 * these from it and not from the header list.
 */
#include "SipParser/CSipPacketParser.h"

#include "Basic/JxAssert.h"

#include <charconv>
#include <cstring>
#include <strings.h>

namespace JxTech
{

namespace
{

// What describes the body, and travels with it when it is structured.
constexpr ESipHeaderType aeMIME_HEADERS[] = {
    eHDR_MIME_VERSION,        eHDR_CONTENT_DISPOSITION, eHDR_CONTENT_ENCODING,          eHDR_CONTENT_LANGUAGE,
    eHDR_CONTENT_DESCRIPTION, eHDR_CONTENT_ID,          eHDR_CONTENT_TRANSFER_ENCODING, eHDR_CONTENT_LENGTH,
    eHDR_CONTENT_TYPE};

// A response begins with "SIP" and a slash; behind a method none can stand.
bool IsStatusLine(const char* pc)
{
    if (strncasecmp(pc, "SIP", 3) != 0)
    {
        return false;
    }
    pc += 3;
    CStringHelper::SkipLWS(pc);
    // A method that merely begins with these letters, as in "SIPX sip:a@b", stops at the X and
    // counts as a request.
    return *pc == '/';
}

// Between two header lines; the headers begin at uHeaders.
void EndLine(CBlob& rblob, unsigned uHeaders)
{
    // No separator before the first header: an additional line end there would read as the blank
    // line that closes the headers.
    if (rblob.GetSize() != uHeaders)
    {
        rblob.Append("\r\n");
    }
}

void AppendContentLength(CBlob& rblob, unsigned uHeaders, unsigned uLength)
{
    // Ten digits hold 4294967295, the largest 32-bit value, so the conversion cannot run out of
    // room. It writes no terminator, hence the length taken from result.ptr.
    char acLength[10];
    const auto result = std::to_chars(acLength, acLength + sizeof(acLength), uLength);
    EndLine(rblob, uHeaders);
    rblob.Append("Content-Length: ");
    rblob.Append(std::string_view(acLength, static_cast<size_t>(result.ptr - acLength)));
}

} // namespace

CSipPacketParser::CSipPacketParser() = default;
CSipPacketParser::~CSipPacketParser() = default;
CSipPacketParser::CSipPacketParser(const CSipPacketParser& rFrom)
{
    *this = rFrom;
}

CSipPacketParser& CSipPacketParser::operator=(const CSipPacketParser& rFrom)
{
    if (this != &rFrom)
    {
        // Owned objects are cloned, so the packets share none of them. Pointers that this packet's
        // getters gave out earlier are invalid afterwards.
        m_pRequestLine = rFrom.m_pRequestLine ? std::make_unique<CRequestLine>(*rFrom.m_pRequestLine) : nullptr;
        m_pStatusLine = rFrom.m_pStatusLine ? std::make_unique<CSipStatusLine>(*rFrom.m_pStatusLine) : nullptr;
        m_headerList = rFrom.m_headerList;
        m_blobBody = rFrom.m_blobBody;
        m_bHasBody = rFrom.m_bHasBody;
        m_bLocallyGenerated = rFrom.m_bLocallyGenerated;
        m_bStartLineComplete = rFrom.m_bStartLineComplete;
        m_strRawStartLine = rFrom.m_strRawStartLine;
        m_pMessageBody = rFrom.m_pMessageBody ? std::make_unique<CSipMessageBody>(*rFrom.m_pMessageBody) : nullptr;
    }
    return *this;
}

void CSipPacketParser::SetRequestLine(std::unique_ptr<CRequestLine> pRequestLine)
{
    // Keeps the rule that at most one of the two start lines is set. Passing null leaves neither,
    // as ParseStartLine does after a failure.
    m_pStatusLine.reset();
    m_pRequestLine = std::move(pRequestLine);
}

void CSipPacketParser::SetStatusLine(std::unique_ptr<CSipStatusLine> pStatusLine)
{
    m_pRequestLine.reset();
    m_pStatusLine = std::move(pStatusLine);
}

ESipMethod CSipPacketParser::GetMethod() const
{
    if (IsRequest())
    {
        return m_pRequestLine->GetMethod();
    }
    // A response names its method in CSeq: "7 INVITE" has INVITE as second value. A packet without
    // any start line ends up here too.
    const CSipHeader* const pCSeq = m_headerList.Get(eHDR_CSEQ, nullptr, 1);
    return pCSeq == nullptr ? eSIP_METHOD_UNKNOWN : JxConvertSipMethod(pCSeq->GetSecondValue().View());
}

std::optional<std::string_view> CSipPacketParser::GetTag(ESipHeaderType eParty) const
{
    const CSipHeader* const pParty = m_headerList.Get(eParty, nullptr, 1);
    const CToken* const ptokTag = pParty == nullptr ? nullptr : pParty->GetParam("tag");
    // A missing header and a missing tag give the same nullopt. The view points into the header's
    // token and lasts no longer than that.
    return ptokTag == nullptr ? std::nullopt : std::optional(ptokTag->View());
}

std::string_view CSipPacketParser::GetFirstWord(ESipHeaderType eType) const
{
    const CSipHeader* const pHeader = m_headerList.Get(eType, nullptr, 1);
    return pHeader == nullptr ? std::string_view() : pHeader->GetValue().View();
}

void CSipPacketParser::SetBody(CBlob blobBody)
{
    m_blobBody = std::move(blobBody);
    // Tells an empty body from none: GetBody returns a pointer for the first and null for the
    // second.
    m_bHasBody = true;
}

JxResult CSipPacketParser::AppendStartLine(const char*& rpc, const char* pcEnd)
{
    const void* pvLf = std::memchr(rpc, '\n', static_cast<size_t>(pcEnd - rpc));
    const char* pcNext = pvLf == nullptr ? pcEnd : static_cast<const char*>(pvLf) + 1;
    if (JxFailed(m_strRawStartLine.Append({rpc, static_cast<size_t>(pcNext - rpc)})))
    {
        return resFE_UNEXPECTED;
    }
    rpc = pcNext;
    // Looks at the collected text, not at the new piece, so a CR that ends one piece and an LF
    // that begins the next still complete the line.
    m_bStartLineComplete = m_strRawStartLine.View().ends_with("\r\n");
    return m_bStartLineComplete ? resS_OK : resS_SIPPARSER_START_LINE_INCOMPLETE;
}

JxResult CSipPacketParser::AppendRawData(const char*& rpc, const char* pcEnd)
{
    if (!IsRequest() && !IsResponse())
    {
        while (!m_bStartLineComplete)
        {
            const JxResult res = rpc == pcEnd ? resS_SIPPARSER_START_LINE_INCOMPLETE : AppendStartLine(rpc, pcEnd);
            // A line feed without CR does not end the start line. With "a\nb\r\n" the first round
            // takes "a\n" and, as bytes are left, the second takes "b\r\n".
            if (res != resS_OK && (JxFailed(res) || rpc == pcEnd))
            {
                return res;
            }
        }
    }
    return m_headerList.AppendRawData(rpc, pcEnd);
}

JxResult CSipPacketParser::ParseStartLine()
{
    const char* pc = m_strRawStartLine.CStr();
    JxResult res;
    if (IsStatusLine(pc))
    {
        auto pStatusLine = std::make_unique<CSipStatusLine>();
        // Each failure of a status line becomes the one code with which CommitRawDataList gives
        // up. A request line keeps its own code, because two of those let the headers be parsed
        // all the same.
        res = JxFailed(pStatusLine->Parse(pc)) ? resFE_INVALID_ARGUMENT : resS_OK;
        SetStatusLine(JxFailed(res) ? nullptr : std::move(pStatusLine));
    }
    else
    {
        auto pRequestLine = std::make_unique<CRequestLine>();
        res = pRequestLine->Parse(pc);
        SetRequestLine(JxFailed(res) ? nullptr : std::move(pRequestLine));
    }
    if (JxSucceeded(res))
    {
        // After a failure the text stays, and HasRawData goes on returning true.
        m_strRawStartLine.EraseAll();
    }
    return res;
}

JxResult CSipPacketParser::CommitRawDataList(std::vector<std::unique_ptr<CSipHeader>>* pvecRefused)
{
    if (m_strRawStartLine.IsEmpty())
    {
        return resFE_SIPPARSER_INCOMPLETE_PACKET;
    }
    const JxResult res = ParseStartLine();
    if (JxFailed(res) && res != resFE_SIPPARSER_VERSION_NOT_SUPPORTED && res != resFE_SIPPARSER_INVALID_REQUEST_LINE)
    {
        return res;
    }
    // Success codes are levelled to resS_OK first, so that a good start line adds nothing to the
    // result of the headers, while a tolerated failure is still reported.
    return JxRGetWorstOf(JxSucceeded(res) ? resS_OK : res, m_headerList.CommitRawDataList(pvecRefused));
}

CSipMessageBody* CSipPacketParser::CreateSipMessageBody() const
{
    if (m_pMessageBody)
    {
        return m_pMessageBody.get();
    }
    const CSipHeader* pContentType = m_headerList.Get(eHDR_CONTENT_TYPE, nullptr, 1);
    if (pContentType == nullptr)
    {
        return nullptr;
    }
    auto pMimeHeaders = std::make_unique<CHeaderList>();
    for (const ESipHeaderType eType : aeMIME_HEADERS)
    {
        // Works on copies, so the packet's own header list stays whole. Content-Type is left out
        // here because it is handed over separately.
        if (const CSipHeader* pHeader = m_headerList.Get(eType); pHeader != nullptr && pHeader != pContentType)
        {
            pMimeHeaders->Insert(std::make_unique<CSipHeader>(*pHeader));
        }
    }
    auto pMessageBody = std::make_unique<CSipMessageBody>();
    if (JxFailed(pMessageBody->SetExternalMimeHeaders(std::make_unique<CSipHeader>(*pContentType),
                                                      std::move(pMimeHeaders))) ||
        JxFailed(pMessageBody->ParseBody(*this)))
    {
        return nullptr;
    }
    // Kept only after a successful parse; after a failure the next call tries again. The packet
    // owns the object.
    m_pMessageBody = std::move(pMessageBody);
    return m_pMessageBody.get();
}

void CSipPacketParser::Serialize(CBlob& rblob) const
{
    JX_ASSERT(!m_headerList.HasRawData());
    if (m_pRequestLine)
    {
        m_pRequestLine->Serialize(rblob);
    }
    else if (m_pStatusLine)
    {
        m_pStatusLine->Serialize(rblob);
    }
    if (m_pMessageBody && m_pMessageBody->GetMimeHeaders() != nullptr)
    {
        SerializeWithStructuredBody(rblob);
        return;
    }
    // Taken behind the start line, so that EndLine can tell whether a header has been written
    // since.
    const unsigned uHeaders = rblob.GetSize();
    m_headerList.Serialize(IUri::eABSOLUTE, rblob);
    if ((IsRequest() || IsResponse()) && !m_headerList.Has(eHDR_CONTENT_LENGTH))
    {
        AppendContentLength(rblob, uHeaders, m_blobBody.GetSize());
    }
    // The last header has no line end yet: the first CRLF gives it one, the second makes the blank
    // line before the body.
    rblob.Append(CStringHelper::ms_pszDOUBLECRLF);
    rblob.Append(m_blobBody.View());
}

void CSipPacketParser::SerializeWithStructuredBody(CBlob& rblob) const
{
    const unsigned uHeaders = rblob.GetSize();
    m_headerList.Serialize(IUri::eABSOLUTE, rblob, aeMIME_HEADERS);

    // Bytes that were received are sent on as they came.
    const CBlob* pblobContent = m_pMessageBody->IsMultipart() ? GetBody() : m_pMessageBody->GetBlobBody();
    // Declared outside the block because pblobContent may point to it until the end of the method.
    CBlob blobParts;
    if (pblobContent == nullptr)
    {
        // Written aside first, since Content-Length stands before the body and needs its final
        // size.
        m_pMessageBody->Serialize(blobParts);
        pblobContent = &blobParts;
    }
    CHeaderList* pMimeHeaders = m_pMessageBody->GetMimeHeaders();
    // The length is counted anew from the content below; a stored one would stand beside it as a
    // second header. This alters the kept structure, although the method is const.
    pMimeHeaders->RemoveHeaderType(eHDR_CONTENT_LENGTH);
    pMimeHeaders->Sort();
    EndLine(rblob, uHeaders);
    pMimeHeaders->Serialize(IUri::eABSOLUTE, rblob);
    if (IsRequest() || IsResponse())
    {
        AppendContentLength(rblob, uHeaders, pblobContent->GetSize());
    }
    rblob.Append(CStringHelper::ms_pszDOUBLECRLF);
    rblob.Append(pblobContent->View());
}

} // namespace JxTech
