#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "Eth/IEthProvision.h"
#include "GeneratedDefs/Eth.h"

namespace JxTech
{

class CEthService;

// The group "Eth". Links and ports have a row each; a VLAN's row is there exactly while its link is.
class CEthProvisionSupplier final : public CVornProvisionSupplier,
                                    public IEthProvision,
                                    private IVornMixTableImplementer
{
public:
    explicit CEthProvisionSupplier(CEthService& rService) : m_rService(rService) {}

    void ExecutePartialReset() override;
    void AddLinkStatusRow(const CString& rstrLink) override;
    void DeleteLinkStatusRow(const CString& rstrLink) override;
    E8021XMode GetLink8021XMode(const CString& rstrLink) const override;
    CString GetLinkEapUsername(const CString& rstrLink) const override;
    uint32_t GetLinkMtu(const CString& rstrLink) const override;
    IEthCtrl::ESpeed GetPortSpeed(const CString& rstrPort) const override;

private:
    void InitializeObjects() override;
    void OnPartialReset() override { ExecutePartialReset(); }
    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override;
    JxResult ValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                  CVornConfigRequestInfo& rReply) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    void ApplyRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo& rReply) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool bRegistering,
                              bool, CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }
    JxResult GetLinkStatus(const CString& rstrLink, SUnalignedUInt16 uColumnar, CMixValue& rValue) const;

    CEthService& m_rService;
    CMixOwnerTable_Eth_Links m_links;
    CVornMixTableStub m_mixLinkStatus;
    CVornMixTableStub m_mixPortsStatus;
    CMixOwnerTable_Eth_Ports m_ports;
    CMixOwnerTable_Eth_Vlan m_vlans;
    CMixOwnerTable_Eth_Eap m_eap;
    CMixOwnerCommand_Eth_AddVlan m_addVlan;
};

} // namespace JxTech
