#pragma once

#include "SipCore/ISipClientTransaction.h"

#include <vector>

namespace JxTech
{

class ISipDigestClientAuthSvc;

inline constexpr SEComGuid CLSID_CSipDigestClientAuthSvc{"CSipDigestClientAuthSvc"};

// After each event but the last the application gives credentials where it can and sends the request again by
// ISipClientEventControl::ReIssueRequest, or lets the next event come: the service that sent it then reports the
// failure.
class ISipDigestClientAuthMgr
{
public:
    virtual void EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                       const CSipPacket& rResponse) = 0;
    // The credentials are there, and not known to be wrong.
    virtual void EvReadyToRespond(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                  const CSipPacket& rResponse) = 0;
    virtual void EvCredentialsRefused(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                      const CString& rstrRealm, const CSipPacket& rResponse) = 0;
    virtual void EvTooManyChallenges(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                     const CSipPacket& rResponse) = 0;
    // The server could not show that it knows the secret too. One result for each of its headers, and for each realm
    // that none of them was for.
    virtual void EvAuthenticationInfoInvalid(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                             const std::vector<JxResult>& rvecResults, const CSipPacket& rResponse) = 0;

    // Before each request that could carry credentials. False: it goes without them. bAsked: it is the answer to a
    // challenge, or has just been challenged; with false that is a failure like any other, and no event follows.
    virtual bool MaySign(const CSipPacket& rRequest, bool bAsked) { return true; }

protected:
    ~ISipDigestClientAuthMgr() = default;
};

// Answers the digest challenges to the requests of its context (RFC 2617).
class ISipDigestClientAuthSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipDigestClientAuthSvc"};

    // Texts without their quotes.
    struct SChallengeData
    {
        CString m_strRealm;
        CString m_strOpaque;
        CString m_strNonce;
        CString m_strAlgorithm;      // As received; empty: none named.
        CString m_strQop;            // That was chosen; empty: none.
        CString m_strUsername;       // Empty: no credentials yet.
        int m_nChallengeStatus = -1; // 401 or 407.
    };

    virtual JxResult SetManager(ISipDigestClientAuthMgr* pMgr) = 0;
    // In a row, at least 2.
    virtual JxResult SetMaxChallengeCount(unsigned uCount) = 0;
    // H(A1) of the user, as JxGetMd5HashA1 makes it. resFE_DUPLICATE: the realm has these already. resFE_FAIL: no
    // challenge of that realm.
    virtual JxResult SetCredentials(const CString& rstrRealm, const CString& rstrUsername,
                                    const CString& rstrHashA1) = 0;
    // Those of the last 401 or 407.
    virtual std::vector<const SChallengeData*> GetChallenges() const = 0;
    virtual void ClearChallenges(bool bKeepLast) = 0;
    virtual void SetUseRouteUriForProxyAuth(bool bUse) = 0;
    virtual void EnableQopAuthInt(bool bEnable) = 0;
    virtual void EnableAuthenticationInfoValidation(bool bEnable) = 0;
    // Signs a request anew that was changed after the service had completed it.
    virtual JxResult RefreshAuthorization(CSipPacket& rRequest) = 0;

protected:
    ~ISipDigestClientAuthSvc() = default;
};

} // namespace JxTech
