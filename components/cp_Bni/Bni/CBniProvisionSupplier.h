#pragma once

#include "Bni/CBniStatusTables.h"
#include "Bni/IBniProvision.h"
#include "Config/Stubs/CVornMixScalarStub.h"
#include "GeneratedDefs/Bni.h"

namespace JxTech
{

// The group "Bni". Each row of "NetworkInterfaces" is an interface of the service; the row "Rescue" is always there,
// as the way back into the unit that a partial reset opens.
class CBniProvisionSupplier final : public CVornProvisionSupplier,
                                    public IBniProvision,
                                    private IVornMixScalarImplementer
{
public:
    explicit CBniProvisionSupplier(CBniService& rService) : m_rService(rService) {}

    void OnPartialReset() override;
    bool AcceptsIpv6Redirects() const;
    void LinkAdded(const CString& rstrLink);
    void LinkRemoved(const CString& rstrLink);

    CString GetNetworkLinkName(const CString& rstrName) const override;
    EConnType GetConnectionType(const CString& rstrName) const override;
    SPrefixedAddress GetStaticIpAddr(const CString& rstrName) const override;
    CString GetStaticDefaultRouter(const CString& rstrName) const override;
    bool IsNetworkActivated(const CString& rstrName) const override;
    uint32_t GetNetworkPriority(const CString& rstrName) const override;
    CDhcpClient::EIdentifier GetDhcpClientIdentifierPresentation() const override;
    bool IsDhcpClientClasslessStaticRouteRequested() const override;
    bool IsDhcpClientDuplicateIpAddressDetectionEnabled() const override { return m_duplicateDetection.Get() != 0; }
    CString GetPppServiceName() const override { return m_pppServiceName.Get(); }
    CString GetPppIdentity() const override { return m_pppIdentity.Get(); }
    CString GetPppSecret() const override { return m_pppSecret.Get(); }
    CPppDaemon::EAuthentication GetPppAuthenticationProtocol() const override;
    uint32_t GetPppRetryInterval() const override { return m_pppRetryInterval.Get(); }
    void NetworkAdded(const CString& rstrNetwork) override;
    void NetworkRemoved(const CString& rstrNetwork) override;
    void SetDefaultRouterStatus(const CString& rstrName, const CString& rstrRouter) override;

private:
    using CRow = CMixOwnerRow_Bni_NetworkInterfaces;

    // What of a row the limits on dynamic interfaces are about.
    struct SConnection
    {
        explicit SConnection(const CRow& rRow);

        bool m_bEnabled;
        EConnType m_eType;
        CString m_strLink;
    };

    void InitializeObjects() override;
    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    JxResult ValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                  CVornConfigRequestInfo& rReply) override;
    JxResult ValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo& rReply) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    void ApplyRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, bool bInitializing,
                           CVornConfigRequestInfo& rReply) override;
    void ApplyRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo& rReply) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest, CVornConfigRequestInfo& rReply) override;

    // The vendor class is for the profile to set, and for nobody to read.
    JxResult GetScalarValue(SUnalignedUInt16, CMixValue&) override { return resFE_MIX_ROW_NOT_FOUND; }
    JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                            CVornConfigRequestInfo* pReply) override;

    CVector<CString> GetNames() const;
    JxResult Refuse(JxResult res, CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage,
                    CVornMsgArguments arguments = {});
    // These only warn, or tell of an error: the change is made all the same.
    void CheckDynamicConnectionLimits(const CRow& rRow, SUnalignedUInt16 uColumnar, const CMixValue& rNew,
                                      CVornConfigRequestInfo& rReply);
    void CheckStaticAddress(const CRow& rRow, CVornConfigRequestInfo& rReply);
    void DisableAllNetworks();

    // Of "LINK_LIST eth0 eth5" the first link that is there; any other value as it is.
    static CString ResolveLinkName(const CString& rstrValue, const std::function<bool(const CString&)>& isThere);
    void CreateRescueNetwork();
    void UpdateRescueNetwork(CRow& rRescue);
    void RepairNetworkInterfaceNames();
    void Rename(const CString& rstrOld, const CString& rstrNew);
    CString MakeUniqueNetworkInterfaceName(const CString& rstrName) const;

    CBniService& m_rService;

    CMixOwnerScalar_Bni_DhcpClientIdentifierPresentation m_identifierPresentation;
    CMixOwnerScalar_Bni_DhcpClientDuplicateIpAddressDetectionEnable m_duplicateDetection;
    CMixOwnerScalar_Bni_DhcpClientClasslessStaticRouteOption m_classlessRoutes;
    CMixOwnerScalar_Bni_PppServiceName m_pppServiceName;
    CMixOwnerScalar_Bni_PppRetryInterval m_pppRetryInterval;
    CMixOwnerScalar_Bni_PppAuthenticationProtocol m_pppAuthentication;
    CMixOwnerScalar_Bni_PppIdentity m_pppIdentity;
    CMixOwnerScalar_Bni_PppSecret m_pppSecret;
    CMixOwnerScalar_Bni_IcmpRedirect m_icmpRedirect;
    CMixOwnerTable_Bni_NetworkInterfaces m_interfaces;
    CMixOwnerCommand_Bni_AddNetwork m_addNetwork;
    CMixOwnerCommand_Bni_DisableAllNetworks m_disableAllNetworks;

    CNetworkStatusTable m_networkStatus{m_rService};
    CVornMixTableStub m_networkStatusRows;
    CLinkStatisticsTable m_linkStatistics;
    CVornMixTableStub m_linkStatisticsRows;

    CMixOwnerScalar_Bni_HiddenRescueLinkName m_rescueLinkName;
    CMixOwnerScalar_Bni_HiddenRescueConnectionType m_rescueConnectionType;
    CMixOwnerScalar_Bni_HiddenRescueStaticIpAddr m_rescueStaticIpAddr;
    CMixOwnerScalar_Bni_HiddenRescuePriority m_rescuePriority;
    CMixOwnerScalar_Bni_HiddenMaximumDhcpConnections m_maximumDhcp;
    CMixOwnerScalar_Bni_HiddenMaximumPppConnections m_maximumPpp;
    CMixOwnerScalar_Bni_HiddenMaximumDynamicConnections m_maximumDynamic;
    CVornMixScalarStub m_vendorClass;
};

} // namespace JxTech
