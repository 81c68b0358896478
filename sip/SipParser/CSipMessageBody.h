#pragma once

#include "SipParser/CHeaderList.h"

namespace JxTech
{

class CSipPacketParser;

// The body of a message: bytes with their MIME headers, or a list of parts that are bodies themselves.
class CSipMessageBody
{
public:
    static constexpr const char* ms_pszCONTENT_TYPE_MULTIPART_MEDIA_TYPE = "multipart";
    static constexpr const char* ms_pszCONTENT_TYPE_APPLICATION_MEDIA_TYPE = "application";
    static constexpr const char* ms_pszCONTENT_TYPE_SDP_MEDIA_SUBTYPE = "sdp";
    static constexpr const char* ms_pszCONTENT_TYPE_MIXED_MEDIA_SUBTYPE = "mixed";
    static constexpr const char* ms_pszBOUNDARY_OUTER_LEVEL = "level-0";

    CSipMessageBody() = default;
    CSipMessageBody(const CSipMessageBody& rFrom) { *this = rFrom; }
    CSipMessageBody& operator=(const CSipMessageBody& rFrom);

    static std::unique_ptr<CSipHeader> MakeContentType(const char* pszType, const char* pszSubtype);

    // The Content-Type joins the other MIME headers, which may be null. resFE_FAIL for another header.
    JxResult SetExternalMimeHeaders(std::unique_ptr<CSipHeader> pContentType,
                                    std::unique_ptr<CHeaderList> pMimeHeaders);
    // Makes this a single body.
    JxResult AddBody(CBlob blob, std::unique_ptr<CSipHeader> pContentType,
                     std::unique_ptr<CHeaderList> pMimeHeaders = nullptr);
    void AddPart(std::unique_ptr<CSipMessageBody> pPart) { m_vecParts.push_back(std::move(pPart)); }
    void SetBoundary(const CToken& rtokBoundary); // With or without quotes.

    bool IsMultipart() const { return !m_vecParts.empty(); }
    CHeaderList* GetMimeHeaders() const { return m_pMimeHeaders.get(); } // Null when there are none.
    const CBlob* GetBlobBody() const { return m_bHasBytes ? &m_blob : nullptr; }

    unsigned GetPartCount() const { return static_cast<unsigned>(m_vecParts.size()); }
    const CSipMessageBody* GetPart(unsigned uIndex) const
    {
        return uIndex < m_vecParts.size() ? m_vecParts[uIndex].get() : nullptr;
    }
    CHeaderList* GetMimeHeaders(unsigned uPart) const;
    const CBlob* GetBlobBody(unsigned uPart) const;

    JxResult ParseBody(const CSipPacketParser& rPacket);
    // The outer level of a multipart body, behind the message's headers. Nothing for others.
    void Serialize(CBlob& rblob);

private:
    friend class CSipPacketParser;

    struct SDelimiter
    {
        size_t m_uContentEnd;
        size_t m_uNext;
        bool m_bClosing;
    };

    JxResult FindDelimiter(std::string_view bytes, size_t uFrom, SDelimiter& rstDelimiter) const;
    JxResult ParseParts(std::string_view bytes, size_t& ruPosition, unsigned uDepth);
    JxResult ParsePart(std::string_view bytes, size_t& ruPosition, unsigned uDepth, bool& rbClosing);
    CSipHeader* GetContentType() const;
    bool IsMultipartType() const;
    void SetBoundaryEverywhere(const CString& rstrBoundary);
    void SerializeHelper(CBlob& rblob);

    std::vector<std::unique_ptr<CSipMessageBody>> m_vecParts;
    std::unique_ptr<CHeaderList> m_pMimeHeaders;
    CBlob m_blob;
    bool m_bHasBytes = false;
    CToken m_tokBoundary{CToken::eCS_SIP_HEADER};
};

} // namespace JxTech
