#pragma once

#include "DimApi/DimRequests.h"
#include "LineControl/LineManagers.h"
#include "LineProvision/CLineEngineProvision.h"
#include "MediaTransport/IRtpCtrl.h"
#include "MediaTransport/PacketSinks.h"
#include "ServicingThread/IServicingThread.h"

namespace JxTech
{

class CFxxSignaling;

// How a port is wired to the board.
struct SLinePort
{
    static constexpr unsigned uNOT_SET = 0xFFFF;

    bool IsAnalog() const { return m_eType != eEND_POINT_ISDN; }
    bool IsChipDriven() const { return IsAnalog() && m_pSignaling == nullptr; }

    EEndPointType m_eType = eEND_POINT_FXS;
    unsigned m_uDspGroup = uNOT_SET;
    int m_nTimeSlot = uNOT_SET;

    int m_nFxxFd = -1; // The line's device, which takes its settings as text.
    bool m_bLongLoop = false;

    // Either a driver runs the line ...
    CFxxSignaling* m_pSignaling = nullptr;
    int m_nFxxId = -1;

    // ... or the CAS service does, through the line's chip.
    unsigned m_uCasIndex = uNOT_SET;
    unsigned m_uSlicChannel = uNOT_SET;
    CString m_strSpiDevice{};
    CString m_strChipset{};
    int m_nSpiIndex = -1;
};

// What all endpoints share. It is the line engine's, which changes it on its thread and between two ticks.
struct SEndPointContext
{
    ITimerService* m_pTimerService = nullptr;
    CLineEngineProvision* m_pProvision = nullptr;

    const DIM_REQ_IF* m_pDimCommIf = nullptr;
    const DIM_CHN_REQ_IF* m_pDimChanIf = nullptr;
    const DIM_CHAN2_REQ_IF* m_pDimChan2If = nullptr;
    const DIM_PKT_RECV_IF* m_pDimPktRecvIf = nullptr;
    const DIM_DIAG2_REQ_IF* m_pDimDiag2If = nullptr;
    DIM_IF_SET m_stDimResponses;
    void (*m_pfnCasEvent)(const HSZEVT& rstEvent) = nullptr;

    IRtpIncomingPacket* m_pLoopbackSink = nullptr;

    // These may be null.
    IRtpOutgoingPacket* m_pRtpSink = nullptr;
    IT38OutgoingPacket* m_pT38Sink = nullptr;
    IRtpCtrl* m_pRtpCtrl = nullptr;
    IMachineDetectionMgr* m_pMachineDetectionMgr = nullptr;
};

} // namespace JxTech
