#pragma once

#include "LineProvision/CLineEngineProvision.h"

namespace JxTech
{

// Reads and prints a tone as an operator writes it: frequencies with their levels, a loop count, and states.
//
//     f1=480:-20,f2=620:-20,l=3,s1=on:f1:f2:500:l:s2,s2=off:500:s1
//
// A state is "on" with its frequencies, "off", or "cid" for the caller's identity. Then may follow, in this order: its
// time in ms, "l" where the loop is counted, and the next state.
class CTonePatternParser
{
public:
    using SFrequency = CLineEngineProvision::SCustomToneFrequency;
    using SState = CLineEngineProvision::SCustomToneState;

    // The call-waiting tone has narrower limits. What is wrong, and where, is traced.
    bool Parse(const char* pszText, const CToneProfile::EEndPointTone* peTone = nullptr);

    // After a Parse that has succeeded: four frequencies and eight states, as SetTone wants them.
    void GetCustomTone(CVector<SFrequency>& rvecFrequencies, uint16_t& ruLoopCount, CVector<SState>& rvecStates) const;

    // Leaves out the places that the tone does not use.
    static void GetTonePattern(const CVector<SFrequency>& rvecFrequencies, uint16_t uLoopCount,
                               const CVector<SState>& rvecStates, CString& rstrText);

private:
    static constexpr size_t uMOST_STATES = 8;

    bool ParseTokens();
    bool ParseFrequency();
    bool ParseLoopCounter();
    bool ParseState();
    bool ParseStateFrequencies(SState& rstState);
    bool ParseStateEnd(SState& rstState);
    bool CheckStates() const;

    bool Take(std::string_view text);
    bool TakeDigit(size_t uDigit);
    unsigned PeekDigit(unsigned uHighest) const; // 0 when it is none from 1 up to that.
    bool TakeNumber(uint16_t& ruNumber);
    void SkipSpaces();

    const char* m_pcCursor = "";
    bool m_bCallWaiting = false;
    CVector<SFrequency> m_vecFrequencies;
    uint16_t m_uLoopCount = 0;
    CVector<SState> m_vecStates;
};

} // namespace JxTech
