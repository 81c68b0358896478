/*
 * Turns the text of a tone into frequencies, a loop count and states, and prints these as text
 * again. Parse moves one cursor through the text: ParseTokens chooses a reader by the first letter
 * of a token, and the readers consume it piece by piece with the Take helpers. What can be judged
 * only when the whole text is known, such as a next state that is defined further on, is left to
 * CheckStates. On a refusal the cursor stays where reading ended, which gives the position in the
 * trace. GetCustomTone fills the result up to fixed sizes, and GetTonePattern stops at that
 * filling.
 */
#include "TelIf/CTonePatternParser.h"

#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

namespace
{

constexpr int32_t nLOWEST_DBM = -99;
constexpr int32_t nHIGHEST_DBM = 3;
// The place of a word is its SState::EMode: ParseState casts the index to the mode, and
// GetTonePattern looks the word up by the mode. No word begins another, so the order does not
// affect the reading.
constexpr const char* apszMODES[] = {"on", "off", "cid"};

// Answers false, so that a caller can trace and fail in one return statement.
bool Refuse(const char* pszWhy)
{
    VornDiagnosticTrace(ePACKAGE_TEL_IF_PROV, eTRACE_ERROR, "TonePattern- %s", pszWhy);
    return false;
}

bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}

} // namespace

// Begins with a fresh object, so one parser can read several texts. Null is refused without a
// trace, while an empty text succeeds and gives an empty tone. After a refusal the members still
// hold what was read before it.
bool CTonePatternParser::Parse(const char* pszText, const CToneProfile::EEndPointTone* peTone)
{
    *this = {};
    if (pszText == nullptr)
    {
        return false;
    }
    m_pcCursor = pszText;
    m_bCallWaiting = peTone != nullptr && *peTone == CToneProfile::eTONE_CALL_WAITING;
    if (ParseTokens() && CheckStates())
    {
        return true;
    }
    // Moves the reported position to the next visible character. Positions count from 1, and a
    // refusal by CheckStates points just behind the text.
    SkipSpaces();
    VornDiagnosticTrace(ePACKAGE_TEL_IF_PROV, eTRACE_ERROR,
                        "TonePattern- Error occured at character %d. See previous message for more information.",
                        static_cast<int>(m_pcCursor - pszText + 1));
    return false;
}

// Commas and spaces are skipped wherever a token could begin, but none is needed:
// "f1=350:-17f2=440:0" gives two frequencies. The conditions below enforce the order frequencies,
// loop counter, states. A token out of order has no message of its own, just the position that
// Parse traces.
bool CTonePatternParser::ParseTokens()
{
    bool bGood = true;
    while (bGood && *m_pcCursor != '\0')
    {
        switch (*m_pcCursor)
        {
        case ' ':
        case ',':
            ++m_pcCursor;
            break;
        case 'f':
            bGood = m_uLoopCount == 0 && m_vecStates.IsEmpty() && ParseFrequency();
            break;
        case 'l':
            // A second counter before the states passes this test and is refused by
            // ParseLoopCounter.
            bGood = !m_vecFrequencies.IsEmpty() && m_vecStates.IsEmpty() && ParseLoopCounter();
            break;
        case 's':
            bGood = !m_vecFrequencies.IsEmpty() && ParseState();
            break;
        default:
            bGood = Refuse("Invalid character encounted.");
        }
    }
    return bGood;
}

bool CTonePatternParser::ParseFrequency()
{
    if (m_vecFrequencies.GetSize() == (m_bCallWaiting ? 2 : CToneProfile::uFREQUENCIES))
    {
        return Refuse("Too many frequencies.");
    }
    // The numbers must run on from 1. After one frequency nothing but "f2" is accepted here.
    if (!Take("f") || !TakeDigit(m_vecFrequencies.GetSize() + 1))
    {
        return Refuse("Bad frequency number.");
    }
    if (!Take("="))
    {
        return Refuse("Expect '='.");
    }
    uint16_t uHz = 0;
    // A value beyond 16 bits fails here and does not wrap: 65976 is refused, not read as 440.
    if (!TakeNumber(uHz))
    {
        return Refuse("Invalid frequency value.");
    }
    if (uHz < 10 || uHz > 4000)
    {
        return Refuse("Frequency value is not in the supported range.");
    }
    if (!Take(":"))
    {
        return Refuse("Expect ':'.");
    }

    // The sign is taken apart because TakeNumber reads unsigned numbers. "-0" becomes 0.
    const int32_t nSign = Take("-") ? -1 : 1;
    uint16_t uLevel = 0;
    if (!TakeNumber(uLevel))
    {
        return Refuse("Invalid frequency power level value.");
    }
    if (nSign * uLevel < nLOWEST_DBM || nSign * uLevel > nHIGHEST_DBM)
    {
        return Refuse("Frequency power level is not in the supported range.");
    }
    m_vecFrequencies.Append({uHz, nSign * uLevel});
    return true;
}

bool CTonePatternParser::ParseLoopCounter()
{
    // 0 means that no counter has been read. The lowest accepted count is 2, so a valid counter
    // cannot be mistaken for a missing one.
    if (m_uLoopCount != 0)
    {
        return Refuse("Too many loop counters.");
    }
    if (!Take("l") || !Take("="))
    {
        return Refuse("Expect '='.");
    }
    if (!TakeNumber(m_uLoopCount))
    {
        return Refuse("Invalid loop counter value.");
    }
    return (m_uLoopCount >= 2 && m_uLoopCount <= 128) || Refuse("Loop counter is not in the supported range.");
}

bool CTonePatternParser::ParseState()
{
    if (m_vecStates.GetSize() == uMOST_STATES)
    {
        return Refuse("Too many states.");
    }
    if (!Take("s") || !TakeDigit(m_vecStates.GetSize() + 1))
    {
        return Refuse("Bad state number.");
    }
    if (!Take("="))
    {
        return Refuse("Expect '='.");
    }
    // The search has a side effect: the word that matches is consumed, and the search ends with
    // it.
    const auto itMode = std::ranges::find_if(apszMODES, [this](const char* pszMode) { return Take(pszMode); });
    if (itMode == std::end(apszMODES))
    {
        return Refuse("Expect 'on', 'cid' or 'off'.");
    }

    SState stState{.m_eMode = static_cast<SState::EMode>(itMode - apszMODES)};
    // A state that is "on" must name at least one frequency. For the other modes ":f1" is left
    // unread, and ParseTokens then refuses the colon.
    if ((stState.m_eMode == SState::eON && !ParseStateFrequencies(stState)) || !ParseStateEnd(stState))
    {
        return false;
    }
    m_vecStates.Append(stState);
    return true;
}

bool CTonePatternParser::ParseStateFrequencies(SState& rstState)
{
    bool bAny = false;
    // Take moves past ":f" and the loop step past the digit, so the digit is consumed only after
    // it has been accepted.
    for (; Take(":f"); ++m_pcCursor, bAny = true)
    {
        const unsigned uNumber = PeekDigit(CToneProfile::uFREQUENCIES);
        if (uNumber == 0)
        {
            return Refuse("Invalid frequency number.");
        }
        // With one frequency defined, "on:f2" ends with none found and fails at once. "on:f1:f1"
        // has found one, so it is refused later, when ParseTokens meets the second "1".
        if (rstState.m_abFrequencies[uNumber - 1] || uNumber > m_vecFrequencies.GetSize())
        {
            Refuse(rstState.m_abFrequencies[uNumber - 1] ? "Frequency already used." : "Frequency not defined.");
            break; // The state ends at the digit, which begins no token.
        }
        rstState.m_abFrequencies[uNumber - 1] = true;
    }
    return bAny;
}

// Time, loop mark and next state may each be missing, but they are looked for in this order. What
// is left over goes back to ParseTokens.
bool CTonePatternParser::ParseStateEnd(SState& rstState)
{
    // A colon also begins ":l" and ":s", so the character behind it decides whether this is a
    // time.
    if (m_pcCursor[0] == ':' && IsDigit(m_pcCursor[1]))
    {
        if (!Take(":") || !TakeNumber(rstState.m_uDurationMs))
        {
            return Refuse("Invalid state time value.");
        }
        // Zero is below both limits, which leaves it free to mean that no time was given.
        if (rstState.m_uDurationMs < (rstState.m_eMode == SState::eCALLER_ID ? 2000 : 10) ||
            rstState.m_uDurationMs > 56000)
        {
            return Refuse("State time value is not in the supported range.");
        }
    }

    rstState.m_bLoop = Take(":l");
    if (rstState.m_bLoop && m_uLoopCount == 0)
    {
        return Refuse("Loop counter not defined.");
    }
    // The present state has not been appended yet, so this looks at the earlier ones: the
    // call-waiting tone may have one state with a loop mark.
    if (rstState.m_bLoop && m_bCallWaiting && std::ranges::any_of(m_vecStates, &SState::m_bLoop))
    {
        return Refuse("Too much loop indicator for this tone.");
    }

    if (!Take(":s"))
    {
        return true;
    }
    rstState.m_uNextState = static_cast<uint16_t>(PeekDigit(uMOST_STATES));
    // This state will get the number GetSize() + 1. Whether the next state exists cannot be told
    // yet, since "s1" may name "s2" before it is read.
    if (rstState.m_uNextState == 0 || rstState.m_uNextState == m_vecStates.GetSize() + 1)
    {
        return Refuse(rstState.m_uNextState == 0 ? "Invalid state number." : "Cannot use ourself as next state.");
    }
    ++m_pcCursor;
    // A state without a time has no end at which the next one could follow.
    return rstState.m_uDurationMs != 0 || Refuse("Next state cannot be specifie if the time is not specified.");
}

// Needs the complete list of states. A text with neither frequencies nor states passes, and a next
// state of 0 means that there is none.
bool CTonePatternParser::CheckStates() const
{
    if (!m_vecFrequencies.IsEmpty() && m_vecStates.IsEmpty())
    {
        return Refuse("No state defined.");
    }
    for (unsigned u = 0; u < m_vecStates.GetSize(); ++u)
    {
        if (m_vecStates[u]->m_uNextState > m_vecStates.GetSize())
        {
            VornDiagnosticTrace(ePACKAGE_TEL_IF_PROV, eTRACE_ERROR,
                                "TonePattern- State %d use undefined state as next state.", u + 1);
            return false;
        }
    }
    return true;
}

// Moves the cursor if the text stands there, and otherwise leaves it. The comparison ends at the
// terminator, so it does not run past the end of the tone.
bool CTonePatternParser::Take(std::string_view text)
{
    const bool bThere = std::strncmp(m_pcCursor, text.data(), text.size()) == 0;
    m_pcCursor += bThere ? text.size() : 0;
    return bThere;
}

// Good for one digit. The callers check their limits first, so a state number gets no higher than
// 8.
bool CTonePatternParser::TakeDigit(size_t uDigit)
{
    const char cDigit = static_cast<char>('0' + uDigit);
    return Take({&cDigit, 1});
}

unsigned CTonePatternParser::PeekDigit(unsigned uHighest) const
{
    // A character below '0' wraps to a very large number and fails the comparison: '-' is 45, and
    // 45 - 48 is far above 8 when unsigned.
    const unsigned uDigit = *m_pcCursor - '0';
    return uDigit <= uHighest ? uDigit : 0;
}

bool CTonePatternParser::TakeNumber(uint16_t& ruNumber)
{
    // Takes no sign and no leading space. If there is no digit the cursor stays; if the number is
    // too large it moves behind the digits. In both cases the target keeps its value.
    const auto [pcEnd, error] = std::from_chars(m_pcCursor, m_pcCursor + std::strlen(m_pcCursor), ruNumber);
    m_pcCursor = pcEnd;
    return error == std::errc();
}

void CTonePatternParser::SkipSpaces()
{
    while (Take(" "))
    {
    }
}

void CTonePatternParser::GetCustomTone(CVector<SFrequency>& rvecFrequencies, uint16_t& ruLoopCount,
                                       CVector<SState>& rvecStates) const
{
    const SFrequency stUnused{0, nLOWEST_DBM};
    rvecFrequencies = m_vecFrequencies;
    // Parse lets no more than these numbers through, so the differences cannot wrap. An unused
    // place has 0 Hz, at which GetTonePattern ends the list.
    rvecFrequencies.Insert(rvecFrequencies.GetSize(), CToneProfile::uFREQUENCIES - rvecFrequencies.GetSize(),
                           &stUnused);
    ruLoopCount = m_uLoopCount;
    rvecStates = m_vecStates;
    rvecStates.Insert(rvecStates.GetSize(), uMOST_STATES - rvecStates.GetSize(), nullptr);
}

void CTonePatternParser::GetTonePattern(const CVector<SFrequency>& rvecFrequencies, uint16_t uLoopCount,
                                        const CVector<SState>& rvecStates, CString& rstrText)
{
    const auto appendIf = [&](bool bWanted, const char* pszBefore, int nNumber) {
        if (bWanted)
        {
            rstrText.Format(rstrText.GetSize(), "%s%d", pszBefore, nNumber);
        }
    };

    rstrText.EraseAll();
    for (int nNumber = 1; const SFrequency& rst : rvecFrequencies)
    {
        if (rst.m_uFrequency == 0)
        {
            break;
        }
        rstrText.Format(rstrText.GetSize(), "%sf%d=%d:%d", nNumber == 1 ? "" : ",", nNumber, rst.m_uFrequency,
                        rst.m_nAmplitude);
        ++nNumber;
    }
    appendIf(uLoopCount != 0, ",l=", uLoopCount);
    for (int nNumber = 1; const SState& rst : rvecStates)
    {
        // The first state equal to a default one is taken for the end, so the states in use must
        // come first and without gaps.
        if (rst == SState{})
        {
            break;
        }
        rstrText.Format(rstrText.GetSize(), ",s%d=%s", nNumber++, apszMODES[rst.m_eMode]);
        for (int nFrequency = 1; const bool bSounds : rst.m_abFrequencies)
        {
            // The number is raised in the argument list, so it counts silent places too. If only
            // the second frequency sounds, ":f2" is printed.
            appendIf(bSounds && rst.m_eMode == SState::eON, ":f", nFrequency++);
        }
        appendIf(rst.m_uDurationMs != 0, ":", rst.m_uDurationMs);
        rstrText += rst.m_bLoop ? ":l" : "";
        // Time, loop mark and next state are printed in the order in which ParseStateEnd reads
        // them.
        appendIf(rst.m_uNextState != 0, ":s", rst.m_uNextState);
    }
}

} // namespace JxTech
