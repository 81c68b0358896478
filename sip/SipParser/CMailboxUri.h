/*
 * Keeps a display name, a local part and a domain behind the IUri interface, so code that holds
 * only an IUri can parse, copy, compare and write such an address.
 */
#pragma once

#include "SipParser/CHostPort.h"
#include "SipParser/IUri.h"

namespace JxTech
{

class CHeaderList;

// local-part@domain, perhaps with a display name and angle brackets: the value of Content-ID.
class CMailboxUri : public IUri
{
public:
    explicit CMailboxUri(bool bAngleBrackets = true);
    CMailboxUri(const CMailboxUri& rFrom);
    // Defined out of line: deleting m_pHeaderList needs the complete CHeaderList, which is only
    // declared above.
    ~CMailboxUri() override;
    CMailboxUri& operator=(const CMailboxUri& rFrom);

    void Set(const CString& rstrHost, const CString& rstrLocalPart, const CString& rstrDisplayName);
    const CString& GetDisplayName() const { return m_strDisplayName; } // Empty: none.
    const CString& GetLocalPart() const { return m_strLocalPart; }
    const CHostPort& GetDomain() const { return m_domain; }
    // A display name alone still counts as empty.
    bool IsEmpty() const { return m_strLocalPart.IsEmpty() && m_domain.GetHost().IsEmpty(); }

    std::unique_ptr<IUri> GenerateCopy() const override { return std::make_unique<CMailboxUri>(*this); }
    // No scheme stands in front of such an address, so a caller must be ready for null.
    const char* GetScheme() const override { return nullptr; }
    EUriType GetUriType() const override { return eMAILBOX; }
    bool operator==(const IUri& rOther) const override;
    JxResult Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc) override;
    void Reset() override;
    void Serialize(CBlob& rblob) const override;

private:
    JxResult ParseDisplayName(const char*& rpc);
    JxResult ParseAddress(const char*& rpc);

    CString m_strDisplayName;
    CString m_strLocalPart;
    CHostPort m_domain;
    std::unique_ptr<CHeaderList> m_pHeaderList;
    bool m_bAngleBrackets;
};

} // namespace JxTech
