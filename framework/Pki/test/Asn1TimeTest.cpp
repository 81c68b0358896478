/*
 * Feeds certificate time strings to ReadAsn1Time and compares the result with a day number and the
 * milliseconds since midnight UTC. One table drives the test: each row is wrapped in an OpenSSL
 * string of its type, read into a fresh CTime and checked, so no row affects the next.
 */
#include "Pki/Asn1Time.h"
#include "Time/CTime.h"

#include <gtest/gtest.h>
#include <openssl/asn1.h>

namespace JxTech
{

TEST(Asn1Time, ReadsTheFormsOfCertificates)
{
    constexpr unsigned uHOUR = 3600000;
    // Day 2451545 is 1 January 2000. Offsets are subtracted: 00:30 at +0100 is 23:30 UTC on the
    // day before, hence 2451544 and 23.5 hours. The first two rows mark where two-digit years
    // turn: 49 is 2049 and 50 is 1950.
    constexpr struct
    {
        int nType;
        const char* pszText;
        JxResult res;
        unsigned uDay;
        unsigned uMs;
    } astCASES[] = {
        {V_ASN1_UTCTIME, "491231235959Z", resS_OK, 2469807, 24 * uHOUR - 1000},
        {V_ASN1_UTCTIME, "500101000000Z", resS_OK, 2433283, 0},
        {V_ASN1_UTCTIME, "0001010130Z", resS_OK, 2451545, uHOUR + uHOUR / 2},
        {V_ASN1_UTCTIME, "991231233000-0100", resS_OK, 2451545, uHOUR / 2},
        {V_ASN1_UTCTIME, "000101003000+0100", resS_OK, 2451544, 23 * uHOUR + uHOUR / 2},
        {V_ASN1_UTCTIME, "0001010030+0100", resFE_FAIL, 0, 0},
        {V_ASN1_UTCTIME, "000101003000+9900", resFE_FAIL, 0, 0},
        {V_ASN1_UTCTIME, "00010100300xZ", resFE_FAIL, 0, 0},
        {V_ASN1_UTCTIME, "", resFE_FAIL, 0, 0},
        {V_ASN1_GENERALIZEDTIME, "20121231120000.250Z", resS_OK, 2456293, 12 * uHOUR + 250},
        {V_ASN1_GENERALIZEDTIME, "20000101120000Z", resS_OK, 2451545, 12 * uHOUR},
        {V_ASN1_GENERALIZEDTIME, "20000101000000.001-0030", resS_OK, 2451545, uHOUR / 2 + 1},
        {V_ASN1_GENERALIZEDTIME, "000101120000Z", resFE_FAIL, 0, 0},
    };
    for (const auto& rstCase : astCASES)
    {
        ASN1_STRING* const pTime = ASN1_STRING_type_new(rstCase.nType);
        ASN1_STRING_set(pTime, rstCase.pszText, -1);
        CTime time(false);
        uint32_t uDay = 0;
        uint32_t uMs = 0;
        EXPECT_EQ(ReadAsn1Time(pTime, &time), rstCase.res) << rstCase.pszText;
        // A failed read must leave the time unset, so this getter has to fail too.
        EXPECT_EQ(time.GetJulianDateAndTime(uDay, uMs, true), JxSucceeded(rstCase.res)) << rstCase.pszText;
        if (JxSucceeded(rstCase.res))
        {
            EXPECT_EQ(uDay, rstCase.uDay) << rstCase.pszText;
            EXPECT_EQ(uMs, rstCase.uMs) << rstCase.pszText;
        }
        ASN1_STRING_free(pTime);
    }
}

} // namespace JxTech
