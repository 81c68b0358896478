/*
 * Keeps the settings and the shared state from which each request gets its own
 * CSipReqCtxServerLocationSvc. The requests of an attempt share one target list, so what one has
 * struck off is gone for the next, and GoToNextServer can drop a whole server between them.
 */
#include "SipCoreSvc/CSipServerLocationSvc.h"

#include "SipCoreSvc/CSipReqCtxServerLocationSvc.h"

namespace JxTech
{

JxResult CSipServerLocationSvc::SetTargetListModifier(CServerLocator::CTargetListModifier modifier,
                                                      CServerLocator::CTargetListModifier& rPrevious)
{
    if (!modifier)
    {
        return resFE_INVALID_ARGUMENT;
    }
    rPrevious = std::exchange(m_modifier, std::move(modifier));
    return resS_OK;
}

bool CSipServerLocationSvc::GoToNextServer()
{
    if (!m_pTargets || m_pTargets->empty())
    {
        return false;
    }
    // A copy, because erase_if moves the elements while it compares. All targets of that server
    // go, not only the front one.
    const CServerLocator::STarget stLast = m_pTargets->front();
    std::erase_if(*m_pTargets, [&](const CServerLocator::STarget& rst) { return rst.IsSameServer(stLast); });
    return !m_pTargets->empty();
}

ISipReqCtxConnectionSvc* CSipServerLocationSvc::GetReqCtxConnectionSvc(const CSipPacket& rPacket,
                                                                       ESipDirection eDirection)
{
    if (eDirection == ESipDirection::eRECEIVED)
    {
        *m_pPeer = {rPacket.GetPeerAddr(), rPacket.GetTransport()};
    }
    const auto pTargets = m_pTargets ? m_pTargets : std::make_shared<std::vector<CServerLocator::STarget>>();
    return new CSipReqCtxServerLocationSvc(m_eMode == eSTATELESS, m_uTransports, m_modifier, m_pChooser, pTargets,
                                           m_pPeer);
}

} // namespace JxTech
