#pragma once

#include "IsdnL3/CIsdnCCbMessage.h"

#include <deque>

namespace JxTech
{

class CIsdnInterface;

enum EIsdnRestartState
{
    eREST0_RESTART_NULL,
    eREST1_RESTART_REQ,
    eREST2_RESTART
};

// The procedures on the global call reference of one interface: those that the peer starts, or those of this side.
class CIsdnGlobalCall
{
public:
    // A RESTART, and the link at whose other end is who sent it or must acknowledge it.
    struct SRestart
    {
        CIsdnIes m_ies;
        int m_nTei = 0;
    };

    // How far the restart under way has come.
    struct SProgress
    {
        CIsdnIes m_channelIes;             // All channels of the interface.
        std::optional<CIsdnIes> m_ackIes;  // The peer's acknowledgements, merged.
        std::optional<CIsdnIes> m_confIes; // The service's confirmations, merged.
        bool m_bOwnSideDone = false;       // They cover the restart, or T317 has expired.
        bool m_bRepeated = false;
    };

    CIsdnGlobalCall(CIsdnInterface& rIf, EIsdnCallDirection eDirection);

    static const char* ConvertStateToText(EIsdnRestartState eState);
    EIsdnIeCsValue GetCallStateValue() const;
    CIsdnCCbCall GetCCbCall() const;

    bool IsRestarting() const { return m_eState != eREST0_RESTART_NULL; }

    CIsdnInterface& m_rIf;
    const EIsdnCallDirection m_eDirection;
    int m_nTei; // Of the last message; after a primitive, the interface's.
    EIsdnRestartState m_eState = eREST0_RESTART_NULL;
    SRestart m_restart;
    SProgress m_progress;
    std::deque<SRestart> m_dequePending; // Those that came meanwhile.
};

} // namespace JxTech
