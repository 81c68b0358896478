#include "Mix/Owners/CMixOwnerValidator.h"

#include "Mix/CMixRequest.h"

namespace JxTech
{

JxResult CMixOwnerValidator::OnGetScalarRequest(CMixGetScalarRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetScalarPropertyRequest(CMixGetScalarPropertyRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnSetScalarRequest(CMixSetScalarRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetColumnarRequest(CMixGetColumnarRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetColumnarPropertyRequest(CMixGetColumnarPropertyRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnSetColumnarRequest(CMixSetColumnarRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnDeleteRowRequest(CMixDeleteRowRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnInsertRowRequest(CMixInsertRowRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetFirstRowRequest(CMixGetFirstRowRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetLastRowRequest(CMixGetLastRowRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetNextRowRequest(CMixGetNextRowRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetPreviousRowRequest(CMixGetPreviousRowRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetRowExistenceRequest(CMixGetRowExistenceRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnGetTableSizeRequest(CMixGetTableSizeRequest* pRequest)
{
    return pRequest->Execute();
}
JxResult CMixOwnerValidator::OnExecuteCommandRequest(CMixExecuteCommandRequest* pRequest)
{
    return pRequest->Execute();
}

} // namespace JxTech
