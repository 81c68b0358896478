#include "SipCalls/CSipCallInterfaceRelay.h"

#include "CallManager/CCallTable.h"
#include "SipBase/CSipModule.h"

#include <ranges>

namespace JxTech
{

// The stubs

template <typename TDeliver>
void CSipCallInterfaceRelay::CSipCallInterfaceStub::Post(TDeliver deliver)
{
    m_rRelay.PostToThread([this, deliver = std::move(deliver)]() mutable {
        // The gateway's calls are gone when it lets go of the relay; their last words still reach the call manager.
        if (m_pDestination && (this == &m_rRelay.m_stubSip || !m_rRelay.IsReleasing()))
        {
            deliver(*m_pDestination);
        }
    });
}

void CSipCallInterfaceRelay::CSipCallInterfaceStub::CallSetup(unsigned uCallId)
{
    Post([=](ICallInterface& rTo) { rTo.CallSetup(uCallId); });
}

void CSipCallInterfaceRelay::CSipCallInterfaceStub::CallProgress(unsigned uCallId,
                                                                 std::unique_ptr<ICallProgressInfo> pInfo)
{
    Post([=, pInfo = std::move(pInfo)](ICallInterface& rTo) mutable { rTo.CallProgress(uCallId, std::move(pInfo)); });
}

void CSipCallInterfaceRelay::CSipCallInterfaceStub::CallConnect(unsigned uCallId,
                                                                std::unique_ptr<ICallConnectInfo> pInfo)
{
    Post([=, pInfo = std::move(pInfo)](ICallInterface& rTo) mutable { rTo.CallConnect(uCallId, std::move(pInfo)); });
}

void CSipCallInterfaceRelay::CSipCallInterfaceStub::CallRelease(unsigned uCallId, unsigned uCause,
                                                                std::unique_ptr<ICallReleaseInfo> pInfo)
{
    Post([=, this, pInfo = std::move(pInfo)](ICallInterface& rTo) mutable {
        if (!(this == &m_rRelay.m_stubSip ? m_rRelay.OnReleaseBySip(uCallId, pInfo.get())
                                          : m_rRelay.OnReleaseByLine(uCallId)))
        {
            rTo.CallRelease(uCallId, uCause, std::move(pInfo));
        }
    });
}

void CSipCallInterfaceRelay::CSipCallInterfaceStub::CallMessage(unsigned uCallId,
                                                                std::unique_ptr<ICallMessageInfo> pInfo)
{
    Post([=, pInfo = std::move(pInfo)](ICallInterface& rTo) mutable { rTo.CallMessage(uCallId, std::move(pInfo)); });
}

// The gateway

void CSipCallInterfaceRelay::Initialize(IEComUnknown* pGateway, IEComUnknown* pThread, CStorage* pStorage)
{
    using enum EBehaviorOnInitialRegistrationReception;

    m_pGateway = pGateway;
    m_pStorage = pStorage;
    Activate(pThread);
    m_pStorage->AddRegistrationObserver(this);

    const EBehaviorOnInitialRegistrationReception eBehavior = m_pStorage->GetBehaviorOnInitialRegistrationReception();
    m_bRefreshEndpointRegistration =
        eBehavior == eENDPOINT_REGISTRATION || eBehavior == eUNIT_AND_ENDPOINT_REGISTRATION;
    m_bRefreshUnitRegistrations = eBehavior == eUNIT_REGISTRATION || eBehavior == eUNIT_AND_ENDPOINT_REGISTRATION;
}

void CSipCallInterfaceRelay::Terminate()
{
    m_bRefreshEndpointRegistration = m_bRefreshUnitRegistrations = false;
    while (!m_mapCallRegistrations.empty())
    {
        ReleaseHeldCall(m_mapCallRegistrations.rbegin()->first);
    }
    m_pStorage->RemoveRegistrationObserver(this);
}

void CSipCallInterfaceRelay::ReleasionFirstStep()
{
    m_stubCm.m_pDestination.Reset();
    m_stubSip.m_pDestination.Reset();
    CCallOnThread::ReleasionFirstStep();
}

CSipCallInterfaceRelay::CSipCallInterfaceStub& CSipCallInterfaceRelay::GetStub(int nType)
{
    JX_ASSERT(nType == CCallInterfaceId::nINT_TYPE_CM || nType == CCallInterfaceId::nINT_TYPE_SIP);
    return nType == CCallInterfaceId::nINT_TYPE_CM ? m_stubCm : m_stubSip;
}

void CSipCallInterfaceRelay::SetDestinationCallInterface(int nType, ICallInterface* pDestination)
{
    GetStub(nType).m_pDestination = CEComPtr<ICallInterface>::Share(pDestination);
}

ICallInterface* CSipCallInterfaceRelay::GetCallInterface(int nType, bool bStub)
{
    return bStub ? &GetStub(nType) : GetStub(nType).m_pDestination.Get();
}

// Calls that wait for a registration

bool CSipCallInterfaceRelay::OnReleaseByLine(unsigned uCallId)
{
    m_setReInitiatedCalls.erase(uCallId);
    const bool bHeld = m_mapCallRegistrations.contains(uCallId);
    if (bHeld)
    {
        ReleaseHeldCall(uCallId);
    }
    return bHeld;
}

bool CSipCallInterfaceRelay::OnReleaseBySip(unsigned uCallId, const ICallReleaseInfo* pInfo)
{
    const bool bSecondAttempt = m_setReInitiatedCalls.erase(uCallId) != 0;
    if (bSecondAttempt || CallInfoAs<CCallReleaseInitialRegistration>(pInfo) == nullptr ||
        (!m_bRefreshEndpointRegistration && !m_bRefreshUnitRegistrations))
    {
        return false;
    }
    const auto registrand = GetInterface<IRegistrandCtrl>(m_pGateway);
    const std::set<CString> setIds = ChooseRegistrations(uCallId);
    if (!registrand || setIds.empty())
    {
        return false;
    }

    m_mapCallRegistrations[uCallId] = setIds;
    for (const CString& rstrId : setIds)
    {
        registrand->RefreshRegistrationA(rstrId, true,
                                         m_pStorage->GetRegistrationDelayOnInitialRegistrationReception());
    }
    return true;
}

std::set<CString> CSipCallInterfaceRelay::ChooseRegistrations(unsigned uCallId) const
{
    CCallInterfaceId caller;
    {
        const CCallTableLock table(m_pStorage->GetCallTable());
        const CCall* const pCall = table->GetCall(uCallId);
        if (pCall == nullptr || pCall->GetSrcCallPeer()->GetInterfaceId().GetType() == CCallInterfaceId::nINT_TYPE_SIP)
        {
            return {};
        }
        caller = pCall->GetSrcCallPeer()->GetInterfaceId();
    }
    SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "C%u Endpoint %s will refresh endpoint(%d) units(%d) registrations.",
                    uCallId, caller.GetName(), m_bRefreshEndpointRegistration, m_bRefreshUnitRegistrations);

    const std::vector<CString> vecstrUnits =
        m_bRefreshUnitRegistrations ? m_pStorage->GetUnitRegistrations() : std::vector<CString>();
    std::set<CString> setIds;
    for (const CString& rstrId : m_pStorage->GetRegistrationUsers())
    {
        if ((m_bRefreshEndpointRegistration && rstrId == caller.GetName()) ||
            std::ranges::count(vecstrUnits, rstrId) != 0)
        {
            setIds.insert(rstrId);
        }
    }
    return setIds;
}

void CSipCallInterfaceRelay::EvRegistrationStatus(const CCallInterfaceId&, const CString& rstrId, ERegStatus eStatus,
                                                  const CFqdn&, const CString&, const CString&)
{
    if (eStatus >= eREGSTATUS_UNREGISTERED && eStatus < eREGSTATUS_REGISTERED)
    {
        return; // It is on its way.
    }

    std::vector<unsigned> vecuDecided;
    for (auto& [uCallId, setIds] : m_mapCallRegistrations | std::views::reverse)
    {
        if (setIds.erase(rstrId) != 0 && (setIds.empty() || eStatus != eREGSTATUS_REGISTERED))
        {
            vecuDecided.push_back(uCallId);
        }
    }
    for (const unsigned uCallId : vecuDecided)
    {
        eStatus == eREGSTATUS_REGISTERED ? ReInitiateCall(uCallId) : ReleaseHeldCall(uCallId);
    }
}

// To a copy of its destination, which has a call id of its own.
void CSipCallInterfaceRelay::ReInitiateCall(unsigned uCallId)
{
    SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "C%u refreshed registrations. Initiating new call.", uCallId);
    m_mapCallRegistrations.erase(uCallId);

    unsigned uNewCallId = CCall::uINVALID_ID;
    {
        const CCallTableLock table(m_pStorage->GetCallTable());
        CCall* const pCall = table->GetCall(uCallId);
        // When the call manager has let go, the caller's release is on its way here, under the old id.
        if (pCall == nullptr || pCall->GetDstCallId() != uCallId || !pCall->IsUp())
        {
            return;
        }
        uNewCallId = pCall->InsertDst(pCall->GetDstCallPeer())->GetCallId();
        pCall->CopyPropertiesToNextDst();
        table->UseNextDestination(pCall, uCAUSE_NONE);
        table->ReleaseCall(m_pStorage->GetCallInterfaceId(), uCallId);
    }
    m_setReInitiatedCalls.insert(uNewCallId);
    m_stubCm.m_pDestination->CallSetup(uNewCallId);
}

void CSipCallInterfaceRelay::ReleaseHeldCall(unsigned uCallId)
{
    SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "C%u stop monitoring registrations.", uCallId);
    m_mapCallRegistrations.erase(uCallId);
    m_stubSip.m_pDestination->CallRelease(uCallId, uCAUSE_NORMAL_CLEARING, nullptr);
}

} // namespace JxTech
