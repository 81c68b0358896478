/*
 * Walks a tone profile piece by piece, keeping its place and the loop's repetition between calls.
 * TakePiece() copies states until Advance() or a long pause ends the piece, and renumbers their
 * links from zero. The caller goes on until IsDone(); the next call then starts the tone afresh.
 */
#include "EndPoints/CCallWaitingCadence.h"

namespace JxTech
{

namespace
{

using SState = CToneProfile::SState;

bool IsLongPause(const SState& rstState)
{
    const unsigned uMode = rstState.m_uWord & SState::uMODE_BITS;
    return uMode == SState::uCALLER_ID_POINT || (uMode == 0 && rstState.m_uDurationMs >= 1000);
}

// What fills the states that a custom tone does not use.
bool IsTerminator(const SState& rstState)
{
    return (rstState.m_uWord & (SState::uSTOP | SState::uMODE_BITS | SState::uFREQUENCY_BITS)) ==
           (SState::uSTOP | SState::uTONE_ON);
}

} // namespace

CCallWaitingCadence::SPiece CCallWaitingCadence::TakePiece(const CToneProfile::SProfile& rstTone)
{
    constexpr uint16_t uSOUND_BITS = (1 << SState::uNEXT_SHIFT) - 1 - SState::uLOOP;

    m_bDone = false;
    SPiece stPiece;
    for (unsigned uOutput = 0; uOutput < CToneProfile::uSTATES; ++uOutput)
    {
        const SState& rstState = rstTone.m_astStates[m_uState];
        // Advance() stands first because it must move m_uState even for a pause. States of 300,
        // 200 and 9000 ms, the last silent, give a piece of 500 ms, then the pause alone.
        const bool bLast = Advance(rstTone) || IsLongPause(rstState);
        const unsigned uEnding = bLast ? SState::uSTOP : (uOutput + 1) << SState::uNEXT_SHIFT;
        stPiece.m_astStates[uOutput] = {static_cast<uint16_t>((rstState.m_uWord & uSOUND_BITS) | uEnding),
                                        rstState.m_uDurationMs};
        stPiece.m_uDurationMs += rstState.m_uDurationMs;
        if (bLast)
        {
            break;
        }
    }
    return stPiece;
}

bool CCallWaitingCadence::Advance(const CToneProfile::SProfile& rstTone)
{
    const SState& rstState = rstTone.m_astStates[m_uState];
    // Counting starts at 1, so a loop count of 3 plays three times. A count below 2 repeats
    // without end.
    const bool bLoopOver =
        rstState.Has(SState::uLOOP) && rstTone.m_uLoopCount >= 2 && m_uRepeat >= rstTone.m_uLoopCount;
    m_uRepeat += rstState.Has(SState::uLOOP) && !bLoopOver;

    const bool bJumpsBack = rstState.GetNext() < m_uState;
    const bool bGoesOn = !bJumpsBack || bLoopOver;
    if (rstState.Has(SState::uCONTINUOUS | SState::uSTOP) || (bGoesOn && m_uState + 1 == CToneProfile::uSTATES))
    {
        return Finish();
    }
    // A jump back ends the piece, so each repetition is a piece of its own.
    if (!bGoesOn)
    {
        m_uState = rstState.GetNext();
        return true;
    }

    const SState& rstNext = rstTone.m_astStates[++m_uState];
    if (!bJumpsBack)
    {
        return IsLongPause(rstNext);
    }
    m_uRepeat = 1;
    return !IsTerminator(rstNext) || Finish();
}

bool CCallWaitingCadence::Finish()
{
    *this = {};
    return true;
}

} // namespace JxTech
