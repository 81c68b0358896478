/*
 * Builds and reads texts that describe the unit: the header of images and scripts, a script's
 * description, and transfer paths with macros in them. The facts are asked anew on each call from
 * the "Dcm" and "Fpu" controls, and nothing is kept between calls. Where a control is missing, the
 * header shows blanks or "N/A" and a macro stays unexpanded.
 */
#include "ConfBase/UnitText.h"

#include "DcmCore/IDcmCtrl.h"
#include "Events/IHostEvents.h"
#include "Services/IFpuCtrl.h"
#include "Services/UnitMacros.h"
#include "Time/FormatLocalTime.h"

#include <ranges>

namespace JxTech
{

namespace
{

constexpr char szRULE[] = "##################################################\r\n";

// The list is empty without the "Fpu" control, so callers must check it before they take the first
// pack.
CVector<SMfpId> GetInstalledPacks()
{
    CVector<SMfpId> vecPacks;
    if (const auto spFpu = QueryCtrl<IFpuCtrl>("Fpu"))
    {
        spFpu->GetInstalledMfpS(vecPacks);
    }
    return vecPacks;
}

// Names are free text, and a comment of XML holds no two hyphens in a row.
CString ToXmlComment(const CString& rstrText)
{
    CString strComment = "<!--\r\n";
    for (const char c : rstrText.View())
    {
        // The test looks at what has been written, not at the input, so longer runs are split too:
        // "a---b" becomes "a- - -b".
        if (c == '-' && strComment.View().ends_with('-'))
        {
            strComment += ' ';
        }
        strComment += c;
    }
    return strComment + "-->\r\n";
}

// When the text holds nothing but these characters, the search gives npos. The limit turns that
// into an empty view, where substr would throw.
std::string_view SkipLeading(std::string_view text, std::string_view characters)
{
    return text.substr(std::min(text.find_first_not_of(characters), text.size()));
}

} // namespace

CString GetUnitConfigHeader(EConfigHeader eKind)
{
    CVornHwComponent::SInstance stMainboard;
    CVector<CVornHwComponent::SInstance> vecInstances;
    CString strMac;
    CString strSerialNumber;
    if (const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm"))
    {
        spDcm->GetMainboardInstance(stMainboard);
        spDcm->GetInstances(vecInstances);
        spDcm->GetMacAddress(strMac);
        spDcm->GetSerialNumber(strSerialNumber);
    }
    const CVector<SMfpId> vecPacks = GetInstalledPacks();
    const SMfpId stPack = vecPacks.IsEmpty() ? SMfpId{"N/A", "N/A", "N/A"} : *vecPacks.begin();
    // A clock that was not synchronized would give a false date, so the text then ends with a full
    // stop: "Automatically generated."
    const CString strGenerated = "Automatically generated" +
                                 (IsClockSynchronized() ? FormatLocalTime(CTime(true), " on %d/%m/%Y %H:%M:%S.") : ".");

    CString strHeader = szRULE;
    const auto addLine = [&](const char* pszLabel, const CString& rstrValue) {
        strHeader += pszLabel + rstrValue + "\r\n";
    };
    addLine("# ", eKind == EConfigHeader::eIMAGE ? "Configuration Image." : "Configuration Script.");
    addLine("# ", strGenerated);
    strHeader += szRULE;
    addLine("# System Name        : ", stMainboard.m_strProductName);
    for (const CVornHwComponent::SInstance& rst : vecInstances)
    {
        // The address tells the first entry from the others, which get a label of blanks so that
        // the columns line up.
        addLine(&rst == vecInstances.begin() ? "# Installed Hardware : " : "#                    : ",
                rst.m_strLocation + '/' + rst.m_strProductName);
    }
    addLine("# Firmware           : ", stPack.m_strName + ' ' + stPack.m_strVersion);
    addLine("# Profile            : ", stPack.m_strProfileName);
    addLine("# MAC Address        : ", strMac);
    addLine("# Serial Number      : ", strSerialNumber);
    // GetScriptDescription can read this line back from an exported script, because it skips the
    // blanks before the colon.
    addLine("# Description        : ", strGenerated);
    strHeader += szRULE;
    return eKind == EConfigHeader::eIMAGE ? ToXmlComment(strHeader) : strHeader;
}

// Returns the first match, without the carriage return at its end. "##  DESCRIPTION :  two words"
// gives "two words", and "#description:" gives an empty text and still true. False leaves the
// output empty.
bool GetScriptDescription(std::string_view script, CString& rstrDescription)
{
    constexpr std::string_view WORD = "description";
    constexpr std::string_view BLANKS = " \t";
    rstrDescription.EraseAll();
    for (const auto part : std::views::split(script, '\n'))
    {
        const std::string_view line(part.begin(), part.end());
        const std::string_view comment = SkipLeading(SkipLeading(line, "#"), BLANKS);
        // The "#" must be in the first column: " # description: x" does not count.
        if (!line.starts_with('#') || !IsEqualNoCase(comment.substr(0, WORD.size()), WORD))
        {
            continue;
        }
        // The colon decides: in "# descriptions: x" an "s" follows the word, so the search goes on
        // with the next line.
        if (const std::string_view rest = SkipLeading(comment.substr(WORD.size()), BLANKS); rest.starts_with(':'))
        {
            const std::string_view text = SkipLeading(rest.substr(1), BLANKS);
            return JxSucceeded(rstrDescription.Assign(text.substr(0, text.find('\r'))));
        }
    }
    return false;
}

void ReplaceMacros(CString& rstrText)
{
    // Most of the work is asking other controls, which a text without "%" can do without.
    if (rstrText.View().find('%') == std::string_view::npos)
    {
        return;
    }
    std::vector<SUnitMacro> vecMacros = GetBoardMacros();
    if (const CVector<SMfpId> vecPacks = GetInstalledPacks(); !vecPacks.IsEmpty())
    {
        // The macro is listed only when a pack is installed. Otherwise "%version%" would be
        // replaced by nothing instead of staying.
        vecMacros.push_back({"%version%", vecPacks.begin()->m_strVersion});
    }
    if (const auto spFpu = QueryCtrl<IFpuCtrl>("Fpu"))
    {
        // The new entry's value is filled in place, before anything else can make the vector grow
        // and move it.
        spFpu->GetProductSeriesS(vecMacros.emplace_back(SUnitMacro{"%productseries%", {}}).m_strValue);
    }
    rstrText = ExpandUnitMacros(rstrText, vecMacros);
}

void ReplaceMacros(CTransferConfiguration& rTransfer)
{
    ReplaceMacros(rTransfer.m_strPath);
    ReplaceMacros(rTransfer.m_strFileName);
}

bool IsClockSynchronized()
{
    uint32_t uDays;
    uint32_t uMilliseconds;
    bool bSynchronized = false;
    // The two times are required by the call but not used here.
    GetEventDispatcher<CHostEventDispatcher>().GetLastTimeSynchronizationChange(uDays, uMilliseconds, bSynchronized);
    return bSynchronized;
}

} // namespace JxTech
