/*
 * Registers the list of message subscriptions as a component, and keeps the manager and the
 * storage that the inline methods and base classes work with later.
 */
#include "SipSubscription/CMwiSubscriptionList.h"

namespace JxTech
{

JxResult CMwiSubscriptionList::InitializeCMwiSubscriptionList()
{
    return RegisterECom(CLSID_CMwiSubscriptionList, &CreateEComObject<CMwiSubscriptionList>);
}

void CMwiSubscriptionList::FinalizeCMwiSubscriptionList()
{
    UnregisterECom(CLSID_CMwiSubscriptionList);
}

void CMwiSubscriptionList::Initialize(IMwiSubscriptionListMgr* pMgr, IEComUnknown*, CStorage* pStorage)
{
    m_pMgr = pMgr;
    m_pStorage = pStorage;
}

} // namespace JxTech
