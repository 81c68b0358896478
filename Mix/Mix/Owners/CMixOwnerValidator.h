#pragma once

#include "Mix/IMixOwner.h"

namespace JxTech
{

// The base of every service's supplier: runs all requests, and accepts every change. A command answers
// resFE_MIX_NOT_SUPPORTED.
//
// It outlives the objects that are registered with it. A supplier uninitializes them before it is destroyed: a request
// must not meet one that is half gone.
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

    JxResult OnValidateCommand(SUnalignedUInt16, const CMixValue&, void*) override { return resS_OK; }
    void OnCommandValidated(SUnalignedUInt16, const CMixValue&, void*) override {}
    JxResult OnValidateScalar(SUnalignedUInt16, const CMixValue&, CMixValue&, void*, bool) override { return resS_OK; }
    void OnScalarModified(SUnalignedUInt16, const CMixValue&, const CMixValue&, void*, bool) override {}
    JxResult OnValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16, const CMixValue&, CMixValue&, void*,
                                bool) override
    {
        return resS_OK;
    }
    void OnColumnarModified(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16, const CMixValue&, const CMixValue&,
                            void*, bool) override
    {
    }
    JxResult OnValidateRowInsertion(SUnalignedUInt16, const CMixKey&, bool, void*) override { return resS_OK; }
    void OnRowInserted(SUnalignedUInt16, const CMixKey&, bool, void*) override {}
    JxResult OnValidateAllRowsDeletion(SUnalignedUInt16, void*) override { return resS_OK; }
    void OnAllRowsDeleted(SUnalignedUInt16, void*) override {}
    JxResult OnValidateRowDeletion(SUnalignedUInt16, const CMixKey&, void*) override { return resS_OK; }
    void OnRowDeleted(SUnalignedUInt16, const CMixKey&, void*) override {}
    JxResult OnExecuteCommand(SUnalignedUInt16, const CMixValue&, void*) override { return resFE_MIX_NOT_SUPPORTED; }
};

} // namespace JxTech
