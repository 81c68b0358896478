/*
 * Supplies an IMixOwner that turns down scalar, columnar, row, table and command requests with
 * fixed results. The handlers neither look at the request nor keep any state, so they need no
 * set-up and no order of calls.
 */
#pragma once

#include "Mix/IMixOwner.h"

namespace JxTech
{

// An owner whose objects exist, but answer no request.
class CMixOwnerRefuseAll : public IMixOwner
{
public:
    JxResult OnGetScalarRequest(CMixGetScalarRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetScalarPropertyRequest(CMixGetScalarPropertyRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnSetScalarRequest(CMixSetScalarRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetColumnarRequest(CMixGetColumnarRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetColumnarPropertyRequest(CMixGetColumnarPropertyRequest*) override
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    JxResult OnSetColumnarRequest(CMixSetColumnarRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    // Has a result of its own, so a caller can tell a refused clearing of the table from a refused
    // deletion of one row.
    JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest*) override { return resFE_MIX_DELETE_ALL_REFUSED; }
    JxResult OnDeleteRowRequest(CMixDeleteRowRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnInsertRowRequest(CMixInsertRowRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetFirstRowRequest(CMixGetFirstRowRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetLastRowRequest(CMixGetLastRowRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetNextRowRequest(CMixGetNextRowRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetPreviousRowRequest(CMixGetPreviousRowRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    // The refusal is in the return value alone. The request stays as it came, so callers must
    // check the result before they read an answer from it.
    JxResult OnGetRowExistenceRequest(CMixGetRowExistenceRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnGetTableSizeRequest(CMixGetTableSizeRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
    JxResult OnExecuteCommandRequest(CMixExecuteCommandRequest*) override { return resFE_MIX_WRITE_FORBIDDEN; }
};

} // namespace JxTech
