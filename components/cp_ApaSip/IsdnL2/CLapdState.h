#pragma once

#include "IsdnL2/CLapdNtTeiMgmtState.h"
#include "IsdnL2/CLapdTeTeiMgmtState.h"
#include "IsdnL2/LapdFrames.h"

namespace JxTech
{

// LAPD (Q.921) for all links of all lines. The state of a link is one of
//
//     1 TEI_UNASSIGNED            it has no TEI
//     2 AWAITING_TEI              one is asked for, to send a UI frame
//     3 ESTABLISH_AWAITING_TEI    one is asked for, to establish the link
//     4 TEI_ASSIGNED              it has one, and is released
//     5 AWAITING_ESTABLISH        SABME is sent
//     6 AWAITING_RELEASE          DISC is sent
//     7 ESTABLISHED               I frames pass
//     8 TIMER_RECOVERY            the peer is polled, and no new I frame leaves
class CLapdState
{
public:
    static constexpr size_t uMAX_HELD_UI = 16;
    static constexpr size_t uMAX_I_QUEUE = 512;

    CLapdState(ILapdDlMessage& rDl, ILapdMDlMessage& rMDl, IIsdnPhMessage& rPh, CIsdnTimerMux& rMux);

    void RegisterInterface(CIsdnDevice& rDevice) { m_vecpDevices.push_back(&rDevice); }

    void DispatchPhMsg(CIsdnPhMessage message);           // The indications.
    void DispatchDlMsg(CLapdDlMessage message);           // The requests.
    void DispatchMDlMsg(const CLapdMDlMessage& rMessage); // Assign Request, Remove Request, Error Response.

    CLapdNtTeiMgmtState& GetTeiNtMgmtState() { return m_ntTeiMgmt; }
    CLapdTeTeiMgmtState& GetTeiTeMgmtState() { return m_teTeiMgmt; }

    // Holds the peer's I frames off, and lets them come again.
    void SetOwnRecvBusy(CLapdInterface& rLink) { ChangeOwnRecvBusy(rLink, true); }
    void ClearOwnRecvBusy(CLapdInterface& rLink) { ChangeOwnRecvBusy(rLink, false); }

private:
    using enum CLapdInterface::EState;
    using TTimer = std::pair<CLapdInterface*, ELapdL2TimerId>;

    static constexpr int nN200 = 3; // How often a frame is repeated.

    // What comes in, and where it goes: CLapdState.cpp.
    void HandlePhDataInd(CIsdnDevice& rDevice, CLapdDlc& rDlc);
    void HandlePhActivateInd(CIsdnDevice& rDevice);
    void HandlePhDeactivateInd(CIsdnDevice& rDevice);
    void HandleManagementFrame(CIsdnDevice& rDevice, const CLapdDlc& rDlc);
    CLapdInterface* RouteOnUserSide(CIsdnDevice& rDevice, CLapdDlc& rDlc);
    CLapdInterface* RouteOnNetworkSide(CIsdnDevice& rDevice, int nTei);
    CLapdInterface* FindLapdInterface(int nIfNum, int nTei) const;
    void DispatchFrame(CLapdInterface& rLink, const CLapdDlc& rDlc);
    void HandleBadFrame(CLapdInterface& rLink);
    void OnTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer);

    void SetState(CLapdInterface& rLink, CLapdInterface::EState eState);
    void StartTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer);
    void StopTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer);
    void RestartTimer(CLapdInterface& rLink, ELapdL2TimerId eTimer);
    void SendFrame(CLapdInterface& rLink, CLapdDlc dlc);
    void SendDlPrimitive(CLapdInterface& rLink, ELapdDlPrimitive ePrimitive, CLapdDlc dlc = {});
    void ReportError(CLapdInterface& rLink, int nCodes);
    static void Unexpected(const CLapdInterface& rLink, const char* pszPrimitive);
    static void Incompatible(const CLapdInterface& rLink, const char* pszHandler);

    // Establishment and release: LapdEstablishment.cpp.
    void HandleDlEstablishReq(CLapdInterface& rLink);
    void HandleDlReleaseReq(CLapdInterface& rLink);
    void HandleDlDataReq(CLapdInterface& rLink, CLapdDlc dlc);
    void HandleDlUnitDataReq(CLapdInterface& rLink, const CLapdDlc& rDlc);
    void HandleMdlAssignReq(CLapdInterface& rLink, int nTei);
    void HandleUFrame(CLapdInterface& rLink, const CLapdDlc& rDlc);
    void HandleUFrameUi(CLapdInterface& rLink, const CLapdDlc& rDlc);
    void HandleUFrameSabme(CLapdInterface& rLink, bool bPoll);
    void HandleUFrameUa(CLapdInterface& rLink, bool bFinal);
    void HandleUFrameDm(CLapdInterface& rLink, bool bFinal);
    void HandleUFrameDisc(CLapdInterface& rLink, bool bPoll);
    void HandleT200(CLapdInterface& rLink);
    void RequireLink(CLapdInterface& rLink);
    void EstablishDataLink(CLapdInterface& rLink, bool bLayer3Initiated);
    void Reestablish(CLapdInterface& rLink, int nErrorCodes);
    void EnterEstablished(CLapdInterface& rLink);
    void EnterReleased(CLapdInterface& rLink, CLapdInterface::EState eState);
    void SendUFrame(CLapdInterface& rLink, ELapdUMsg eType, bool bPollFinal);

    // Acknowledged transfer: LapdTransfer.cpp.
    void HandleIFrame(CLapdInterface& rLink, const CLapdDlc& rDlc);
    void ReceiveInformation(CLapdInterface& rLink, const CLapdDlc& rDlc);
    void HandleSFrame(CLapdInterface& rLink, const CLapdDlc& rDlc);
    void HandleT200InTransfer(CLapdInterface& rLink);
    void HandleT203(CLapdInterface& rLink);
    bool AcknowledgeFrames(CLapdInterface& rLink, int nNr);
    void SuperviseAcknowledged(CLapdInterface& rLink, bool bProgress);
    void TransmitIFrames(CLapdInterface& rLink);
    void TransmitIFrame(CLapdInterface& rLink, int nNs, bool bPoll);
    void SendReceiverState(CLapdInterface& rLink, ELapdRole eRole, bool bPollFinal);
    void SendSFrame(CLapdInterface& rLink, ELapdRole eRole, ELapdSMsg eType, bool bPollFinal);
    void ChangeOwnRecvBusy(CLapdInterface& rLink, bool bBusy);

    ILapdDlMessage& m_rDl;
    ILapdMDlMessage& m_rMDl;
    IIsdnPhMessage& m_rPh;
    CLapdNtTeiMgmtState m_ntTeiMgmt;
    CLapdTeTeiMgmtState m_teTeiMgmt;
    std::vector<CIsdnDevice*> m_vecpDevices;
    CIsdnTimers<TTimer> m_timers;
};

} // namespace JxTech
