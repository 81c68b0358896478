/*
 * Manages subscriptions by number. Each request is posted as a task that first looks the number
 * up, and a request that does not fit, such as adding a number twice, is traced and dropped.
 * Initialize must come before the first request, as the tasks use the storage.
 */
#include "SipSubscription/CSubscriptionList.h"

#include "SipSubscription/CSubscriberDialogPackage.h"
#include "SipSubscription/CSubscription.h"

namespace JxTech
{

JxResult CSubscriptionList::InitializeCSubscriptionList()
{
    return RegisterECom(CLSID_CSubscriptionList, &CreateEComObject<CSubscriptionList>);
}

void CSubscriptionList::FinalizeCSubscriptionList()
{
    UnregisterECom(CLSID_CSubscriptionList);
}

void CSubscriptionList::Initialize(ISubscriptionListMgr* pMgr, IEComUnknown*, CStorage* pStorage)
{
    m_pMgr = pMgr;
    m_pStorage = pStorage;
}

void CSubscriptionList::AddA(uint32_t uId, const CString& rstrUser, const CCallProperties& rSource,
                             const CCallProperties& rDestination)
{
    // The capture copies the user and the properties although they are references here, so the
    // caller's objects need not outlive the call.
    PostUnlessTerminating([=, this] {
        if (Find(uId) != nullptr)
        {
            SipGatewayTrace(*m_pStorage, eTRACE_ERROR,
                            "Cannot add the subscription %d because the subscription already exist.", uId);
            return;
        }
        auto pPackage = std::make_unique<CSubscriberDialogPackage>(uId, rstrUser, *m_pStorage, rSource, rDestination);
        Add(uId, std::make_unique<CSubscription>(*m_pStorage, std::move(pPackage)));
    });
}

// Of the verb only the pointer is captured, so the text must outlive the task, as a literal does.
// It serves the trace alone.
void CSubscriptionList::PostToLease(uint32_t uId, const char* pszVerb, void (CLease::*pfnOperation)())
{
    PostUnlessTerminating([=, this] {
        if (CLease* const pLease = Find(uId))
        {
            (pLease->*pfnOperation)();
            return;
        }
        SipGatewayTrace(*m_pStorage, eTRACE_ERROR,
                        "Cannot %s the subscription %d because the subscription doesn't exist.", pszVerb, uId);
    });
}

} // namespace JxTech
