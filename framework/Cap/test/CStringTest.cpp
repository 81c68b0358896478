/*
 * Checks a text class whose copies share one buffer until one of them changes, and whose size is
 * limited to 65535 characters. Tables and long random runs compare it with known results or with
 * std::string, with weight on the limits, on counts that wrap in 32 bits and on sources that lie
 * inside the text being changed. The end covers transport through a CMarshaler, use by several
 * threads and the helpers for string views.
 */
#include "Cap/CString.h"

#include "Cap/CMarshaler.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <thread>
#include <vector>

using namespace JxTech;

TEST(CString, CopiesShareUntilOneChanges)
{
    CString strFirst("shared text");
    const char* const pszBuffer = strFirst.CStr();
    CString strSecond(strFirst);
    EXPECT_EQ(strSecond.CStr(), pszBuffer);

    // An operation starts on a shared buffer and has to give strSecond its own before it writes.
    // That includes GetBuffer, since the caller writes through the pointer it returns.
    const struct
    {
        const char* pszOperation;
        void (*pfnChange)(CString&);
        const char* pszResult;
    } astCASES[] = {
        {"SetAt", [](CString& r) { r.SetAt(0, 'S'); }, "Shared text"},
        {"Erase", [](CString& r) { r.Erase(6, 5); }, "shared"},
        {"Insert", [](CString& r) { r.Insert(6, 2, "!"); }, "shared!! text"},
        {"Append", [](CString& r) { r += 's'; }, "shared texts"},
        {"Format", [](CString& r) { r.Format(7, "%d", 7); }, "shared 7"},
        {"Resize", [](CString& r) { r.Resize(1); }, "s"},
        {"GetBuffer", [](CString& r) { *r.GetBuffer() = 'S'; }, "Shared text"},
        {"ToUpperCase", [](CString& r) { r.ToUpperCase(); }, "SHARED TEXT"},
        {"Trim",
         [](CString& r) {
             r.TrimLeftSide('s');
             r.TrimRightSide('t');
         },
         "hared tex"},
        {"Assign", [](CString& r) { r = "other"; }, "other"},
    };
    for (const auto& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszOperation);
        strSecond = strFirst;
        rstCase.pfnChange(strSecond);
        EXPECT_STREQ(strSecond.CStr(), rstCase.pszResult);
        EXPECT_EQ(strSecond.GetSize(), strlen(rstCase.pszResult));
        EXPECT_STREQ(strFirst.CStr(), "shared text");
        // strFirst must keep its buffer, not just its text: the string that changes is the one
        // that moves.
        EXPECT_EQ(strFirst.CStr(), pszBuffer);
    }
}

TEST(CString, GrowsInSteps)
{
    // Capacities are multiples of 32 up to 65504. 65505 would round up to 65536, past the largest
    // size, so it is cut to 65535.
    const struct
    {
        unsigned uAsked;
        unsigned uCapacity;
    } astCASES[] = {{0, 0}, {1, 32}, {33, 64}, {65504, 65504}, {65505, 65535}, {65535, 65535}};
    for (const auto& rstCase : astCASES)
    {
        CString str;
        EXPECT_EQ(str.ReserveCapacity(rstCase.uAsked), resS_OK);
        EXPECT_EQ(str.GetCapacity(), rstCase.uCapacity);
    }

    CString str("abc");
    str.ReserveCapacity(1000);
    EXPECT_EQ(str.ReduceCapacity(1), resS_OK);
    EXPECT_EQ(str.GetCapacity(), 32u);
    EXPECT_STREQ(str.CStr(), "abc");
}

TEST(CString, RefusesWhatDoesNotFit)
{
    CString str;
    ASSERT_EQ(str.Insert(0, 65530, "x"), resS_OK);
    EXPECT_EQ(str.Insert(0, 6, "y"), resFE_INVALID_ARGUMENT);
    // Twice 0x80000001 is 2 in 32 bits, which would seem to fit.
    EXPECT_EQ(str.Insert(0, 0x80000001, "yy"), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(str.Insert(65531, 1, "y"), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(str.Insert(0, 1, CString("yy"), 2, 0xFFFFFFFF), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(str.Format(65530, "%s", "yyyyyy"), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(str.Format(65531, "y"), resFE_INVALID_ARGUMENT);
    // A range that goes past the end erases nothing, unlike in CVector and the lists, where it is
    // cut: 1 + 0xFFFFFFFF wraps to 0, and of the two characters from 65529 only one exists.
    str.Erase(1, 0xFFFFFFFF);
    str.Erase(65529, 2);
    EXPECT_EQ(str.GetSize(), 65530u);
    EXPECT_EQ(str.Insert(65530, 5, "y"), resS_OK);
    EXPECT_EQ(str.GetSize(), 65535u);
    EXPECT_EQ(str[65535], '\0');

    const std::string strLong(65536, 'z');
    str = strLong.c_str();
    // A text that is one character too long leaves the former content in place.
    EXPECT_EQ(str.GetSize(), 65535u);
    EXPECT_EQ(str[0], 'x');
}

TEST(CString, TakesPiecesOfItself)
{
    CString str("0123456789");
    str += str;
    EXPECT_STREQ(str.CStr(), "01234567890123456789");
    // The source points into the buffer that the call rewrites, so it must survive until it is
    // read. "123" goes in three times behind "01".
    str.Insert(2, 3, str.CStr() + 1, 3);
    EXPECT_STREQ(str.CStr(), "01123123123234567890123456789");
    str = str.CStr() + 20;
    EXPECT_STREQ(str.CStr(), "123456789");
    str.Format(0, "%s-%s", str.CStr(), str.CStr() + 7);
    EXPECT_STREQ(str.CStr(), "123456789-89");
}

TEST(CString, FormatsAnyLength)
{
    for (unsigned uLength : {1u, 31u, 32u, 100u, 511u, 512u, 513u, 60000u})
    {
        CString str("ab");
        // Zeros pad the 7 to the wanted length: 31 gives "a", 30 zeros and "7", 32 characters in
        // all. The lengths lie on both sides of 32 and 512.
        EXPECT_EQ(str.Format(1, "%0*d", static_cast<int>(uLength), 7), resS_OK);
        EXPECT_EQ(str.GetSize(), uLength + 1);
        EXPECT_EQ(str[0], 'a');
        EXPECT_EQ(str[uLength], '7');
        EXPECT_EQ(str[uLength + 1], '\0');
    }
}

TEST(CString, SearchesAndCompares)
{
    const CString str("INVITE sip:a");
    EXPECT_EQ(str.FindSubstring(0, "sip"), 7u);
    // What is not found, an empty or null text and a start past the end give the size, 12.
    EXPECT_EQ(str.FindSubstring(8, "sip"), 12u);
    EXPECT_EQ(str.FindSubstring(0, ""), 12u);
    EXPECT_EQ(str.FindSubstring(0, nullptr), 12u);
    EXPECT_EQ(str.FindSubstring(99, "a"), 12u);
    EXPECT_EQ(str.CaseInsCmp("invite SIP:A"), 0);
    EXPECT_LT(str.CaseInsCmp("invite sip:b"), 0);
    EXPECT_GT(str.CaseInsCmp("invite"), 0);
    // Characters compare as unsigned: 0xE4 is above 'a', though negative as a signed char.
    EXPECT_TRUE(CString("a") < CString("\xE4"));
    EXPECT_TRUE(CString() == static_cast<const char*>(nullptr));
    EXPECT_FALSE(CString("ab") == "a");
    CString strBlanks("   ");
    strBlanks.TrimRightSide(' ');
    EXPECT_TRUE(strBlanks.IsEmpty());
}

TEST(CString, TravelsThroughAMarshaler)
{
    InitializeCMarshaler();
    {
        CMarshaler marshaler;
        const std::string_view texts[] = {"", "short", std::string_view("a\0b", 3)};
        const std::string strLong(3000, 'l');
        for (std::string_view text : texts)
        {
            marshaler << CString(text);
        }
        marshaler << CString(strLong);

        CString str("shared");
        // str shares its buffer when the first text is read into it; strOther must not see the
        // change.
        const CString strOther(str);
        for (std::string_view text : texts)
        {
            marshaler >> str;
            EXPECT_EQ(str.View(), text);
        }
        marshaler >> str;
        EXPECT_EQ(str.View(), strLong);
        EXPECT_STREQ(strOther.CStr(), "shared");
        EXPECT_TRUE(marshaler.IsEmpty());
    }
    FinalizeCMarshaler();
}

TEST(CString, BehavesLikeAStringOfTheStandardLibrary)
{
    std::mt19937 random(7);
    std::string strModel;
    CString str;
    CString strCopy;
    for (unsigned u = 0; u < 50000; ++u)
    {
        const unsigned uIndex = random() % (strModel.size() + 1);
        const unsigned uCount = random() % 20;
        switch (random() % 6)
        {
        case 0:
        case 1:
            str.Insert(uIndex, uCount, "xyz", 2);
            for (unsigned v = 0; v < uCount; ++v)
            {
                strModel.insert(uIndex, "xy");
            }
            break;
        case 2:
            str.Erase(uIndex, uCount);
            if (uIndex + uCount <= strModel.size())
            {
                strModel.erase(uIndex, uCount);
            }
            break;
        case 3:
            str.Append(str.View().substr(uIndex, uCount));
            strModel += strModel.substr(uIndex, uCount);
            break;
        case 4:
            // Makes str share its buffer, so the next change has to separate it.
            strCopy = str;
            break;
        case 5:
            if (strModel.size() > 500)
            {
                str = "";
                strModel.clear();
            }
            break;
        }
        ASSERT_EQ(str.View(), strModel);
        ASSERT_EQ(str.CStr()[str.GetSize()], '\0');
    }
}

TEST(CString, ThreadsShareABuffer)
{
    const CString strShared("shared by all");
    std::vector<std::thread> threads;
    for (unsigned u = 0; u < 4; ++u)
    {
        // Each thread has a CString of its own; what they share at first is the buffer behind it.
        threads.emplace_back([strOwn = strShared]() mutable {
            for (unsigned v = 0; v < 10000; ++v)
            {
                CString strCopy(strOwn);
                strCopy.SetAt(0, 'S');
                strOwn = v % 2 == 0 ? strCopy : CString(strOwn);
            }
        });
    }
    for (std::thread& rThread : threads)
    {
        rThread.join();
    }
    EXPECT_STREQ(strShared.CStr(), "shared by all");
}

// With a CString's operator among the candidates, this would build a string.
static_assert(std::string_view("INVITE") == "INVITE");
// '[' and '{' differ in the same bit as 'A' and 'a' but are no letters.
static_assert(IsEqualNoCase("Call-ID", "call-id") && !IsEqualNoCase("[", "{") && !IsEqualNoCase("a", "ab"));
static_assert(Trim("  a b ") == "a b" && Trim("  ").empty() && Trim("\ta\r", "\t\r") == "a");
