/*
 * Joins configuration, key entry and packet protection in one object, so that its interfaces work
 * on the same two contexts. Calls that fill in a master key go through OnOpenKey, which demands
 * that OpenMasterKey came first; CloseMasterKey then gives the key to its contexts. The class must
 * be registered before it can be created by its CLSID.
 */
#pragma once

#include "ECom/ECom.h"
#include "Srtp/CSrtcpContext.h"

#include <optional>

namespace JxTech
{

// The host's share of a secure connection: the two contexts of RTCP.
class CSrtp final : public CEComDelegatingUnknown, public ISrtpCfg, public ISrtpMasterKey, public ISrtpProtect
{
public:
    static JxResult InitializeCSrtp() { return RegisterECom(CLSID_CSrtp, CreateEComObject<CSrtp>); }
    static void FinalizeCSrtp() { UnregisterECom(CLSID_CSrtp); }

    explicit CSrtp(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    // One flag serves both directions; keys and indexes are left untouched.
    void SetEnable(bool bEnable) override { m_bEnabled = bEnable; }
    bool IsEnabled() const override { return m_bEnabled; }
    JxResult SetConfiguration(ESrtpContext eContext, const SSrtpConfig& rstConfig) override;
    JxResult GetConfiguration(ESrtpContext eContext, SSrtpContextState& rstState) override;
    // The SRTCP index has 31 bits, as the top bit of its word in the packet tells whether the
    // packet is encrypted. So 0xFFFFFFFF is stored as 0x7FFFFFFF.
    void SetSrtcpIndex(uint32_t uIndex) override { m_send.m_uNextIndex = uIndex & CSrtcpContext::uINDEX_MASK; }
    uint32_t GetSrtcpIndex() const override { return m_send.m_uNextIndex; }
    JxResult SetEncryption(ESrtpContext eContext, bool bOn) override;
    JxResult SetAuthentication(ESrtpContext eContext, bool bOn) override;
    JxResult SetMkiUsage(ESrtpContext eContext, bool bUse, unsigned uLength) override;
    JxResult SetEncryptionKeyLength(ESrtpContext eContext, unsigned uLength) override;
    JxResult SetAuthKeyLength(ESrtpContext eContext, unsigned uLength) override;
    JxResult SetSaltLength(ESrtpContext eContext, unsigned uLength) override;
    JxResult SetAuthTagLength(ESrtpContext eContext, unsigned uLength) override;
    JxResult SetExtraKeyLength(ESrtpContext eContext, unsigned uLength) override;
    JxResult SetKeyDerivation(ESrtpContext eContext, ESrtpKeyDerivation eKeyDerivation) override;
    JxResult GetOverhead(ESrtpContext eContext, uint16_t& ruOverhead) override;
    JxResult OpenMasterKey(ESrtpContext eContext) override;
    JxResult CloseMasterKey() override;
    JxResult SetKeyUsageCallback(ESrtpContext eContext, KeyUsageCallback pfnCallback, void* pOpaque) override;

    // Leaves m_eOpenKeyContext alone, so the key stays open and can be filled in again.
    JxResult Reset() override { return OnOpenKey(&CMasterKey::Reset); }
    JxResult SetMasterKey(std::span<const uint8_t> key) override { return OnOpenKey(&CMasterKey::SetMasterKey, key); }
    JxResult SetMasterSalt(std::span<const uint8_t> salt) override
    {
        return OnOpenKey(&CMasterKey::SetMasterSalt, salt);
    }
    JxResult SetKeyDerivationRate(unsigned uExponent) override
    {
        return OnOpenKey(&CMasterKey::SetKeyDerivationRate, uExponent);
    }
    JxResult SetSrtpLifetime(uint64_t uPackets) override { return OnOpenKey(&CMasterKey::SetSrtpLifetime, uPackets); }
    JxResult SetSrtcpLifetime(uint64_t uPackets) override { return OnOpenKey(&CMasterKey::SetSrtcpLifetime, uPackets); }
    JxResult SetFromIndex(uint64_t uIndex) override { return OnOpenKey(&CMasterKey::SetFromIndex, uIndex); }
    JxResult SetToIndex(uint64_t uIndex) override { return OnOpenKey(&CMasterKey::SetToIndex, uIndex); }
    JxResult SetMki(std::span<const uint8_t> mki) override { return OnOpenKey(&CMasterKey::SetMki, mki); }
    JxResult SetKeyUsageLimit(uint64_t uPackets) override { return OnOpenKey(&CMasterKey::SetKeyUsageLimit, uPackets); }

    JxResult ProtectRtcp(SPacket& rstPacket) override;
    JxResult UnprotectRtcp(SPacket& rstPacket) override;

private:
    // Reaches m_openKey only between OpenMasterKey and CloseMasterKey. Arguments are taken by
    // value, which for a span copies the view and not the bytes.
    template <typename TOperation, typename... TArguments>
    JxResult OnOpenKey(TOperation pfnOperation, TArguments... arguments)
    {
        return m_eOpenKeyContext ? (m_openKey.*pfnOperation)(arguments...) : resFE_SRTP_NO_KEY_OPEN;
    }

    // Calls the function with each context that is meant, unless the value was found invalid.
    template <typename TFunction>
    JxResult ForContexts(ESrtpContext eContext, bool bValid, TFunction function);
    // Writes one field in each context meant. bValid is the caller's range check and is left at
    // true where no value is wrong, as with flags.
    template <typename T>
    JxResult Configure(ESrtpContext eContext, T SSrtpConfig::*pField, T value, bool bValid = true);

    bool m_bEnabled = true;
    CSrtcpContext m_send;
    CSrtcpContext m_receive;
    // There is one for both contexts, so only one key can be open at a time.
    CMasterKey m_openKey;
    // Empty while no key is open. It holds what OpenMasterKey was given, so eSRTP_CONTEXT_ALL here
    // means a key for both contexts.
    std::optional<ESrtpContext> m_eOpenKeyContext;
};

} // namespace JxTech
