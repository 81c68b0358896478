#include "cp_Snmp/CSnmpService.h"

#include "Config/Validators.h"
#include "Kernel/CTimer.h"
#include "Resolver/CAsyncResolver.h"
#include "cp_Snmp/SendTrap.h"

#include <algorithm>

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
        m_rService.TryAgain(0);
    }
}

void CSnmpService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CSupplier>(*this);
    m_pSupplier->Initialize(this);
}

bool CSnmpService::StartServiceS()
{
    m_pITimerService->StartTimer(this, eTIMER_POLL, uPOLL_MS, nullptr, ITimerService::eAFTER_SERVICE);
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
    if (!bStopped)
    {
        uTimer == eTIMER_POLL ? Poll() : TryAgain(uRETRY_MS);
    }
}

void CSnmpService::TryAgain(uint64_t uDelayMs)
{
    CancelLookUp();
    m_uNextTryMs = CTimer::GetSystemUpTimeMs() + uDelayMs;
}

void CSnmpService::Poll()
{
    EmptyMailbox();
    if (m_dqRecords.empty() || m_eFamily || CTimer::GetSystemUpTimeMs() < m_uNextTryMs)
    {
        return;
    }
    ExtractIpHostNamePort(m_pSupplier->m_receiver.Get(), m_receiver, true);
    if (!m_pSupplier->m_enable.Get() || m_receiver.IsEmpty() || m_pSupplier->m_community.Get().IsEmpty())
    {
        for (const SRecord& rst : m_dqRecords)
        {
            m_mapLastSent.erase(rst.m_stMessage.m_strText); // The receiver knows nothing of it.
        }
        m_dqRecords.clear();
        return;
    }
    m_pITimerService->StartTimer(this, eTIMER_LOOK_UP, uLOOK_UP_MS, nullptr, ITimerService::eONCE);
    LookUp(CSocketAddr::eINET);
}

void CSnmpService::EmptyMailbox()
{
    const auto spMailbox = QueryCtrl<INlmCoreCtrl>("Nlm");
    SRecord stRecord{};
    while (spMailbox != nullptr && spMailbox->IsPendingNotification() &&
           JxSucceeded(spMailbox->GetNotification(stRecord.m_stMessage, stRecord.m_uTimeMs)))
    {
        if (m_dqRecords.size() == uMAX_RECORDS)
        {
            MakeRoom();
        }
        m_dqRecords.push_back(stRecord);
        spMailbox->RemoveNotification();
    }
}

// Of each link the last record stays as long as possible: it is what the receiver goes on showing.
void CSnmpService::MakeRoom()
{
    const auto it = std::ranges::find_if(m_dqRecords, [this](const SRecord& rst) {
        const auto isSameLink = [&](const SRecord& rstOther) {
            return rstOther.IsOfLink() && rstOther.m_stMessage.m_strText == rst.m_stMessage.m_strText;
        };
        return !rst.IsOfLink() || std::ranges::count_if(m_dqRecords, isSameLink) > 1;
    });
    m_dqRecords.erase(it == m_dqRecords.end() ? m_dqRecords.begin() : it);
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
    TryAgain(receiver.IsValidAddress() && Send(receiver) ? 0 : uRETRY_MS);
}

bool CSnmpService::Send(const CSocketAddr& rReceiver)
{
    for (; !m_dqRecords.empty(); m_dqRecords.pop_front())
    {
        // Every failed login is news; that a link is as it was, is not.
        const SRecord& rst = m_dqRecords.front();
        const SNlmSnmpMsg& rstMessage = rst.m_stMessage;
        if (rst.IsOfLink() && m_mapLastSent[rstMessage.m_strText] == rstMessage.m_eKind)
        {
            continue;
        }
        if (!SendTrap(rstMessage, rst.m_uTimeMs, rReceiver, m_pSupplier->m_community.Get()))
        {
            return false;
        }
        if (rst.IsOfLink())
        {
            m_mapLastSent[rstMessage.m_strText] = rstMessage.m_eKind;
        }
    }
    return true;
}

} // namespace JxTech
