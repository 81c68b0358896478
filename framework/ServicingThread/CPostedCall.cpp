/*
 * Packs a call into a marshaler as a function pointer followed by the payload's bytes; Finish
 * reads that pointer first and lets the function extract the rest.
 */
#include "ServicingThread/CPostedCall.h"

#include "Cap/CPool.h"

namespace JxTech
{

void CPostedCall::Finish(CMarshaler& rParams, bool bRun)
{
    TFinish pfnFinish = nullptr;
    rParams >> pfnFinish;
    pfnFinish(rParams, bRun);
}

CMarshaler* CPostedCall::Pack(TFinish pfnFinish, const void* pPayload, size_t uSize)
{
    CMarshaler* const pParams = CPool<CMarshaler>::New();
    if (pParams != nullptr)
    {
        *pParams << pfnFinish;
        pParams->Insert(pPayload, uSize);
    }
    return pParams;
}

void CPostedCall::Discard(CMarshaler* pParams)
{
    if (pParams != nullptr)
    {
        // The packed pointer and payload are still inside.
        pParams->Clear();
        CPool<CMarshaler>::Delete(pParams);
    }
}

} // namespace JxTech
