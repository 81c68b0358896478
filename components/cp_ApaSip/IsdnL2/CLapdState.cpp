#include "IsdnL2/CLapdState.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

CLapdState::CLapdState(ILapdDlMessage& rDl, ILapdMDlMessage& rMDl, IIsdnPhMessage& rPh, CIsdnTimerMux& rMux)
    : m_rDl(rDl), m_rMDl(rMDl), m_rPh(rPh), m_ntTeiMgmt(rPh, rMux), m_teTeiMgmt(rPh, rMDl, rMux),
      m_timers(rMux, [this](const TTimer& rTimer) { OnTimer(*rTimer.first, rTimer.second); })
{
}

void CLapdState::DispatchPhMsg(CIsdnPhMessage message)
{
    CIsdnDevice& rDevice = *message.m_pDevice;
    IsdnL2StateTrace(eTRACE_DEBUG, "PH - Primitive request (%s) to If (%d)",
                     CIsdnPhMessage::ConvertPrimitiveToText(message.m_ePrimitive), rDevice.GetIfNum());
    switch (message.m_ePrimitive)
    {
    case ePH_DATA_INDICATION:
        return HandlePhDataInd(rDevice, message.m_dlc);
    case ePH_ACTIVATE_INDICATION:
        return HandlePhActivateInd(rDevice);
    case ePH_DEACTIVATE_INDICATION:
        return HandlePhDeactivateInd(rDevice);
    default:
        return IsdnL2StateTrace(eTRACE_ERROR, "ISDN Dev %d: Unexpected primitive %s", rDevice.GetIfNum(),
                                CIsdnPhMessage::ConvertPrimitiveToText(message.m_ePrimitive));
    }
}

void CLapdState::DispatchDlMsg(CLapdDlMessage message)
{
    const char* pszPrimitive = CLapdDlMessage::ConvertPrimitiveToText(message.m_ePrimitive);
    CLapdInterface* pLink =
        message.m_pLink != nullptr ? message.m_pLink : FindLapdInterface(message.m_nIfNum, message.m_nTei);
    if (pLink == nullptr)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "DL-Primitive request (%s) Invalid Interface assigned", pszPrimitive);
        return;
    }
    IsdnL2StateTrace(eTRACE_DEBUG, "DL-Primitive request (%s) to If (%d)", pszPrimitive, pLink->GetIfNum());

    // Nobody would answer its SABME, and the failure would clear every call that is being offered.
    if (pLink->IsBroadcast() &&
        (message.m_ePrimitive == eDL_DATA_REQUEST || message.m_ePrimitive == eDL_ESTABLISH_REQUEST))
    {
        return Unexpected(*pLink, pszPrimitive);
    }
    switch (message.m_ePrimitive)
    {
    case eDL_UNIT_DATA_REQUEST:
        return HandleDlUnitDataReq(*pLink, message.m_dlc);
    case eDL_DATA_REQUEST:
        return HandleDlDataReq(*pLink, std::move(message.m_dlc));
    case eDL_RELEASE_REQUEST:
        return HandleDlReleaseReq(*pLink);
    case eDL_ESTABLISH_REQUEST:
        return HandleDlEstablishReq(*pLink);
    default:
        return Unexpected(*pLink, pszPrimitive);
    }
}

void CLapdState::DispatchMDlMsg(const CLapdMDlMessage& rMessage)
{
    CLapdInterface& rLink = *rMessage.m_pLink;
    const char* pszPrimitive = CLapdMDlMessage::ConvertPrimitiveToText(rMessage.m_ePrimitive);
    IsdnL2StateTrace(eTRACE_DEBUG, "MDL - Primitive request (%s) to If (%d)", pszPrimitive, rLink.GetIfNum());
    if (rMessage.m_ePrimitive == eMDL_ASSIGN_REQUEST && !rLink.HasTei())
    {
        HandleMdlAssignReq(rLink, rMessage.m_nValue);
    }
    else if ((rMessage.m_ePrimitive == eMDL_REMOVE_REQUEST && rLink.HasTei()) ||
             (rMessage.m_ePrimitive == eMDL_ERROR_RESPONSE && rLink.IsAwaitingTei()))
    {
        EnterReleased(rLink, eTEI_UNASSIGNED);
    }
    else
    {
        Unexpected(rLink, pszPrimitive);
    }
}

CLapdInterface* CLapdState::FindLapdInterface(int nIfNum, int nTei) const
{
    const auto it = std::ranges::find(m_vecpDevices, nIfNum, &CIsdnDevice::GetIfNum);
    if (it == m_vecpDevices.end())
    {
        return nullptr;
    }
    // A terminal has one link, and layer 3 hears of a new TEI only when that link has come up with it.
    return (*it)->m_info.IsTerminalOfBus() ? &(*it)->GetFirstLink() : (*it)->FindLink(nTei);
}

void CLapdState::HandlePhActivateInd(CIsdnDevice& rDevice)
{
    CLapdInterface& rLink = rDevice.GetFirstLink();
    if (!rDevice.m_info.IsMultipoint())
    {
        RestartTimer(rLink, eLAPD_TESTABLISH_REQ);
    }
    SendDlPrimitive(rLink, eDL_PHYSICAL_LINK_UP);

    // What was asked while the line was down has reached nobody, and the attempts may be used up.
    if (rLink.IsAwaitingTei())
    {
        m_teTeiMgmt.MdlAssignIndication(rDevice);
    }
    else if (rLink.m_eState == eAWAITING_ESTABLISH)
    {
        EstablishDataLink(rLink, rLink.m_bLayer3Initiated);
    }
}

void CLapdState::HandlePhDeactivateInd(CIsdnDevice& rDevice)
{
    for (CLapdInterface& rLink : rDevice.m_dequeLinks)
    {
        EnterReleased(rLink, rLink.HasTei() ? eTEI_ASSIGNED : eTEI_UNASSIGNED);
    }
    if (rDevice.m_info.IsNetworkOfBus())
    {
        m_ntTeiMgmt.PhDeactivateIndication(rDevice);
    }
    SendDlPrimitive(rDevice.GetFirstLink(), eDL_PHYSICAL_LINK_DOWN);
}

void CLapdState::HandlePhDataInd(CIsdnDevice& rDevice, CLapdDlc& rDlc)
{
    if (rDlc.GetLength() < 2)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "Primitive PH-Data ind - Size too small, Dropping frame !");
    }
    else if ((rDlc[0] & 1) != 0 || (rDlc[1] & 1) != 1)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "Primitive PH-Data ind - Invalid EA bits received, Dropping frame !");
    }
    else if (rDlc.GetSapi() == nSAPI_MANAGEMENT)
    {
        HandleManagementFrame(rDevice, rDlc);
    }
    else if (rDlc.GetSapi() != nSAPI_CALL_CONTROL)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "Primitive PH-Data ind - Ignoring invalid SAPI(%d) Dropping frame!",
                         rDlc.GetSapi());
    }
    else if (CLapdInterface* pLink = rDevice.m_info.IsNetworkSide() ? RouteOnNetworkSide(rDevice, rDlc.GetTei())
                                                                    : RouteOnUserSide(rDevice, rDlc))
    {
        DispatchFrame(*pLink, rDlc);
    }
}

void CLapdState::HandleManagementFrame(CIsdnDevice& rDevice, const CLapdDlc& rDlc)
{
    if (rDlc.GetTei() != nGROUP_TEI)
    {
        IsdnL2StateTrace(eTRACE_ERROR,
                         "Primitive PH-Data ind - Ignoring invalid TEI(%d) for management procedure, dropping frame !",
                         rDlc.GetTei());
    }
    else if (rDevice.m_info.IsNetworkOfBus())
    {
        m_ntTeiMgmt.HandleFrame(rDevice, rDlc);
    }
    else if (rDevice.m_info.IsTerminalOfBus())
    {
        m_teTeiMgmt.HandleFrame(rDevice, rDlc);
    }
    else
    {
        IsdnL2StateTrace(eTRACE_ERROR,
                         "Primitive PH-Data ind - Ignoring management procedure received in point-to-point !");
    }
}

CLapdInterface* CLapdState::RouteOnUserSide(CIsdnDevice& rDevice, CLapdDlc& rDlc)
{
    const CIsdnInterfaceInfo& rInfo = rDevice.m_info;
    if (rDlc.GetTei() == nGROUP_TEI && rInfo.IsMultipoint())
    {
        return &rDevice.GetFirstLink();
    }
    if (rDlc.GetTei() == nGROUP_TEI && rInfo.IsBasicRate() && rInfo.m_bTeiBroadcastInPtp)
    {
        IsdnL2StateTrace(eTRACE_WARNING, "Receive broadcast TEI in PTP. Replace it by the TEI 0.");
        rDlc.SetTei(0);
    }
    CLapdInterface* pLink = rDevice.FindLink(rDlc.GetTei());
    if (pLink == nullptr)
    {
        IsdnL2StateTrace(eTRACE_ERROR,
                         "Primitive PH-Data ind - Invalid TEI (%d) or SAPI (%d)received, Dropping frame !",
                         rDlc.GetTei(), rDlc.GetSapi());
    }
    return pLink;
}

CLapdInterface* CLapdState::RouteOnNetworkSide(CIsdnDevice& rDevice, int nTei)
{
    if (CLapdInterface* pLink = rDevice.FindLink(nTei); pLink != nullptr && !pLink->IsBroadcast())
    {
        return pLink;
    }
    if (!rDevice.m_ntEntity.m_assignedTeis[nTei])
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "Primitive PH-Data ind - Invalid new LAPD interface with TEI %d", nTei);
        if (rDevice.m_info.IsNetworkOfBus() && nTei >= CLapdNtMgmtEntity::nFIRST_AUTOMATIC_TEI && nTei != nGROUP_TEI)
        {
            // The terminal has missed that its TEI is void, and would try for ever.
            m_ntTeiMgmt.RemoveTei(rDevice, nTei);
        }
        return nullptr;
    }
    IsdnL2StateTrace(eTRACE_DEBUG, "Primitive PH-Data ind - Creating new LAPD interface with TEI %d", nTei);
    CLapdInterface& rLink = rDevice.m_dequeLinks.emplace_back(rDevice);
    rLink.m_nTei = nTei;
    rLink.m_eState = eTEI_ASSIGNED;
    return &rLink;
}

void CLapdState::DispatchFrame(CLapdInterface& rLink, const CLapdDlc& rDlc)
{
    TraceReceivedOctets(rLink.GetIfNum(), rDlc);
    if (!InspectFrame(rLink.GetIfNum(), rDlc))
    {
        return HandleBadFrame(rLink);
    }
    TraceFields(ePACKAGE_ISDN_STACK_L2_MSG, rLink.GetIfNum(), false, rDlc);
    switch (rDlc.GetKind())
    {
    case CLapdDlc::EKind::eINFORMATION:
        return HandleIFrame(rLink, rDlc);
    case CLapdDlc::EKind::eSUPERVISORY:
        return HandleSFrame(rLink, rDlc);
    case CLapdDlc::EKind::eUNNUMBERED:
        return HandleUFrame(rLink, rDlc);
    }
}

void CLapdState::HandleBadFrame(CLapdInterface& rLink)
{
    constexpr int nCODES = MdlError('L') | MdlError('M') | MdlError('N') | MdlError('O');
    if (rLink.IsInTransfer())
    {
        Reestablish(rLink, nCODES);
    }
    else if (rLink.HasTei())
    {
        ReportError(rLink, nCODES);
    }
    else
    {
        Incompatible(rLink, "InspectFrame");
    }
}

void CLapdState::OnTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "LAPD if %d: Timer %s expired in state %s", rLink.GetIfNum(),
                     CLapdInterface::ConvertTimerToText(eTimer), CLapdInterface::ConvertStateToText(rLink.m_eState));
    if (eTimer == eLAPD_T200)
    {
        rLink.IsInTransfer() ? HandleT200InTransfer(rLink) : HandleT200(rLink);
    }
    else if (eTimer == eLAPD_T203)
    {
        HandleT203(rLink);
    }
    else if (rLink.m_bEstablished)
    {
        IsdnL2MsgTrace(eTRACE_DEBUG, "Data link already established, avoiding DL Establish Req...");
    }
    else
    {
        RequireLink(rLink);
    }
}

void CLapdState::SetState(CLapdInterface& rLink, CLapdInterface::EState eState)
{
    if (eState != rLink.m_eState)
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "CLapdState::SetState - If %02d changed from %s to %s", rLink.GetIfNum(),
                         CLapdInterface::ConvertStateToText(rLink.m_eState),
                         CLapdInterface::ConvertStateToText(eState));
        rLink.m_eState = eState;
    }
}

void CLapdState::StartTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer)
{
    if (m_timers.Start({&rLink, eTimer}, CLapdInterface::GetTimerValueMs(eTimer)))
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "%d) Starting %s Timer", rLink.GetIfNum(),
                         CLapdInterface::ConvertTimerToText(eTimer));
    }
    else
    {
        IsdnL2StateTrace(eTRACE_WARNING, "%d) Timer %s not started because it's running", rLink.GetIfNum(),
                         CLapdInterface::ConvertTimerToText(eTimer));
    }
}

void CLapdState::StopTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer)
{
    IsdnL2StateTrace(eTRACE_DEBUG, "%d) Stopping %s Timer", rLink.GetIfNum(),
                     CLapdInterface::ConvertTimerToText(eTimer));
    m_timers.Stop({&rLink, eTimer});
}

void CLapdState::RestartTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer)
{
    StopTimer(rLink, eTimer);
    StartTimer(rLink, eTimer);
}

void CLapdState::SendFrame(CLapdInterface& rLink, CLapdDlc dlc)
{
    TraceSentFrame(rLink.GetIfNum(), dlc);
    m_rPh.SendPhMessage({&rLink.m_rDevice, ePH_DATA_REQUEST, std::move(dlc)});
}

void CLapdState::SendDlPrimitive(CLapdInterface& rLink, ELapdDlPrimitive ePrimitive, CLapdDlc dlc)
{
    m_rDl.SendDlMessage({rLink.GetIfNum(), ePrimitive, rLink.m_nTei, std::move(dlc)});
}

void CLapdState::ReportError(CLapdInterface& rLink, int nCodes)
{
    m_rMDl.SendMDlMessage({&rLink, eMDL_ERROR_INDICATION, nCodes});
}

void CLapdState::Unexpected(const CLapdInterface& rLink, const char* pszPrimitive)
{
    IsdnL2StateTrace(eTRACE_ERROR, "ISDN if %d: Unexpected primitive %s in state %s", rLink.GetIfNum(), pszPrimitive,
                     CLapdInterface::ConvertStateToText(rLink.m_eState));
}

void CLapdState::Incompatible(const CLapdInterface& rLink, const char* pszHandler)
{
    IsdnL2StateTrace(eTRACE_ERROR, "ISDN if %d: Message Incompatible %s in state %s", rLink.GetIfNum(), pszHandler,
                     CLapdInterface::ConvertStateToText(rLink.m_eState));
}

} // namespace JxTech
