#pragma once

#include "IsdnL3/CIsdnCCbMessage.h"

#include <list>

namespace JxTech
{

class CIsdnCall;
class CIsdnInterface;

// Repetitions of one that is not answered: then the call is cleared.
inline constexpr int nMAX_STATUS_ENQUIRIES = 3;

enum EIsdnCesState
{
    eI0_NULL_STATE,
    eI7_CALL_RECEIVED,
    eI8_CONNECT_REQUEST,
    eI9_INCOMING_CALL_PROCEEDING,
    eI19_RELEASE_REQUEST,
    eI25_OVERLAP_RECEIVING
};

// One terminal that has answered a call offered to the whole bus: a connection endpoint suffix.
class CIsdnCes
{
public:
    CIsdnCes(CIsdnCall& rCall, int nTei) : m_rCall(rCall), m_nTei(nTei) {}

    static const char* ConvertStateToText(EIsdnCesState eState);
    EIsdnIeCsValue GetCallStateValue() const;

    // It has answered the offer, and has not been sent RELEASE.
    bool IsInProgress() const { return m_eState != eI0_NULL_STATE && m_eState != eI19_RELEASE_REQUEST; }

    CIsdnCall& m_rCall;
    const int m_nTei;
    EIsdnCesState m_eState = eI0_NULL_STATE;
    bool m_bReleaseRepeated = false;
    int m_nStatusEnquiries = 0;
    CIsdnIes m_answerIes; // Of its first answer, which alone names its channel.
};

enum EIsdnHoldState
{
    eH_IDLE,
    eH_HOLD_REQUEST,
    eH_HOLD_INDICATION,
    eH_CALL_HELD,
    eH_RETRIEVE_REQUEST,
    eH_RETRIEVE_INDICATION
};

// Advice of charge in one call.
class CIsdnAoc
{
public:
    enum EState
    {
        eU_AOC_IDLE,
        eU_AOC_REQUEST,
        eU_AOC_ACTIVE,
        eN_AOC_IDLE,
        eN_AOC_REQUEST,
        eN_AOC_ACTIVE
    };

    EState m_eState = eU_AOC_IDLE;
    int m_nInvokeId = -1;     // Of this side's ChargingRequest.
    bool m_bAccepted = false; // The peer's was answered with a result, so charges follow.
    std::unique_ptr<CIsdnIe> m_pChargingRequestRespIe;
};

// The rerouting of one call.
class CIsdnDiversion
{
public:
    enum EState
    {
        eU_DIV_IDLE,
        eU_DIV_WAIT_ROUTE,
        eU_PRIVATE_NET_DIVERTING,
        eU_PUBLIC_NET_DIVERTING,
        eN_DIV_IDLE,
        eN_DIV_WAIT_ROUTE,
        eN_PRIVATE_NET_DIVERTING,
        eN_PUBLIC_NET_DIVERTING
    };

    EState m_eState = eU_DIV_IDLE;
    int m_nInvokeId = -1;
    int m_nRerouteingCounter = -1; // Of the received request.
    std::unique_ptr<CIsdnIe> m_pRerouteingRequestResIe;
};

// What layer 3 keeps about one call. Its interface makes and owns it.
class CIsdnCall
{
public:
    // nTei is the sender's of an inbound SETUP; other calls take theirs from the interface.
    CIsdnCall(CIsdnInterface& rIf, int nCallRef, EIsdnCallDirection eDirection, bool bBroadcast, int nTei);
    CIsdnCall(const CIsdnCall&) = delete;
    CIsdnCall& operator=(const CIsdnCall&) = delete;

    CIsdnCCbCall GetCCbCall() const;

    CIsdnCes& AddCes(int nTei) { return m_lstCes.emplace_back(*this, nTei); }
    CIsdnCes* GetCesFromTei(int nTei);
    bool DelCes(const CIsdnCes& rCes); // It ceases to be the selected one. False for another call's.

    CIsdnInterface& m_rIf;
    const int m_nCallRef;
    int m_nCallRefLength; // A peer is answered with as many octets as it has sent.
    const EIsdnCallDirection m_eDirection;
    bool m_bBroadcast; // Its SETUP went to the whole bus.
    int m_nTei;

    EIsdnState m_eState;
    EIsdnHoldState m_eHoldState = eH_IDLE;
    CIsdnAoc m_aoc;
    CIsdnDiversion m_diversion;

    std::list<CIsdnCes> m_lstCes;
    CIsdnCes* m_pSelectedCes = nullptr; // Its CONNECT has gone up.

    // For the messages that are sent again when a timer expires.
    CIsdnIes m_setupIes;
    CIsdnIes m_discCauseIes;
    CIsdnIes m_releaseCauseIes;

    bool m_bSetupRepeated = false;
    bool m_bReleaseRepeated = false;
    bool m_bDisconnectRequested = false;
    bool m_bReleaseCompleteReceived = false;
    bool m_bLinkRequestRepeated = false; // What called for the link has been sent again.
    int m_nStatusEnquiries = 0;
};

} // namespace JxTech
