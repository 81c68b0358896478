#pragma once

#include "SipLease/CLease.h"

#include <map>
#include <set>

namespace JxTech
{

// The leases of one kind that a gateway has, as one of its modules. Any thread may call what ends in A.
template <typename TCtrl, typename TKey>
class CLeaseList : public CSipModule<TCtrl, ISipContextSnapshot>
{
public:
    JxResult Activate() override { return resS_OK; }

    void SetNetworkReadyA(bool bReady) override
    {
        PostUnlessTerminating([this, bReady] {
            m_bNetworkReady = bReady;
            for (const auto& [rKey, pLease] : m_mapLeases)
            {
                pLease->SetNetworkReady(bReady);
            }
        });
    }

    void TerminateA() override
    {
        PostUnlessTerminating([this] {
            m_bTerminate = true;
            for (const auto& [rKey, pLease] : m_mapLeases)
            {
                pLease->Terminate();
            }
            m_lastAnswers.Start(CSipCx::ms_uLAST_ANSWERS_MS);
            ReportIfTerminated();
        });
    }

    unsigned TraceContexts() override
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|   - %s:", m_pszTitle);
        unsigned uContexts = 0;
        for (const auto& [rKey, pLease] : m_mapLeases)
        {
            uContexts += pLease->TraceContexts();
        }
        if (uContexts == 0)
        {
            VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - Empty");
        }
        return uContexts;
    }

protected:
    CLeaseList(IEComUnknown* pOuterIEComUnknown, const char* pszTitle)
        : CSipModule<TCtrl, ISipContextSnapshot>(pOuterIEComUnknown), m_pszTitle(pszTitle)
    {
    }

    // Once, when the last lease is gone after TerminateA.
    virtual void ReportTerminated() = 0;
    // A lease is gone while the list goes on.
    virtual void OnErased(const TKey& rKey, bool bWasWanted) {}

    template <typename TCall>
    void PostUnlessTerminating(TCall call)
    {
        this->Post([this, call = std::move(call)] {
            if (!m_bTerminate)
            {
                call();
            }
        });
    }

    CLease* Find(const TKey& rKey) const
    {
        const auto it = m_mapLeases.find(rKey);
        return it != m_mapLeases.end() ? it->second.get() : nullptr;
    }

    // It stays until it has terminated.
    CLease& Add(const TKey& rKey, std::unique_ptr<CLease> pLease)
    {
        CLease& rLease = *(m_mapLeases[rKey] = std::move(pLease));
        rLease.Start(m_bNetworkReady, [this, rKey] { Erase(rKey); });
        return rLease;
    }

    CStorage* m_pStorage = nullptr;
    std::map<TKey, std::unique_ptr<CLease>> m_mapLeases;

private:
    void Erase(const TKey& rKey)
    {
        const bool bWasWanted = m_mapLeases.extract(rKey).mapped()->IsWanted();
        m_bTerminate ? ReportIfTerminated() : OnErased(rKey, bWasWanted);
    }

    void ReportIfTerminated()
    {
        if (m_mapLeases.empty())
        {
            ReportTerminated();
        }
    }

    void AbandonLeases()
    {
        for (const auto& [rKey, pLease] : m_mapLeases)
        {
            pLease->Abandon();
        }
    }

    const char* const m_pszTitle;
    bool m_bNetworkReady = false;
    bool m_bTerminate = false;
    CCoreTimer m_lastAnswers{[this] { AbandonLeases(); }};
};

// One TLease for each user that the configuration lists.
template <typename TCtrl, typename TLease>
class CUserLeaseList : public CLeaseList<TCtrl, CString>
{
protected:
    using CLeaseList<TCtrl, CString>::CLeaseList;

    // Of those that stay, all begin anew, or only those that have other settings now or wait for their next attempt.
    // New ones are idle until they are asked.
    void SetListedA(const std::vector<CString>& rvecstrIds, bool bRenewAll)
    {
        this->PostUnlessTerminating(
            [=, this, setIds = std::set(rvecstrIds.begin(), rvecstrIds.end())] { SetListed(setIds, bRenewAll); });
    }

    // Only those that wait for their next attempt.
    void RefreshWaitingA(bool bTellServer, const char* pszNoun)
    {
        this->PostUnlessTerminating([=, this] {
            for (const auto& [rstrId, pLease] : this->m_mapLeases)
            {
                VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "[%s] Refresh all users %s.", rstrId.CStr(),
                                    pszNoun);
                pLease->Refresh(true, bTellServer, 0);
            }
        });
    }

    // Nothing happens for a user that is not known.
    template <typename TCall>
    void PostToLease(const CString& rstrId, TCall call)
    {
        this->PostUnlessTerminating([=, this] {
            if (CLease* const pLease = this->Find(rstrId))
            {
                std::invoke(call, *pLease);
            }
        });
    }

private:
    void SetListed(const std::set<CString>& rsetIds, bool bRenewAll)
    {
        m_setListed = rsetIds;
        for (const auto& [rstrId, pLease] : this->m_mapLeases)
        {
            if (m_setListed.contains(rstrId))
            {
                VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "[%s] Refreshing users %s.", rstrId.CStr(),
                                    TLease::ms_stWORDS.m_pszNoun);
                pLease->Refresh(!bRenewAll && !pLease->HasNewSettings(), true, 0);
            }
            else if (!pLease->IsTerminating())
            {
                VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "[%s] Terminating users %s.", rstrId.CStr(),
                                    TLease::ms_stWORDS.m_pszNoun);
                pLease->Terminate();
            }
        }
        for (const CString& rstrId : m_setListed)
        {
            if (this->Find(rstrId) == nullptr)
            {
                Create(rstrId);
            }
        }
    }

    // The user may have been listed again while its lease was ending.
    void OnErased(const CString& rstrId, bool bWasWanted) override
    {
        if (!m_setListed.contains(rstrId))
        {
            return;
        }
        CLease& rLease = Create(rstrId);
        if (bWasWanted)
        {
            rLease.Acquire();
        }
    }

    CLease& Create(const CString& rstrId)
    {
        return this->Add(rstrId, std::make_unique<TLease>(*this->m_pStorage, rstrId));
    }

    std::set<CString> m_setListed;
};

} // namespace JxTech
