#pragma once

#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/Hoc.h"
#include "cp_Hoc/IHocProvision.h"

namespace JxTech
{

class CHocService;

// The group "Hoc". Every change is in force at once; the status is read from the system each time.
class CHocProvisionSupplier final : public CVornProvisionSupplier,
                                    public IHocProvision,
                                    private IVornMixTableImplementer,
                                    private IVornMixScalarImplementer
{
public:
    explicit CHocProvisionSupplier(CHocService& rService) : m_rService(rService) {}

    CString GetManagementInterface() const override { return m_managementInterface.Get(); }
    CString GetAutomaticConfigurationInterface(uint8_t uFamily) const override;
    CString GetHostName() const override { return m_hostName.Get(); }
    CString GetHttpUaHeaderFormat() const override { return m_httpUaHeaderFormat.Get(); }
    EConfigSource GetDomainNameConfigSource() const override { return ToSource(m_domainNameConfigSource.Get()); }
    CString GetStaticDomainName() const override { return m_staticDomainName.Get(); }
    EConfigSource GetSntpConfigSource() const override { return ToSource(m_sntpConfigSource.Get()); }
    CFqdn GetStaticSntpServer() const override;
    uint32_t GetSntpSynchronizationPeriod() const override { return m_sntpSynchronizationPeriod.Get(); }
    uint32_t GetSntpSynchronizationPeriodOnError() const override { return m_sntpSynchronizationPeriodOnError.Get(); }
    CString GetStaticTimeZone() const override { return m_staticTimeZone.Get(); }
    EConfigSource GetDefaultRouterConfigSource(uint8_t uFamily) const override;
    CSocketAddr GetStaticDefaultRouter(uint8_t uFamily) const override;
    EConfigSource GetDnsServersConfigSource() const override { return ToSource(m_dnsServersConfigSource.Get()); }
    CVector<CSocketAddr> GetStaticDnsServers() const override;

private:
    static EConfigSource ToSource(int32_t nSetting);

    void InitializeObjects() override;
    void OnPartialReset() override;
    bool MayExport(const CVornConfigCommandId& rLine) override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateHostName(CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bStored);
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyChange(SUnalignedUInt16 uScalar, const CString& rstrNew);
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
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
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool bRegistering,
                              bool, CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

    CHocService& m_rService;
    CMixOwnerScalar_Hoc_StaticTimeZone m_staticTimeZone;
    CMixOwnerScalar_Hoc_ManagementInterface m_managementInterface;
    CMixOwnerScalar_Hoc_AutomaticConfigurationInterface m_automaticConfigurationInterface;
    CMixOwnerScalar_Hoc_Ipv6AutomaticConfigurationInterface m_ipv6AutomaticConfigurationInterface;
    CMixOwnerScalar_Hoc_HostName m_hostName;
    CMixOwnerScalar_Hoc_DomainNameConfigSource m_domainNameConfigSource;
    CMixOwnerScalar_Hoc_StaticDomainName m_staticDomainName;
    CMixOwnerScalar_Hoc_SntpConfigSource m_sntpConfigSource;
    CMixOwnerScalar_Hoc_SntpSynchronizationPeriod m_sntpSynchronizationPeriod;
    CMixOwnerScalar_Hoc_SntpSynchronizationPeriodOnError m_sntpSynchronizationPeriodOnError;
    CMixOwnerScalar_Hoc_StaticSntpServerHost m_staticSntpServerHost;
    CMixOwnerScalar_Hoc_DefaultRouterConfigSource m_defaultRouterConfigSource;
    CMixOwnerScalar_Hoc_DefaultIpv6RouterConfigSource m_defaultIpv6RouterConfigSource;
    CMixOwnerScalar_Hoc_StaticDefaultRouter m_staticDefaultRouter;
    CMixOwnerScalar_Hoc_StaticDefaultIpv6Router m_staticDefaultIpv6Router;
    CMixOwnerScalar_Hoc_DnsServersConfigSource m_dnsServersConfigSource;
    CMixOwnerTable_Hoc_StaticDnsServers m_staticDnsServers;
    CMixOwnerScalar_Hoc_SystemContact m_systemContact;
    CMixOwnerScalar_Hoc_SystemName m_systemName;
    CMixOwnerScalar_Hoc_SystemLocation m_systemLocation;
    CMixOwnerScalar_Hoc_HttpUaHeaderFormat m_httpUaHeaderFormat;
    CMixOwnerCommand_Hoc_ClearDnsCache m_clearDnsCache;
    CMixOwnerScalar_Hoc_HiddenRescueManagementInterface m_hiddenRescueManagementInterface;
    CVornMixScalarStub m_aStatus[6];
    CVornMixTableStub m_dnsServersInfo;
};

} // namespace JxTech
