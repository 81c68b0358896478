/*
 * Finds working settings for ISDN lines by trying them out. Each line walks through a table of
 * candidate settings, and what is missing after a wait (link, framing or signalling) selects the
 * next row. One step timer drives all lines together: Evaluate judges them, restarts the stack
 * once if a line's settings changed, and waits again until each line has succeeded or failed. Link
 * events are posted to the object's thread, so the tests are touched only there. Complete saves
 * what was found, and Finish ends every run, restoring the initial settings after an abort.
 */
#include "Isdn/CIsdnAutoConfig.h"

#include <algorithm>
#include <span>

namespace JxTech
{

namespace
{

using C = CIsdnInterfaceConfig;

constexpr unsigned uSTEP_TIMER = 1;
constexpr unsigned uAT_ONCE_MS = 1;
constexpr unsigned uSTEP_MS = 10'000;
constexpr unsigned uEXTENSION_MS = 15'000;
// Counted since the last restart of the stack: up, down, up, down is 4 and still tolerated, but
// the next up makes 5 and the line counts as unstable.
constexpr unsigned uMAX_SIGNALING_CHANGES = 4;

// These values index SRow::m_anNext, so their order must match the three columns of the tables.
enum
{
    nNO_FRAMING,
    nNO_LINK,
    nNO_SIGNALING
};

// The network side gives the clock.
struct SRow
{
    int m_anNext[3]; // By what is missing; -1: the line fails.
    C::EPinout m_ePinout;
    C::EEndpointType m_eSide;
    C::EFraming m_eFraming = C::eFRAMING_NONE;
    C::ECoding m_eCoding = C::eCODING_NONE;
};

constexpr auto eTE = C::ePINOUT_TE;
constexpr auto eNT = C::ePINOUT_NT;
constexpr auto eUSER = C::eUSER_SIDE;
constexpr auto eNETWORK = C::eNETWORK_SIDE;

// Without a link, row 0 leads to row 1 and row 1 to failure. The other columns are not reached, as
// a basic rate line succeeds on its link alone and its framing is not checked.
constexpr SRow ms_astBRI[] = {{{-1, 1, -1}, eTE, eUSER}, {{-1, -1, -1}, eNT, eNETWORK}};

// A line with a link but no framing goes from row 0 to row 1, which differs only in CRC4; without
// a link it goes to row 2, the other pinout. Once the link is found, the third column leads on: 0,
// 6, 8, 14, 12, then failure. A changed number must not close a loop, or the search would not end.
constexpr SRow ms_astE1[] = {
    {{1, 2, 6}, eTE, eUSER, C::eCRC4, C::eHDB3},      {{-1, -1, 7}, eTE, eUSER, C::eNO_CRC4, C::eHDB3},
    {{3, -1, 4}, eNT, eNETWORK, C::eCRC4, C::eHDB3},  {{-1, -1, 5}, eNT, eNETWORK, C::eNO_CRC4, C::eHDB3},
    {{-1, -1, 10}, eNT, eUSER, C::eCRC4, C::eHDB3},   {{-1, -1, 11}, eNT, eUSER, C::eNO_CRC4, C::eHDB3},
    {{-1, -1, 8}, eTE, eNETWORK, C::eCRC4, C::eHDB3}, {{-1, -1, 9}, eTE, eNETWORK, C::eNO_CRC4, C::eHDB3},
    {{-1, -1, 14}, eTE, eUSER, C::eCRC4, C::eAMI},    {{-1, -1, 15}, eTE, eUSER, C::eNO_CRC4, C::eAMI},
    {{-1, -1, 12}, eNT, eNETWORK, C::eCRC4, C::eAMI}, {{-1, -1, 13}, eNT, eNETWORK, C::eNO_CRC4, C::eAMI},
    {{-1, -1, -1}, eNT, eUSER, C::eCRC4, C::eAMI},    {{-1, -1, -1}, eNT, eUSER, C::eNO_CRC4, C::eAMI},
    {{-1, -1, -1}, eTE, eNETWORK, C::eCRC4, C::eAMI}, {{-1, -1, -1}, eTE, eNETWORK, C::eNO_CRC4, C::eAMI},
};

// The first column is -1 throughout, because only E1 asks for framing. Without a link row 0 leads
// to row 4. Without signalling the path is 0, 1, 2, 3, 12, 13, 14, 15, or from row 4 upwards to
// 11.
constexpr SRow ms_astT1[] = {
    {{-1, 4, 1}, eTE, eUSER, C::eSF, C::eB8ZS},      {{-1, -1, 2}, eTE, eUSER, C::eESF, C::eB8ZS},
    {{-1, -1, 3}, eTE, eUSER, C::eSF, C::eAMI},      {{-1, -1, 12}, eTE, eUSER, C::eESF, C::eAMI},
    {{-1, -1, 5}, eNT, eNETWORK, C::eSF, C::eB8ZS},  {{-1, -1, 6}, eNT, eNETWORK, C::eESF, C::eB8ZS},
    {{-1, -1, 7}, eNT, eNETWORK, C::eSF, C::eAMI},   {{-1, -1, 8}, eNT, eNETWORK, C::eESF, C::eAMI},
    {{-1, -1, 9}, eNT, eUSER, C::eSF, C::eB8ZS},     {{-1, -1, 10}, eNT, eUSER, C::eESF, C::eB8ZS},
    {{-1, -1, 11}, eNT, eUSER, C::eSF, C::eAMI},     {{-1, -1, -1}, eNT, eUSER, C::eESF, C::eAMI},
    {{-1, -1, 13}, eTE, eNETWORK, C::eSF, C::eB8ZS}, {{-1, -1, 14}, eTE, eNETWORK, C::eESF, C::eB8ZS},
    {{-1, -1, 15}, eTE, eNETWORK, C::eSF, C::eAMI},  {{-1, -1, -1}, eTE, eNETWORK, C::eESF, C::eAMI},
};

constexpr std::span<const SRow> ms_aTABLES[] = {ms_astBRI, ms_astE1, ms_astT1}; // By EIsdnIfType.

} // namespace

bool CIsdnAutoConfig::STestInfo::IsSignalingStable() const
{
    return m_bSignalingUp && m_uSignalingChanges <= uMAX_SIGNALING_CHANGES;
}

// Needed at each restart: states and changes seen under the old settings would otherwise be
// credited to the new ones.
void CIsdnAutoConfig::STestInfo::ForgetLinks()
{
    m_bPhysicalUp = m_bSignalingUp = false;
    m_uSignalingChanges = 0;
}

// Overwrites only what the table varies; everything else in m_test stays as the line was
// configured. The change reaches the device at the next RestartStack, which m_bChanged requests.
void CIsdnAutoConfig::STestInfo::ApplyRow(int nRow)
{
    const SRow& rstRow = ms_aTABLES[m_test.m_eIfType][nRow];
    m_test.m_ePinout = rstRow.m_ePinout;
    m_test.m_eEndpointType = rstRow.m_eSide;
    m_test.m_eClock = rstRow.m_eSide == eNETWORK ? C::eCLOCK_MASTER : C::eCLOCK_SLAVE;
    m_test.m_eFraming = rstRow.m_eFraming;
    m_test.m_eCoding = rstRow.m_eCoding;
    m_nRow = nRow;
    m_bChanged = true;
}

// True means that another row is to be tried. At the end of a path the line gets its initial
// settings back, and m_bChanged makes sure that the following restart applies them although the
// line has failed.
bool CIsdnAutoConfig::STestInfo::Follow(int nLink)
{
    if (const int nNext = ms_aTABLES[m_test.m_eIfType][m_nRow].m_anNext[nLink]; nNext >= 0)
    {
        ApplyRow(nNext);
        return true;
    }
    m_test = m_initial;
    m_eState = eFAILED;
    m_bChanged = true;
    return false;
}

void CIsdnAutoConfig::StartA()
{
    PostToThread([this] { Start(); });
}

void CIsdnAutoConfig::StopA()
{
    PostToThread([this] { Finish(eABORTED); });
}

void CIsdnAutoConfig::TerminateS()
{
    // Finish must come before the flag is set: with the flag set, RestartStack would stop the
    // stack and return without starting it again on the initial settings.
    OnThread([this] {
        Finish(eABORTED);
        m_bTerminated = true;
    });
}

// The change is copied into the posted task and looks its line up only when it runs. An event that
// arrives after the run finds no tests and is dropped.
template <typename TChange>
void CIsdnAutoConfig::PostToLine(unsigned uLineId, TChange change)
{
    PostToThread([=, this] {
        for (STestInfo& rstTest : m_vecTests)
        {
            if (rstTest.m_test.GetLineId() == uLineId)
            {
                change(rstTest);
            }
        }
    });
}

void CIsdnAutoConfig::OnSignalingStateChanged(unsigned uLineId, bool bUp)
{
    PostToLine(uLineId, [=](STestInfo& rstTest) {
        // Must precede the assignment below, as it needs the previous state. A "down" for a line
        // that is already down adds 0.
        rstTest.m_uSignalingChanges += bUp || rstTest.m_bSignalingUp; // The end of the last stack is none.
        rstTest.m_bSignalingUp = bUp;
    });
}

void CIsdnAutoConfig::OnPhysicalLinkStateChanged(unsigned uLineId, bool bUp)
{
    PostToLine(uLineId, [=](STestInfo& rstTest) { rstTest.m_bPhysicalUp = bUp; });
}

void CIsdnAutoConfig::Start()
{
    // A run still in progress is cancelled first, so the configurations read below are not mixed
    // with its tests.
    Finish(eABORTED);
    if (m_bTerminated)
    {
        return;
    }

    // A T1 peer may not bring its data link up before it hears a RESTART.
    bool bRestartForced = false;
    for (const C& rConfig : m_rProvision.GetInterfaceConfigs())
    {
        C& rTest = m_vecTests.emplace_back(STestInfo{rConfig, rConfig}).m_test;
        // The compound assignment does not short-circuit, so every T1 line gets the flag, even
        // after an earlier one has set bRestartForced. A restart is needed only if the flag was
        // off somewhere.
        bRestartForced |= rTest.m_eIfType == eISDN_IF_TYPE_PRI_T1 && !std::exchange(rTest.m_bRestartOnStartup, true);
    }
    m_uObserverHandle = m_rProvision.AddStateChangeObserver(this);
    m_eStep = eSTARTED;
    m_rObserver.AutoConfigStarted();
    if (!bRestartForced || RestartStack())
    {
        StartStepTimer(uAT_ONCE_MS);
    }
}

void CIsdnAutoConfig::StartStepTimer(unsigned uDurationMs, bool bExtensionAllowed)
{
    m_bExtensionAllowed = bExtensionAllowed;
    m_pITimerService->StartTimer(this, uSTEP_TIMER, uDurationMs, nullptr, ITimerService::eONCE);
}

void CIsdnAutoConfig::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (bStopped || m_eStep == eIDLE)
    {
        return;
    }

    // A line that looks good must show that it stays so.
    const auto looksGood = [this](const STestInfo& rstTest) {
        return !rstTest.IsFinished() && IsPhysicalLinkUp(rstTest) && rstTest.IsSignalingStable();
    };
    // One promising line prolongs the wait for all, since they share the timer. A line that is up
    // after 10 s must then get through another 15 s without losing its link or exceeding the limit
    // of changes.
    if (m_bExtensionAllowed && std::ranges::any_of(m_vecTests, looksGood))
    {
        return StartStepTimer(uEXTENSION_MS);
    }
    Evaluate();
}

// For E1 a physical link without framing is not enough; Evaluate tells the two cases apart by
// looking at m_bPhysicalUp again.
bool CIsdnAutoConfig::IsPhysicalLinkUp(const STestInfo& rstTest) const
{
    return rstTest.m_bPhysicalUp && (rstTest.m_test.m_eIfType != eISDN_IF_TYPE_PRI_E1 ||
                                     m_rProvision.IsLineFramingUp(rstTest.m_test.GetLineId()));
}

void CIsdnAutoConfig::Evaluate()
{
    bool bOtherRow = false;
    for (STestInfo& rstTest : m_vecTests)
    {
        bOtherRow |= !rstTest.IsFinished() && Evaluate(rstTest);
    }
    // All lines are judged before this single restart, because it interrupts every one of them. It
    // also comes before Complete, so that lines that have just failed are back on their initial
    // settings.
    if (std::ranges::any_of(m_vecTests, &STestInfo::m_bChanged) && !RestartStack())
    {
        return;
    }
    if (std::ranges::all_of(m_vecTests, &STestInfo::IsFinished))
    {
        return Complete();
    }

    const EStep eDone = m_eStep;
    // The search repeats until no line has moved to another row; only then is signalling checked,
    // and that step repeats until all lines are finished. The increment relies on the steps being
    // declared in the order in which they run.
    if (eDone < eSEARCHING_LINK || (eDone == eSEARCHING_LINK && !bOtherRow))
    {
        m_eStep = EStep(eDone + 1);
    }
    StartStepTimer(eDone == eSTARTED ? uAT_ONCE_MS : uSTEP_MS, m_eStep == eCHECKING_SIGNALING);
}

bool CIsdnAutoConfig::Evaluate(STestInfo& rstTest)
{
    switch (m_eStep)
    {
    case eFIRST_SETTINGS:
        rstTest.ApplyRow(0);
        return true;
    case eSEARCHING_LINK:
        if (rstTest.m_eState != STestInfo::eSEARCHING)
        {
            return false;
        }
        if (!IsPhysicalLinkUp(rstTest))
        {
            return rstTest.Follow(rstTest.m_bPhysicalUp ? nNO_FRAMING : nNO_LINK);
        }
        rstTest.m_eState = rstTest.m_test.IsBasicRate() ? STestInfo::eSUCCEEDED : STestInfo::eLINK_FOUND;
        return false;
    case eCHECKING_SIGNALING:
        // A link lost at this stage counts as missing signalling too, so the line follows the
        // third column and does not go back to searching.
        if (!IsPhysicalLinkUp(rstTest) || !rstTest.IsSignalingStable())
        {
            return rstTest.Follow(nNO_SIGNALING);
        }
        rstTest.m_eState = STestInfo::eSUCCEEDED;
        return false;
    default:
        return false;
    }
}

// False means that the object was terminated during one of the controller's calls. TerminateS has
// then ended the run itself, so the caller must leave without touching the step or the timer.
bool CIsdnAutoConfig::RestartStack()
{
    m_rController.StopStackS();
    if (m_bTerminated)
    {
        return false;
    }

    std::vector<C> vecConfigs;
    for (STestInfo& rstTest : m_vecTests)
    {
        rstTest.ForgetLinks();
        // Only changed lines are written to the device. If that fails the mark stays, and the next
        // evaluation restarts the stack to try again.
        rstTest.m_bChanged = rstTest.m_bChanged && !m_rProvision.ApplyDeviceConfig(rstTest.m_test);
        vecConfigs.push_back(rstTest.m_test);
    }
    m_rController.StartStackS(std::move(vecConfigs));
    return !m_bTerminated;
}

void CIsdnAutoConfig::Complete()
{
    // With no lines at all the run counts as a success. Otherwise one line found is enough,
    // provided that each line found could also be saved: one saved and one failed give success,
    // one found but not saved gives failure.
    bool bAnyFound = m_vecTests.empty();
    bool bAllSaved = true;
    for (const STestInfo& rstTest : m_vecTests)
    {
        const bool bFound = rstTest.m_eState == STestInfo::eSUCCEEDED;
        const bool bSaved = bFound && m_rProvision.SaveDeviceConfig(rstTest.m_test);
        bAnyFound |= bFound;
        bAllSaved &= bSaved == bFound;
        m_rObserver.AutoConfigInterfaceStatus(rstTest.m_test.GetLineId(), bSaved);
    }
    Finish(bAnyFound && bAllSaved ? eSUCCESS : eFAIL);
}

void CIsdnAutoConfig::Finish(EResult eResult)
{
    if (!m_uObserverHandle)
    {
        return;
    }
    // The handle also marks a run in progress. It is emptied before the restart below, so a nested
    // or repeated Finish returns at once and nothing is reported twice.
    m_rProvision.RemoveStateChangeObserver(*std::exchange(m_uObserverHandle, std::nullopt));
    StopTimer(uSTEP_TIMER);

    bool bRestart = eResult == eABORTED;
    for (STestInfo& rstTest : m_vecTests)
    {
        if (eResult == eABORTED)
        {
            rstTest.m_test = rstTest.m_initial;
            rstTest.m_bChanged = true;
        }
        // Takes back the RESTART that Start forced on T1 lines. If it was forced on a line that
        // succeeded, the stack must start once more without it; a failed or aborted line already
        // has its initial flag.
        bRestart |= std::exchange(rstTest.m_test.m_bRestartOnStartup, rstTest.m_initial.m_bRestartOnStartup) !=
                    rstTest.m_initial.m_bRestartOnStartup;
    }
    if (bRestart)
    {
        RestartStack();
    }
    // Only now, as RestartStack above builds the stack's configurations from these tests.
    m_vecTests.clear();
    m_eLastResult = eResult;
    m_eStep = eIDLE;
    eResult == eABORTED ? m_rObserver.AutoConfigCancelled() : m_rObserver.AutoConfigCompleted(eResult == eSUCCESS);
}

} // namespace JxTech
