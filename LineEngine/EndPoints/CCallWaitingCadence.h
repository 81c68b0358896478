#pragma once

#include "LineControl/CToneProfile.h"

namespace JxTech
{

// Cuts the call-waiting tone into pieces that the endpoint plays one after the other. Each long pause is a piece of
// its own, so the DSP's tone generator is free meanwhile, and a caller identity can take the pause's place.
class CCallWaitingCadence
{
public:
    struct SPiece
    {
        CToneProfile::Cadence m_astStates{};
        unsigned m_uDurationMs = 0;
    };

    SPiece TakePiece(const CToneProfile::SProfile& rstTone);

    bool IsDone() const { return m_bDone; }
    unsigned GetState() const { return m_uState; } // With which the next piece begins.

private:
    // Moves on from the present state. True when the piece ends with that.
    bool Advance(const CToneProfile::SProfile& rstTone);
    bool Finish();

    bool m_bDone = true;
    unsigned m_uState = 0;
    unsigned m_uRepeat = 1;
};

} // namespace JxTech
