#pragma once

#include "SipParser/CSipUri.h"
#include "SipParser/SipVocabulary.h"

namespace JxTech
{

// "INVITE sip:user@host SIP/2.0" and the line end.
class CRequestLine : public CStocked<CRequestLine>
{
public:
    CRequestLine() = default;
    explicit CRequestLine(const CString& rstrMethod)
        : m_tokMethod(CToken::eCS_SIP_HEADER, rstrMethod), m_eMethod(JxConvertSipMethod(rstrMethod.View()))
    {
    }
    CRequestLine(const CRequestLine& rFrom)
        : m_tokMethod(rFrom.m_tokMethod), m_eMethod(rFrom.m_eMethod),
          m_pRequestUri(rFrom.m_pRequestUri ? rFrom.m_pRequestUri->GenerateCopy() : nullptr)
    {
    }
    CRequestLine& operator=(const CRequestLine& rFrom);

    const CToken& GetMethodToken() const { return m_tokMethod; }
    ESipMethod GetMethod() const { return m_eMethod; }
    IUri* GetRequestUri() const { return m_pRequestUri.get(); } // Null when there is none.
    CSipUri* InternalGetSipUri() const;                         // Null for other schemes too.
    void SetRequestUri(std::unique_ptr<IUri> pUri) { m_pRequestUri = std::move(pUri); }
    void Reset();

    // A failure leaves an empty line.
    JxResult Parse(const char*& rpc);
    void Serialize(CBlob& rblob) const;

private:
    JxResult ParseFields(const char*& rpc);

    CToken m_tokMethod{CToken::eCS_SIP_HEADER};
    ESipMethod m_eMethod = eSIP_METHOD_UNKNOWN; // Every service asks for it.
    std::unique_ptr<IUri> m_pRequestUri;
};

// Reads "SIP/2.0": resFE_UNEXPECTED when it is no SIP, resFE_SIPPARSER_VERSION_NOT_SUPPORTED for another version.
JxResult JxParseSipVersion(const char*& rpc);

} // namespace JxTech
