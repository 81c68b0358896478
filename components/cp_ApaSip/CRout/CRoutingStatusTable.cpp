/*
 * Serves one numbered status table on demand. The stub asks for the row count and then for single
 * rows; both come from the call manager for the interface table and from the locked router's rules
 * for other tables, with nothing cached between them.
 */
#include "CRout/CRoutingStatusTable.h"

#include "GeneratedDefs/CRout.h"

namespace JxTech
{

JxResult CRoutingStatusTable::Initialize(CVornProvisionSupplier* pSupplier, SUnalignedUInt16 uTable,
                                         CCallRouter& rRouter, ICallManager& rCallManager)
{
    // These are set before the stub gets its callbacks, which capture this and read them.
    m_uTable = uTable;
    m_pRouter = &rRouter;
    m_pCallManager = &rCallManager;
    return m_stub.Initialize(
        pSupplier, uTable, [this] { return CountRows(); },
        [this](size_t u) { return ShowRow(static_cast<unsigned>(u)); });
}

unsigned CRoutingStatusTable::CountRows() const
{
    if (m_uTable == MixObject::CRoutInterfaceStatus)
    {
        return m_pCallManager->GetNumberOfInterfaces();
    }
    const CCallRouterLock router(m_pRouter);
    return CountRules(router->GetRules(), m_uTable);
}

CRuleCells CRoutingStatusTable::ShowRow(unsigned uPosition) const
{
    if (m_uTable == MixObject::CRoutInterfaceStatus)
    {
        const std::vector<CCallInterfaceId> vecIds = m_pCallManager->GetInterfaceIds();
        CRuleCells cells;
        // The interfaces may have changed since they were counted.
        if (uPosition < vecIds.size())
        {
            cells.emplace_back().SetString(vecIds[uPosition].ToString());
        }
        return cells;
    }
    const CCallRouterLock router(m_pRouter);
    return ShowRule(router->GetRules(), m_uTable, uPosition);
}

} // namespace JxTech
