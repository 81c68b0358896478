#include "cp_Snmp/CSnmpService.h"

#include "Config/Validators.h"
#include "Resolver/CAsyncResolver.h"
#include "cp_Snmp/SendTrap.h"

namespace JxTech
{

namespace
{

constexpr uint64_t uPOLL_MS = 1000;
constexpr uint64_t uLOOK_UP_MS = 5000;
constexpr uint64_t uRETRY_MS = 30'000;
constexpr uint16_t uTRAP_PORT = 162;

} // namespace

void CSnmpService::CSupplier::InitializeObjects()
{
    GetConfigurable()->LimitVariableToAdmin(MixObject::SnmpCommunity, true, true);
    Add(m_enable);
    Add(m_receiver);
    Add(m_community);
}

JxResult CSnmpService::CSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                                 CVornConfigRequestInfo&, bool, bool)
{
    const bool bReceiver = uScalar == MixObject::SnmpTrapDest && !rNew.GetText().empty();
    return !bReceiver || ValidateServer(CString(rNew.GetText())) ? resS_OK : resFE_MIX_SYNTAX;
}

// Who has mended a setting does not wait for the next try.
void CSnmpService::CSupplier::ApplyScalar(SUnalignedUInt16, const CMixValue&, const CMixValue&, CVornConfigRequestInfo&,
                                          bool, bool bInitializing)
{
    if (!bInitializing)
    {
        m_rService.PollIn(uPOLL_MS);
    }
}

void CSnmpService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CSupplier>(*this);
    m_pSupplier->Initialize(this);
}

bool CSnmpService::StartServiceS()
{
    PollIn(uPOLL_MS);
    return true;
}

void CSnmpService::OnServiceStopped()
{
    CancelLookUp();
    StopTimer(eTIMER_POLL);
    m_pSupplier.reset();
}

void CSnmpService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (uTimer != eTIMER_POLL && uTimer != eTIMER_LOOK_UP)
    {
        CVornService::EvTimerServiceMgrAwaken(bStopped, uTimer, pOpaque);
    }
    else if (!bStopped)
    {
        uTimer == eTIMER_POLL ? Poll() : PollIn(uRETRY_MS);
    }
}

void CSnmpService::PollIn(uint64_t uDelayMs)
{
    CancelLookUp();
    m_pITimerService->StartTimer(this, eTIMER_POLL, uDelayMs, nullptr, ITimerService::eONCE);
}

void CSnmpService::Poll()
{
    ExtractIpHostNamePort(m_pSupplier->m_receiver.Get(), m_receiver, true);
    const bool bWanted =
        m_pSupplier->m_enable.Get() && !m_receiver.IsEmpty() && !m_pSupplier->m_community.Get().IsEmpty();
    const auto spMailbox = QueryCtrl<INlmCoreCtrl>("Nlm");
    if (bWanted && spMailbox != nullptr && spMailbox->IsPendingNotification())
    {
        m_pITimerService->StartTimer(this, eTIMER_LOOK_UP, uLOOK_UP_MS, nullptr, ITimerService::eONCE);
        LookUp(CSocketAddr::eINET);
        return;
    }
    if (!bWanted)
    {
        EmptyMailbox(nullptr);
    }
    PollIn(uPOLL_MS);
}

void CSnmpService::LookUp(CSocketAddr::EAddressFamily eFamily)
{
    m_eFamily = eFamily;
    CAsyncResolver::GetInstance()->GetHostByNameA(m_receiver.GetHost(), this, reinterpret_cast<void*>(m_uLookUp),
                                                  eFamily);
}

void CSnmpService::CancelLookUp()
{
    if (std::exchange(m_eFamily, std::nullopt))
    {
        CAsyncResolver::GetInstance()->Cancel(this, reinterpret_cast<void*>(m_uLookUp++));
        StopTimer(eTIMER_LOOK_UP);
    }
}

// On the resolver's thread.
void CSnmpService::EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void* pOpaque)
{
    PostToThread([this, pOpaque, receiver = rlstAddresses.IsEmpty() ? CSocketAddr() : *rlstAddresses.begin()] {
        if (reinterpret_cast<uintptr_t>(pOpaque) == m_uLookUp)
        {
            OnLookedUp(receiver);
        }
    });
}

void CSnmpService::OnLookedUp(CSocketAddr receiver)
{
    if (!receiver.IsValidAddress() && m_eFamily == CSocketAddr::eINET)
    {
        LookUp(CSocketAddr::eINET6);
        return;
    }
    receiver.SetPort(m_receiver.GetPort() != 0 ? m_receiver.GetPort() : uTRAP_PORT);
    PollIn(receiver.IsValidAddress() && EmptyMailbox(&receiver) ? uPOLL_MS : uRETRY_MS);
}

bool CSnmpService::EmptyMailbox(const CSocketAddr* pReceiver)
{
    const auto spMailbox = QueryCtrl<INlmCoreCtrl>("Nlm");
    SNlmSnmpMsg stRecord{};
    uint64_t uTimeMs = 0;
    while (spMailbox != nullptr && spMailbox->IsPendingNotification() &&
           JxSucceeded(spMailbox->GetNotification(stRecord, uTimeMs)))
    {
        // Every failed login is news; that a link is as it was, is not.
        const bool bLink = stRecord.m_eKind == SNlmSnmpMsg::eLINK_DOWN || stRecord.m_eKind == SNlmSnmpMsg::eLINK_UP;
        const bool bRepeated = bLink && m_mapLastSent[stRecord.m_strText] == stRecord.m_eKind;
        if (pReceiver != nullptr && !bRepeated &&
            !SendTrap(stRecord, uTimeMs, *pReceiver, m_pSupplier->m_community.Get()))
        {
            return false;
        }
        if (bLink)
        {
            // After a record that was dropped, the receiver knows nothing.
            m_mapLastSent[stRecord.m_strText] = pReceiver != nullptr ? stRecord.m_eKind : SNlmSnmpMsg::EKind{};
        }
        spMailbox->RemoveNotification();
    }
    return true;
}

} // namespace JxTech
