#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by CBniComponent, CLedManager and, through CVornConfigurable, the services with eFLAG_BUTTON or
// eFLAG_PARTIAL_RESET.
class IButtonEvents : public IVornEvents
{
public:
    // How long the reset button has been held says what its release does.
    enum EButtonState : uint16_t
    {
        eBUTTON_UNKNOWN = 0,
        eBUTTON_IDLE = 1,
        eBUTTON_PRESSED = 2,
        eBUTTON_RESTART = 3, // Released after 2 s ("Pcm" does it).
        eBUTTON_RESTART_ARMED = 4,
        eBUTTON_PARTIAL_RESET = 5, // Released after 7 s (whoever has eFLAG_PARTIAL_RESET).
        eBUTTON_PARTIAL_RESET_ARMED = 6,
        eBUTTON_DEFAULT_RESET = 7, // Released after 12 s ("Fpu" does it), or held at boot (the core).
        eBUTTON_DEFAULT_RESET_ARMED = 8
    };

    virtual void EvButtonStateChangedA(EButtonState eState) {}
};

class CButtonEventDispatcher final : public CVornEventDispatcher<IButtonEvents>
{
public:
    void EvButtonStateChangedA(EButtonState eState) override
    {
        m_eState = eState;
        Raise(&IButtonEvents::EvButtonStateChangedA, eState);
    }

    // False while no state has been told.
    bool GetButtonStatus(EButtonState& reState) const
    {
        reState = m_eState;
        return reState != eBUTTON_UNKNOWN;
    }

private:
    std::atomic<EButtonState> m_eState{eBUTTON_UNKNOWN};
};

} // namespace JxTech
