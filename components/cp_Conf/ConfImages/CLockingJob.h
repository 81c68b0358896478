#pragma once

#include "ConfImages/CTransferState.h"

namespace JxTech
{

// A job that works on the quiet unit:
//
//     ScmLocking, Locking, its thread, Unlocking, ScmUnlocking
//
// The first step that fails makes the job fail, and what was locked is unlocked all the same.
template <class REQUEST>
class CLockingJob : public CConfJob<REQUEST>
{
protected:
    CLockingJob(const char* pszName, const char* pszThread, CConfService& rService)
        : CConfJob<REQUEST>(pszName, rService),
          m_scmLocking(Name("ScmLocking").CStr(), *this, this->Then(m_locking, m_scmUnlocking)),
          m_locking(Name("Locking").CStr(), *this, this->m_request.m_strCredentials,
                    this->Then(m_working, m_unlocking)),
          m_working(
              Name("Working").CStr(), *this, {pszThread, uWATCHDOG_MS}, [this] { return Work(); },
              [this](bool b) {
                  this->Note(b);
                  StaysLocked() ? this->TransitionTo(m_scmUnlocking) : this->TransitionTo(m_unlocking);
              }),
          m_unlocking(Name("Unlocking").CStr(), *this, this->m_request.m_strCredentials,
                      this->Then(m_scmUnlocking, m_scmUnlocking)),
          m_scmUnlocking(Name("ScmUnlocking").CStr(), *this, [this](bool b) { OnUnlocked(this->Note(b)); })
    {
        this->SetInitialState(m_scmLocking);
    }

    virtual bool Work() = 0; // On the job's thread.
    virtual bool StaysLocked() const { return false; }
    void OnFailed() override = 0;
    virtual void OnUnlocked(bool bSuccess) = 0;

    void ExitAction() override
    {
        this->m_request = REQUEST();
        m_blobContent = CBlob();
    }

    CString Name(const char* pszStep) const { return this->GetName() + pszStep; }

    CBlob m_blobContent; // What is transferred.
    CConfScmLockingState m_scmLocking;
    CConfServiceLockingState m_locking;
    CConfThreadState m_working;
    CConfServiceUnlockingState m_unlocking;
    CConfScmUnlockingState m_scmUnlocking;

private:
    static constexpr uint32_t uWATCHDOG_MS = 120000;
};

} // namespace JxTech
