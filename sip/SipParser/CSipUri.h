/*
 * Declares the URI type for sip and sips, one class with a flag for the scheme. The flag decides
 * the scheme text, the URI type and the default transport together. Copies are deep, and optional
 * parts are owned through pointers. The static functions for URI headers can serve other URI types
 * as well.
 */
#pragma once

#include "Cap/CThreadStock.h"
#include "SipParser/CGenericParam.h"
#include "SipParser/CHostPort.h"
#include "SipParser/CSipTransportTools.h"
#include "SipParser/IUri.h"

namespace JxTech
{

// A declaration is enough for the pointer member. Constructors, destructor and assignments are
// defined in the .cpp, where the type is complete and can be deleted.
class CHeaderList;

// sip:user:password@host:port;parameters?headers, or the same with sips.
class CSipUri : public IUri, public CStocked<CSipUri>
{
public:
    enum ESecurityFlag
    {
        eNOT_SECURE,
        eSECURE
    };
    enum EParameterCreationBehavior
    {
        eDONT_CREATE,
        eCREATE_IF_NOT_FOUND
    };

    // Whether a missing port equals the scheme's default one in comparisons.
    static inline bool ms_bMissingPortBehavior = false;

    CSipUri();
    CSipUri(const CSipUri& rFrom);
    CSipUri(CSipUri&&) noexcept;
    ~CSipUri() override;
    CSipUri& operator=(const CSipUri& rFrom);
    CSipUri& operator=(CSipUri&&) noexcept;

    void Set(const CString& rstrHost, uint16_t uPort, const CString& rstrUser, ESecurityFlag eSecurity = eNOT_SECURE);

    CHostPort& GetHostPort() { return m_hostPort; }
    const CHostPort& GetHostPort() const { return m_hostPort; }
    CToken& GetUser() { return m_tokUser; }
    const CToken& GetUser() const { return m_tokUser; }
    bool IsSecure() const { return m_bSecure; }
    // Changes what GetScheme, GetUriType and GetParamTransport return, but leaves the port as it
    // is.
    void SetSecure(bool bSecure) { m_bSecure = bSecure; }

    const CToken* GetPassword() const { return m_ptokPassword.get(); } // Null when there is none.
    void SetPassword(const char* pszPassword);                         // Null takes it away.

    CGenParamList* GetParamList() const { return m_pParamList.get(); } // Null when there are none.
    void SetParamList(std::unique_ptr<CGenParamList> pParamList);
    // With eCREATE_IF_NOT_FOUND the result is not null, and the list itself is made if need be.
    CToken* GetParam(std::string_view name, EParameterCreationBehavior eCreate = eDONT_CREATE);
    const CToken* GetParam(std::string_view name) const;
    void SetParam(std::string_view name, const CString& rstrValue);
    ESipTransport GetParamTransport() const; // TLS for sips; none when no parameter names one.

    // The URI keeps ownership, and even a const URI gives access to a list that can be changed.
    CHeaderList* GetHeaderList() const { return m_pHeaderList.get(); } // Null when there are none.
    // Takes ownership and replaces the former list, so pointers to that one become invalid.
    void SetHeaderList(std::unique_ptr<CHeaderList> pHeaderList);

    std::unique_ptr<IUri> GenerateCopy() const override { return std::make_unique<CSipUri>(*this); }
    const char* GetScheme() const override { return m_bSecure ? "sips" : "sip"; }
    EUriType GetUriType() const override { return m_bSecure ? eSIPS : eSIP; }
    bool operator==(const IUri& rOther) const override; // RFC 3261, 19.1.4.
    JxResult Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc) override;
    void Reset() override;
    void Serialize(CBlob& rblob) const override;

    // name=value&name=value, behind the "?" of SIP and mailbox URIs.
    static JxResult ParseUriHeaders(const char*& rpc, std::unique_ptr<CHeaderList>& rpHeaderList);
    // Writes the "?" itself, and nothing at all for a null or empty list.
    static void SerializeUriHeaders(const CHeaderList* pHeaderList, CBlob& rblob);
    static bool AreUriHeadersEqual(const CHeaderList* pA, const CHeaderList* pB);

private:
    void ParseUserInfo(const char*& rpc);

    CHostPort m_hostPort;
    CToken m_tokUser{CToken::eCS_SIPURI_USER};
    // A pointer, so that an empty password can be told from none when comparing and writing.
    std::unique_ptr<CToken> m_ptokPassword;
    std::unique_ptr<CGenParamList> m_pParamList;
    std::unique_ptr<CHeaderList> m_pHeaderList;
    bool m_bSecure = false;
};

} // namespace JxTech
