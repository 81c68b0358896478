#pragma once

#include "Mikey/CMikeySecurityPolicyCapabilities.h"
#include "SdpParser/CSdpFieldAttributeKeyMgmtMikey.h"
#include "SdpTools/SdpMedia.h"

#include <array>

namespace JxTech
{

enum ESrtpKeyManagement
{
    eKEY_MGMT_MIKEY,
    eKEY_MGMT_SDES,
    eKEY_MGMT_NONE
};

enum ESrtpEncryptionAlgorithm
{
    eENCRYPTION_AES_CM,
    eENCRYPTION_F8,
    eENCRYPTION_NULL
};

// Hears why a secure line was refused.
class ISdpObserver
{
public:
    virtual void EvMikeyProtocolError() = 0;
    virtual void EvSdesProtocolError() = 0;
    virtual void EvWrongKeyManagementProtocol() = 0;

protected:
    ~ISdpObserver() = default;
};

struct SSrtpMasterKey
{
    bool operator==(const SSrtpMasterKey&) const = default;

    std::array<uint8_t, 16> m_auKey;
    std::array<uint8_t, 14> m_auSalt;
};

struct SSrtpKeys
{
    bool operator==(const SSrtpKeys&) const = default;

    ESrtpEncryptionAlgorithm m_eAlgorithm = eENCRYPTION_AES_CM;
    SSrtpMasterKey m_stTx;
    SSrtpMasterKey m_stRx;
};

// Agrees with the peer on the keys of a stream's SRTP line, by SDES (RFC 4568, SrtpSdes.cpp) or by MIKEY (RFC 4567,
// SrtpMikey.cpp). A line whose keying fails is disabled, and the observer is told.
class CSrtpNegotiationHelper
{
public:
    explicit CSrtpNegotiationHelper(ISdpObserver* pObserver); // May be null.

    // The algorithm shapes the policies of MIKEY only: SDES knows one suite.
    void SetSrtpCapabilities(ESrtpEncryptionAlgorithm eAlgorithm, ESrtpKeyManagement eKeyMgmt);
    void SetLocalSsrc(uint32_t uSsrc)
    {
        m_uFormerSsrc = uSsrc == m_uLocalSsrc ? m_uFormerSsrc : m_uLocalSsrc;
        m_uLocalSsrc = uSsrc;
    }
    JxResult InitializeSrtp();
    void ResetSrtp();

    // Offers and answers have new keys, unless those of the running session are given here. By SDES an offer then
    // repeats our key, and so does the answer to an offer that repeats the peer's.
    void SetKeysToKeep(const std::optional<SSrtpKeys>& rKeys) { m_keysToKeep = rKeys; }

    // Once for the offer, then for each of its SRTP lines.
    void PrepareForSrtpOffer(unsigned uLines);
    JxResult CreateSrtpOffer(CSdpLevelMedia& rMedia);

    // On the answer's copy of an offered line.
    bool IsKeyMgmtSupportedInMedia(const CSdpLevelMedia& rMedia) const;
    JxResult CreateSrtpAnswer(CSdpLevelMedia& rMedia);

    // Fails when it has refused every SRTP line of the answer.
    JxResult HandleSrtpAnswer(CSdpLevelSession& rAnswer, const CSdpLevelMedia& rOffered);

    // For the line that was agreed on. Either all keys are there, or none.
    std::optional<SSrtpKeys> ExtractSrtpKeys(const CSdpLevelMedia& rMedia);

    static void RemoveSrtpAttributes(CSdpLevelMedia& rMedia);
    static void RemoveSrtpAttributes(CSdpLevelSession& rSession) { rSession.RemoveAllKeyMgmt(); }
    // With those of its session, when the line has no key-mgmt of its own.
    static void CopySrtpAttributes(const CSdpLevelMedia& rFrom, CSdpLevelMedia& rTo);

private:
    using CMikeyAttribute = CSdpFieldAttributeKeyMgmtMikey;

    void Refuse(CSdpLevelMedia& rMedia) const;

    bool CreateSdesOffer(CSdpLevelMedia& rMedia);
    bool CreateSdesAnswer(CSdpLevelMedia& rMedia);
    bool HandleSdesAnswer(CSdpLevelMedia& rMedia);
    std::optional<SSrtpKeys> ExtractSdesKeys() const;

    static CMikeyAttribute* FindMikeyKeyMgmt(const CSdpLevelMedia& rMedia);
    void CreateSecurityPolicyCapabilities(ESrtpEncryptionAlgorithm eAlgorithm);
    bool InitializeMikey();
    bool CreateMikeyCryptoSessions(unsigned uPairs);
    bool CreateMikeyOffer(CSdpLevelMedia& rMedia);
    bool CreateMikeyAnswer(CSdpLevelMedia& rMedia);
    bool HandleMikeyAnswer(CSdpLevelMedia& rMedia);
    bool ParseMikeyKeyMgmt(CMikeyAttribute& rAttribute, const CSdpLevelMedia& rMedia);
    bool CheckMikeyPolicies(size_t uBase, CMikeyAttribute& rAttribute);
    std::optional<SSrtpKeys> ExtractMikeyKeys(const CSdpLevelMedia& rMedia);

    ISdpObserver* const m_pObserver;
    ESrtpKeyManagement m_eKeyMgmt = eKEY_MGMT_NONE;
    uint32_t m_uLocalSsrc = 0;
    uint32_t m_uFormerSsrc = 0; // Which the peer may still name as ours.

    CSdpFieldAttributeCrypto m_localCrypto;
    CSdpFieldAttributeCrypto m_remoteCrypto;
    std::optional<SSrtpKeys> m_keysToKeep;

    CMikeySecurityPolicyCapabilities m_mikeySecurityPolicyCaps;
    std::shared_ptr<CMikeyCryptoSessionBundle> m_pMikeyCryptoSessionBundle;
    bool m_bMikeyInitiateGenerated = false; // One message serves all lines of an offer.
    // A bundle gives each key once, but a 200 that differs from its 183 asks again.
    std::map<size_t, SSrtpKeys> m_mapMikeyKeys;
};

} // namespace JxTech
