/*
 * Checks the conversions between numbers, byte arrays and text, mostly with tables of cases that
 * pair an input and a buffer size with the expected text, result code and count. Numbers of up to
 * 64 bits are tested apart from long ones, which are byte arrays with the most significant byte
 * first. For the long ones, ToText writes the text that is compared with known values or read back
 * into bytes. Several cases sit one character on either side of a limit, and bytes behind a buffer
 * are preset to show writes past its end.
 */
#include "Basic/JxStringFormat.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <random>
#include <string>

using namespace JxTech;

namespace
{

constexpr EJxBase aeBASES[] = {EJxBase::eBINARY, EJxBase::eOCTAL, EJxBase::eDECIMAL, EJxBase::eHEXADECIMAL};

TEST(JxStringFormat, WritesNumbersIntoTheRoomThereIs)
{
    struct SCase
    {
        int64_t nValue;
        size_t uSize;
        EJxBase eBase;
        const char* pszText;
    };
    // The size includes the terminating null: 255 in hexadecimal needs 3, two digits and the null.
    // With less room there is no partial text, but a null pointer and length 0. INT64_MIN in
    // binary is the longest case: a sign, 64 digits and the null make 66.
    constexpr SCase astCASES[] = {
        {0, 2, EJxBase::eHEXADECIMAL, "0"},
        {0, 1, EJxBase::eHEXADECIMAL, nullptr},
        {255, 3, EJxBase::eHEXADECIMAL, "FF"},
        {255, 2, EJxBase::eHEXADECIMAL, nullptr},
        {-5, 3, EJxBase::eDECIMAL, "-5"},
        {-5, 2, EJxBase::eDECIMAL, nullptr},
        {-5, 1, EJxBase::eDECIMAL, nullptr},
        {5, 0, EJxBase::eDECIMAL, nullptr},
        {INT64_MIN, 21, EJxBase::eDECIMAL, "-9223372036854775808"},
        {INT64_MIN, 66, EJxBase::eBINARY, "-1000000000000000000000000000000000000000000000000000000000000000"},
        {5, 10, static_cast<EJxBase>(7), nullptr},
    };
    for (const SCase& rstCase : astCASES)
    {
        char szText[80];
        size_t uLength = 0;
        const char* pszWritten = JxIntToString(rstCase.nValue, rstCase.uSize, szText, &uLength, rstCase.eBase);
        EXPECT_STREQ(pszWritten, rstCase.pszText);
        EXPECT_EQ(uLength, rstCase.pszText != nullptr ? strlen(rstCase.pszText) : 0);
    }
}

TEST(JxStringFormat, ReadsUnsignedNumbers)
{
    struct SCase
    {
        const char* pszText;
        EJxBase eBase;
        JxResult res;
        uint64_t uValue;
        size_t uUsed;
    };
    // A failure at a foreign character keeps the number read so far: "12x" gives 12 with 2
    // characters used. An overflow gives 0 instead, and the count stops before the digit that was
    // too much, 19 of the 20 in 18446744073709551616.
    constexpr SCase astCASES[] = {
        {"12", EJxBase::eDECIMAL, resS_OK, 12, 2},
        {"12x", EJxBase::eDECIMAL, resFE_FAIL, 12, 2},
        {"x", EJxBase::eDECIMAL, resFE_FAIL, 0, 0},
        {" 1", EJxBase::eDECIMAL, resFE_FAIL, 0, 0},
        {"-1", EJxBase::eDECIMAL, resFE_FAIL, 0, 0},
        {"789", EJxBase::eOCTAL, resFE_FAIL, 7, 1},
        {"fF", EJxBase::eHEXADECIMAL, resS_OK, 255, 2},
        {"@", EJxBase::eHEXADECIMAL, resFE_FAIL, 0, 0},
        {"18446744073709551615", EJxBase::eDECIMAL, resS_OK, UINT64_MAX, 20},
        {"18446744073709551616", EJxBase::eDECIMAL, resFE_FAIL, 0, 19},
        {"1FFFFFFFFFFFFFFFF", EJxBase::eHEXADECIMAL, resFE_FAIL, 0, 16},
        {"", EJxBase::eDECIMAL, resFE_INVALID_ARGUMENT, 0, 0},
        {nullptr, EJxBase::eDECIMAL, resFE_INVALID_ARGUMENT, 0, 0},
        {"1", static_cast<EJxBase>(3), resFE_INVALID_ARGUMENT, 0, 0},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszText ?: "null");
        // Both stay uninitialised, so the function has to set them even for a null text or an
        // unknown base.
        JxResult res;
        size_t uUsed;
        EXPECT_EQ(JxStringToUint(rstCase.pszText, rstCase.eBase, &res, &uUsed), rstCase.uValue);
        EXPECT_EQ(res, rstCase.res);
        EXPECT_EQ(uUsed, rstCase.uUsed);
        // Without a place for the count, the caller could not tell where reading stopped, so a
        // partial number becomes 0: "12x" gives 12 above and 0 here.
        EXPECT_EQ(JxStringToUint(rstCase.pszText, rstCase.eBase, &res, nullptr), res == resS_OK ? rstCase.uValue : 0);
    }
}

TEST(JxStringFormat, ReadsSignedNumbersWithinTheirRange)
{
    struct SCase
    {
        const char* pszText;
        JxResult res;
        int64_t nValue;
        size_t uUsed;
    };
    // The sign counts as a used character. A number outside the signed range gives 0 but counts
    // all its digits, unlike an unsigned overflow. A lone sign is an invalid argument, as an empty
    // text is.
    constexpr SCase astCASES[] = {
        {"-12", resS_OK, -12, 3},
        {"-12x", resFE_FAIL, -12, 3},
        {"9223372036854775807", resS_OK, INT64_MAX, 19},
        {"9223372036854775808", resFE_FAIL, 0, 19},
        {"-9223372036854775808", resS_OK, INT64_MIN, 20},
        {"-9223372036854775809", resFE_FAIL, 0, 20},
        {"--1", resFE_FAIL, 0, 1},
        {"-", resFE_INVALID_ARGUMENT, 0, 1},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszText);
        JxResult res;
        size_t uUsed;
        EXPECT_EQ(JxStringToInt(rstCase.pszText, EJxBase::eDECIMAL, &res, &uUsed), rstCase.nValue);
        EXPECT_EQ(res, rstCase.res);
        EXPECT_EQ(uUsed, rstCase.uUsed);
    }
}

using CNumber = std::array<uint8_t, 16>;

std::string ToText(const CNumber& rauNumber, EJxBase eBase)
{
    // Binary is the longest form: 16 bytes give 128 digits, and the null makes 129.
    char szText[129];
    return {szText, JxByteArrayNumberToString(rauNumber.data(), rauNumber.size(), szText, sizeof(szText), eBase)};
}

TEST(JxStringFormat, LongNumbersAgreeWithThoseOfPython)
{
    struct SCase
    {
        const char* pszHexadecimal;
        const char* pszOctal;
        const char* pszDecimal;
    };
    // The first three need 65, 100 and 128 bits, so no 64-bit integer could hold them on the way.
    constexpr SCase astCASES[] = {
        {"16513270E269E0D37", "2624231160704647406467", "25729952037828693303"},
        {"8D23F0824128B2F330C5C7FD0", "1064437410110112131363141427077720", "698893352947583750040010391504"},
        {"8ED904759531985D5D9DC9F81818E811", "2166620216545230630272566356237403006164021",
         "189877194265266763673880811491775014929"},
        {"0", "0", "0"},
    };
    for (const SCase& rstCase : astCASES)
    {
        // Not cleared beforehand: the reader must zero the leading bytes of a short number, or
        // they would show up in the texts below.
        CNumber auNumber;
        EXPECT_EQ(JxStringToByteArrayNumber(rstCase.pszDecimal, EJxBase::eDECIMAL, auNumber.data(), auNumber.size()),
                  resS_OK);
        EXPECT_EQ(ToText(auNumber, EJxBase::eHEXADECIMAL), rstCase.pszHexadecimal);
        EXPECT_EQ(ToText(auNumber, EJxBase::eOCTAL), rstCase.pszOctal);
        EXPECT_EQ(ToText(auNumber, EJxBase::eDECIMAL), rstCase.pszDecimal);
    }
}

TEST(JxStringFormat, LongNumbersComeBackFromText)
{
    // The fixed seed repeats the same numbers in each run of the test.
    std::mt19937 random(1);
    for (int nRun = 0; nRun < 2000; ++nRun)
    {
        CNumber auNumber{};
        // Starting at a random byte leaves 0 to 15 leading zero bytes, so numbers of different
        // lengths are tried.
        std::generate(auNumber.begin() + random() % auNumber.size(), auNumber.end(),
                      [&] { return static_cast<uint8_t>(random()); });
        for (const EJxBase eBase : aeBASES)
        {
            CNumber auBack;
            const std::string strText = ToText(auNumber, eBase);
            ASSERT_EQ(JxStringToByteArrayNumber(strText.c_str(), eBase, auBack.data(), auBack.size()), resS_OK)
                << strText;
            ASSERT_EQ(auBack, auNumber) << strText;
        }
    }
}

TEST(JxStringFormat, LongNumbersRespectTheirBuffers)
{
    uint8_t auNumber[2] = {0xAA, 0xAA};
    // After "25" the last digit would make 25 * 10 + 6 = 256, too much for one byte, so 25 stays.
    EXPECT_EQ(JxStringToByteArrayNumber("256", EJxBase::eDECIMAL, auNumber, 1), resFE_FAIL);
    EXPECT_EQ(auNumber[0], 25) << "the digits that fitted";
    EXPECT_EQ(auNumber[1], 0xAA);

    constexpr uint8_t auTWO_HUNDRED_FIFTY_SIX[] = {1, 0};
    char szText[] = "xxxxx";
    // 256 has nine binary digits. The first four fill the room and no null is added, so the fifth
    // x is still there.
    EXPECT_EQ(JxByteArrayNumberToString(auTWO_HUNDRED_FIFTY_SIX, 2, szText, 4, EJxBase::eBINARY), 4u);
    EXPECT_STREQ(szText, "1000x");
}

TEST(JxStringFormat, WritesAsManyHexPairsAsFit)
{
    const std::string strData(300, '\xAB');
    const uint8_t* puData = reinterpret_cast<const uint8_t*>(strData.data());
    // Each byte takes two characters and one more is kept for the null: 600 has room for 299
    // pairs, thus 598 characters, and 2 has room for none.
    for (const auto& [uSize, uWritten] :
         {std::pair<size_t, size_t>{601, 600}, {600, 598}, {3, 2}, {2, 0}, {1, 0}, {0, 0}})
    {
        std::string strHex(602, 'x');
        EXPECT_EQ(JxByteArrayToHexString(false, puData, strData.size(), strHex.data(), uSize), uWritten);
        EXPECT_EQ(strHex[uSize], 'x');
        // From size 2 on, the text must be terminated even when no pair fits.
        if (uSize > 1)
        {
            EXPECT_EQ(strlen(strHex.c_str()), uWritten);
        }
    }
}

TEST(JxStringFormat, ReadsHexPairs)
{
    struct SCase
    {
        const char* pszHex;
        size_t uSize;
        JxResult res;
        size_t uRead;
    };
    // Too little room or an odd number of digits fails before anything is read. A wrong digit in
    // the second pair still leaves the first byte counted.
    constexpr SCase astCASES[] = {
        {"00fFa5", 3, resS_OK, 3},  {"00ff", 1, resFE_FAIL, 0}, {"00f", 3, resFE_FAIL, 0},
        {"00g0", 3, resFE_FAIL, 1}, {"000g", 3, resFE_FAIL, 1}, {"", 0, resS_OK, 0},
    };
    for (const SCase& rstCase : astCASES)
    {
        uint8_t auData[3] = {};
        JxResult res;
        EXPECT_EQ(JxHexStringToByteArray(rstCase.pszHex, strlen(rstCase.pszHex), auData, rstCase.uSize, &res),
                  rstCase.uRead);
        EXPECT_EQ(res, rstCase.res) << rstCase.pszHex;
        if (rstCase.uRead == 3)
        {
            EXPECT_TRUE(std::ranges::equal(auData, std::array<uint8_t, 3>{0x00, 0xFF, 0xA5}));
        }
    }
}

TEST(JxStringFormat, PrintsWithinTheBuffer)
{
    char szBuffer[11] = "xxxxxxxxxx";
    // A cut text returns the buffer size, 10, not the full length as snprintf does. The nine
    // characters below just fit and return 9.
    EXPECT_EQ(JxSnprintf(szBuffer, 10, "%d%s", 12345, "67890123456789"), 10u);
    EXPECT_STREQ(szBuffer, "123456789");
    EXPECT_EQ(JxSnprintf(szBuffer, 10, "%d", 123456789), 9u);
    EXPECT_EQ(JxSnprintf(szBuffer, 0, "%d", 5), 0u);
    EXPECT_STREQ(szBuffer, "123456789");
}

} // namespace
