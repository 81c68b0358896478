#pragma once

#include "IsdnInterface/IsdnEnvironment.h"

#include <memory>

namespace JxTech
{

class CIsdnCallContext;

// One B channel.
class CIsdnBearer : public SBearerChannelInfo
{
public:
    CIsdnBearer(const SBearerChannelInfo& rstInfo, const SIsdnEnvironment& rEnv)
        : SBearerChannelInfo(rstInfo), m_rEnv(rEnv)
    {
    }

    unsigned GetLineId() const { return m_uStackIfId + 1; }
    unsigned GetBChannel() const { return m_uBChannel; }
    bool IsBlocked() const { return m_bMaintenance || m_bOutOfService; }

    bool Reserve(unsigned& ruCause); // With its DSP channel.
    void Free();
    void SetBearerState(IIsdnInterfaceProvision::EBChanState eState) const; // Idle and blocked shows as maintenance.

    bool m_bReserved = false;
    bool m_bRestarting = false;
    bool m_bMaintenance = false;  // By the peer's SERVICE or RESTART.
    bool m_bOutOfService = false; // By a restart on this side's global call.

private:
    const SIsdnEnvironment& m_rEnv;
};

// One line as the multiplexer runs it: its settings, its B channels and its calls.
class CIsdnIfDesc
{
public:
    // Corrects the settings that do not go together.
    CIsdnIfDesc(const CIsdnInterfaceConfig& rConfig, const SIsdnEnvironment& rEnv);

    unsigned GetLineId() const { return m_config.GetLineId(); }
    const char* GetName() const { return m_id.GetName(); }
    void Notify(EIsdnNotification eId, IIsdnInterfaceEvent::TArguments more = {}) const; // The name goes first.

    bool IsRestartInProgress() const;
    bool IsCurrentlyHeldContext() const;
    bool HasCalls() const;
    unsigned GetNumberReservedBearer() const;
    CIsdnBearer* GetBearerFromStackBearerId(unsigned uStackBearerId) const; // Null when there is none.
    int GetNextCallRef();

    const SIsdnEnvironment& m_rEnv;
    CIsdnInterfaceConfig m_config;
    const CCallInterfaceId m_id;
    const IIsdnInterfaceProvision::EAllocation m_eAllocation;
    size_t m_uRoundRobin = 0;                               // Where the next search begins.
    std::vector<std::unique_ptr<CIsdnBearer>> m_vecpBearer; // In the order in which they are given out.
    std::vector<CIsdnCallContext*> m_vecpCallContext;       // The resource manager makes and releases them.
    bool m_bInUse = false;
    bool m_bLocked = false;
    bool m_bLineUp = false;
    bool m_bRested = false; // It has been down for less than T3 since its link was last up.
    bool m_bLinkUp = false;
    bool m_bRestartDue = false;     // The RESTART for a link that has come up waits for the end of the calls.
    bool m_bIgnoresRestart = false; // The peer has not answered the last one: the next closes no channel.
    int m_nTei = 0;                 // Of outgoing calls.

private:
    void ValidateIfCfg();
    void ValidateForProtocol();

    int m_nNextCallRef = 1;
};

} // namespace JxTech
