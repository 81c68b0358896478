#pragma once

#include "SipParser/CRequestLine.h"
#include "SipParser/CSipMessageBody.h"
#include "SipParser/CSipStatusLine.h"

namespace JxTech
{

// A SIP message as text and as structure: start line, headers, body.
//
// Received text goes in by AppendRawData, the body by SetBody, then CommitRawDataList makes the structure.
class CSipPacketParser
{
public:
    CSipPacketParser();
    CSipPacketParser(const CSipPacketParser& rFrom);
    virtual ~CSipPacketParser();
    CSipPacketParser& operator=(const CSipPacketParser& rFrom);

    bool IsRequest() const { return m_pRequestLine != nullptr; }
    bool IsRequest(ESipMethod eMethod) const { return IsRequest() && m_pRequestLine->GetMethod() == eMethod; }
    bool IsResponse() const { return m_pStatusLine != nullptr; }
    bool IsFinalResponse() const { return IsResponse() && m_pStatusLine->GetClass() != eSIP_STATUS_CLASS_PROVISIONAL; }
    CRequestLine* GetRequestLine() const { return m_pRequestLine.get(); } // Null in a response.
    CSipStatusLine* GetStatusLine() const { return m_pStatusLine.get(); } // Null in a request.
    void SetRequestLine(std::unique_ptr<CRequestLine> pRequestLine);
    void SetStatusLine(std::unique_ptr<CSipStatusLine> pStatusLine);

    CHeaderList& GetHeaderList() { return m_headerList; }
    const CHeaderList& GetHeaderList() const { return m_headerList; }

    ESipMethod GetMethod() const; // Of the request, or of the one that a response answers.
    // Of From or To. Within a dialog, To has one.
    std::optional<std::string_view> GetTag(ESipHeaderType eParty) const;
    std::string_view GetFirstWord(ESipHeaderType eType) const; // Of the header's value. Empty: there is none.

    // Nothing ends the bytes: what is to be parsed as text is copied into a string first.
    const CBlob* GetBody() const { return m_bHasBody ? &m_blobBody : nullptr; }
    void SetBody(CBlob blobBody);

    // The body as structure, made on first use; null without a Content-Type or when it does not parse. Making
    // and writing it change the packet: one thread at a time.
    CSipMessageBody* CreateSipMessageBody() const;
    void SetSipMessageBody(std::unique_ptr<CSipMessageBody> pMessageBody) { m_pMessageBody = std::move(pMessageBody); }

    // Set on responses that this stack made itself and nobody sent.
    bool IsLocallyGenerated() const { return m_bLocallyGenerated; }
    void SetLocallyGenerated(bool bLocallyGenerated) { m_bLocallyGenerated = bLocallyGenerated; }

    // In as many pieces as they arrive in: resS_SIPPARSER_START_LINE_INCOMPLETE, then the results of
    // CHeaderList::AppendRawData. The cursor stands behind what was taken.
    JxResult AppendRawData(const char*& rpc, const char* pcEnd);
    bool HasRawData() const { return !m_strRawStartLine.IsEmpty() || m_headerList.HasRawData(); }
    // With an unsupported version or an unreadable address the headers are there all the same, for the answer.
    JxResult CommitRawDataList(std::vector<std::unique_ptr<CSipHeader>>* pvecRefused);

    // The message as it is sent, with a Content-Length.
    void Serialize(CBlob& rblob) const;

private:
    JxResult AppendStartLine(const char*& rpc, const char* pcEnd);
    JxResult ParseStartLine();
    void SerializeWithStructuredBody(CBlob& rblob) const;

    std::unique_ptr<CRequestLine> m_pRequestLine;
    std::unique_ptr<CSipStatusLine> m_pStatusLine;
    CHeaderList m_headerList;
    CBlob m_blobBody;
    bool m_bHasBody = false;
    bool m_bLocallyGenerated = false;
    bool m_bStartLineComplete = false;
    CString m_strRawStartLine;
    mutable std::unique_ptr<CSipMessageBody> m_pMessageBody;
};

} // namespace JxTech
