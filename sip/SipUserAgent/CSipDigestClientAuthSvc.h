#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipUserAgent/ISipDigestClientAuthSvc.h"
#include "SipUserAgent/SipUserAgentSettings.h"

#include <memory>
#include <optional>

namespace JxTech
{

// See ISipDigestClientAuthSvc.
class CSipDigestClientAuthSvc final
    : public CSipManagedSvc<CSipDigestClientAuthSvc, ISipDigestClientAuthSvc, ISipDigestClientAuthMgr>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipDigestClientAuthSvc;
    // Every realm stays in each later request: a peer cannot name new ones for ever.
    static constexpr size_t ms_uMAX_REALMS = 32;
    using CSipManagedSvc::CSipManagedSvc;

    JxResult SetMaxChallengeCount(unsigned uCount) override;
    JxResult SetCredentials(const CString& rstrRealm, const CString& rstrUsername, const CString& rstrHashA1) override;
    std::vector<const SChallengeData*> GetChallenges() const override { return m_vecpLastChallenges; }
    void ClearChallenges(bool bKeepLast) override;
    void SetUseRouteUriForProxyAuth(bool bUse) override { m_bUseRouteUri = bUse; }
    void EnableQopAuthInt(bool bEnable) override { m_bQopAuthInt = bEnable; }
    void EnableAuthenticationInfoValidation(bool bEnable) override { m_bValidate = bEnable; }
    JxResult RefreshAuthorization(CSipPacket& rRequest) override;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection) override;
    JxResult UpdatePacket(ISipRequestContext&, CSipPacket& rPacket) override { return Sign(rPacket); }
    std::function<void(CSipPacket& rRequest)> GetSigner() const override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    void ClearEvent(ISipRequestContext&, void*) override {}

private:
    enum class EEvent : uintptr_t
    {
        eCREDENTIALS_REQUIRED,
        eREADY_TO_RESPOND,
        eCREDENTIALS_REFUSED,
        eTOO_MANY_CHALLENGES,
        eAUTHENTICATION_INFO_INVALID
    };

    // What is known of one realm. A proxy and the server behind it may each ask for the same one.
    struct SRealm : SChallengeData
    {
        CString m_strGivenHashA1; // Empty: no credentials yet.
        CString m_strHashA1;      // The same, or with MD5-sess the key that it makes with the first nonce.
        CString m_strCnonce;
        uint32_t m_uNonceCount = 1;              // Of the next request.
        CSocketAddr m_server;                    // That has given the nonce.
        bool m_bAccepted = false;                // It has let a request pass since.
        std::unique_ptr<CSipHeader> m_pOfInvite; // The credentials of the last INVITE, for its ACK.
        std::optional<CString> m_strLastUri;     // The one that was signed last, to validate the answer.
    };

    using CRealms = std::vector<std::shared_ptr<SRealm>>; // A signer may outlive the service.

    // One challenge in a response, or one Authentication-Info.
    bool ReadChallenge(const CSipHeader& rHeader, SChallengeData& rstChallenge) const;
    bool ReadQop(const CSipHeader& rHeader, CString& rstrQop) const;

    void OnChallenged(const CSipPacket& rRequest, const CSipPacket& rResponse, CSipCoreEventList& rEvents);
    static bool IsRefusal(const SRealm& rstRealm, const CSipPacket& rRequest, const CSipHeader& rChallenge,
                          const CSocketAddr& rServer);
    SRealm* GetRealm(const CString& rstrRealm, uint16_t uCode); // Null: there are too many.
    static void MakeKey(SRealm& rstRealm);

    JxResult Sign(CSipPacket& rRequest) const; // If the manager lets it.
    static JxResult AddCredentials(const CRealms& rvecpRealms, bool bUseRouteUri, CSipPacket& rRequest);
    static std::unique_ptr<CSipHeader> MakeCredentials(SRealm& rstRealm, bool bUseRouteUri, const CSipPacket& rRequest);

    void ValidateServer(const CSipPacket& rResponse, CSipCoreEventList& rEvents);
    JxResult ValidateServer(const CSipHeader& rInfo, const CSipPacket& rResponse, std::vector<bool>& rvecFound);

    CRealms m_vecpRealms;
    std::vector<const SChallengeData*> m_vecpLastChallenges; // Some of these.
    const ISipCoreConfig::EUnknownQopBehavior m_eUnknownQopBehavior = g_stSipUserAgentSettings.m_eUnknownQopBehavior;
    unsigned m_uMaxChallenges = 10;
    unsigned m_uChallenges = 0; // In a row.
    bool m_bProgress = false;   // Since the last success.
    bool m_bUseRouteUri = false;
    bool m_bQopAuthInt = true;
    bool m_bValidate = false;
    bool m_bAsked = false; // The manager is dealing with a challenge: what it sends is the answer.

    // For the event that is to come.
    CString m_strRefusedRealm;
    std::vector<JxResult> m_vecValidationResults;
};

} // namespace JxTech
