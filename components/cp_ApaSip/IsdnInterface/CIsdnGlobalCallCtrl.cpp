#include "IsdnInterface/CIsdnGlobalCallCtrl.h"

#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/IndicatorIes.h"

namespace JxTech
{

namespace
{

// Those that a RESTART or its acknowledgement is about. None, after a report, when it does not tell.
std::optional<std::vector<CIsdnBearer*>> FindRestarted(const CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage)
{
    const CIsdnIes& rIes = rMessage.m_ies;
    const auto* const pRestart = rIes.GetIe<CIsdnIeRestartIndicator>();
    const auto* const pChannels = rIes.GetIe<CIsdnIeChannelIdentification>();
    const bool bAll = pRestart != nullptr && (pRestart->m_eClass == eRESTART_SINGLE_INTERFACE ||
                                              pRestart->m_eClass == eRESTART_ALL_INTERFACES);
    if (!bAll && (pRestart == nullptr || pRestart->m_eClass != eRESTART_INDICATED || pChannels == nullptr))
    {
        rIf.Notify(eISDN_NOTE_BAD_RESTART);
        IsdnLineTrace(rIf, eTRACE_ERROR,
                      "Received Q.931 RESTART message with badly coded Channel Identification IE (no interface ID nor "
                      "B-Channel ID specified%s, ignoring.",
                      rMessage.m_ePrimitive == eISDN_MANAGEMENT_RESTART_CONFIRM ? ")" : "");
        return std::nullopt;
    }

    std::vector<CIsdnBearer*> vecpBearers;
    for (const auto& rpBearer : rIf.m_vecpBearer)
    {
        if (bAll || pChannels->HasChannel(rpBearer->m_uStackBearerId))
        {
            vecpBearers.push_back(rpBearer.get());
        }
    }
    return vecpBearers;
}

// A channel that carries a call shows its state when that ends.
void Publish(const CIsdnBearer& rBearer)
{
    if (!rBearer.m_bReserved)
    {
        rBearer.SetBearerState(IIsdnInterfaceProvision::eB_IDLE);
    }
}

void MarkRestarting(CIsdnBearer& rBearer, EIsdnCallDirection eDirection, bool bRestarting)
{
    rBearer.m_bRestarting = bRestarting;
    (eDirection == eISDN_INBOUND ? rBearer.m_bMaintenance : rBearer.m_bOutOfService) = bRestarting;
    Publish(rBearer);
}

} // namespace

void CIsdnGlobalCallCtrl::SendRestartIfDue(CIsdnIfDesc& rIf) const
{
    if (!rIf.m_bRestartDue || !rIf.m_bLinkUp || rIf.HasCalls())
    {
        return;
    }
    rIf.m_bRestartDue = false;

    CIsdnCCbMessage message{{rIf.m_config.m_nIfNum}, eISDN_MANAGEMENT_RESTART_REQUEST};
    message.m_ies.Add(
        CIsdnIeRestartIndicator(rIf.m_config.IsDss1() ? eRESTART_SINGLE_INTERFACE : eRESTART_ALL_INTERFACES));
    auto& rChannels = message.m_channelIes.Add<CIsdnIeChannelIdentification>();
    for (const auto& rpBearer : rIf.m_vecpBearer)
    {
        rChannels.AddChannelSet(rpBearer->m_uStackBearerId);
    }
    m_rProtocol.Send(std::move(message));
}

// Some exchanges do not care for a RESTART, and carry calls all the same.
void CIsdnGlobalCallCtrl::StopAwaitingAcknowledge(CIsdnIfDesc& rIf)
{
    for (const auto& rpBearer : rIf.m_vecpBearer)
    {
        if (rpBearer->m_bOutOfService)
        {
            IsdnLineTrace(rIf, eTRACE_WARNING, "Q.931 RESTART is not acknowledged, taking calls on B-Channel %d.",
                          rpBearer->m_uBChannel);
            MarkRestarting(*rpBearer, eISDN_OUTBOUND, false);
            rIf.m_bIgnoresRestart = true;
        }
    }
}

void CIsdnGlobalCallCtrl::ClearCalls(CIsdnIfDesc& rIf, const CIsdnBearer* pBearer, bool bRestart) const
{
    for (CIsdnCallContext* const pCall : std::vector(rIf.m_vecpCallContext))
    {
        if (!pCall->IsFree() && pCall->GetIsdnBearer() == pBearer)
        {
            ClearCall(*pCall, bRestart);
        }
    }
}

void CIsdnGlobalCallCtrl::ClearCall(CIsdnCallContext& rCall, bool bRestart) const
{
    if (bRestart)
    {
        rCall.Notify(eISDN_NOTE_RESTART_RELEASES_CALL);
    }
    IsdnCallTrace(rCall, eTRACE_WARNING, "Releasing call following %s.",
                  bRestart ? "Q.931 RESTART" : "MAINTENANCE SERVICE");
    m_rProtocol.SendRestartRequest(rCall, uCAUSE_INTERWORKING);
    rCall.ReleaseCall(uCAUSE_INTERWORKING);
}

void CIsdnGlobalCallCtrl::HandleManagementRestartRequest(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage) const
{
    const auto vecpBearers = FindRestarted(rIf, rMessage);
    if (!vecpBearers)
    {
        return;
    }
    const bool bClose = rMessage.m_call.m_eDirection == eISDN_INBOUND || !rIf.m_bIgnoresRestart;
    for (CIsdnBearer* const pBearer : *vecpBearers)
    {
        ClearCalls(rIf, pBearer, true);
        if (bClose)
        {
            MarkRestarting(*pBearer, rMessage.m_call.m_eDirection, true);
        }
    }

    const CIsdnIeRestartIndicator& rRestart = *rMessage.m_ies.GetIe<CIsdnIeRestartIndicator>();
    CIsdnIes answer(rRestart);
    if (rRestart.m_eClass == eRESTART_INDICATED)
    {
        // Also those that are not in use here: until all are confirmed the stack takes no call.
        const auto& rAsked = *rMessage.m_ies.GetIe<CIsdnIeChannelIdentification>();
        auto& rConfirmed = answer.Add(rAsked);
        rConfirmed.ClearChannelSet();
        for (const int nChannel : rAsked.GetChannelSet())
        {
            if (std::ranges::count(rIf.m_config.m_vecLineChannels, static_cast<unsigned>(nChannel)) != 0)
            {
                rConfirmed.AddChannelSet(nChannel);
            }
        }
    }
    else
    {
        ClearCalls(rIf, nullptr, true);
        rIf.m_uRoundRobin = 0;
    }
    constexpr int nLAST = 1; // The peer may have named channels that the line lacks.
    m_rProtocol.Send({rMessage.m_call, eISDN_GLOBAL_RESTART_CONFIRM, std::move(answer), nLAST});
}

void CIsdnGlobalCallCtrl::HandleManagementRestartConfirm(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage)
{
    rIf.m_bIgnoresRestart &= rMessage.m_nFirst == 0;
    if (rMessage.m_nFirst == 0)
    {
        IsdnLineTrace(rIf, eTRACE_ERROR,
                      "Q.931 RESTART procedure has failed, restarting specified channels or entire interface if no "
                      "response received!");
    }
    for (CIsdnBearer* const pBearer : FindRestarted(rIf, rMessage).value_or(std::vector<CIsdnBearer*>()))
    {
        MarkRestarting(*pBearer, rMessage.m_call.m_eDirection, false);
    }
}

void CIsdnGlobalCallCtrl::HandleRestartTimeout(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage)
{
    IsdnLineTrace(rIf, eTRACE_ERROR, "T317 expired.");
    for (const auto& rpBearer : rIf.m_vecpBearer)
    {
        if (rpBearer->m_bRestarting)
        {
            MarkRestarting(*rpBearer, rMessage.m_call.m_eDirection, false);
        }
    }
}

void CIsdnGlobalCallCtrl::HandleManagementServiceRequest(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage) const
{
    const auto* const pStatus = rMessage.m_ies.GetIe<CIsdnIeChangeStatus>();
    const auto* const pChannels = rMessage.m_ies.GetIe<CIsdnIeChannelIdentification>();
    if (pStatus == nullptr || pStatus->m_ePreference != ePREFERENCE_CHANNEL || pChannels == nullptr)
    {
        return IsdnLineTrace(rIf, eTRACE_ERROR,
                             "Received MAINTENANCE SERVICE message with badly coded Change Status or Channel "
                             "Identification IE (no interface ID nor B-Channel ID specified), ignoring.");
    }
    for (const int nChannel : pChannels->GetChannelSet())
    {
        if (CIsdnBearer* const pBearer = rIf.GetBearerFromStackBearerId(nChannel))
        {
            pBearer->m_bMaintenance = pStatus->m_eNewStatus != eCHANNEL_STATUS_IN_SERVICE;
            if (pBearer->m_bMaintenance && !rIf.m_config.m_bGracefulMaintenance)
            {
                ClearCalls(rIf, pBearer, false);
            }
            Publish(*pBearer);
        }
    }
    m_rProtocol.Send({rMessage.m_call, eISDN_MANAGEMENT_SERVICE_CONFIRM, CIsdnIes(*pStatus, *pChannels)});
}

} // namespace JxTech
