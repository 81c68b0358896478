#pragma once

#include "CRout/RuleCells.h"
#include "CallManager/ICallManager.h"
#include "Config/Stubs/CVornMixStatusTableStub.h"

namespace JxTech
{

// One status table of the group: rows 1 to N, read each time from the router's rules or the call manager's interfaces.
class CRoutingStatusTable final : private IVornMixTableImplementer, private IVornMixStatusTableImplementer
{
public:
    JxResult Initialize(CVornProvisionSupplier* pSupplier, SUnalignedUInt16 uTable, CCallRouter& rRouter,
                        ICallManager& rCallManager);
    void Uninitialize() { m_stub.Uninitialize(); }

private:
    unsigned CountRows() const;
    CRuleCells ShowRow(unsigned uPosition) const; // Empty when it has gone.
    bool HasRow(const CMixKey& rKey) const;
    JxResult GoTo(uint32_t uRow, CMixKey& rKey, bool& rbEnd) const;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    JxResult GetFirstRowKey(CMixKey& rKey, bool& rbEnd) override { return GoTo(1, rKey, rbEnd); }
    JxResult GetLastRowKey(CMixKey& rKey, bool& rbEnd) override { return GoTo(CountRows(), rKey, rbEnd); }
    JxResult GetNextRowKey(CMixKey& rKey, bool& rbEnd) override;
    JxResult GetPreviousRowKey(CMixKey& rKey, bool& rbEnd) override;
    JxResult GetRowExistence(const CMixKey& rKey, bool& rbExists) override;
    JxResult GetTableSize(unsigned& ruSize) override;

    SUnalignedUInt16 m_uTable = 0;
    CCallRouter* m_pRouter = nullptr;
    ICallManager* m_pCallManager = nullptr;
    CVornMixStatusTableStub m_stub;
};

} // namespace JxTech
