#include "LedsDevice/LedText.h"

namespace JxTech
{

namespace
{

constexpr unsigned uPERIOD = 100; // The unit of phases and shares.

struct SBlink
{
    unsigned m_uRate;
    unsigned m_uOnShare;
};
constexpr SBlink ms_astBLINKS[] = {{100, 50}, {300, 50}, {100, 33}, {25, 75}, {100, 75}}; // From eLED_PATTERN_BLINK on.

const char* GetColorName(ELedColor eColor)
{
    constexpr const char* apszNAMES[] = {"off", "green", "yellow", "red", "on"};
    return apszNAMES[eColor];
}

// The period falls into three parts. The light may begin in one period and end in the next.
CString BuildBlinkingText(const SBlink& rstBlink, const char* pszColor, unsigned uPhase)
{
    const unsigned uEnd = uPhase + rstBlink.m_uOnShare;
    const char* const pszDark = GetColorName(eLED_COLOR_OFF);
    CString strText;
    strText.Format(0, "hwcontrol=off \nrate=%u \nduty_time=", rstBlink.m_uRate);
    if (uEnd <= uPERIOD)
    {
        strText.Format(strText.GetSize(), "%u-%u-%u\nduty_color=%s-%s-%s", uPhase, rstBlink.m_uOnShare, uPERIOD - uEnd,
                       pszDark, pszColor, pszDark);
    }
    else
    {
        strText.Format(strText.GetSize(), "%u-%u-%u\nduty_color=%s-%s-%s", uEnd - uPERIOD,
                       uPERIOD - rstBlink.m_uOnShare, uPERIOD - uPhase, pszColor, pszDark, pszColor);
    }
    return strText + "\nblink=on";
}

} // namespace

CString BuildLedText(const SLedSetting& rstSetting)
{
    switch (rstSetting.m_ePattern)
    {
    case eLED_PATTERN_HARDWARE:
        return "blink=off \nhwcontrol=on \nrate=100 \nduty_time= \nduty_color=";
    case eLED_PATTERN_OFF:
    case eLED_PATTERN_STEADY:
        return CString("hwcontrol=off \nblink=off \nrate=100 \nduty_time= \nduty_color= \nstate=") +
               GetColorName(rstSetting.m_ePattern == eLED_PATTERN_OFF ? eLED_COLOR_OFF : rstSetting.m_eColor);
    default:
        return BuildBlinkingText(ms_astBLINKS[rstSetting.m_ePattern - eLED_PATTERN_BLINK],
                                 GetColorName(rstSetting.m_eColor), rstSetting.m_uPhase);
    }
}

} // namespace JxTech
