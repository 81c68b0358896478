#pragma once

#include "Mix/IMixOwner.h"
#include "Mix/Owners/CMixOwnerCommand.h"

// One operation on a service's object, on its way from the manager to the owner. A request lives on the manager's
// stack, owns nothing, and runs at most once, on the thread that made it.
namespace JxTech
{

struct CMixRequest
{
    SUnalignedUInt16 m_uObject; // The scalar, table or command that is asked.
    bool m_bValidateOnly;
    void* m_pInfo;
};

struct CMixScalarRequest : CMixRequest
{
    CMixOwnerScalar* m_pOwned;

    CMixOwnerScalar* GetScalar() const { return m_pOwned; }
};

struct CMixTableRequest : CMixRequest
{
    CMixOwnerTable* m_pOwned;

    CMixOwnerTable* GetTable() const { return m_pOwned; }
};

struct CMixCommandRequest : CMixRequest
{
    CMixOwnerCommand* m_pOwned;

    CMixOwnerCommand* GetCommand() const { return m_pOwned; }
};

struct CMixGetScalarRequest : CMixScalarRequest
{
    CMixValue* m_pValue;

    JxResult Execute() const { return m_pOwned->GetValue(m_uObject, m_bValidateOnly, m_pInfo, m_pValue); }
};

struct CMixGetScalarPropertyRequest : CMixScalarRequest
{
    uint16_t m_uProperty;
    CMixValue* m_pValue;

    JxResult Execute() const
    {
        return m_pOwned->GetProperty(m_uObject, m_uProperty, m_bValidateOnly, m_pInfo, m_pValue);
    }
};

struct CMixSetScalarRequest : CMixScalarRequest
{
    const CMixValue* m_pValue;
    bool m_bNotify;
    bool m_bRegistering;

    JxResult Execute() const
    {
        return m_pOwned->SetValue(m_uObject, m_pValue, m_bNotify, m_bRegistering, m_bValidateOnly, m_pInfo);
    }
};

struct CMixGetColumnarRequest : CMixTableRequest
{
    const CMixKey* m_pKey;
    SUnalignedUInt16 m_uColumnar;
    CMixValue* m_pValue;

    JxResult Execute() const
    {
        return m_pOwned->GetValue(m_uObject, m_pKey, m_uColumnar, m_bValidateOnly, m_pInfo, m_pValue);
    }
};

struct CMixGetColumnarPropertyRequest : CMixTableRequest
{
    const CMixKey* m_pKey;
    SUnalignedUInt16 m_uColumnar;
    uint16_t m_uProperty;
    CMixValue* m_pValue;

    JxResult Execute() const
    {
        return m_pOwned->GetProperty(m_uObject, m_pKey, m_uColumnar, m_uProperty, m_bValidateOnly, m_pInfo, m_pValue);
    }
};

struct CMixSetColumnarRequest : CMixTableRequest
{
    const CMixKey* m_pKey;
    SUnalignedUInt16 m_uColumnar;
    const CMixValue* m_pValue;
    bool m_bNotify;
    bool m_bRegistering;

    JxResult Execute() const
    {
        return m_pOwned->SetValue(m_uObject, m_pKey, m_uColumnar, m_pValue, m_bNotify, m_bRegistering, m_bValidateOnly,
                                  m_pInfo);
    }
};

struct CMixDeleteAllRowsRequest : CMixTableRequest
{
    bool m_bNotify;

    JxResult Execute() const { return m_pOwned->DeleteAllRows(m_uObject, m_bNotify, m_bValidateOnly, m_pInfo); }
};

struct CMixDeleteRowRequest : CMixTableRequest
{
    const CMixKey* m_pKey;
    bool m_bNotify;

    JxResult Execute() const { return m_pOwned->DeleteRow(m_uObject, m_pKey, m_bNotify, m_bValidateOnly, m_pInfo); }
};

struct CMixInsertRowRequest : CMixTableRequest
{
    const CMixKey* m_pKey;
    bool m_bNotify;
    bool m_bRegistering;

    JxResult Execute() const
    {
        return m_pOwned->InsertRow(m_uObject, m_pKey, m_bNotify, m_bRegistering, m_bValidateOnly, m_pInfo);
    }
};

struct CMixGetFirstRowRequest : CMixTableRequest
{
    CMixKey* m_pKey;
    bool* m_pbEnd;

    JxResult Execute() const { return m_pOwned->GetFirstRow(m_uObject, m_bValidateOnly, m_pInfo, m_pKey, m_pbEnd); }
};

struct CMixGetLastRowRequest : CMixTableRequest
{
    CMixKey* m_pKey;
    bool* m_pbEnd;

    JxResult Execute() const { return m_pOwned->GetLastRow(m_uObject, m_bValidateOnly, m_pInfo, m_pKey, m_pbEnd); }
};

struct CMixGetNextRowRequest : CMixTableRequest
{
    CMixKey* m_pKey;
    bool* m_pbEnd;

    JxResult Execute() const { return m_pOwned->GetNextRow(m_uObject, m_bValidateOnly, m_pInfo, m_pKey, m_pbEnd); }
};

struct CMixGetPreviousRowRequest : CMixTableRequest
{
    CMixKey* m_pKey;
    bool* m_pbEnd;

    JxResult Execute() const { return m_pOwned->GetPreviousRow(m_uObject, m_bValidateOnly, m_pInfo, m_pKey, m_pbEnd); }
};

struct CMixGetRowExistenceRequest : CMixTableRequest
{
    const CMixKey* m_pKey;
    bool* m_pbExists;

    JxResult Execute() const
    {
        return m_pOwned->GetRowExistence(m_uObject, m_pKey, m_bValidateOnly, m_pInfo, m_pbExists);
    }
};

struct CMixGetTableSizeRequest : CMixTableRequest
{
    unsigned* m_puSize;

    JxResult Execute() const { return m_pOwned->GetTableSize(m_uObject, m_bValidateOnly, m_pInfo, m_puSize); }
};

struct CMixExecuteCommandRequest : CMixCommandRequest
{
    const CMixValue* m_pArguments;

    JxResult Execute() const { return m_pOwned->Execute(m_uObject, *m_pArguments, m_bValidateOnly, m_pInfo); }
};

} // namespace JxTech
