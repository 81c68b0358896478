/*
 * Offers the control interface for dialog subscriptions. The calls for an existing subscription
 * differ only in the operation of CLease that they name, and share the lookup in PostToLease. As
 * the work is posted, a failure shows in the trace and not to the caller.
 */
#pragma once

#include "SipLease/CLeaseList.h"

namespace JxTech
{

// The subscriptions of one gateway to the dialogs of other parties.
class CSubscriptionList final : public CLeaseList<ISubscriptionListCtrl, uint32_t>
{
public:
    static JxResult InitializeCSubscriptionList();
    static void FinalizeCSubscriptionList();

    explicit CSubscriptionList(IEComUnknown* pOuterIEComUnknown) : CLeaseList(pOuterIEComUnknown, "Subscriptions") {}

    void Initialize(ISubscriptionListMgr* pMgr, IEComUnknown* pThread, CStorage* pStorage) override;
    void AddA(uint32_t uId, const CString& rstrUser, const CCallProperties& rSource,
              const CCallProperties& rDestination) override;
    // This asks the lease to terminate; it does not itself take the entry out of the list.
    void RemoveA(uint32_t uId) override { PostToLease(uId, "remove", &CLease::Terminate); }
    void SubscribeA(uint32_t uId) override { PostToLease(uId, "subscribe", &CLease::Acquire); }
    void UnsubscribeA(uint32_t uId) override { PostToLease(uId, "unsubscribe", &CLease::Release); }

private:
    void PostToLease(uint32_t uId, const char* pszVerb, void (CLease::*pfnOperation)());
    void ReportTerminated() override { m_pMgr->EvSubscriptionListTerminated(); }

    ISubscriptionListMgr* m_pMgr = nullptr;
};

} // namespace JxTech
