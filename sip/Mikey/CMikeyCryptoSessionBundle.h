#pragma once

#include "Mikey/CMikey.h"
#include "Mikey/CMikeyCryptoSession.h"
#include "Mikey/SMikeyExchange.h"

namespace JxTech
{

// The MIKEY state that the media streams of a call share: one crypto session for each stream, the keys, and the
// exchange of messages by which both sides come to have them (RFC 3830, pre-shared key method).
//
// The offerer creates sessions, adds a key and generates an initiation. The answerer parses it, which gives it the
// same sessions and keys, and generates a response or an error. A message that is refused leaves sessions and keys as
// they were.
//
// A bundle belongs to one thread at a time.
class CMikeyCryptoSessionBundle
{
public:
    static constexpr size_t uMAX_CRYPTO_SESSIONS = 255;

    // Null when there are no random numbers.
    static std::shared_ptr<CMikeyCryptoSessionBundle> Create(std::shared_ptr<CMikey> pMikey);

    // Its own, which begin as those of its CMikey.
    const SMikeySettings& GetSettings() const { return m_stSettings; }
    void SetEncryptionAlgorithm(SMikeySettings::EEncryptionAlgorithm e) { m_stSettings.m_eEncryptionAlgorithm = e; }
    void SetMacAlgorithm(SMikeySettings::EMacAlgorithm e) { m_stSettings.m_eMacAlgorithm = e; }
    void SetKeyAgreementMethod(SMikeySettings::EKeyAgreementMethod e) { m_stSettings.m_eKeyAgreementMethod = e; }
    // resFE_INVALID_STATE once this side has sent an initiation or a response.
    JxResult EnableKeyAgreementMethod(uint8_t uMethods, bool bEnable);
    void SetIdentitiesIncluded(bool bIncluded) { m_stSettings.m_bIdentitiesIncluded = bIncluded; }

    const std::shared_ptr<CMikey>& GetMikey() const { return m_pMikey; }

    // What all sessions derive their keys from. The setters are for before the exchange: it tells the other side.
    uint32_t GetCryptoSessionBundleIdentifier() const { return m_stExchange.m_uCsbId; }
    void SetCryptoSessionBundleIdentifier(uint32_t u) { m_stExchange.m_uCsbId = m_pMaterial->m_uCsbId = u; }
    const CBlob& GetRandom() const { return m_pMaterial->m_blobRandom; }
    void SetRandom(const CBlob& rblob) { m_stExchange.m_blobRandom = m_pMaterial->m_blobRandom = rblob; }
    const std::vector<CMikeyKey>& GetKeys() const { return m_pMaterial->m_vecKeys; }

    // Of the policies that are created from then on.
    CMikeySecurityPolicy::ESecurityProtocol GetSecurityProtocol() const { return m_eSecurityProtocol; }
    void SetSecurityProtocol(CMikeySecurityPolicy::ESecurityProtocol e) { m_eSecurityProtocol = e; }
    CMikeySecurityPolicy CreateSecurityPolicy() const;

    JxResult CreateCryptoSession(const CMikeySecurityPolicy& rPolicy, uint32_t uSsrc);

    // Valid until a session is created or a message parsed.
    std::span<CMikeyCryptoSession> GetCryptoSessions() { return m_vecCryptoSessions; }

    // Gives all sessions, also later ones, further keys. One that is neither a TGK nor a TEK refuses them all.
    JxResult AddKeys(std::vector<CMikeyKey> vecKeys);

    // Append keys that follow each other in their validity. Their bytes are the caller's to fill in.
    JxResult GenerateKeysSpi(CMikeyKey::EKeyType eType, CBlob blobSpi, unsigned uCount,
                             std::vector<CMikeyKey>& rvecKeys) const;
    JxResult GenerateKeysInterval(CMikeyKey::EKeyType eType, CBlob blobValidFrom, const CBlob& rblobInterval,
                                  unsigned uCount, std::vector<CMikeyKey>& rvecKeys) const;

    const std::optional<CMikeyIdentity>& GetPeerIdentity() const { return m_peerIdentity; }
    void SetPeerIdentity(const CMikeyIdentity& rIdentity) { m_peerIdentity = rIdentity; }

    // They keep the message's general extensions.
    JxResult GenerateInitiate(bool bVerification, CMikeyMessage& rMessage);
    JxResult GenerateResponse(CMikeyMessage& rMessage);
    // The policies are those that this side would take.
    JxResult GenerateError(JxResult resError, std::span<const CMikeySecurityPolicy> policies, CMikeyMessage& rMessage);

    // rbVerification: whether the initiator wants a response.
    JxResult ParseInitiate(const CMikeyMessage& rMessage, bool& rbVerification);
    JxResult ParseResponse(const CMikeyMessage& rMessage);
    // Succeeds when the message is a sound one; its reasons and the policies that the peer would take are appended.
    JxResult ParseError(const CMikeyMessage& rMessage, std::vector<JxResult>& rvecErrors,
                        std::vector<CMikeySecurityPolicy>& rvecPolicies);

    void DumpToString(CString& rstrText, bool bIndent) const; // Without the keys.

private:
    explicit CMikeyCryptoSessionBundle(std::shared_ptr<CMikey> pMikey) : m_pMikey(std::move(pMikey)) {}

    bool IsPreSharedKeyMethodEnabled() const;

    void StartMessage(CMikeyMessage& rMessage, CMikeyMessage::EDataType eDataType) const;
    JxResult GenerateKemac(const CBlob& rblobPreSharedKey, CMikeyMessage& rMessage) const;
    JxResult GenerateVerification(CMikeyMessage& rMessage) const;

    JxResult CheckMessageReplay(const CMikeyMessage& rMessage, const CMikeyDigest& rDigest) const;
    JxResult ValidateMessageHeader(const CMikeyMessage& rMessage) const;
    JxResult ValidateReplyHeader(const CMikeyMessage& rMessage, CMikeyMessage::EDataType eDataType) const;
    JxResult ProcessInitiatePreSharedKey(const CMikeyMessage& rMessage, const CMikeyDigest& rDigest);
    JxResult CheckKemac(const CMikeyMessage& rMessage, const CBlob& rblobPreSharedKey) const;
    JxResult CheckVerification(const CMikeyMessage& rMessage, const std::optional<CMikeyIdentity>& rPeerIdentity) const;
    JxResult ProcessKeyData(const CMikeyMessage& rMessage, const CBlob& rblobPreSharedKey,
                            std::vector<CMikeyKey>& rvecKeys) const;
    JxResult GetPeerIdentity(const CMikeyMessage& rMessage, std::optional<CMikeyIdentity>& rPeerIdentity) const;

    // Gives the sessions what the map says, and creates those that are missing.
    static JxResult ProcessMap(const CMikeyMessage& rMessage, const std::shared_ptr<SMikeyKeyMaterial>& rpMaterial,
                               std::vector<CMikeyCryptoSession>& rvecCryptoSessions);

    // An empty key for nobody.
    JxResult GetPreSharedKey(const std::optional<CMikeyIdentity>& rPeerIdentity, CBlob& rblobKey) const;

    const std::shared_ptr<CMikey> m_pMikey;
    SMikeySettings m_stSettings = m_pMikey->GetSettings();
    std::shared_ptr<SMikeyKeyMaterial> m_pMaterial =
        std::make_shared<SMikeyKeyMaterial>(); // The sessions hold it, too.
    std::vector<CMikeyCryptoSession> m_vecCryptoSessions;
    std::optional<CMikeyIdentity> m_peerIdentity;
    CMikeySecurityPolicy::ESecurityProtocol m_eSecurityProtocol = CMikeySecurityPolicy::eSP_SRTP;
    SMikeyExchange m_stExchange;
    bool m_bKeyExchangeStarted = false; // The other side has our RAND and keys.
};

} // namespace JxTech
