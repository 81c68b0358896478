#include "IsdnL2/CLapdTeTeiMgmtState.h"

#include "IsdnBase/IsdnTrace.h"

#include <chrono>
#include <sys/random.h>

namespace JxTech
{

namespace
{

constexpr int nN202 = 3; // How often a request is repeated.

// Units that are switched on together must not draw alike, or they take the same TEI for ever.
uint16_t DrawRi()
{
    uint16_t uRi = 0;
    if (getrandom(&uRi, sizeof(uRi), GRND_NONBLOCK) != sizeof(uRi)) // So early that the kernel has no entropy.
    {
        uRi = static_cast<uint16_t>(std::chrono::steady_clock::now().time_since_epoch().count());
    }
    return uRi;
}

bool IsMeant(const CIsdnDevice& rDevice, int nAi)
{
    const std::optional<int>& rnTei = rDevice.m_teEntity.m_nTei;
    return rnTei && (nAi == nGROUP_TEI || nAi == *rnTei);
}

} // namespace

CLapdTeTeiMgmtState::CLapdTeTeiMgmtState(IIsdnPhMessage& rPh, ILapdMDlMessage& rMDl, CIsdnTimerMux& rMux)
    : m_rPh(rPh), m_rMDl(rMDl), m_timers(rMux, [this](CIsdnDevice* pDevice) { HandleT202Expiry(*pDevice); })
{
}

void CLapdTeTeiMgmtState::MdlAssignIndication(CIsdnDevice& rDevice)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdTeTeiMgmtState::MdlAssignIndication - %d)", rDevice.GetIfNum());
    rDevice.m_teEntity = {};
    SendIdentityRequest(rDevice);
}

void CLapdTeTeiMgmtState::SendIdentityRequest(CIsdnDevice& rDevice)
{
    if (m_timers.Start(&rDevice, CLapdInterface::GetTimerValueMs(eLAPD_T202)))
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "%d) Starting T202 Timer", rDevice.GetIfNum());
    }
    else
    {
        IsdnL2StateTrace(eTRACE_WARNING, "%d) Timer T202 not started because it's running.", rDevice.GetIfNum());
    }
    const uint16_t uRi = rDevice.m_teEntity.m_uRi.emplace(DrawRi());
    CLapdTeiMgmtHdr{eTEI_IDENTITY_REQUEST, uRi, nGROUP_TEI}.Send(rDevice, m_rPh);
}

void CLapdTeTeiMgmtState::HandleT202Expiry(CIsdnDevice& rDevice)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "LAPD if %d: Timer T202 expired", rDevice.GetIfNum());
    if (rDevice.m_teEntity.m_nRetries++ < nN202)
    {
        SendIdentityRequest(rDevice);
        return;
    }
    rDevice.m_teEntity = {};
    m_rMDl.SendMDlMessage({&rDevice.GetFirstLink(), eMDL_ERROR_RESPONSE});
}

void CLapdTeTeiMgmtState::RemoveTei(CIsdnDevice& rDevice)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdTeTeiMgmtState::RemoveTei - %d)", rDevice.GetIfNum());
    if (rDevice.m_teEntity.m_nTei)
    {
        rDevice.m_teEntity = {};
        m_rMDl.SendMDlMessage({&rDevice.GetFirstLink(), eMDL_REMOVE_REQUEST});
    }
}

void CLapdTeTeiMgmtState::HandleFrame(CIsdnDevice& rDevice, const CLapdDlc& rDlc)
{
    const std::optional<CLapdTeiMgmtHdr> message = CLapdTeiMgmtHdr::Receive(rDevice, rDlc);
    switch (message ? message->m_eType : ELapdTeiMgmtMsg{})
    {
    case eTEI_IDENTITY_ASSIGN:
        return HandleTeiAssigned(rDevice, *message);
    case eTEI_IDENTITY_DENIED: // T202 asks again.
        return IsdnL2StateTrace(eTRACE_DEBUG, "CLapdTeTeiMgmtState::HandleTeiDenied - %d) Denied TEI %d",
                                rDevice.GetIfNum(), message->m_nAi);
    case eTEI_IDENTITY_CHECK_REQUEST:
        return HandleTeiCheckRequest(rDevice, message->m_nAi);
    case eTEI_IDENTITY_REMOVE:
        return HandleTeiRemove(rDevice, message->m_nAi);
    default:
        return;
    }
}

void CLapdTeTeiMgmtState::HandleTeiAssigned(CIsdnDevice& rDevice, const CLapdTeiMgmtHdr& rMessage)
{
    CLapdTeMgmtEntity& rEntity = rDevice.m_teEntity;
    if (rEntity.m_nTei == rMessage.m_nAi)
    {
        IsdnL2StateTrace(eTRACE_DEBUG,
                         "CLapdTeTeiMgmtState::HandleTeiAssigned - %d) Removing TEI %d duplicate detected!",
                         rDevice.GetIfNum(), rMessage.m_nAi);
        RemoveTei(rDevice);
    }
    else if (rEntity.m_uRi == rMessage.m_uRi)
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "CLapdTeTeiMgmtState::HandleTeiAssigned - %d) Assigning TEI %d ",
                         rDevice.GetIfNum(), rMessage.m_nAi);
        IsdnL2StateTrace(eTRACE_DEBUG, "%d) Stopping T202 Timer", rDevice.GetIfNum());
        m_timers.Stop(&rDevice);
        rEntity.m_nTei = rMessage.m_nAi;
        rEntity.m_uRi.reset();
        m_rMDl.SendMDlMessage({&rDevice.GetFirstLink(), eMDL_ASSIGN_REQUEST, rMessage.m_nAi});
    }
}

void CLapdTeTeiMgmtState::HandleTeiCheckRequest(CIsdnDevice& rDevice, int nAi)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "CLapdTeTeiMgmtState::HandleTeiCheckRequest - %d) Check Request TEI %d",
                     rDevice.GetIfNum(), nAi);
    if (IsMeant(rDevice, nAi))
    {
        CLapdTeiMgmtHdr{eTEI_IDENTITY_CHECK_RESPONSE, DrawRi(), *rDevice.m_teEntity.m_nTei}.Send(rDevice, m_rPh);
    }
}

void CLapdTeTeiMgmtState::HandleTeiRemove(CIsdnDevice& rDevice, int nAi)
{
    if (IsMeant(rDevice, nAi))
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "CLapdTeTeiMgmtState::HandleTeiRemove - %d) Removed TEI %d", rDevice.GetIfNum(),
                         nAi);
        RemoveTei(rDevice);
    }
}

} // namespace JxTech
