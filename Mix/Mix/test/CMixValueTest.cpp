/*
 * Builds values by parsing text with Make, works on them, and reads them back with ToText, so
 * expectations can be written as plain strings. Tables drive the checks of parsing, of conversion
 * between types and of ordering. The other tests cover sources that lie inside their target, a
 * trip through a marshaler, getters of the wrong type, and heap use. Where a call may be refused,
 * the target holds "before" first, which shows whether a refusal clears it or leaves it alone.
 */
#include "Mix/CMixValue.h"
#include "CAllocationCount.h"
#include "Cap/CMarshaler.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

// A failed parse is reported but does not end the test, so the caller then goes on with whatever
// ConvertFromText left in the value.
CMixValue Make(EMixValueType eType, const char* pszText)
{
    CMixValue value;
    EXPECT_EQ(value.ConvertFromText(pszText, eType), resS_OK);
    return value;
}

// The text is copied because the view points into strText, which is gone after the return.
std::string ToText(const CMixValue& rValue)
{
    CString strText;
    rValue.ConvertToString(&strText);
    return std::string(strText.View());
}

TEST(CMixValue, ReadsWrittenValuesStrictly)
{
    // A refusal is marked by a null pointer and compared as a pointer, so it stays distinct from
    // "", which is a valid result for an empty OID.
    static constexpr const char* pszREFUSED = nullptr;
    // Signed numbers are read leniently: blanks and a plus in front are accepted, and a number out
    // of range is clamped. So 4294967301 gives 2147483647, not the 5 that cutting it to 32 bits
    // would leave. Unsigned numbers refuse signs, blanks and overflow, and the 64-bit one also
    // refuses a long row of zeros before a 1, so the count of digits matters and not just the
    // number. An OID may end in one dot but has no empty part elsewhere.
    static constexpr struct
    {
        EMixValueType eType;
        const char* pszText;
        const char* pszValue;
    } astCASES[] = {
        {eMIX_VT_INT32, "", "0"},
        {eMIX_VT_INT32, " 12", "12"},
        {eMIX_VT_INT32, "+7", "7"},
        {eMIX_VT_INT32, "12 ", pszREFUSED},
        {eMIX_VT_INT32, "-", pszREFUSED},
        {eMIX_VT_INT32, "+-7", pszREFUSED},
        {eMIX_VT_INT32, "2147483648", "2147483647"},
        {eMIX_VT_INT32, "-2147483649", "-2147483648"},
        {eMIX_VT_INT32, "4294967301", "2147483647"},
        {eMIX_VT_INT32, "-99999999999999999999999", "-2147483648"},
        {eMIX_VT_UINT32, "", "0"},
        {eMIX_VT_UINT32, "4294967295", "4294967295"},
        {eMIX_VT_UINT32, "4294967296", pszREFUSED},
        {eMIX_VT_UINT32, "-1", pszREFUSED},
        {eMIX_VT_UINT32, "+1", pszREFUSED},
        {eMIX_VT_UINT32, " 5", pszREFUSED},
        {eMIX_VT_UINT32, "5x", pszREFUSED},
        {eMIX_VT_UINT64, "18446744073709551615", "18446744073709551615"},
        {eMIX_VT_UINT64, "18446744073709551616", pszREFUSED},
        {eMIX_VT_UINT64, "000000000000000000001", pszREFUSED},
        {eMIX_VT_OCTETSTRING, "a=\"b\"", "a=\"b\""},
        {eMIX_VT_OID, "", ""},
        {eMIX_VT_OID, "1.3.6.", "1.3.6"},
        {eMIX_VT_OID, ".1", pszREFUSED},
        {eMIX_VT_OID, "1..3", pszREFUSED},
        {eMIX_VT_OID, "1.a", pszREFUSED},
        {eMIX_VT_OID, "1.4294967296", pszREFUSED},
    };
    for (const auto& rstCase : astCASES)
    {
        CMixValue value;
        // A refused parse must not leave the old text or a half-read number: the value becomes the
        // unsigned number 0, in type as well as in text.
        value.SetText("before");
        const JxResult res = value.ConvertFromText(rstCase.pszText, rstCase.eType);
        EXPECT_EQ(res, rstCase.pszValue == pszREFUSED ? resFE_MIX_VALUE_OUT_OF_RANGE : resS_OK) << rstCase.pszText;
        EXPECT_EQ(value.GetValueType(), rstCase.pszValue == pszREFUSED ? eMIX_VT_UINT32 : rstCase.eType)
            << rstCase.pszText;
        EXPECT_EQ(ToText(value), rstCase.pszValue == pszREFUSED ? "0" : rstCase.pszValue) << rstCase.pszText;
    }
}

TEST(CMixValue, ConvertsBetweenTypesOrStaysAsItWas)
{
    // Text becomes a signed number by its leading part, so " -12abc" gives -12. Eleven nines are
    // clamped to 2147483647, while one nine more is refused. For an unsigned target "12abc"
    // succeeds with 0, and text for a 64-bit one is taken up to 9223372036854775807, the largest
    // signed number of that size. An OID converts only to an OID.
    static constexpr struct
    {
        EMixValueType eFrom;
        const char* pszFrom;
        EMixValueType eTo;
        JxResult res;
        // Not looked at when res is a failure, since "before" is expected then.
        const char* pszTo;
    } astCASES[] = {
        {eMIX_VT_INT32, "-1", eMIX_VT_OCTETSTRING, resS_OK, "-1"},
        {eMIX_VT_INT32, "-1", eMIX_VT_UINT32, resFE_MIX_VALUE_OUT_OF_RANGE, ""},
        {eMIX_VT_INT32, "-1", eMIX_VT_UINT64, resFE_MIX_VALUE_OUT_OF_RANGE, ""},
        {eMIX_VT_INT32, "5", eMIX_VT_UINT64, resS_OK, "5"},
        {eMIX_VT_UINT32, "2147483647", eMIX_VT_INT32, resS_OK, "2147483647"},
        {eMIX_VT_UINT32, "2147483648", eMIX_VT_INT32, resFE_MIX_VALUE_OUT_OF_RANGE, ""},
        {eMIX_VT_UINT64, "18446744073709551615", eMIX_VT_OCTETSTRING, resS_OK, "18446744073709551615"},
        {eMIX_VT_UINT64, "4294967296", eMIX_VT_UINT32, resFE_MIX_VALUE_OUT_OF_RANGE, ""},
        {eMIX_VT_OCTETSTRING, " -12abc", eMIX_VT_INT32, resS_OK, "-12"},
        {eMIX_VT_OCTETSTRING, "99999999999", eMIX_VT_INT32, resS_OK, "2147483647"},
        {eMIX_VT_OCTETSTRING, "999999999999", eMIX_VT_INT32, resFE_MIX_VALUE_OUT_OF_RANGE, ""},
        {eMIX_VT_OCTETSTRING, "12abc", eMIX_VT_UINT32, resS_OK, "0"},
        {eMIX_VT_OCTETSTRING, "4294967296", eMIX_VT_UINT32, resFE_MIX_VALUE_OUT_OF_RANGE, ""},
        {eMIX_VT_OCTETSTRING, "9223372036854775807", eMIX_VT_UINT64, resS_OK, "9223372036854775807"},
        {eMIX_VT_OCTETSTRING, "9223372036854775808", eMIX_VT_UINT64, resFE_MIX_VALUE_OUT_OF_RANGE, ""},
        {eMIX_VT_OCTETSTRING, "1.3", eMIX_VT_OID, resFE_MIX_INVALID_OBJECT, ""},
        {eMIX_VT_OID, "1.3", eMIX_VT_OCTETSTRING, resFE_MIX_INVALID_OBJECT, ""},
        {eMIX_VT_OID, "1.3", eMIX_VT_OID, resS_OK, "1.3"},
    };
    for (const auto& rstCase : astCASES)
    {
        const CMixValue from = Make(rstCase.eFrom, rstCase.pszFrom);
        CMixValue to;
        // Unlike ConvertFromText, a refused SetValue must change neither text nor type of the
        // target. The unsigned 2147483648, for example, is one too large for INT32, so "before"
        // has to survive.
        to.SetText("before");
        EXPECT_EQ(to.SetValue(&from, rstCase.eTo), rstCase.res) << rstCase.pszFrom;
        EXPECT_EQ(ToText(to), JxFailed(rstCase.res) ? "before" : rstCase.pszTo) << rstCase.pszFrom;
        EXPECT_EQ(to.GetValueType(), JxFailed(rstCase.res) ? eMIX_VT_OCTETSTRING : rstCase.eTo) << rstCase.pszFrom;
    }
}

TEST(CMixValue, OrdersValuesOfOneType)
{
    // The vectors are [5] and [3, 4]. The longer one is expected to be the lower, because the
    // first elements, 3 and 5, decide before the lengths do.
    CMixValue shortVector;
    shortVector.SetValueVector();
    shortVector.GetValueVector() = {Make(eMIX_VT_UINT32, "5")};
    CMixValue longVector;
    longVector.SetValueVector();
    longVector.GetValueVector() = {Make(eMIX_VT_UINT32, "3"), Make(eMIX_VT_UINT32, "4")};

    // Several pairs would turn round under a wrong comparison: 4294967295 is -1 when read as
    // signed, and the byte C3 is negative where char is signed. A text or an OID that is the
    // beginning of another comes first, and OIDs go part by part: 1.3, then 1.3.6, then 1.4.
    const std::pair<CMixValue, CMixValue> aRISING[] = {
        {Make(eMIX_VT_INT32, "-1"), Make(eMIX_VT_INT32, "1")},
        {Make(eMIX_VT_UINT32, "1"), Make(eMIX_VT_UINT32, "4294967295")},
        {Make(eMIX_VT_UINT64, "4294967295"), Make(eMIX_VT_UINT64, "4294967296")},
        {Make(eMIX_VT_OCTETSTRING, "ab"), Make(eMIX_VT_OCTETSTRING, "abc")},
        {Make(eMIX_VT_OCTETSTRING, "abc"), Make(eMIX_VT_OCTETSTRING, "abd")},
        {Make(eMIX_VT_OCTETSTRING, "a"), Make(eMIX_VT_OCTETSTRING, "\xC3")},
        {Make(eMIX_VT_OID, "1.3"), Make(eMIX_VT_OID, "1.3.6")},
        {Make(eMIX_VT_OID, "1.3.6"), Make(eMIX_VT_OID, "1.4")},
        {longVector, shortVector},
    };
    for (const auto& [lower, higher] : aRISING)
    {
        // The results must be exactly -1 and 1, not just of the right sign.
        EXPECT_EQ(lower.Compare(&higher), -1) << ToText(lower);
        EXPECT_EQ(higher.Compare(&lower), 1) << ToText(lower);
        EXPECT_EQ(lower.Compare(&lower), 0) << ToText(lower);
    }
}

TEST(CMixValue, TakesSourcesThatLieInItself)
{
    CMixValue text;
    text.SetText("  trimmed ");
    // The argument is a view of seven characters inside the very text being replaced, so it must
    // be read before that storage is released or overwritten.
    text.SetText(text.GetText().substr(2, 7));
    EXPECT_EQ(text.GetText(), "trimmed");
    text.SetValue(&text);
    EXPECT_EQ(text.GetText(), "trimmed");

    CMixValue vector;
    vector.SetValueVector();
    vector.GetValueVector() = {text};
    // The source is an element of the vector that this assignment discards. Destroying the
    // elements first would leave nothing to copy.
    vector.SetValue(vector.GetValueVector()[0]);
    EXPECT_EQ(vector.GetText(), "trimmed");

    CMixValue number = Make(eMIX_VT_OCTETSTRING, "12");
    // The digits lie in the text that the change of type gives up, so they have to be parsed
    // before it goes.
    EXPECT_EQ(number.ConvertFromText(number.GetText(), eMIX_VT_INT32), resS_OK);
    EXPECT_EQ(number.GetInt32(), 12);
}

TEST(CMixValue, TravelsBetweenThreadsWhole)
{
    // Comes before the first marshaler is taken from the pool; the matching finalization waits
    // until the marshaler is given back.
    InitializeCMarshaler();
    CMixValue inner;
    inner.SetValueVector();
    inner.GetValueVector() = {Make(eMIX_VT_OID, "1.3.6"), Make(eMIX_VT_UINT64, "18446744073709551615")};
    CMixValue sent;
    sent.SetValueVector();
    // A vector within a vector, a text of 70000 characters and a default value are sent together.
    // The text is longer than the 65535 that a 16-bit length can count, so a shortened length
    // would show.
    sent.GetValueVector() = {inner, Make(eMIX_VT_INT32, "-5"),
                             Make(eMIX_VT_OCTETSTRING, std::string(70000, 'x').c_str()), CMixValue()};

    CMarshaler* const pMarshaler = CPool<CMarshaler>::New();
    *pMarshaler << sent << uint32_t{77};
    CMixValue received;
    // Reading 77 back proves that the value took exactly as many bytes out as it had put in; one
    // byte more or less would spoil this number.
    uint32_t uNext = 0;
    *pMarshaler >> received >> uNext;
    EXPECT_EQ(received.Compare(&sent), 0);
    EXPECT_EQ(uNext, 77u);
    CPool<CMarshaler>::Delete(pMarshaler);
    FinalizeCMarshaler();
}

TEST(CMixValue, AnswersAWrongQuestionWithNothing)
{
    // Getters do not convert: the text "7" could be parsed, yet asking it for a number gives 0.
    const CMixValue text = Make(eMIX_VT_OCTETSTRING, "7");
    EXPECT_EQ(text.GetInt32(), 0);
    EXPECT_EQ(text.GetUInt64(), 0u);
    EXPECT_FALSE(text.GetBool());
    EXPECT_TRUE(text.GetValueVector().IsEmpty());
    const CMixValue number = Make(eMIX_VT_UINT32, "7");
    EXPECT_EQ(number.GetText(), "");
    // On a value of another type GetString leaves its argument as it was instead of emptying it.
    CString strUntouched("here");
    number.GetString(strUntouched);
    EXPECT_EQ(strUntouched, "here");
    // Only inequality is checked, so the order between values of different types stays open.
    EXPECT_NE(number.Compare(&text), 0);
}

TEST(CMixValue, NumbersNeedNoHeap)
{
    // Declared ahead of the values, so that their allocations fall within its life.
    const CAllocationCount count;
    CMixValue number;
    number.SetUInt64(1234567890123);
    CMixValue other(number);
    EXPECT_EQ(other.SetValue(&number, eMIX_VT_UINT64), resS_OK);
    EXPECT_EQ(other.ConvertFromText("-12", eMIX_VT_INT32), resS_OK);
    EXPECT_EQ(count.Get(), 0u);
    other.SetText("text");
    // The first text costs one allocation, which also shows that the 0 above came from a working
    // counter. Where bCOUNTS is false, 0 is expected here too.
    EXPECT_EQ(count.Get(), CAllocationCount::bCOUNTS ? 1u : 0u);
}

} // namespace
