#pragma once

#include "Interfaces/ICapsProvision.h"

namespace JxTech
{

// What every line can do, as plain fields.
struct SFakeCaps final : ICapsProvision
{
    std::vector<ECompressionAlgorithm> m_vecVoice{eALGORITHM_PCMA, eALGORITHM_PCMU};
    std::vector<ECompressionAlgorithm> m_vecData{eALGORITHM_PCMA, eALGORITHM_PCMU};
    std::vector<CCodecVsBearerCapsMappingItem> m_vecBearerMapping;
    bool m_bDtmfBySignalling = false;
    bool m_bT38 = true;
    uint16_t m_uT38Port = 6004;
    ERtpSecurityMode m_eSecurity = eRTP_UNSECURE;
    EKeyManagement m_eKeyManagement = eKEY_MANAGEMENT_SDES;

    std::vector<ECompressionAlgorithm> GetVoiceCodecs(unsigned) override { return m_vecVoice; }
    std::vector<ECompressionAlgorithm> GetDataCodecs(unsigned) override { return m_vecData; }
    std::vector<ECompressionAlgorithm> GetCodecsOfAllLines() override { return m_vecVoice; }
    ECompressionAlgorithm GetG723CompressionAlgorithm(unsigned) override { return eALGORITHM_G723_63; }
    void GetPTimeRange(unsigned, ECompressionAlgorithm, uint16_t& ruMin, uint16_t& ruMax) override
    {
        ruMin = ruMax = 20;
    }
    uint8_t GetDynamicPayloadType(unsigned, ECompressionAlgorithm) override { return 125; }
    bool IsGenericVadOffered(unsigned) override { return false; }
    bool IsG729VadEnabled(unsigned) override { return false; }
    std::vector<CCodecVsBearerCapsMappingItem> GetCodecVsBearerCapsMapping() override { return m_vecBearerMapping; }
    bool IsDtmfRelayedViaRtp(unsigned) override { return !m_bDtmfBySignalling; }
    bool IsDtmfRelayedViaSignalling(unsigned) override { return m_bDtmfBySignalling; }
    uint8_t GetDtmfPayloadType(unsigned) override { return 96; }
    bool IsRtpEventRelayAllowed(unsigned) override { return !m_bDtmfBySignalling; }
    bool IsT38Enabled(unsigned) override { return m_bT38; }
    bool IsUnsecureT38AllowedWithSrtp() override { return false; }
    bool IsT38NoSignalEnabled() override { return false; }
    uint16_t GetT38RedundancyLevel(unsigned) override { return 1; }
    uint16_t GetT38Port(unsigned) override { return m_uT38Port; }
    ERtpSecurityMode GetRtpSecurityMode(unsigned) override { return m_eSecurity; }
    ERtpEncryption GetRtpEncryption(unsigned) override { return eENCRYPTION_AES_CM_128; }
    EKeyManagement GetKeyManagement(unsigned) override { return m_eKeyManagement; }
    uint16_t GetRtpBasePort() override { return 0; }
    uint16_t GetSrtpBasePort() override { return 0; }
    bool IsSymmetricRtpEnforced() override { return false; }
    uint8_t GetDiffServ(unsigned) override { return 0; }
    uint8_t GetUserPriority(unsigned) override { return 0; }
};

} // namespace JxTech
