#include "SipCoreSvc/CSipPersistentConnectionSvc.h"

#include "SipCore/SipStackObjects.h"
#include "SipCoreSvc/CSipPersistentConnectionList.h"

namespace JxTech
{

JxResult CSipPersistentConnectionSvc::SetSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection* pSwitchback)
{
    if (pSwitchback == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
                 "CSipPersistentConnectionSvc(%p)::SetSwitchbackPersistentConnection()-pSwitchbackPersistentConnection "
                 "is NULL.",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    m_switchback = CEComPtr<ISipSwitchbackPersistentConnection>::Share(pSwitchback);
    return resS_OK;
}

JxResult CSipPersistentConnectionSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    if (g_pSipPersistentConnectionList == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
                 "CSipPersistentConnectionSvc(%p)::UpdatePacket-Attemptingto update packet before the list is set",
                 this);
        return resS_OK;
    }
    if (!m_switchback)
    {
        g_pSipPersistentConnectionList->UpdatePacket(rPacket, m_pPersistentConnection);
        return resS_OK;
    }
    const JxResult res = m_switchback->UpdatePacket(rPacket, m_pPersistentConnection);
    if (JxFailed(res))
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
            "CSipPersistentConnectionSvc(%p)::UpdatePacket()-Block the packet as it was not updated by the switchback.",
            this);
    }
    return res;
}

JxResult CSipPersistentConnectionSvc::OnSendFailure(ISipRequestContext&, const CSipPacket& rPacket, JxResult resReason,
                                                    ERetryState&)
{
    // These say nothing about the connection.
    if (resReason == resFE_SIPCORE_PACKET_UPDATE_FAILED || resReason == resFE_SIPCORE_REQUEST_CANCELLED)
    {
        return resS_OK;
    }
    if (g_pSipPersistentConnectionList == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
                 "CSipPersistentConnectionSvc(%p)::OnSendFailure-Failure occurred before the list is set", this);
        return resS_OK;
    }
    g_pSipPersistentConnectionList->SipErrorOnConnection(m_pPersistentConnection, rPacket, resReason);
    return resS_OK;
}

} // namespace JxTech
