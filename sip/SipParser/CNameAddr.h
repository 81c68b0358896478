#pragma once

#include "SipParser/CSipUri.h"

namespace JxTech
{

// The address of From, To, Contact, Route and their like: a URI of any scheme, perhaps with a display name.
//
// It is always written with angle brackets. Display names keep their quotes and escapes.
class CNameAddr
{
public:
    enum EAngleBracket
    {
        eANGLE_BRACKET_REQUIRED,
        eANGLE_BRACKET_OPTIONAL
    };

    CNameAddr() = default;
    explicit CNameAddr(const IUri& rUri) : m_pUri(rUri.GenerateCopy()) {}
    CNameAddr(const CNameAddr& rFrom)
        : m_tokDisplayName(rFrom.m_tokDisplayName), m_pUri(rFrom.m_pUri ? rFrom.m_pUri->GenerateCopy() : nullptr)
    {
    }
    CNameAddr(CNameAddr&&) noexcept = default;
    CNameAddr& operator=(const CNameAddr& rFrom) { return *this = CNameAddr(rFrom); }
    CNameAddr& operator=(CNameAddr&&) noexcept = default;
    CNameAddr& operator=(const IUri& rUri) { return *this = CNameAddr(rUri); }

    CToken& GetDisplayName() { return m_tokDisplayName; }
    const CToken& GetDisplayName() const { return m_tokDisplayName; }
    IUri* GetUri() const { return m_pUri.get(); } // Null in an empty value.
    CSipUri* GetSipUri() const;                   // Null for other schemes too.
    CSipUri* InternalGetSipUri() const { return GetSipUri(); }

    void SetUri(std::unique_ptr<IUri> pUri, const CString& rstrDisplayName = CString());
    void SetSipUri(const CString& rstrHost, uint16_t uPort, const CString& rstrUser,
                   CSipUri::ESecurityFlag eSecurity = CSipUri::eNOT_SECURE, const CString& rstrDisplayName = CString());
    void Reset();

    JxResult Parse(const char*& rpc, EAngleBracket eAngleBracket);
    void Serialize(CBlob& rblob) const;

    // By the URIs alone; a value without a URI equals nothing.
    bool operator==(const CNameAddr& rOther) const { return m_pUri && rOther.m_pUri && *m_pUri == *rOther.m_pUri; }

private:
    JxResult ParseDisplayName(const char*& rpc);

    CToken m_tokDisplayName{CToken::eCS_SIP_HEADER};
    std::unique_ptr<IUri> m_pUri;
};

} // namespace JxTech
