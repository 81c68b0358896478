/*
 * Builds the ROSE components that answer an invoke and recognises them on arrival, the invoke
 * identifier being what ties an answer to its question.
 */
#pragma once

#include "IsdnIe/CIsdnIeFacility.h"

namespace JxTech
{

// Facility elements that answer an invoke.

template <class OPERATION>
CIsdnIeFacility MakeReturnResult(int nInvokeId)
{
    CIsdnIeFacility facility;
    facility.m_eComponentType = eROSE_RETURN_RESULT;
    facility.m_result.m_nInvokeId = nInvokeId;
    facility.m_result.SetOperation<OPERATION>();
    return facility;
}

inline CIsdnIeFacility MakeReturnError(int nInvokeId, int nError)
{
    CIsdnIeFacility facility;
    facility.m_eComponentType = eROSE_RETURN_ERROR;
    facility.m_error = {nInvokeId, nError};
    return facility;
}

// A result, an error and a reject all count as answers. An invoke falls to the default and is no
// answer, even when its identifier has the same value.
inline bool IsAnswerTo(const CIsdnIeFacility& rFacility, int nInvokeId)
{
    switch (rFacility.m_eComponentType)
    {
    case eROSE_RETURN_RESULT:
        return rFacility.m_result.m_nInvokeId == nInvokeId;
    case eROSE_RETURN_ERROR:
        return rFacility.m_error.m_nInvokeId == nInvokeId;
    case eROSE_REJECT:
        return rFacility.m_reject.m_nInvokeId == nInvokeId;
    default:
        return false;
    }
}

} // namespace JxTech
