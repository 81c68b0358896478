/*
 * Queues what the parts of a request have to report about one packet. Initialize opens the
 * processing, AddEvent fills the queue, each CallNextEvent takes one event off the front, and
 * Finalize clears the rest. An event leaves the queue before its part is called, so it gets either
 * CallEvent or ClearEvent, not both.
 */
#include "SipCore/CSipCoreEventList.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

void CSipCoreEventList::Initialize(ISipRequestContext& rReqCtx, const CSipPacket& rPacket)
{
    if (JX_ASSERT(!IsProcessingEvents()))
    {
        m_reqCtx = CEComPtr<ISipRequestContext>::Share(&rReqCtx);
        m_packet = CSipPacketPtr::Share(&rPacket);
    }
}

JxResult CSipCoreEventList::AddEvent(void* pOpaqueEvent, ISipReqCtxCoreSvc* pSvc, bool bAddFirst)
{
    if (!JX_ASSERT(IsProcessingEvents()) || pSvc == nullptr)
    {
        return resFE_FAIL;
    }
    // With A and B waiting, C added first gives C, A, B.
    m_vecEvents.insert(bAddFirst ? m_vecEvents.begin() : m_vecEvents.end(), {CReqCtxCoreSvcPtr(pSvc), pOpaqueEvent});
    return resS_OK;
}

JxResult CSipCoreEventList::CallNextEvent()
{
    if (!JX_ASSERT(IsProcessingEvents()) || m_vecEvents.empty())
    {
        return resFE_FAIL;
    }
    const SSipCoreEvent stEvent = std::move(m_vecEvents.front());
    m_vecEvents.erase(m_vecEvents.begin());

    // The event may end the processing.
    const CEComPtr<ISipRequestContext> reqCtx = m_reqCtx;
    const CSipPacketPtr packet = m_packet;
    stEvent.m_pSvc->CallEvent(*reqCtx, stEvent.m_pOpaque, *packet);
    return resS_OK;
}

void CSipCoreEventList::Finalize()
{
    // Whatever is called from here finds the processing over.
    const std::vector<SSipCoreEvent> vecEvents = std::exchange(m_vecEvents, {});
    const CEComPtr<ISipRequestContext> reqCtx = std::move(m_reqCtx);
    const CSipPacketPtr packet = std::move(m_packet);
    // Events are accepted only while processing, so without an Initialize there are none here and
    // the null context is not touched.
    for (const SSipCoreEvent& rstEvent : vecEvents)
    {
        rstEvent.m_pSvc->ClearEvent(*reqCtx, rstEvent.m_pOpaque);
    }
}

} // namespace JxTech
