#pragma once

#include "IsdnBase/CLapdDlc.h"

#include <deque>

namespace JxTech
{

class CIsdnDevice;

enum ELapdL2TimerId
{
    eLAPD_T200,
    eLAPD_T201,
    eLAPD_T202,
    eLAPD_T203,
    eLAPD_TESTABLISH_REQ,
    eLAPD_TPERMANENT_DL
};

// One data link of a D channel, with the variables that Q.921 gives it. CLapdState runs it.
class CLapdInterface
{
public:
    enum EState
    {
        eTEI_UNASSIGNED = 1,
        eAWAITING_TEI,
        eESTABLISH_AWAITING_TEI,
        eTEI_ASSIGNED,
        eAWAITING_ESTABLISH,
        eAWAITING_RELEASE,
        eESTABLISHED,
        eTIMER_RECOVERY
    };

    explicit CLapdInterface(CIsdnDevice& rDevice) : m_rDevice(rDevice) {}

    static const char* ConvertStateToText(EState eState);
    static const char* ConvertTimerToText(ELapdL2TimerId eTimer);
    static int GetTimerValueMs(ELapdL2TimerId eTimer);

    int GetIfNum() const;
    bool IsBroadcast() const; // It only sends UI frames, to the whole bus.
    bool IsAwaitingTei() const { return m_eState == eAWAITING_TEI || m_eState == eESTABLISH_AWAITING_TEI; }
    bool HasTei() const { return m_eState >= eTEI_ASSIGNED; }
    bool IsInTransfer() const { return m_eState >= eESTABLISHED; }

    CIsdnDevice& m_rDevice;
    int m_nTei = 0;
    EState m_eState = eTEI_UNASSIGNED;
    bool m_bEstablished = false; // As layer 3 has been told: it stays so while the link restarts by itself.

    int m_nVs = 0;
    int m_nVr = 0;
    int m_nVa = 0;
    int m_nRc = 0;
    bool m_bPeerBusy = false;
    bool m_bOwnBusy = false;
    bool m_bRejectException = false;
    bool m_bAcknowledgePending = false;
    bool m_bLayer3Initiated = false;

    std::deque<CLapdDlc> m_dequeI;      // From V(A) on: those up to V(S) have been sent.
    std::deque<CLapdDlc> m_dequeHeldUi; // Received, and waiting for the link.
    size_t m_uStaleFrames = 0;          // How many of the I queue were there when the link began to restart.
};

} // namespace JxTech
