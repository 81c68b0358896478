#pragma once

#include "SipBase/CSipCx.h"
#include "SipUserAgent/ISipDigestClientAuthSvc.h"

#include <map>

namespace JxTech
{

// A SIP context whose requests may be challenged: it tries the credentials that suit each realm, one after the other,
// and sends the request again.
//
// When it gives up, the service that sent the request reports the 401 or 407 as its failure.
class CClientAuthCx : public CSipCx, public ISipDigestClientAuthMgr
{
protected:
    JxResult CreateBasicContext(unsigned& ruIndex, EExtraSvcAttachment eAttachment) override;

    virtual ISipGatewayProvision::SAuthEntityId GetAuthEntityId() const = 0;
    // The user part that the credentials must suit.
    virtual CString GetAuthUserName() const = 0;
    virtual void OnAuthenticationFailed(const CSipPacket& rChallenge) = 0;
    virtual bool CanRespondToAuthChallenges(const CSipPacket& rChallenge) { return true; }

    void EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                               const CSipPacket& rChallenge) override;
    void EvReadyToRespond(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                          const CSipPacket& rChallenge) override;
    void EvCredentialsRefused(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrRealm,
                              const CSipPacket& rChallenge) override;
    void EvTooManyChallenges(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                             const CSipPacket& rChallenge) override;
    void EvAuthenticationInfoInvalid(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                     const std::vector<JxResult>& rvecResults, const CSipPacket& rResponse) override;

private:
    bool TryFirstPassword(ISipDigestClientAuthSvc& rSvc, const CString& rstrRealm);
    bool TryNextPassword(ISipDigestClientAuthSvc& rSvc, const CString& rstrRealm);
    void RespondToChallenge(ISipClientEventControl& rControl, const CSipPacket& rChallenge);
    void GiveUp(ISipClientEventControl& rControl, const CSipPacket& rChallenge);

    std::map<CString, unsigned> m_mapRealms; // The row of the credentials that each was given last.
};

} // namespace JxTech
