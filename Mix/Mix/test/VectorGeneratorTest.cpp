/*
 * Checks how a line such as "Add Network=lan1" becomes an object number and a vector of values in
 * the order of the object's elements. Parse writes both into one string for the tables to compare.
 * The database passed in decides which objects are known: commands such as Add for one, tables
 * such as Hosts for the other. The last test replaces the defaults in order to get elements that
 * are lists.
 */
#include "Mix/VectorGenerator.h"
#include "CTestModel.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

using VectorGeneratorTest = CMixTest;

// The values as text, those that are text in quotes; "refused" for a failure.
std::string Parse(const char* pszText, ICommandDatabase& rDatabase, bool bAllowSymbols = true)
{
    // VectorGenerator takes writable characters, so it gets a copy and not the literal.
    std::string strText = pszText;
    SUnalignedUInt16 uObject = 0;
    CVector<CMixValue> vecValues;
    const JxResult res = VectorGenerator("Test", strText.data(), rDatabase, bAllowSymbols, uObject, vecValues);
    if (JxFailed(res))
    {
        EXPECT_EQ(res, resFE_UNEXPECTED);
        return "refused";
    }
    std::string strValues = std::to_string(uObject);
    for (const CMixValue& rValue : vecValues)
    {
        CString strValue;
        rValue.ConvertToString(&strValue);
        // The quotes show the type: a symbol such as 'Https' is still text in the result, while
        // 200 is a number.
        const char* const pszQuote = rValue.GetValueType() == eMIX_VT_OCTETSTRING ? "'" : "";
        strValues += ' ';
        strValues += pszQuote + std::string(strValue.View()) + pszQuote;
    }
    return strValues;
}

TEST_F(VectorGeneratorTest, ReadsCommands)
{
    // Add has four values, and only Network must be given; the others fall back to '', 100 and 0.
    // Upper and lower case do not matter, and "-Delay" stands for 1. An element given twice, an
    // unknown name or a number with a tail is refused. An equals sign within a value needs quotes.
    static constexpr struct
    {
        const char* pszText;
        const char* pszValues;
    } astCASES[] = {
        {"Add Network=lan1", "32 'lan1' '' 100 0"},
        {"  add   network=lan1  START=10.0.0.1 ", "32 'lan1' '10.0.0.1' 100 0"},
        {"Add Network=\"lan 1\" Start=\"a\\\"=b\"", "32 'lan 1' 'a\"=b' 100 0"},
        {"Add Network=\"\"", "32 '' '' 100 0"},
        {"Add Network=a Protocol=Https Delay=12", "32 'a' '' 'Https' 12"},
        {"Add Network=a Protocol=200", "32 'a' '' 200 0"},
        {"Add Network=a -Delay", "32 'a' '' 100 1"},
        {"Clear", "33"},
        {"", "refused"},
        {"Nothing", "refused"},
        {"Hosts Name=a Port=1", "refused"},
        {"Add Start=10.0.0.1", "refused"},
        {"Add Network=a Network=b", "refused"},
        {"Add Network=a -Network", "refused"},
        {"Add Network=a Delay=12x", "refused"},
        {"Add Network=a Delay=", "refused"},
        {"Add Network=a=b", "refused"},
        {"Add Network=\"a", "refused"},
        {"Add Network", "refused"},
        {"Add Network=a Other=1", "refused"},
        {"Clear Network=a", "refused"},
    };
    CMixCommandDatabase database;
    for (const auto& rstCase : astCASES)
    {
        EXPECT_EQ(Parse(rstCase.pszText, database), rstCase.pszValues) << rstCase.pszText;
    }
    // The same symbol that the table accepts is refused once symbols are not allowed.
    EXPECT_EQ(Parse("Add Network=a Protocol=Https", database, false), "refused");
    SUnalignedUInt16 uObject = 0;
    CVector<CMixValue> vecValues;
    // A missing text has a result code of its own, apart from the one for malformed text.
    EXPECT_EQ(VectorGenerator("Test", nullptr, database, true, uObject, vecValues), resFE_INVALID_ARGUMENT);
}

TEST_F(VectorGeneratorTest, ReadsRowKeys)
{
    CMixColumnarDatabase database;
    EXPECT_EQ(Parse("Hosts name=\"my host\" Port=80", database), "12 'my host' 80");
    // A key needs all its parts, and Hosts has two.
    EXPECT_EQ(Parse("Hosts Name=a", database), "refused");
    EXPECT_EQ(Parse("Tones Tone=Busy", database), "20 'Busy'");
    EXPECT_EQ(Parse("Add Network=a", database), "refused");
}

// An element whose default is a list takes one.
TEST_F(VectorGeneratorTest, ReadsLists)
{
    class CListDatabase : public CMixCommandDatabase
    {
        JxResult GetElementDefault(SUnalignedUInt16 uObject, int nPosition, CMixValue* pValue,
                                   bool* pbHasDefault) override
        {
            *pbHasDefault = true;
            pValue->SetValueVector();
            // The element inside the default list sets the type of the items: text for Network at
            // position 0, signed numbers for the rest.
            pValue->GetValueVector() = {nPosition == 0 ? MakeText("") : MakeInt32(0)};
            return resS_OK;
        }
    };
    CListDatabase database;
    // The open quote in the second item spoils the whole text, not just that item.
    std::string strText = "Add Delay=1,2,3 Network=a,\"b";
    SUnalignedUInt16 uObject = 0;
    CVector<CMixValue> vecValues;
    EXPECT_EQ(VectorGenerator("Test", strText.data(), database, false, uObject, vecValues), resFE_UNEXPECTED);
    // Written anew, since the call before had write access to the buffer.
    strText = "Add Delay=1,2,3 Network=a,bc";
    EXPECT_EQ(VectorGenerator("Test", strText.data(), database, false, uObject, vecValues), resS_OK);
    // Delay comes first in the text but is the fourth element, so its items are found at 3 and
    // those of Network at 0.
    EXPECT_EQ(vecValues[3]->GetValueVector(), (CVector<CMixValue>{MakeInt32(1), MakeInt32(2), MakeInt32(3)}));
    EXPECT_EQ(vecValues[0]->GetValueVector(), (CVector<CMixValue>{MakeText("a"), MakeText("bc")}));
}

} // namespace
