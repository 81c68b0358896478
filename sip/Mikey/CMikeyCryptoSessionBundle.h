#pragma once

#include "Mikey/CMikey.h"
#include "Mikey/CMikeyCryptoSession.h"
#include "Mikey/CMikeyMessage.h"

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

    uint32_t GetCryptoSessionBundleIdentifier() const { return m_stExchange.m_uCsbId; }

    JxResult CreateCryptoSession(const CMikeySecurityPolicy& rPolicy, uint32_t uSsrc);

    // Valid until a session is created or a message parsed.
    std::span<CMikeyCryptoSession> GetCryptoSessions() { return m_vecCryptoSessions; }

    // Gives all sessions, also later ones, a further key.
    void AddKey(const CMikeyKey& rKey) { m_pMaterial->m_vecKeys.push_back(rKey); }

    void SetPeerIdentity(const CMikeyIdentity& rIdentity) { m_peerIdentity = rIdentity; }

    // They keep the message's general extensions.
    JxResult GenerateInitiate(bool bVerification, CMikeyMessage& rMessage);
    JxResult GenerateResponse(CMikeyMessage& rMessage);
    JxResult GenerateError(JxResult resError, CMikeyMessage& rMessage);

    // rbVerification: whether the initiator wants a response.
    JxResult ParseInitiate(const CMikeyMessage& rMessage, bool& rbVerification);
    JxResult ParseResponse(const CMikeyMessage& rMessage);
    // Succeeds when the message is a sound one; rresError is what it says.
    JxResult ParseError(const CMikeyMessage& rMessage, JxResult& rresError);

private:
    // What the messages of one exchange have in common. The keys that protect them are made from it.
    struct SExchange
    {
        uint32_t m_uCsbId = 0;
        CBlob m_blobRandom;
        CMikeyMessage::STimestamp m_stTimestamp; // Of the initiation.
    };

    explicit CMikeyCryptoSessionBundle(std::shared_ptr<CMikey> pMikey) : m_pMikey(std::move(pMikey)) {}

    const SMikeySettings& GetSettings() const { return m_pMikey->GetSettings(); }
    bool IsPreSharedKeyMethodEnabled() const;

    void StartMessage(CMikeyMessage& rMessage, CMikeyMessage::EDataType eDataType) const;
    JxResult GenerateVerification(CMikeyMessage& rMessage) const;

    JxResult CheckMessageReplay(const CMikeyMessage& rMessage, const CMikeyDigest& rDigest) const;
    JxResult ValidateMessageHeader(const CMikeyMessage& rMessage) const;
    JxResult ValidateReplyHeader(const CMikeyMessage& rMessage) const;
    JxResult ProcessInitiatePreSharedKey(const CMikeyMessage& rMessage, const CMikeyDigest& rDigest);
    JxResult GetPeerIdentity(const CMikeyMessage& rMessage, std::optional<CMikeyIdentity>& rPeer) const;
    JxResult CheckVerification(const CMikeyMessage& rMessage, const std::optional<CMikeyIdentity>& rPeer) const;

    // Gives the sessions what the map says, and creates those that are missing.
    static JxResult ProcessMap(const CMikeyMessage& rMessage, const std::shared_ptr<SMikeyKeyMaterial>& rpMaterial,
                               std::vector<CMikeyCryptoSession>& rvecSessions);

    // An empty key for nobody.
    JxResult GetPreSharedKey(const std::optional<CMikeyIdentity>& rPeer, CBlob& rblobKey) const;
    CBlob GetAuthenticationKey(const CBlob& rblobPreSharedKey) const;
    JxResult CryptKeyData(const CBlob& rblobPreSharedKey, CBlob& rblobData) const; // Both ways.

    const std::shared_ptr<CMikey> m_pMikey;
    std::shared_ptr<SMikeyKeyMaterial> m_pMaterial; // The sessions hold it, too.
    std::vector<CMikeyCryptoSession> m_vecCryptoSessions;
    std::optional<CMikeyIdentity> m_peerIdentity;
    SExchange m_stExchange;
    bool m_bKeyExchangeStarted = false; // The other side has our RAND and keys.
};

} // namespace JxTech
