#pragma once

#include "ApaSip/CHardwareInfo.h"
#include "Config/CVornProvisionSupplier.h"
#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/Isdn.h"
#include "IsdnInterface/IsdnEnvironment.h"

#include <map>

namespace JxTech
{

class CEpAdmService;
class CIsdnService;

// The settings of the ISDN lines, their ports, and the states of their links and channels. A changed setting takes
// effect at the next start of the service.
class CIsdnProvisionSupplier final : public CVornProvisionSupplier,
                                     public IIsdnInterfaceProvision,
                                     private IVornMixTableImplementer,
                                     private IVornMixScalarImplementer
{
public:
    // "1-15,17,20-30", rising, from 1 on. After a failure the list is empty.
    static JxResult ParseList(std::string_view text, unsigned uHighest, std::vector<unsigned>& rvecNumbers);

    // uEndpoints: how many the line engine has. Channels beyond them have no DSP, and are left out.
    CIsdnProvisionSupplier(CIsdnService& rService, CEpAdmService& rEpAdm, unsigned uEndpoints);
    ~CIsdnProvisionSupplier() override { StopObjects(); }

    void ActivateLine(unsigned uLineId, bool bOn);

    std::vector<CIsdnInterfaceConfig> GetInterfaceConfigs() override;
    CCallInterfaceId GetCallInterfaceId(unsigned uLineId) override;
    std::vector<SBearerChannelInfo> GetBearerChannelInfos(unsigned uLineId) override;
    EAllocation GetChannelAllocationStrategy(unsigned uLineId) override;
    void SetBChannelState(unsigned uLineId, unsigned uBChannel, EBChanState eState) override;
    void SetSignalingState(unsigned uLineId, bool bUp) override;
    void SetPhysicalLinkState(unsigned uLineId, bool bUp) override;
    bool IsLineFramingUp(unsigned uLineId) override;
    unsigned AddStateChangeObserver(IIsdnStateChangeObserver* pObserver) override;
    void RemoveStateChangeObserver(unsigned uHandle) override;
    bool ApplyDeviceConfig(const CIsdnInterfaceConfig& rConfig) override;
    bool SaveDeviceConfig(const CIsdnInterfaceConfig& rConfig) override;

private:
    static constexpr unsigned uHIGHEST_CHANNEL = 30;
    static constexpr unsigned uHIGHEST_CAUSE = 127;

    class CLineRows;
    using TLinks = std::map<CString, bool>; // Whether they are up, by line.

    void InitializeObjects() override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    JxResult ValidateChannelRange(CMixValue& rNew, bool bCorrect) const;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering, bool,
                            CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }
    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    static CString NameChannel(const CString& rstrLine, unsigned uBChannel)
    {
        return rstrLine + '/' + std::to_string(uBChannel).c_str();
    }
    bool IsLinkMonitored(unsigned uLineId);
    bool SetLink(TLinks& rmapLinks, unsigned uLineId, bool bUp,
                 void (IIsdnStateChangeObserver::*pfnTell)(unsigned, bool)); // Whether it is news.

    CIsdnService& m_rService;
    CEpAdmService& m_rEpAdm;
    const unsigned m_uEndpoints;
    uint32_t m_uMaxChannels = 0; // That a range may span; 0: any number.

    CMixOwnerTable_Isdn_PrimaryRateInterface m_pri;
    CMixOwnerTable_Isdn_PrimaryRateInterfaceInterop m_priInterop;
    CMixOwnerTable_Isdn_BasicRateInterface m_bri;
    CMixOwnerTable_Isdn_BasicRateInterfaceInterop m_briInterop;
    CMixOwnerTable_Isdn_SignalingChannel m_signaling;
    CMixOwnerTable_Isdn_SignalingChannelInterop m_signalingInterop;
    CMixOwnerTable_Isdn_PhysicalLink m_physicalLink;
    CMixOwnerCommand_Isdn_AutoConfigure m_autoConfigure;
    CMixOwnerCommand_Isdn_CancelAutoConfigure m_cancelAutoConfigure;
    CVornMixScalarStub m_autoConfigureStatus;
    CVornMixScalarStub m_lastAutoConfigureResult;
    CVornMixTableStub m_bearerChannelInfo;
    CVornMixTableStub m_signalingChannelInfo;
    CVornMixTableStub m_physicalLinkInfo;

    CMutex m_mutexStatus; // Of its own: a call never waits for a configuration request.
    TLinks m_mapPhysical;
    TLinks m_mapSignaling;
    std::map<CString, EBChanState> m_mapChannels;
    std::vector<IIsdnStateChangeObserver*> m_vecpObservers; // By handle; a free place is null.
};

} // namespace JxTech
