/*
 * Switches PCM capture on for one marked call at a time and off again when that call ends.
 * OnCallSetup takes a call whose source carries the mark and keeps it in m_stCall; if its channel
 * is not known yet, LookForChannel supplies it later, and OnCallRelease lets go of the call. The
 * capture function receives the channel number to start and 0 to stop.
 */
#include "Mipt/CMiptCallObserver.h"

namespace JxTech
{

CMiptCallObserver::CMiptCallObserver(CCapture capture) : m_capture(std::move(capture))
{
    m_spCallManager.CreateInstance(CLSID_CCallManager);
    if (JX_ASSERT(m_spCallManager.Get() != nullptr))
    {
        // The call manager is given this object's address, so the object must stay in place until
        // the destructor removes it.
        m_spCallManager->AddCallObserver(this);
    }
    VornDiagnosticTrace(ePACKAGE_MIPT_PROV, eTRACE_DEBUG, "CMiptCallObserver - Start call observer.");
}

CMiptCallObserver::~CMiptCallObserver()
{
    VornDiagnosticTrace(ePACKAGE_MIPT_PROV, eTRACE_DEBUG, "CMiptCallObserver - Stop call observer.");
    // Without a call manager the constructor registered nothing, so there is nothing to remove.
    if (m_spCallManager)
    {
        m_spCallManager->RemoveCallObserver(this);
    }
}

void CMiptCallObserver::OnCallSetup(unsigned uCallId)
{
    const std::optional<SMarkedCall> stCall = ReadMark(uCallId);
    if (!stCall)
    {
        return;
    }
    // The first call keeps the capture; a later one is only reported and is not taken up when the
    // first ends.
    if (m_stCall)
    {
        VornDiagnosticTrace(
            ePACKAGE_MIPT_PROV, eTRACE_WARNING,
            "CMiptCallObserver - Cannot activate PCM capture for call %d. PCM capture already activated for call %d",
            uCallId, m_stCall->m_uSrcCallId);
        return;
    }
    m_stCall = stCall;
    // Has no effect while the channel is 0; LookForChannel then starts the capture.
    SetCapture(true);
}

void CMiptCallObserver::LookForChannel(unsigned uCallId)
{
    // The check for channel 0 keeps a running capture from being started again.
    if (m_stCall && m_stCall->m_uCallId == uCallId && m_stCall->m_uChannel == 0)
    {
        m_stCall->m_uChannel = ReadChannel(uCallId);
        SetCapture(true);
    }
}

void CMiptCallObserver::OnCallRelease(unsigned uCallId)
{
    // Either leg's release ends the capture; the second one then finds m_stCall empty.
    if (m_stCall && (uCallId == m_stCall->m_uCallId || uCallId == m_stCall->m_uSrcCallId))
    {
        // Must come before the reset, as SetCapture reads the channel from m_stCall.
        SetCapture(false);
        m_stCall.reset();
    }
}

std::optional<CMiptCallObserver::SMarkedCall> CMiptCallObserver::ReadMark(unsigned uCallId) const
{
    // The lock lasts until the return, which covers every use of pCall. Only plain numbers leave
    // the function, so the capture function is later called without this lock.
    const CCallTableLock table(m_spCallManager->GetCallTable());
    const CCall* const pCall = table->GetCall(uCallId);
    if (pCall == nullptr)
    {
        return std::nullopt;
    }
    const CCallProperties& rSource = pCall->GetSrcCallPeer()->GetProperties();
    if (rSource.GetStr(uCP_DEBUG).View().find("PcmCapture") == std::string_view::npos)
    {
        return std::nullopt;
    }
    return SMarkedCall{pCall->GetSrcCallId(), uCallId, static_cast<unsigned>(rSource.GetInt(uCP_CHANNEL_ID))};
}

// A call from SIP has a channel only once its destination has taken one.
unsigned CMiptCallObserver::ReadChannel(unsigned uCallId) const
{
    const CCallTableLock table(m_spCallManager->GetCallTable());
    const CCall* const pCall = table->GetCall(uCallId);
    if (pCall == nullptr)
    {
        return 0;
    }
    // The destination's channel is the default, used when the source has none.
    return pCall->GetSrcCallPeer()->GetProperties().GetInt(
        uCP_CHANNEL_ID, pCall->GetDstCallPeer()->GetProperties().GetInt(uCP_CHANNEL_ID));
}

void CMiptCallObserver::SetCapture(bool bOn) const
{
    // Callers must have set m_stCall. With channel 0 the capture was never started, so there is
    // nothing to stop either.
    if (m_stCall->m_uChannel != 0)
    {
        VornDiagnosticTrace(ePACKAGE_MIPT_PROV, eTRACE_DEBUG, "CMiptCallObserver - %s PCM capture on channel %d",
                            bOn ? "Start" : "Stop", m_stCall->m_uChannel);
        m_capture(bOn ? m_stCall->m_uChannel : 0);
    }
}

} // namespace JxTech
