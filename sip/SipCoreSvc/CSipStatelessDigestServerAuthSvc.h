#pragma once

#include "SipCore/CSipContextSvc.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipStatelessDigestServerAuthSvc{"CSipStatelessDigestServerAuthSvc"};

// For each received request, the server calls ContainsCredentials, looks the user up, and calls VerifyAuthentication
// with the hash of the user's password. Whatever fails is challenged; resFE_SIPCORESVC_STALE_NONCE with bStale, so that
// nobody is asked for the password again.
//
// An ACK can be checked but not challenged, a CANCEL neither.
class ISipStatelessDigestServerAuthSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipStatelessDigestServerAuthSvc"};

    enum EDigestAlgorithm
    {
        eMD5 = 0,
        eMD5_SESS = 1
    };
    enum EQop : unsigned
    {
        eQOP_AUTH = 1,
        eQOP_AUTH_INT = 2
    };

    virtual void SetRealm(const CString& rstrRealm) = 0;
    virtual void SetNonceValidity(unsigned uMinutes) = 0; // 0: any nonce will do.
    virtual JxResult SetQopOptions(unsigned uOptions) = 0;
    virtual void SetQopRequired(bool bRequired) = 0;
    // What makes the nonces this server's own: without a key anybody can.
    virtual void SetPrivateKey(const CString& rstrKey) = 0;

    // As a registrar or user agent (401), or as a proxy (any other code).
    virtual JxResult ChallengeRequest(const CSipPacket& rRequest, unsigned uStatusCode, bool bStale) = 0;
    virtual JxResult ChallengeRequestWithNonce(const CSipPacket& rRequest, unsigned uStatusCode,
                                               EDigestAlgorithm eAlgorithm, const CString& rstrNonce, bool bStale) = 0;
    // With 403, the only code that there is. Null: the usual reason.
    virtual JxResult RejectRequest(const CSipPacket& rRequest, unsigned uStatusCode, const char* pszReason) = 0;

    virtual JxResult ContainsCredentials(const CSipPacket& rRequest, CString& rstrUser) = 0;
    virtual JxResult VerifyAuthentication(const CSipPacket& rRequest, const CString& rstrHashA1) = 0;
    virtual JxResult CalculateHashA1(const CString& rstrUser, const CString& rstrPassword, CString& rstrHashA1) = 0;

protected:
    ~ISipStatelessDigestServerAuthSvc() = default;
};

// Keeps nothing between a challenge and the credentials that answer it: the nonce tells who made it, for which call and
// until when it is valid.
class CSipStatelessDigestServerAuthSvc final : public CSipSharedCoreSvc<ISipStatelessDigestServerAuthSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipStatelessDigestServerAuthSvc;
    using CSipSharedCoreSvc::CSipSharedCoreSvc;

    void SetRealm(const CString& rstrRealm) override { m_strRealm = rstrRealm; }
    void SetNonceValidity(unsigned uMinutes) override { m_uNonceValidityMinutes = uMinutes; }
    JxResult SetQopOptions(unsigned uOptions) override;
    void SetQopRequired(bool bRequired) override { m_bQopRequired = bRequired; }
    void SetPrivateKey(const CString& rstrKey) override { m_strPrivateKey = rstrKey; }
    JxResult ChallengeRequest(const CSipPacket& rRequest, unsigned uStatusCode, bool bStale) override;
    JxResult ChallengeRequestWithNonce(const CSipPacket& rRequest, unsigned uStatusCode, EDigestAlgorithm eAlgorithm,
                                       const CString& rstrNonce, bool bStale) override;
    JxResult RejectRequest(const CSipPacket& rRequest, unsigned uStatusCode, const char* pszReason) override;
    JxResult ContainsCredentials(const CSipPacket& rRequest, CString& rstrUser) override;
    JxResult VerifyAuthentication(const CSipPacket& rRequest, const CString& rstrHashA1) override;
    JxResult CalculateHashA1(const CString& rstrUser, const CString& rstrPassword, CString& rstrHashA1) override;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    static bool IsValidRequest(const CSipPacket& rPacket, bool bAcceptAck);
    const CSipHeader* FindCredentials(const CSipPacket& rRequest) const; // Those for this realm, or null.
    CString MakeNonce(const CSipPacket& rRequest, std::string_view random, std::string_view expiry) const;
    JxResult CheckNonce(const CSipPacket& rRequest, const CString& rstrNonce) const;
    JxResult SendStatelessly(const CSipPacket& rRequest, CSipPacket& rResponse);
    JxResult Refuse(const char* pszWhy, JxResult res = resFE_INVALID_ARGUMENT) const;

    CString m_strRealm;
    CString m_strPrivateKey;
    unsigned m_uQopOptions = 0;
    unsigned m_uNonceValidityMinutes = 5;
    bool m_bQopRequired = false;
};

} // namespace JxTech
