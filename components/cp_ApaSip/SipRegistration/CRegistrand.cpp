/*
 * Makes the list of registrations available as a component and passes a refresh on to the lease
 * with the given ID.
 */
#include "SipRegistration/CRegistrand.h"

namespace JxTech
{

JxResult CRegistrand::InitializeCRegistrand()
{
    return RegisterECom(CLSID_CRegistrand, &CreateEComObject<CRegistrand>);
}

void CRegistrand::FinalizeCRegistrand()
{
    UnregisterECom(CLSID_CRegistrand);
}

JxResult CRegistrand::Initialize(IRegistrandMgr* pMgr, IEComUnknown*, CStorage* pStorage)
{
    m_pMgr = pMgr;
    m_pStorage = pStorage;
    return resS_OK;
}

void CRegistrand::RefreshRegistrationA(const CString& rstrId, bool bUnregister, unsigned uDelayMs)
{
    // The values are captured by copy, as the posted work may outlast this call.
    PostToLease(rstrId, [=](CLease& rLease) { rLease.Refresh(false, bUnregister, uDelayMs); });
}

} // namespace JxTech
