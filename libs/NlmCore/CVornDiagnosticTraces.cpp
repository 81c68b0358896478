/*
 * Turns the operator's switch and filter text into one level mask per package, which tracing
 * threads test without a lock. A setter stores its value and runs Apply under the mutex, then
 * raises the event once the mutex is free; an unchanged value does neither. Apply reads the filter
 * through ForEachPair and MaskOf, publishes the masks, and ties the framework's trace output to
 * syslog through ToSyslog.
 */
#include "NlmCore/CVornDiagnosticTraces.h"

#include "Basic/JxTrace.h"
#include "Events/INotificationEvents.h"
#include "NlmCore/DiagnosticPackages.h"
#include "NlmCore/NlmCoreSyslog.h"

#include <algorithm>
#include <charconv>
#include <string_view>

namespace JxTech
{

namespace
{

constexpr int nMAX_LEVEL = eTRACE_CRITICAL;

// The leading digits; any other text is 0.
int ToNumber(std::string_view text)
{
    int nValue = 0;
    // On text without a leading number, or with one too large for an int, from_chars leaves the
    // value alone, so the 0 above stands.
    std::from_chars(text.data(), text.data() + text.size(), nValue);
    return nValue;
}

// The level and those above it; none for a level that does not exist.
uint32_t MaskOf(int nLevel)
{
    uint32_t uMask = 0;
    // Doubling walks up the level bits: 8 gives 8 + 16 + 32 = 0x38. A level between two bits
    // doubles as well, so 3 gives 3 + 6 + 12 + 24 = 45. The test above zero keeps level 0 from
    // looping for ever.
    for (int nBit = nLevel; nBit > 0 && nBit <= nMAX_LEVEL; nBit *= 2)
    {
        uMask += nBit;
    }
    return uMask;
}

// Calls found(number, level) for each pair, whatever stands between the pairs.
template <typename TFound>
void ForEachPair(std::string_view filter, const TFound& found)
{
    constexpr std::string_view SEPARATORS = " =,";
    for (size_t uEqual = 0; (uEqual = filter.find('=')) != std::string_view::npos;)
    {
        // The package is the last word before the sign, so "rubbish 180=4" still selects 180.
        std::string_view package = filter.substr(0, uEqual);
        package = package.substr(0, package.find_last_not_of(' ') + 1);
        package = package.substr(package.find_last_of(SEPARATORS) + 1);

        filter.remove_prefix(uEqual + 1);
        // With nothing but spaces left, min turns npos into the size, because substr throws for a
        // start beyond the end.
        const size_t uLevel = std::min(filter.find_first_not_of(' '), filter.size());
        const std::string_view level = filter.substr(uLevel, filter.find_first_of(SEPARATORS, uLevel) - uLevel);
        if (!package.empty() && !level.empty())
        {
            found(ToNumber(package), ToNumber(level));
            // Only a complete pair uses up its level. In "180==, 110=4" neither of the first two
            // signs makes a pair, and the search goes on behind each of them until it finds 110=4.
            filter.remove_prefix(uLevel + level.size());
        }
    }
}

// Libraries whose own lines an operator may want.
struct SLibrary
{
    const char* m_pszNode;
    EJxPackageId m_ePackage;
    uint32_t m_uMaxLevel;
};
constexpr SLibrary astLIBRARIES[] = {{"/SipStack", ePACKAGE_SIP_STACK, 0x008}, {"/Mikey", ePACKAGE_MIKEY, 0x100}};

void ToSyslog(uint32_t uMask, const void*, const char* pszLine, size_t)
{
    constexpr uint32_t uCRITICAL_LEVELS = 0x003;
    constexpr uint32_t uERROR_LEVELS = 0x00C;
    const ESyslogTracesLevel eLevel = (uMask & uCRITICAL_LEVELS) != 0 ? eTRACE_CRITICAL
                                      : (uMask & uERROR_LEVELS) != 0  ? eTRACE_ERROR
                                                                      : eTRACE_DEBUG;
    // Only the text before the first newline goes out, and as an argument, so that a percent sign
    // in it is not read as a format.
    NlmCoreSendSyslog("system", eLevel, eLOG_DIAGNOSTIC_TRACE, "%.*s", static_cast<int>(strcspn(pszLine, "\n")),
                      pszLine);
}

} // namespace

bool CVornDiagnosticTraces::GetDiagnosticTracesEnable() const
{
    CMutexLock lock(m_mutex);
    return m_bEnabled;
}

CString CVornDiagnosticTraces::GetDiagnosticTracesFilter() const
{
    CMutexLock lock(m_mutex);
    return m_strFilter;
}

void CVornDiagnosticTraces::SetDiagnosticTracesEnable(bool bEnable)
{
    {
        CMutexLock lock(m_mutex);
        if (m_bEnabled == bEnable)
        {
            return;
        }
        m_bEnabled = bEnable;
        Apply();
    }
    GetEventDispatcher<CNotificationEventDispatcher>().EvDiagnosticTracesEnableChangedA(bEnable);
}

void CVornDiagnosticTraces::SetDiagnosticTracesFilter(const CString& rstrFilter)
{
    {
        CMutexLock lock(m_mutex);
        if (m_strFilter == rstrFilter)
        {
            return;
        }
        m_strFilter = rstrFilter;
        Apply();
    }
    GetEventDispatcher<CNotificationEventDispatcher>().EvDiagnosticTracesFilterChangedA(rstrFilter);
}

void CVornDiagnosticTraces::Apply()
{
    // Worked out in a local copy, so that no tracing thread sees a package at every level between
    // the fill and its filter entry.
    std::array<uint32_t, ePACKAGE_COUNT> auLevels;
    auLevels.fill(m_bEnabled ? 0xFFFFFFFF : 0);
    if (m_bEnabled)
    {
        ForEachPair(m_strFilter, [&](int nPackage, int nLevel) {
            for (size_t uId = 0; uId < auLevels.size(); ++uId)
            {
                // No break here, since packages may share a number. Of two pairs with the same
                // number the later one wins.
                if (g_astDIAGNOSTIC_PACKAGES[uId].m_nFilterNumber == nPackage)
                {
                    auLevels[uId] = MaskOf(nLevel);
                }
            }
        });
    }
    std::ranges::copy(auLevels, g_auVornDiagnosticLevels.begin());

    // The framework's own lines, and those of the libraries among them.
    JxTraceRemoveOutputHandler(ToSyslog);
    if (auLevels[ePACKAGE_UNIT] != 0)
    {
        // Removed just above in any case, so that repeated calls do not add it twice.
        JxTraceAddOutputHandler(ToSyslog);
    }
    for (const auto& [pszNode, ePackage, uMaxLevel] : astLIBRARIES)
    {
        JxTraceDisableNode(pszNode, true);
        // A library needs both masks: Unit's, because its handler carries the lines, and its own.
        // Only zero or not counts here; the highest level comes from the table.
        if (auLevels[ePACKAGE_UNIT] != 0 && auLevels[ePackage] != 0)
        {
            JxTraceEnableNode(pszNode, true);
            JxTraceEnableNodeMaxLevels(pszNode, uMaxLevel, true);
        }
    }
}

} // namespace JxTech
