#pragma once

#include "Cap/CString.h"

#include <vector>

namespace JxTech
{

enum ESwitchType
{
    eSWITCH_DSS1_BRI,
    eSWITCH_DSS1_PRI,
    eSWITCH_NI2,
    eSWITCH_DMS100,
    eSWITCH_5ESS,
    eSWITCH_QSIG,
    eSWITCH_NONE
};

constexpr bool IsDss1(ESwitchType eSwitchType)
{
    return eSwitchType == eSWITCH_DSS1_BRI || eSwitchType == eSWITCH_DSS1_PRI;
}

enum EIsdnIfType
{
    eISDN_IF_TYPE_BRI,
    eISDN_IF_TYPE_PRI_E1,
    eISDN_IF_TYPE_PRI_T1,
    eISDN_IF_TYPE_NONE
};

// Where a cause or a progress indication arose.
enum EIsdnLocation : uint8_t
{
    eLOCATION_USER = 0,
    eLOCATION_PRIVATE_LOCAL = 1,
    eLOCATION_PUBLIC_LOCAL = 2,
    eLOCATION_TRANSIT = 3,
    eLOCATION_PUBLIC_REMOTE = 4,
    eLOCATION_PRIVATE_REMOTE = 5,
    eLOCATION_INTERNATIONAL = 7,
    eLOCATION_BEYOND_INTERWORKING = 10,
    eLOCATION_NONE = 11
};

// The settings of one ISDN line. The service fills it; each layer of the stack keeps a copy.
class CIsdnInterfaceInfo
{
public:
    enum EConnectionType
    {
        ePOINT_TO_POINT,
        ePOINT_TO_MULTIPOINT,
        eCONNECTION_NONE
    };

    enum EEndpointType
    {
        eUSER_SIDE,
        eNETWORK_SIDE,
        eENDPOINT_NONE
    };

    enum EAocESupport
    {
        eAOC_NO,
        eAOC_TRANSPARENT,
        eAOC_AUTOMATIC,
        eAOC_EXPLICIT
    };

    enum ECallRerouting
    {
        eREROUTING_UNSUPPORTED,
        eREROUTING_RELAY,
        eREROUTING_PROCESS_LOCALLY
    };

    bool IsBasicRate() const { return m_eIfType == eISDN_IF_TYPE_BRI; }
    bool IsMultipoint() const { return m_eConnectionType == ePOINT_TO_MULTIPOINT && !IsQsig(); }
    bool IsNetworkSide() const { return m_eEndpointType == eNETWORK_SIDE; }
    bool IsNetworkOfBus() const { return IsMultipoint() && IsNetworkSide(); }
    bool IsTerminalOfBus() const { return IsMultipoint() && !IsNetworkSide(); }
    bool IsDss1() const { return JxTech::IsDss1(m_eSwitchType); }
    bool IsQsig() const { return m_eSwitchType == eSWITCH_QSIG; }

    int m_nIfNum = 0; // From 0.
    int m_nTei = 0;   // Of new calls and the global calls. On the user side of a bus, the one last assigned.
    EIsdnIfType m_eIfType = eISDN_IF_TYPE_NONE;
    EConnectionType m_eConnectionType = eCONNECTION_NONE;
    EEndpointType m_eEndpointType = eENDPOINT_NONE;
    EIsdnLocation m_eLocation = eLOCATION_NONE;
    CString m_strDevice; // The D channel.
    ESwitchType m_eSwitchType = eSWITCH_NONE;
    std::vector<CString> m_vecMsns;
    bool m_bFacilityServices = false;
    bool m_bPermanentLink = false;
    bool m_bKeepTei = false; // Negotiated once, not each time that the line comes up.
    bool m_bTeiBroadcastInPtp = true;
    bool m_bCallProceedingDelay = false;
    EAocESupport m_eAocESupport = eAOC_NO;
    ECallRerouting m_eCallRerouting = eREROUTING_UNSUPPORTED;
    bool m_bHandleReroutingAnswer = true;
};

} // namespace JxTech
