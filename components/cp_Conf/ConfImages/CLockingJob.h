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
          m_scmLocking(
              Name("ScmLocking").CStr(), *this,
              [this](bool b) { Note(b) ? this->TransitionTo(m_locking) : this->TransitionTo(m_scmUnlocking); }),
          m_locking(Name("Locking").CStr(), *this, this->m_request.m_strCredentials,
                    [this](bool b) { Note(b) ? this->TransitionTo(m_working) : this->TransitionTo(m_unlocking); }),
          m_working(
              Name("Working").CStr(), *this, {pszThread, uWATCHDOG_MS}, [this] { return Work(); },
              [this](bool b) {
                  Note(b);
                  StaysLocked() ? this->TransitionTo(m_scmUnlocking) : this->TransitionTo(m_unlocking);
              }),
          m_unlocking(Name("Unlocking").CStr(), *this, this->m_request.m_strCredentials,
                      [this](bool b) {
                          Note(b);
                          this->TransitionTo(m_scmUnlocking);
                      }),
          m_scmUnlocking(Name("ScmUnlocking").CStr(), *this, [this](bool b) { OnUnlocked(Note(b)); })
    {
        this->SetInitialState(m_scmLocking);
    }

    virtual bool Work() = 0; // On the job's thread.
    virtual bool StaysLocked() const { return false; }
    virtual void OnFailed() = 0; // At most once.
    virtual void OnUnlocked(bool bSuccess) = 0;

    void ExitAction() override
    {
        this->m_request = REQUEST();
        m_blobContent = CBlob();
        m_bSuccess = true;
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

    // Answers whether all has gone well so far.
    bool Note(bool bStepSucceeded)
    {
        if (m_bSuccess && !bStepSucceeded)
        {
            m_bSuccess = false;
            OnFailed();
        }
        return m_bSuccess;
    }

    bool m_bSuccess = true;
};

} // namespace JxTech
