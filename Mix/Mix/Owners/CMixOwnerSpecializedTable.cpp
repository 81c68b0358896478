/*
 * Adds row status rules to the general table. The table part refuses to create a row that already
 * has a status and turns eROW_DESTROY into a deletion; other changes go on to the base class and
 * from there to the row, whose guard can still refuse them.
 */
#include "Mix/Owners/CMixOwnerSpecializedTable.h"

#include <cstdio>

namespace JxTech
{

namespace
{

bool IsCreating(int32_t nStatus)
{
    return nStatus == eROW_CREATE_AND_GO || nStatus == eROW_CREATE_AND_WAIT;
}

} // namespace

JxResult CMixOwnerSpecializedTableBase::SetValue(SUnalignedUInt16 uTable, const CMixKey* pKey,
                                                 SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify,
                                                 bool bRegistering, bool bValidateOnly, void* pInfo)
{
    if (uColumnar != m_uStatusColumnar)
    {
        return CMixOwnerTableBase::SetValue(uTable, pKey, uColumnar, pValue, bNotify, bRegistering, bValidateOnly,
                                            pInfo);
    }

    const int32_t nWanted = pValue->GetInt32();
    CMixValue status;
    // GetRow comes first because GetValue may insert a missing row. With a stored status of 4, a
    // request for 4 or 5 is refused; with 0 it goes on.
    if (GetRow(pKey) != nullptr && JX_ASSERT(JxSucceeded(GetValue(uTable, pKey, uColumnar, false, pInfo, &status))) &&
        status.GetInt32() != eROW_NONE && IsCreating(nWanted))
    {
        std::printf("Rejecting the Set, row = %i\n", status.GetInt32());
        return resFE_MIX_DUPLICATE_ROW;
    }

    // A new row has no status, whatever was stored or is its default.
    CMixValue none;
    none.SetInt32(eROW_NONE);
    const JxResult res = CMixOwnerTableBase::SetValue(uTable, pKey, uColumnar, bRegistering ? &none : pValue, bNotify,
                                                      bRegistering, bValidateOnly, pInfo);
    // The status is set first, so the validator can refuse it before the row is deleted.
    return JxSucceeded(res) && nWanted == eROW_DESTROY ? DeleteRow(uTable, pKey, bNotify, bValidateOnly, pInfo) : res;
}

JxResult CMixOwnerSpecializedRowBase::SetValue(SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify,
                                               bool bRegistering, bool bValidateOnly, void* pInfo)
{
    if (m_pAction != nullptr && m_pStatus != nullptr)
    {
        CMixValue status;
        const JxResult res = m_pStatus->GetValue(m_pStatus->GetColumnarObjectIndex(), false, pInfo, &status);
        if (JxFailed(res))
        {
            return res;
        }
        const bool bCreating = IsCreating(status.GetInt32());
        const bool bSetsStatus = uColumnar == m_pStatus->GetColumnarObjectIndex();
        const bool bDestroys = uColumnar == m_pAction->GetColumnarObjectIndex() && pValue->GetInt32() == eROW_DESTROY;
        // Status 5 blocks every cell. Status 4 blocks only the status cell and a destroying
        // action. Otherwise only setting the status to 4 or 5 is refused. GetInt32 is called on
        // pValue just for these two cells, as others may hold another type.
        if (status.GetInt32() == eROW_CREATE_AND_WAIT || (bDestroys && bCreating) ||
            (bSetsStatus && (bCreating || IsCreating(pValue->GetInt32()))))
        {
            return resFE_MIX_WRITE_FORBIDDEN;
        }
    }
    return CMixOwnerRowBase::SetValue(uColumnar, pValue, bNotify, bRegistering, bValidateOnly, pInfo);
}

} // namespace JxTech
