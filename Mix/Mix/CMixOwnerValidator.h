#pragma once

#include "Mix/IMixOwner.h"

namespace JxTech
{

// The base of every service's supplier: one request at a time, and every change accepted. A command answers
// resFE_MIX_NOT_SUPPORTED.
//
// It outlives the objects that are registered with it. A request that waited while its object was unregistered
// answers resFE_MIX_NO_OWNER.
class CMixOwnerValidator : public IMixOwnerValidator
{
public:
    JxResult OnGetScalarRequest(CMixGetScalarRequest* pRequest) override;
    JxResult OnGetScalarPropertyRequest(CMixGetScalarPropertyRequest* pRequest) override;
    JxResult OnSetScalarRequest(CMixSetScalarRequest* pRequest) override;
    JxResult OnGetColumnarRequest(CMixGetColumnarRequest* pRequest) override;
    JxResult OnGetColumnarPropertyRequest(CMixGetColumnarPropertyRequest* pRequest) override;
    JxResult OnSetColumnarRequest(CMixSetColumnarRequest* pRequest) override;
    JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest) override;
    JxResult OnDeleteRowRequest(CMixDeleteRowRequest* pRequest) override;
    JxResult OnInsertRowRequest(CMixInsertRowRequest* pRequest) override;
    JxResult OnGetFirstRowRequest(CMixGetFirstRowRequest* pRequest) override;
    JxResult OnGetLastRowRequest(CMixGetLastRowRequest* pRequest) override;
    JxResult OnGetNextRowRequest(CMixGetNextRowRequest* pRequest) override;
    JxResult OnGetPreviousRowRequest(CMixGetPreviousRowRequest* pRequest) override;
    JxResult OnGetRowExistenceRequest(CMixGetRowExistenceRequest* pRequest) override;
    JxResult OnGetTableSizeRequest(CMixGetTableSizeRequest* pRequest) override;
    JxResult OnExecuteCommandRequest(CMixExecuteCommandRequest* pRequest) override;
    const CMutex& GetMutex() const override { return m_mutex; }

    JxResult OnValidateCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) override;
    void OnCommandValidated(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) override;
    JxResult OnValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                              void* pInfo, bool bRegistering) override;
    void OnScalarModified(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                          void* pInfo, bool bRegistering) override;
    JxResult OnValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                const CMixValue& rOld, const CMixValue& rNew, void* pInfo, bool bRegistering) override;
    void OnColumnarModified(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                            const CMixValue& rOld, const CMixValue& rNew, void* pInfo, bool bRegistering) override;
    JxResult OnValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, void* pInfo) override;
    void OnRowInserted(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, void* pInfo) override;
    JxResult OnValidateAllRowsDeletion(SUnalignedUInt16 uTable, void* pInfo) override;
    void OnAllRowsDeleted(SUnalignedUInt16 uTable, void* pInfo) override;
    JxResult OnValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo) override;
    void OnRowDeleted(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo) override;
    JxResult OnExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) override;

private:
    template <class REQUEST>
    JxResult Run(const REQUEST& rRequest) const; // Under the mutex, if the object is still registered.

    CMutex m_mutex;
};

} // namespace JxTech
