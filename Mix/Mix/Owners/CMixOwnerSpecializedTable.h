#pragma once

#include "Mix/Owners/CMixOwnerTable.h"

// Tables with a row status, as SNMP managers use them: a row is made by setting its status to one of the creating
// values, and deleted by setting it to eROW_DESTROY.
namespace JxTech
{

enum EMixRowStatus : int32_t
{
    eROW_NONE = 0,
    eROW_CREATE_AND_GO = 4,
    eROW_CREATE_AND_WAIT = 5,
    eROW_DESTROY = 6
};

// Refuses to create a row that is there, and deletes one that is to be destroyed.
class CMixOwnerSpecializedTableBase : public CMixOwnerTableBase
{
public:
    explicit CMixOwnerSpecializedTableBase(SUnalignedUInt16 uStatusColumnar) : m_uStatusColumnar(uStatusColumnar) {}

    JxResult SetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, const CMixValue* pValue,
                      bool bNotify, bool bRegistering, bool bValidateOnly, void* pInfo) override;

private:
    const SUnalignedUInt16 m_uStatusColumnar;
};

// Refuses changes of the row while it is being created. The guard is off until both cells are set.
class CMixOwnerSpecializedRowBase : public CMixOwnerRowBase
{
public:
    using CMixOwnerRowBase::CMixOwnerRowBase;

    JxResult SetValue(SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                      bool bValidateOnly, void* pInfo) override;

protected:
    // Cells of the row itself.
    void SetGuard(const CMixOwnerColumnarBase* pAction, const CMixOwnerColumnarBase* pStatus)
    {
        m_pAction = pAction;
        m_pStatus = pStatus;
    }

private:
    const CMixOwnerColumnarBase* m_pAction = nullptr;
    const CMixOwnerColumnarBase* m_pStatus = nullptr;
};

} // namespace JxTech
