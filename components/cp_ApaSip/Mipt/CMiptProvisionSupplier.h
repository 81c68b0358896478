#pragma once

#include "ApaSip/CHardwareInfo.h"
#include "Interfaces/ICapsProvision.h"
#include "Mipt/CMediaStatisticsTable.h"
#include "Mipt/MiptSettings.h"

namespace JxTech
{

class CMiptService;
class ITelIfService;

// The settings of "Mipt". What a DSP channel must know goes to the line engine when it changes; what SIP must know is
// asked for through ICapsProvision.
class CMiptProvisionSupplier final : public CLineSettingsSupplier, public ICapsProvision
{
public:
    // How the packets of a service class are marked.
    struct SMarks
    {
        uint8_t m_uDiffServ = 0;
        uint8_t m_uTrafficClass = 0;
        uint8_t m_uUserPriority = uNO_USER_PRIORITY;
    };

    CMiptProvisionSupplier(CMiptService& rService, ITelIfService& rTelIf);
    ~CMiptProvisionSupplier() override { StopObjects(); }

    // The service reads its own settings by their numbers.
    using CLineSettingsSupplier::GetNumber;
    using CLineSettingsSupplier::GetText;
    using CLineSettingsSupplier::IsOn;

    void AddConnectionStatistics(const CRtpMonitoredStatistics& rStatistics);
    void AddCollectionPeriodStatistics(const CRtpMonitoredStatistics& rStatistics);

    static SMarks GetMarks(unsigned uServiceClass); // Waits for "LQos"; without it nothing is marked.

    std::vector<ECompressionAlgorithm> GetVoiceCodecs(unsigned uLineId) override
    {
        return GetLineCaps(uLineId).m_vecVoiceCodecs;
    }
    std::vector<ECompressionAlgorithm> GetDataCodecs(unsigned uLineId) override
    {
        return GetLineCaps(uLineId).m_vecDataCodecs;
    }
    std::vector<ECompressionAlgorithm> GetCodecsOfAllLines() override;
    ECompressionAlgorithm GetG723CompressionAlgorithm(unsigned uLineId) override;
    void GetPTimeRange(unsigned uLineId, ECompressionAlgorithm eCodec, uint16_t& ruMin, uint16_t& ruMax) override;
    uint8_t GetDynamicPayloadType(unsigned uLineId, ECompressionAlgorithm eCodec) override;
    bool IsGenericVadOffered(unsigned uLineId) override;
    bool IsG729VadEnabled(unsigned uLineId) override;
    std::vector<CCodecVsBearerCapsMappingItem> GetCodecVsBearerCapsMapping() override;
    bool IsDtmfRelayedViaRtp(unsigned uLineId) override;
    bool IsDtmfRelayedViaSignalling(unsigned uLineId) override;
    uint8_t GetDtmfPayloadType(unsigned uLineId) override;
    bool IsRtpEventRelayAllowed(unsigned) override { return true; }
    bool IsT38Enabled(unsigned uLineId) override { return GetLineCaps(uLineId).m_bT38; }
    bool IsUnsecureT38AllowedWithSrtp() override { return m_bUnsecureT38WithSrtp; }
    bool IsT38NoSignalEnabled() override { return IsOn(MixObject::MiptDefaultCodecT38NoSignalEnable); }
    uint16_t GetT38RedundancyLevel(unsigned uLineId) override;
    uint16_t GetT38Port(unsigned uChannelId) override
    {
        return GetNumber(MixObject::MiptIpTransportT38BasePort) + uChannelId - 1;
    }
    ERtpSecurityMode GetRtpSecurityMode(unsigned uLineId) override { return GetLineCaps(uLineId).m_eSecurityMode; }
    ERtpEncryption GetRtpEncryption(unsigned uLineId) override;
    EKeyManagement GetKeyManagement(unsigned uLineId) override;
    uint16_t GetRtpBasePort() override { return GetNumber(MixObject::MiptIpTransportRtpBasePort); }
    uint16_t GetSrtpBasePort() override { return GetNumber(MixObject::MiptIpTransportSrtpBasePort); }
    bool IsSymmetricRtpEnforced() override { return IsOn(MixObject::MiptEnforceSymmetricRtpEnable); }
    uint8_t GetDiffServ(unsigned uServiceClass) override { return GetMarks(uServiceClass).m_uDiffServ; }
    uint8_t GetUserPriority(unsigned uServiceClass) override { return GetMarks(uServiceClass).m_uUserPriority; }

private:
    // What a line may do from the start of the service to its stop.
    struct SLineCaps
    {
        CString m_strName;
        std::vector<ECompressionAlgorithm> m_vecVoiceCodecs;
        std::vector<ECompressionAlgorithm> m_vecDataCodecs;
        ERtpSecurityMode m_eSecurityMode = eRTP_UNSECURE;
        bool m_bT38 = false;
    };

    void InitializeObjects() override;
    void AddObjects(const std::vector<CHardwareInfo::SLine>& rvecLines);
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    void ApplyJointly(SUnalignedUInt16 uScalar);
    void ApplyToChannels(SUnalignedUInt16 uChanged, const CMixKey* pRow);
    void ApplyJitterBuffer(std::string_view line, unsigned uChannel);
    void ApplyDetections(std::string_view line, unsigned uChannel);
    void ApplyDynamicPayloadInfo(std::string_view line, unsigned uChannel, SUnalignedUInt16 uChanged);
    void ApplyDspStats();

    SLineCaps ReadLineCaps(const CString& rstrLine);
    std::vector<ECompressionAlgorithm> ListCodecs(std::string_view line,
                                                  MiptSetting::SCodec::SUse MiptSetting::SCodec::*pstUse);
    const SLineCaps& GetLineCaps(unsigned uLineId) const; // An unknown line fails an assertion, and can do nothing.
    std::optional<uint32_t> GetOfLine(const SLineSetting& rstSetting, unsigned uLineId); // None for an unknown line.

    CMiptService& m_rService;
    ITelIfService& m_rTelIf;

    CMixOwnerTable_Mipt_DefaultCodecVsBearerCapabilitiesMapping m_bearerMapping;
    CMixOwnerCommand_Mipt_ResetPeriod m_resetPeriod;
    CMediaStatisticsTable m_lastConnections;
    CMediaStatisticsTable m_lastPeriods;

    // Written before anybody has the supplier, so they are read without a lock.
    std::map<unsigned, SLineCaps> m_mapLineCaps;
    bool m_bUnsecureT38WithSrtp = false;
};

} // namespace JxTech
