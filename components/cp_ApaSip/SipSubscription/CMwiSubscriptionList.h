/*
 * Maps the control interface for message subscriptions onto the general list of leases. The
 * requests go to the base classes, which find the lease by its endpoint; Initialize has to come
 * first, as it sets the manager.
 */
#pragma once

#include "SipLease/CLeaseList.h"
#include "SipSubscription/CMwiSubscription.h"

namespace JxTech
{

// The subscriptions of one gateway for waiting messages.
class CMwiSubscriptionList final : public CUserLeaseList<IMwiSubscriptionListCtrl, CMwiSubscription>
{
public:
    static JxResult InitializeCMwiSubscriptionList();
    static void FinalizeCMwiSubscriptionList();

    explicit CMwiSubscriptionList(IEComUnknown* pOuterIEComUnknown)
        : CUserLeaseList(pOuterIEComUnknown, "MwiSubscriptions")
    {
    }

    void Initialize(IMwiSubscriptionListMgr* pMgr, IEComUnknown* pThread, CStorage* pStorage) override;
    void UpdateUsersA(std::vector<CString> vecstrEndpoints, bool bRenewAll) override
    {
        SetListedA(vecstrEndpoints, bRenewAll);
    }
    void RefreshA(bool bUnsubscribe) override { RefreshWaitingA(bUnsubscribe, "Mwi Subscription"); }
    // Acquire and Release are passed as member pointers, so the lease is looked up by the base
    // class and not here.
    void SubscribeA(const CString& rstrEndpoint) override { PostToLease(rstrEndpoint, &CLease::Acquire); }
    void UnsubscribeA(const CString& rstrEndpoint) override { PostToLease(rstrEndpoint, &CLease::Release); }

private:
    // The manager is used without a test for null, so it must be set and still alive when the list
    // ends.
    void ReportTerminated() override { m_pMgr->EvMwiSubscriptionListTerminated(); }

    IMwiSubscriptionListMgr* m_pMgr = nullptr;
};

} // namespace JxTech
