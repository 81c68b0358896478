#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "cp_Dhcp/CDhcpOptions.h"

namespace JxTech
{

class CDhcpService;

// The group "Dhcp". Each subnet has a row in the tables of each option, and in the statistics.
class CDhcpProvisionSupplier final : public CVornProvisionSupplier,
                                     public IDhcpProvision,
                                     private IVornMixTableImplementer
{
public:
    explicit CDhcpProvisionSupplier(CDhcpService& rService) : m_rService(rService) {}

    CVector<CString> GetSubnetNames() const override;
    std::vector<SDhcpStaticLease> GetStaticLeases() const override;
    bool IsSubnetEnabled(const CString& rstrSubnet) const override;
    CSocketAddr GetSubnetStartAddress(const CString& rstrSubnet) const override;
    CSocketAddr GetSubnetEndAddress(const CString& rstrSubnet) const override;
    CString GetAutomaticConfigurationInterface(const CString& rstrSubnet) const override;
    EConfigStatus GetSubnetConfigStatus(const CString& rstrSubnet) const override;
    void SetSubnetConfigStatus(const CString& rstrSubnet, EConfigStatus eStatus) override;
    bool IsOptionEnabled(const CString& rstrSubnet, EDhcpOption eOption) const override
    {
        return m_options.IsEnabled(rstrSubnet, eOption);
    }
    bool IsOptionLearned(const CString& rstrSubnet, EDhcpOption eOption) const override
    {
        return m_options.IsLearned(rstrSubnet, eOption);
    }
    CVector<CString> GetOptionValues(const CString& rstrSubnet, EDhcpOption eOption) override
    {
        return m_options.GetValues(rstrSubnet, eOption, GetAutomaticConfigurationInterface(rstrSubnet));
    }
    void AddAssignedLease(const CString& rstrAddress, const CMac& rMac) override;
    void RemoveAssignedLease(const CString& rstrAddress) override;

private:
    void InitializeObjects() override;
    void FollowSubnets(); // Gives the other tables the rows of the subnets.

    JxResult ValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                  CVornConfigRequestInfo& rReply) override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    JxResult Refuse(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstWhy, CVornMsgArguments arguments = {},
                    JxResult res = resFE_MIX_VALUE_OUT_OF_RANGE);

    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    void ApplySubnet(const CString& rstrSubnet, SUnalignedUInt16 uColumnar);

    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    JxResult AddSubnet(const CString& rstrSubnet, const CString& rstrStart, const CString& rstrEnd,
                       CVornConfigRequestInfo& rReply);
    JxResult AddStaticLease(const CString& rstrMac, const CString& rstrAddress, CVornConfigRequestInfo& rReply);
    JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest, CVornConfigRequestInfo& rReply) override;

    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override;
    bool MayExport(const CVornConfigCommandId& rLine) override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }
    JxResult GetOptionInfo(const CString& rstrSubnet, SUnalignedUInt16 uColumnar, CMixValue& rValue);
    void GetLeaseInfo(const CSocketAddr& rAddress, SUnalignedUInt16 uColumnar, CMixValue& rValue) const;

    CDhcpService& m_rService;
    CMixOwnerTable_Dhcp_Subnets m_subnets;
    CDhcpOptions m_options;
    CMixOwnerTable_Dhcp_StaticLeases m_staticLeases;
    CVornMixTableStub m_aOptionsInfo[eDHCP_OPTION_COUNT];
    CVornMixTableStub m_subnetsStats;
    CVornMixTableStub m_assignedLeases;
    CMixOwnerCommand_Dhcp_AddSubnet m_addSubnet;
    CMixOwnerCommand_Dhcp_AddStaticLease m_addStaticLease;
};

} // namespace JxTech
