#pragma once

#include "SipCore/CSipContextSvc.h"

namespace JxTech
{

// A core service with a manager, which is the application's; null before SetManager and after the context was cleared.
// It is its own part in all requests, see CSipSharedCoreSvc:
//
//     class CSipGlareSvc final : public CSipManagedSvc<CSipGlareSvc, ISipGlareSvc, ISipGlareMgr>
//     {
//     public:
//         static constexpr SEComGuid ms_clsid = CLSID_CSipGlareSvc;
//         using CSipManagedSvc::CSipManagedSvc;
template <typename TSvc, typename TSvcInterface, typename TMgr, typename... TInterfaces>
class CSipManagedSvc : public CSipSharedCoreSvc<TSvcInterface, TInterfaces...>
{
public:
    using CSipSharedCoreSvc<TSvcInterface, TInterfaces...>::CSipSharedCoreSvc;

    JxResult SetManager(TMgr* pMgr) override
    {
        if (pMgr == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<TSvc>, "%s(%p)::SetManager-manager cannot be NULL", TSvc::ms_clsid.m_pszName,
                     this);
            return resFE_INVALID_ARGUMENT;
        }
        m_pMgr = pMgr;
        return resS_OK;
    }
    JxResult ClearCoreSvc() override
    {
        m_pMgr = nullptr;
        return resS_OK;
    }

protected:
    TMgr* m_pMgr = nullptr;
};

} // namespace JxTech
