/*
 * Times the retry after a 491 response. A received 491 starts a timer with a random wait whose
 * range depends on who sent the first request, and the end of the wait tells the manager whether
 * another request has gone either way meanwhile.
 */
#include "SipUserAgent/Sessions/CSipGlareSvc.h"

#include "Crypto/CSecurePrng.h"

namespace JxTech
{

namespace
{

constexpr uint16_t uREQUEST_PENDING = 491;

// In milliseconds: the owner of the Call-ID waits from 2.1 up to 4 seconds, the other side up to 2 (RFC 3261, 14.1).
constexpr unsigned uSTEP_MS = 10;
constexpr unsigned uOWNER_FIRST_MS = 2100;
constexpr unsigned uOWNER_STEPS = 190;
constexpr unsigned uOTHER_STEPS = 200;

} // namespace

JxResult CSipGlareSvc::ClearCoreSvc()
{
    m_timer.Stop();
    return CSipManagedSvc::ClearCoreSvc();
}

void CSipGlareSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket& rPacket, CSipCoreEventList&)
{
    // Only the first received packet decides: a response means that the first request was ours.
    m_bCallIdOwner = m_bCallIdOwner.value_or(rPacket.IsResponse());
    if (rPacket.IsRequest())
    {
        OnRequest(rPacket);
    }
    else if (rPacket.GetStatusLine()->GetCode() == uREQUEST_PENDING && !m_timer.IsRunning())
    {
        const unsigned uRandom = DrawRandom();
        m_bInterrupted = false;
        // With a random 410 the owner waits 2100 + 10 * 30 = 2400 ms, the other side 10 * 10 = 100
        // ms.
        m_timer.Start(*m_bCallIdOwner ? uOWNER_FIRST_MS + uSTEP_MS * (uRandom % uOWNER_STEPS)
                                      : uSTEP_MS * (uRandom % uOTHER_STEPS));
    }
}

JxResult CSipGlareSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        OnRequest(rPacket);
    }
    return resS_OK;
}

void CSipGlareSvc::OnRequest(const CSipPacket& rRequest)
{
    // An ACK does not count, since the 491 itself is answered with one.
    m_bInterrupted |= rRequest.GetMethod() != eSIP_METHOD_ACK;
}

void CSipGlareSvc::OnWaited()
{
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvReadyToRetry(*this, m_bInterrupted);
    }
}

} // namespace JxTech
