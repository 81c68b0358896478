/*
 * Offers the control interface for registrations on top of the shared list of user leases. Calls
 * for one registration are posted to the lease with that ID, while those for all go to the base
 * list; the end of the list is reported to the manager.
 */
#pragma once

#include "SipLease/CLeaseList.h"
#include "SipRegistration/CRegistration.h"

namespace JxTech
{

// The registrations of one gateway.
class CRegistrand final : public CUserLeaseList<IRegistrandCtrl, CRegistration>
{
public:
    static JxResult InitializeCRegistrand();
    static void FinalizeCRegistrand();

    explicit CRegistrand(IEComUnknown* pOuterIEComUnknown) : CUserLeaseList(pOuterIEComUnknown, "Registrations") {}

    JxResult Initialize(IRegistrandMgr* pMgr, IEComUnknown* pThread, CStorage* pStorage) override;
    void SetUsersA(std::vector<CString> vecstrUsers, bool bRenewAll) override { SetListedA(vecstrUsers, bRenewAll); }
    void RefreshAllA(bool bUnregister) override { RefreshWaitingA(bUnregister, "registration"); }
    void RefreshRegistrationA(const CString& rstrId, bool bUnregister, unsigned uDelayMs) override;
    void RegisterA(const CString& rstrId) override { PostToLease(rstrId, &CLease::Acquire); }
    void UnregisterA(const CString& rstrId) override { PostToLease(rstrId, &CLease::Release); }

private:
    void ReportTerminated() override { m_pMgr->EvRegistrandTerminated(); }

    // Null until Initialize; ReportTerminated uses it unchecked, so Initialize has to come first.
    IRegistrandMgr* m_pMgr = nullptr;
};

} // namespace JxTech
