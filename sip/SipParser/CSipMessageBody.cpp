#include "SipParser/CSipMessageBody.h"

#include "SipParser/CSipPacketParser.h"

#include <charconv>

namespace JxTech
{

namespace
{

constexpr size_t uLINE_END_SIZE = 2;
constexpr std::string_view szCONTENT_LENGTH = "\r\nContent-Length: ";

} // namespace

CSipMessageBody& CSipMessageBody::operator=(const CSipMessageBody& rFrom)
{
    if (this != &rFrom)
    {
        m_vecParts.clear();
        for (const auto& pPart : rFrom.m_vecParts)
        {
            m_vecParts.push_back(std::make_unique<CSipMessageBody>(*pPart));
        }
        m_pMimeHeaders = rFrom.m_pMimeHeaders ? std::make_unique<CHeaderList>(*rFrom.m_pMimeHeaders) : nullptr;
        m_blob = rFrom.m_blob;
        m_bHasBytes = rFrom.m_bHasBytes;
        m_tokBoundary = rFrom.m_tokBoundary;
    }
    return *this;
}

std::unique_ptr<CSipHeader> CSipMessageBody::MakeContentType(const char* pszType, const char* pszSubtype)
{
    auto pContentType = std::make_unique<CSipHeader>(eHDR_CONTENT_TYPE);
    pContentType->GetValue() = pszType;
    pContentType->GetSecondValue() = pszSubtype;
    return pContentType;
}

JxResult CSipMessageBody::SetExternalMimeHeaders(std::unique_ptr<CSipHeader> pContentType,
                                                 std::unique_ptr<CHeaderList> pMimeHeaders)
{
    if (!pContentType || pContentType->GetType() != eHDR_CONTENT_TYPE)
    {
        return resFE_FAIL;
    }
    m_pMimeHeaders = pMimeHeaders ? std::move(pMimeHeaders) : std::make_unique<CHeaderList>();
    return m_pMimeHeaders->ReplaceHeaderTypeWith(std::move(pContentType));
}

JxResult CSipMessageBody::AddBody(CBlob blob, std::unique_ptr<CSipHeader> pContentType,
                                  std::unique_ptr<CHeaderList> pMimeHeaders)
{
    const JxResult res = SetExternalMimeHeaders(std::move(pContentType), std::move(pMimeHeaders));
    if (JxSucceeded(res))
    {
        m_blob = std::move(blob);
        m_bHasBytes = true;
    }
    return res;
}

void CSipMessageBody::SetBoundary(const CToken& rtokBoundary)
{
    std::string_view boundary = rtokBoundary.View();
    if (boundary.size() >= 2 && boundary.front() == '"' && boundary.back() == '"')
    {
        boundary = boundary.substr(1, boundary.size() - 2);
    }
    m_tokBoundary.Assign(boundary);
}

CHeaderList* CSipMessageBody::GetMimeHeaders(unsigned uPart) const
{
    const CSipMessageBody* pPart = GetPart(uPart);
    return pPart == nullptr ? nullptr : pPart->GetMimeHeaders();
}

const CBlob* CSipMessageBody::GetBlobBody(unsigned uPart) const
{
    const CSipMessageBody* pPart = GetPart(uPart);
    return pPart == nullptr ? nullptr : pPart->GetBlobBody();
}

CSipHeader* CSipMessageBody::GetContentType() const
{
    return m_pMimeHeaders ? m_pMimeHeaders->Get(eHDR_CONTENT_TYPE, nullptr, 1) : nullptr;
}

bool CSipMessageBody::IsMultipartType() const
{
    const CSipHeader* pContentType = GetContentType();
    return pContentType != nullptr && pContentType->GetValue() == ms_pszCONTENT_TYPE_MULTIPART_MEDIA_TYPE;
}

JxResult CSipMessageBody::ParseBody(const CSipPacketParser& rPacket)
{
    const CSipHeader* pContentType = rPacket.GetHeaderList().Get(eHDR_CONTENT_TYPE, nullptr, 1);
    if (pContentType == nullptr || !pContentType->IsParsed())
    {
        return resFE_FAIL;
    }
    const CBlob* pblobBody = rPacket.GetBody();
    if (!(pContentType->GetValue() == ms_pszCONTENT_TYPE_MULTIPART_MEDIA_TYPE))
    {
        m_blob = pblobBody == nullptr ? CBlob() : *pblobBody;
        m_bHasBytes = true;
        return resS_OK;
    }
    const CToken* ptokBoundary = pContentType->GetParam("boundary");
    if (ptokBoundary == nullptr)
    {
        return resFE_FAIL;
    }
    if (pblobBody == nullptr)
    {
        return resFE_UNEXPECTED;
    }
    SetBoundary(*ptokBoundary);
    size_t uPosition = 0;
    return ParseParts(pblobBody->View(), uPosition, 1);
}

// "--" stands in a multipart body only where a delimiter is.
JxResult CSipMessageBody::FindDelimiter(std::string_view bytes, size_t uFrom, SDelimiter& rstDelimiter) const
{
    const size_t uDashes = bytes.find(CStringHelper::ms_pszDASHBOUNDARY, uFrom);
    if (uDashes == std::string_view::npos)
    {
        return resFE_UNEXPECTED;
    }
    const size_t uBoundaryEnd = uDashes + 2 + m_tokBoundary.GetSize();
    if (uBoundaryEnd >= bytes.size() ||
        !IsEqualNoCase(bytes.substr(uDashes + 2, m_tokBoundary.GetSize()), m_tokBoundary.View()))
    {
        return resFE_UNEXPECTED;
    }
    const std::string_view rest = bytes.substr(uBoundaryEnd);
    const bool bClosing = rest.starts_with("--");
    if (!bClosing && rest[0] == '-')
    {
        return resFE_UNEXPECTED;
    }
    const size_t uLineEnd = rest.find(CStringHelper::ms_pszCRLF);
    const size_t uNext = uLineEnd == std::string_view::npos ? bytes.size() : uBoundaryEnd + uLineEnd + uLINE_END_SIZE;

    // The line end in front of the delimiter is its own; there is none when the part is empty.
    const bool bOwnLineEnd =
        uDashes >= uFrom + uLINE_END_SIZE && bytes.substr(uDashes - uLINE_END_SIZE, uLINE_END_SIZE) == "\r\n";
    rstDelimiter = {bOwnLineEnd ? uDashes - uLINE_END_SIZE : uDashes, uNext, bClosing};
    return resS_OK;
}

JxResult CSipMessageBody::ParseParts(std::string_view bytes, size_t& ruPosition, unsigned uDepth)
{
    if (uDepth > uMAX_MULTIPART_DEPTH)
    {
        return resFE_UNEXPECTED;
    }
    SDelimiter stDelimiter;
    if (JxFailed(FindDelimiter(bytes, ruPosition, stDelimiter)) || stDelimiter.m_bClosing)
    {
        return resFE_UNEXPECTED;
    }
    ruPosition = stDelimiter.m_uNext;
    while (ruPosition < bytes.size())
    {
        bool bClosing = false;
        if (const JxResult res = ParsePart(bytes, ruPosition, uDepth, bClosing); JxFailed(res) || bClosing)
        {
            return res;
        }
    }
    return resFE_UNEXPECTED;
}

JxResult CSipMessageBody::ParsePart(std::string_view bytes, size_t& ruPosition, unsigned uDepth, bool& rbClosing)
{
    auto pPart = std::make_unique<CSipMessageBody>();
    std::unique_ptr<CHeaderList> pMimeHeaders;
    std::unique_ptr<CSipHeader> pContentType;
    if (bytes.substr(ruPosition).starts_with(CStringHelper::ms_pszCRLF))
    {
        ruPosition += uLINE_END_SIZE;
    }
    else
    {
        pMimeHeaders = std::make_unique<CHeaderList>();
        const char* pc = bytes.data() + ruPosition;
        if (pMimeHeaders->AppendRawData(pc, bytes.data() + bytes.size()) != resS_SIPPARSER_HEADERS_COMPLETE ||
            JxFailed(pMimeHeaders->CommitRawDataList(nullptr)))
        {
            return resFE_UNEXPECTED;
        }
        ruPosition = static_cast<size_t>(pc - bytes.data());
        pMimeHeaders->Get(eHDR_CONTENT_TYPE, nullptr, 1);
        pMimeHeaders->RemoveHeaderType(eHDR_CONTENT_TYPE, &pContentType);
    }
    if (!pContentType)
    {
        const CSipHeader* pOwnType = GetContentType();
        const bool bDigest = pOwnType != nullptr && pOwnType->GetSecondValue() == "digest";
        pContentType = bDigest ? MakeContentType("message", "rfc822") : MakeContentType("text", "plain");
    }

    const bool bMultipart = pContentType->GetValue() == ms_pszCONTENT_TYPE_MULTIPART_MEDIA_TYPE;
    if (bMultipart)
    {
        const CToken* ptokBoundary = pContentType->GetParam("boundary");
        if (ptokBoundary == nullptr)
        {
            return resFE_UNEXPECTED;
        }
        pPart->SetBoundary(*ptokBoundary);
        pPart->SetExternalMimeHeaders(std::move(pContentType), std::move(pMimeHeaders));
        if (const JxResult res = pPart->ParseParts(bytes, ruPosition, uDepth + 1); JxFailed(res))
        {
            return res;
        }
    }

    SDelimiter stDelimiter;
    if (const JxResult res = FindDelimiter(bytes, ruPosition, stDelimiter); JxFailed(res))
    {
        return res;
    }
    if (!bMultipart)
    {
        const std::string_view content = bytes.substr(ruPosition, stDelimiter.m_uContentEnd - ruPosition);
        pPart->AddBody(CBlob(content.data(), static_cast<unsigned>(content.size())), std::move(pContentType),
                       std::move(pMimeHeaders));
    }
    AddPart(std::move(pPart));
    ruPosition = stDelimiter.m_uNext;
    rbClosing = stDelimiter.m_bClosing;
    return resS_OK;
}

void CSipMessageBody::SetBoundaryEverywhere(const CString& rstrBoundary)
{
    m_tokBoundary = rstrBoundary;
    if (CSipHeader* pContentType = GetContentType(); pContentType != nullptr)
    {
        pContentType->RemoveRawHeader();
        pContentType->SetParam("boundary", rstrBoundary);
    }
}

void CSipMessageBody::Serialize(CBlob& rblob)
{
    if (IsMultipart() && IsMultipartType())
    {
        SetBoundaryEverywhere(ms_pszBOUNDARY_OUTER_LEVEL);
        SerializeHelper(rblob);
    }
}

void CSipMessageBody::SerializeHelper(CBlob& rblob)
{
    if (m_tokBoundary.IsEmpty() || GetContentType() == nullptr)
    {
        return;
    }
    if (IsMultipartType())
    {
        SetBoundaryEverywhere(m_tokBoundary);
    }

    // The message itself writes the headers of the outer level.
    const bool bOuterLevel = m_tokBoundary == ms_pszBOUNDARY_OUTER_LEVEL && !m_bHasBytes;
    CBlob blobContent;
    for (size_t u = 0; u < m_vecParts.size(); ++u)
    {
        CSipMessageBody& rPart = *m_vecParts[u];
        rPart.m_tokBoundary = m_tokBoundary;
        if (rPart.IsMultipartType())
        {
            rPart.m_tokBoundary.Format(m_tokBoundary.GetSize(), "-%u", static_cast<unsigned>(u));
        }
        blobContent.Append(u == 0 ? "--" : "\r\n--");
        blobContent.Append(m_tokBoundary.View());
        blobContent.Append(CStringHelper::ms_pszCRLF);
        rPart.SerializeHelper(blobContent);
    }
    blobContent.Append(m_blob.View());
    if (!m_vecParts.empty())
    {
        blobContent.Append("\r\n--");
        blobContent.Append(m_tokBoundary.View());
        blobContent.Append("--");
    }

    if (!bOuterLevel)
    {
        m_pMimeHeaders->RemoveHeaderType(eHDR_CONTENT_LENGTH);
        m_pMimeHeaders->Sort();
        m_pMimeHeaders->Serialize(IUri::eABSOLUTE, rblob);
        char acLength[10];
        const auto result = std::to_chars(acLength, acLength + sizeof(acLength), blobContent.GetSize());
        rblob.Append(szCONTENT_LENGTH);
        rblob.Append(std::string_view(acLength, static_cast<size_t>(result.ptr - acLength)));
        rblob.Append(CStringHelper::ms_pszDOUBLECRLF);
    }
    rblob.Append(blobContent.View());
}

} // namespace JxTech
