/*
 * Answers the digest challenges that a context's SIP requests meet. The digest service attached to
 * each basic context calls the Ev methods, and a challenge ends either in the request being issued
 * again with credentials from the storage or in giving up, which passes the event to the next
 * client handler. Between callbacks, m_mapRealms keeps the row reached for each realm, so a
 * refusal continues the list instead of starting it again.
 */
#include "SipBase/CClientAuthCx.h"

#include "SipCoreSvc/SipDigest.h"

namespace JxTech
{

namespace
{

// Hands over the MD5 hash of user, realm and password, not the password itself. If hashing fails,
// the service is left untouched.
JxResult SetCredentials(ISipDigestClientAuthSvc& rSvc, const CString& rstrRealm,
                        const ISipGatewayProvision::SCredentials& rstCredentials)
{
    CString strHashA1;
    const JxResult res = JxGetMd5HashA1(rstCredentials.m_strUser, rstrRealm, rstCredentials.m_strPassword, strHashA1);
    return JxFailed(res) ? res : rSvc.SetCredentials(rstrRealm, rstCredentials.m_strUser, strHashA1);
}

} // namespace

JxResult CClientAuthCx::CreateBasicContext(unsigned& ruIndex, EExtraSvcAttachment eAttachment)
{
    if (const JxResult res = CSipCx::CreateBasicContext(ruIndex, eAttachment); JxFailed(res))
    {
        return res;
    }
    if (JxFailed(m_vecpContext[ruIndex]->AttachService(CLSID_CSipDigestClientAuthSvc)))
    {
        SipGatewayTrace(*m_pStorage, eTRACE_ERROR,
                        "CClientAuthCx::AddAuthentificationService - Cannot attach digest client auth scv.");
        // The base has already created the context, so it is released here: a caller that sees a
        // failure has nothing to clean up.
        CSipCx::ReleaseContext(ruIndex);
        return resFE_FAIL;
    }
    // From here on the service reports challenges to this object.
    return GetSvc<ISipDigestClientAuthSvc>(ruIndex)->SetManager(this);
}

void CClientAuthCx::EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                          const CSipPacket& rChallenge)
{
    // One response may carry challenges of several realms, and each needs credentials before
    // sending again makes sense. With realms A and B and nothing stored for B, it gives up
    // although A has just been served. A challenge that already has a user name is skipped.
    for (const ISipDigestClientAuthSvc::SChallengeData* pstChallenge : rSvc.GetChallenges())
    {
        if (pstChallenge->m_strUsername.IsEmpty() && !TryFirstPassword(rSvc, pstChallenge->m_strRealm))
        {
            GiveUp(rControl, rChallenge);
            return;
        }
    }
    RespondToChallenge(rControl, rChallenge);
}

void CClientAuthCx::EvReadyToRespond(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl,
                                     const CSipPacket& rChallenge)
{
    RespondToChallenge(rControl, rChallenge);
}

void CClientAuthCx::EvCredentialsRefused(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                         const CString& rstrRealm, const CSipPacket& rChallenge)
{
    TryNextPassword(rSvc, rstrRealm) ? RespondToChallenge(rControl, rChallenge) : GiveUp(rControl, rChallenge);
}

void CClientAuthCx::EvTooManyChallenges(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl,
                                        const CSipPacket& rChallenge)
{
    GiveUp(rControl, rChallenge);
}

void CClientAuthCx::EvAuthenticationInfoInvalid(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl,
                                                const std::vector<JxResult>&, const CSipPacket&)
{
    // This does not count as a failed login: the derived class is not told, and the response goes
    // on as usual.
    rControl.CallNextClientEvent();
}

// Also for a realm that is known: each fork of a call has a digest service of its own, which begins with nothing.
bool CClientAuthCx::TryFirstPassword(ISipDigestClientAuthSvc& rSvc, const CString& rstrRealm)
{
    unsigned uRow = 0;
    const auto credentials = m_pStorage->AuthGetNextUserPass(GetAuthEntityId(), rstrRealm, GetAuthUserName(), uRow);
    if (!credentials)
    {
        SipGatewayTrace(*m_pStorage, eTRACE_WARNING,
                        "CClientAuthCx::TryFirstPassword - No creadentials available for realm '%s'.",
                        rstrRealm.CStr());
        return false;
    }
    SipGatewayTrace(*m_pStorage, eTRACE_DEBUG,
                    "CClientAuthCx::TryFirstPassword - Trying to authenticate user '%s' for realm '%s'.",
                    credentials->m_strUser.CStr(), rstrRealm.CStr());
    // Replaces a row noted earlier, so each first attempt begins the realm's list from the top.
    m_mapRealms[rstrRealm] = uRow;
    return JxSucceeded(SetCredentials(rSvc, rstrRealm, *credentials));
}

// Needs a row noted by TryFirstPassword; a realm without one asserts and counts as having no more
// users.
bool CClientAuthCx::TryNextPassword(ISipDigestClientAuthSvc& rSvc, const CString& rstrRealm)
{
    const auto it = m_mapRealms.find(rstrRealm);
    if (!JX_ASSERT(it != m_mapRealms.end()))
    {
        return false;
    }
    // Continues from the noted row until credentials are new to the service or the list ends. With
    // rows A, A, B and the first A refused, the second A yields resFE_DUPLICATE and B is tried.
    while (const auto credentials =
               m_pStorage->AuthGetNextUserPass(GetAuthEntityId(), rstrRealm, GetAuthUserName(), it->second))
    {
        // What has just been refused may be listed twice.
        if (const JxResult res = SetCredentials(rSvc, rstrRealm, *credentials); res != resFE_DUPLICATE)
        {
            SipGatewayTrace(*m_pStorage, eTRACE_DEBUG,
                            "CClientAuthCx::TryNextPassword - Trying to authenticate user '%s' for realm '%s'.",
                            credentials->m_strUser.CStr(), rstrRealm.CStr());
            // Any error but a duplicate ends the search, too: later rows stay untried and the
            // caller gives up.
            return JxSucceeded(res);
        }
    }
    SipGatewayTrace(*m_pStorage, eTRACE_WARNING, "CClientAuthCx::TryNextPassword - No more user to try for realm '%s'.",
                    rstrRealm.CStr());
    return false;
}

void CClientAuthCx::RespondToChallenge(ISipClientEventControl& rControl, const CSipPacket& rChallenge)
{
    CEComPtr<ISipClientTransaction> transaction;
    // The derived class is asked first, so its veto keeps the request from being sent. The old
    // opaque value goes along with the new transaction.
    if (!CanRespondToAuthChallenges(rChallenge) || JxFailed(rControl.ReIssueRequest(rControl.GetOpaque(), transaction)))
    {
        GiveUp(rControl, rChallenge);
        return;
    }
    OnRequestReIssued(std::move(transaction), rChallenge);
}

// The derived class learns of the failure before the next handler sees the response.
void CClientAuthCx::GiveUp(ISipClientEventControl& rControl, const CSipPacket& rChallenge)
{
    OnAuthenticationFailed(rChallenge);
    rControl.CallNextClientEvent();
}

} // namespace JxTech
