#pragma once

#include "Config/Stubs/CVornMixScalarStub.h"
#include "GeneratedDefs/Cwmp.h"

namespace JxTech
{

class CCwmpService;

// The group "Cwmp".
//
// The setters are the server's own: they need neither rights nor a restart. They refuse, with false, whatever the next
// start would refuse.
class CCwmpProvisionSupplier final : public CVornProvisionSupplier, private IVornMixScalarImplementer
{
public:
    explicit CCwmpProvisionSupplier(CCwmpService& rService) : m_rService(rService) {}

    bool IsDeviceRootElement() const { return m_bDeviceRoot; } // As at the start.
    bool IsTr104Enabled() const { return m_tr104Enable.Get(); }
    bool IsParameterTypeValidationStrict() const { return m_typeValidation.Get() == m_typeValidation.eStrict; }
    bool IsUnauthenticatedUdpConnectionRequestAllowed() const { return m_allowUnauthenticated.Get(); }
    uint16_t GetListeningPort() const { return static_cast<uint16_t>(m_listeningPort.Get()); }
    CString GetHiddenManufacturer() const { return m_manufacturer.Get(); }
    CString GetTr106LanNetworkInterface() const { return m_lanNetworkInterface.Get(); }

    bool IsAcsUrlFromDhcp() const { return m_urlSource.Get() == m_urlSource.eDhcp; }
    CString GetAcsStaticUrl() const { return m_staticUrl.Get(); }
    bool SetAcsStaticUrl(const CString& rstrUrl); // Chooses the source too: DHCP for an empty one.
    CString GetUsername() const { return m_username.Get(); }
    bool SetUsername(const CString& rstrName);
    CString GetPassword() const { return m_password.Get(); }
    bool SetPassword(const CString& rstrPassword);

    bool IsPeriodicInformEnabled() const { return m_informEnable.Get(); }
    bool SetPeriodicInformEnable(bool bEnable);
    uint32_t GetPeriodicInformInterval() const { return m_informInterval.Get(); }
    bool SetPeriodicInformInterval(uint32_t uSeconds);
    CString GetPeriodicInformTime() const { return m_informTime.Get(); }
    bool SetPeriodicInformTime(const CString& rstrTime);

    bool IsTr111StunEnabled() const { return m_stunEnable.Get(); }
    bool SetTr111StunEnable(bool bEnable);
    CString GetTr111StunHost() const; // Unless one is set, that of the auto-configuration server.
    bool SetTr111StunHost(const CString& rstrHost);
    uint32_t GetTr111StunPort() const;
    bool SetTr111StunPort(uint32_t uPort);
    uint32_t GetTr111StunKeepAlivePeriod() const; // 0 when there is none.
    bool SetTr111StunKeepAlivePeriod(uint32_t uSeconds);
    CString GetTr111StunUsername() const { return m_stunUsername.Get(); }
    bool SetTr111StunUsername(const CString& rstrName);

private:
    void InitializeObjects() override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;

    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering, bool,
                            CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

    CCwmpService& m_rService;
    bool m_bDeviceRoot = true;
    CMixOwnerScalar_Cwmp_RootElement m_rootElement;
    CMixOwnerScalar_Cwmp_ListeningPort m_listeningPort;
    CMixOwnerScalar_Cwmp_AcsUrlConfigSource m_urlSource;
    CMixOwnerScalar_Cwmp_AcsStaticUrl m_staticUrl;
    CMixOwnerScalar_Cwmp_PeriodicInformEnable m_informEnable;
    CMixOwnerScalar_Cwmp_PeriodicInformInterval m_informInterval;
    CMixOwnerScalar_Cwmp_PeriodicInformTime m_informTime;
    CMixOwnerScalar_Cwmp_Username m_username;
    CMixOwnerScalar_Cwmp_Password m_password;
    CMixOwnerScalar_Cwmp_HiddenManufacturer m_manufacturer;
    CMixOwnerScalar_Cwmp_Tr104Enable m_tr104Enable;
    CMixOwnerScalar_Cwmp_Tr106LanNetworkInterface m_lanNetworkInterface;
    CMixOwnerScalar_Cwmp_Tr111StunEnable m_stunEnable;
    CVornMixScalarStub m_natDetected;
    CMixOwnerScalar_Cwmp_Tr111StunServerHost m_stunServer;
    CMixOwnerScalar_Cwmp_Tr111StunKeepAlivePeriod m_stunKeepAlive;
    CMixOwnerScalar_Cwmp_Tr111StunUsername m_stunUsername;
    CMixOwnerScalar_Cwmp_InteropAllowUnauthenticatedUDPConnectionRequests m_allowUnauthenticated;
    CMixOwnerScalar_Cwmp_InteropParameterTypeValidation m_typeValidation;
};

} // namespace JxTech
