/*
 * Turns the time of a certificate into a CTime. ReadAsn1Time tries the forms in ms_astFORMS whose
 * ASN.1 type fits; Match compares the text with a form letter by letter and gathers the digits in
 * one field per letter. The fields then become a day number and the milliseconds from its start,
 * with the offset taken off, and pTime is set only at the end.
 */
#include "Pki/Asn1Time.h"

#include "Time/CTime.h"

#include <array>
#include <openssl/asn1.h>
#include <string_view>

namespace JxTech
{

namespace
{

constexpr int nMS_OF_DAY = CTime::uMS_PER_DAY;
constexpr int nFIRST_YEAR_OF_TWO_DIGITS = 50; // 50 to 99 lie in the last century.

// Letters stand for digits: the date YMD, the time hms with its fraction f, and the offset from UTC, HN behind
// its sign.
struct SForm
{
    int m_nType;
    std::string_view m_form;
};
constexpr SForm ms_astFORMS[] = {
    {V_ASN1_UTCTIME, "YYMMDDhhmmZ"},
    {V_ASN1_UTCTIME, "YYMMDDhhmmssZ"},
    {V_ASN1_UTCTIME, "YYMMDDhhmmss+HHNN"},
    {V_ASN1_GENERALIZEDTIME, "YYYYMMDDhhmmssZ"},
    {V_ASN1_GENERALIZEDTIME, "YYYYMMDDhhmmss.fffZ"},
    {V_ASN1_GENERALIZEDTIME, "YYYYMMDDhhmmss+HHNN"},
    {V_ASN1_GENERALIZEDTIME, "YYYYMMDDhhmmss.fff+HHNN"},
};

using CFields = std::array<int, 128>; // By letter; '+' holds the sign.

bool Match(std::string_view text, std::string_view form, CFields& rauFields)
{
    // Equal lengths also mean that a fraction has exactly three digits, so that f counts
    // milliseconds.
    if (text.size() != form.size())
    {
        return false;
    }
    // The sign stays 0 for forms without an offset, which takes H and N out of the sum.
    rauFields.fill(0);
    for (size_t u = 0; u < text.size(); ++u)
    {
        const char cForm = form[u];
        const char c = text[u];
        if (cForm == 'Z' || cForm == '.')
        {
            if (c != cForm)
            {
                return false;
            }
        }
        else if (cForm == '+')
        {
            if (c != '+' && c != '-')
            {
                return false;
            }
            rauFields['+'] = c == '+' ? 1 : -1;
        }
        else if (c >= '0' && c <= '9')
        {
            int& rnField = rauFields[static_cast<size_t>(cForm)];
            // Under YYYY, 2024 grows as 2, 20, 202, 2024.
            rnField = 10 * rnField + (c - '0');
        }
        else
        {
            return false;
        }
    }
    return true;
}

} // namespace

JxResult ReadAsn1Time(const ASN1_TIME* pAsn1Time, CTime* pTime)
{
    const std::string_view text(reinterpret_cast<const char*>(ASN1_STRING_get0_data(pAsn1Time)),
                                static_cast<size_t>(ASN1_STRING_length(pAsn1Time)));
    for (const SForm& rstForm : ms_astFORMS)
    {
        CFields anFields;
        if (rstForm.m_nType != ASN1_STRING_type(pAsn1Time) || !Match(text, rstForm.m_form, anFields))
        {
            continue;
        }
        int nYear = anFields['Y'];
        if (rstForm.m_nType == V_ASN1_UTCTIME)
        {
            // 49 becomes 2049, and 50 becomes 1950.
            nYear += nYear < nFIRST_YEAR_OF_TWO_DIGITS ? 2000 : 1900;
        }
        // UTC is the local time less the offset: 00:30 at +0100 gives (0 - 1) * 3600 + 30 * 60 =
        // -1800 seconds, which lies on the day before, so nMs may be negative. With two digits to
        // a field the sum stays below 725 million and fits an int.
        const int nMs = ((anFields['h'] - anFields['+'] * anFields['H']) * 3600 +
                         (anFields['m'] - anFields['+'] * anFields['N']) * 60 + anFields['s']) *
                            1000 +
                        anFields['f'];
        if (nMs < -nMS_OF_DAY || nMs >= 2 * nMS_OF_DAY)
        {
            return resFE_FAIL; // An offset of more than a day.
        }
        const int64_t nDay = CTime::GetJulianDate(nYear, anFields['M'], anFields['D']);
        pTime->SetMoment(nDay * nMS_OF_DAY + nMs, true);
        return resS_OK;
    }
    return resFE_FAIL;
}

} // namespace JxTech
