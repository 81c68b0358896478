#pragma once

#include "IsdnBase/CIsdnInterfaceInfo.h"
#include "IsdnIe/IsdnIeValues.h"

#include <vector>

namespace JxTech
{

// All settings of one ISDN line: those of the stack, of its calls and of its port.
class CIsdnInterfaceConfig : public CIsdnInterfaceInfo
{
public:
    enum EOverlapMode
    {
        eOVERLAP_NONE = 0,
        eOVERLAP_CALLED_NUMBER = 2,
        eOVERLAP_KEYPAD = 3
    };
    enum ESendProgress
    {
        eSEND_ALL,
        eSEND_INBAND,
        eSEND_ALERTING
    };
    enum ENameDelivery
    {
        eNAME_FACILITY,
        eNAME_DISPLAY,
        eNAME_USER_USER,
        eNAME_BY_PROTOCOL
    };
    enum EPinout
    {
        ePINOUT_AUTO,
        ePINOUT_TE,
        ePINOUT_NT
    };
    enum EClock
    {
        eCLOCK_AUTO,
        eCLOCK_MASTER,
        eCLOCK_SLAVE
    };
    enum ECoding
    {
        eCODING_NONE,
        eB8ZS,
        eHDB3,
        eAMI
    };
    enum EFraming
    {
        eFRAMING_NONE,
        eSF,
        eESF,
        eCRC4,
        eNO_CRC4
    };

    // Of the calling or of the connected number.
    struct SIdentity
    {
        bool m_bPresent = false;
        bool m_bRestrict = false;
        bool m_bOverride = false; // A restricted number is passed on all the same.
    };

    // The messages that may carry a Progress Indicator.
    struct SProgressIn
    {
        bool m_bSetup = false;
        bool m_bSetupAck = false;
        bool m_bProceeding = false;
        bool m_bProgress = false;
        bool m_bAlerting = false;
        bool m_bConnect = false;
    };

    unsigned GetLineId() const { return m_nIfNum + 1; }

    // QSIG joins equals: there a line is neither.
    bool ActsAsNetwork() const { return IsNetworkSide() && !IsQsig(); }
    bool ActsAsUser() const { return !IsNetworkSide() && !IsQsig(); }
    bool MayRest() const { return !IsNetworkSide() && IsBasicRate(); } // Between two calls, as the peer likes.

    bool m_bOverlapDialing = false;
    bool m_bInbandDtmfDialing = false;
    bool m_bSignalIe = false;
    bool m_bInbandToneGeneration = false;
    EIsdnIeLayer1Protocol m_ePreferredEncoding = eLAYER1_G711_ALAW;
    EIsdnIeLayer1Protocol m_eFallbackEncoding = eLAYER1_G711_ULAW; // Unused: none.
    unsigned m_uMaxActiveCalls = 0;                                // 0: as many as it has B channels.
    unsigned m_uMaxCallingNameLength = 34;
    bool m_bExclusiveChannel = false;
    bool m_bSendingComplete = false;
    SIdentity m_stCalling;
    SIdentity m_stConnected;
    bool m_bOutgoingNotify = false;
    bool m_bRestartOnStartup = false;
    CString m_strHookFlashKeypad;
    unsigned m_uKeypadTimeoutMs = 2;
    unsigned m_uAutoCancelTimeoutMs = 0;
    EOverlapMode m_eOutgoingOverlap = eOVERLAP_NONE;
    SProgressIn m_stProgressIn;
    unsigned m_uFacilityWaitingDelayMs = 0;
    bool m_bImplicitInbandInfo = false;
    bool m_bGracefulMaintenance = false;
    std::vector<unsigned> m_vecLineChannels; // As the stack numbers them; also those that are not to be used.
    std::vector<unsigned> m_vecIncomingChannels;
    std::vector<unsigned> m_vecOutgoingChannels;
    std::vector<unsigned> m_vecAcceptedStatusCauses;
    std::vector<unsigned> m_vecAcceptedProgressCauses;
    unsigned m_uCallProceedingDelayMs = 0;
    ESendProgress m_eSendProgress = eSEND_ALL;
    bool m_bInbandProgressOnly = false; // No Progress Indicator but "in-band information is available".
    ENameDelivery m_eNameDelivery = eNAME_BY_PROTOCOL;
    bool m_bRingbackWithoutMedia = false;
    EIsdnIeTypeOfNumber m_eCalledTon = eTON_UNKNOWN;
    EIsdnIeNumberingPlan m_eCalledNpi = eNPI_UNKNOWN;
    EIsdnIeTypeOfNumber m_eCallingTon = eTON_UNKNOWN;
    EIsdnIeNumberingPlan m_eCallingNpi = eNPI_UNKNOWN;
    EIsdnIePresentation m_eCallingPi = ePRESENTATION_ALLOWED;
    EIsdnIeScreening m_eCallingSi = eSCREENING_NETWORK_PROVIDED;
    bool m_bCallingSiByContext = false; // Then m_eCallingSi does not count.

    EPinout m_ePinout = ePINOUT_AUTO;
    EClock m_eClock = eCLOCK_AUTO;
    ECoding m_eCoding = eCODING_NONE;
    EFraming m_eFraming = eFRAMING_NONE;
    unsigned m_uT3Ms = 0;
};

} // namespace JxTech
