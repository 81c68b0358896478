#pragma once

#include "Basic/CMutex.h"
#include "Cap/CMap.h"

namespace JxTech
{

// The last result that each service, by its numeric key, has got for a transfer that it asked for.
template <typename TResult>
class CResultsByRequester
{
public:
    void Set(uint16_t uRequester, uint32_t uTransferId, TResult eResult)
    {
        CMutexLock lock(m_mutex);
        SResult* pstResult = m_mapResults.FindPtr(uRequester);
        if (pstResult == nullptr && JxFailed(m_mapResults.InsertKey(uRequester, &pstResult)))
        {
            return;
        }
        *pstResult = {uTransferId, eResult};
    }
    // False, and the outputs stay, when there has been none.
    bool Get(uint16_t uRequester, uint32_t& ruTransferId, TResult& reResult) const
    {
        CMutexLock lock(m_mutex);
        const SResult* pstResult = m_mapResults.FindPtr(uRequester);
        if (pstResult != nullptr)
        {
            ruTransferId = pstResult->m_uTransferId;
            reResult = pstResult->m_eResult;
        }
        return pstResult != nullptr;
    }

private:
    struct SResult
    {
        uint32_t m_uTransferId;
        TResult m_eResult;
    };

    CMutex m_mutex;
    CMap<uint16_t, SResult> m_mapResults;
};

} // namespace JxTech
