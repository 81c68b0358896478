#pragma once

#include "CRout/RuleCells.h"
#include "CallManager/ICallManager.h"
#include "Config/Stubs/CVornMixNumberedTableStub.h"

namespace JxTech
{

// One status table of the group: rows 1 to N, read each time from the router's rules or the call manager's interfaces.
class CRoutingStatusTable final
{
public:
    JxResult Initialize(CVornProvisionSupplier* pSupplier, SUnalignedUInt16 uTable, CCallRouter& rRouter,
                        ICallManager& rCallManager);
    void Uninitialize() { m_stub.Uninitialize(); }

private:
    unsigned CountRows() const;
    CRuleCells ShowRow(unsigned uPosition) const; // Empty when it has gone.

    SUnalignedUInt16 m_uTable = 0;
    CCallRouter* m_pRouter = nullptr;
    ICallManager* m_pCallManager = nullptr;
    CVornMixNumberedTableStub m_stub;
};

} // namespace JxTech
