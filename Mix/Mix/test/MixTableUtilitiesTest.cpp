/*
 * Checks the helpers that insert, delete and shift rows, using rows with one letter each that are
 * read back as one string. The numbers of the rows stay 1, 2, 3 and so on, while the letters move
 * between them through the SwapTexts callback. A second test makes the rows match a list of keys
 * and looks at what the observer is told.
 */
#include "Mix/MixTableUtilities.h"
#include "CTestService.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

// Exchanges the contents but not m_Index. The casts hold only for rows of the List table.
void SwapTexts(CMixOwnerRowBase* pFirst, CMixOwnerRowBase* pSecond)
{
    auto& rText = static_cast<CMixOwnerRow_Test_List*>(pFirst)->m_Text;
    auto& rOther = static_cast<CMixOwnerRow_Test_List*>(pSecond)->m_Text;
    // A copy is needed, as the next line overwrites the first text.
    const CString strText = rText.Get();
    rText.Set(rOther.Get(), false);
    rOther.Set(strText, false);
}

class MixTableUtilitiesTest : public CMixServiceTest
{
protected:
    void TearDown() override
    {
        // The table is taken down while the model still exists; the base finalizes it afterwards.
        m_list.Uninitialize();
        CMixServiceTest::TearDown();
    }
    // Rows 1, 2, 3 ... with these letters.
    void Fill(std::string_view letters)
    {
        // Drops the rows of the previous case, so the numbers start at 1 again.
        m_list.Uninitialize();
        ASSERT_EQ(m_list.Initialize(&m_service), resS_OK);
        for (char c : letters)
        {
            ASSERT_EQ(MixTableAppendRow(m_list), resS_OK);
            // The length is given because a lone character has no terminating zero.
            m_list.GetRowAt(m_list.GetRowCount() - 1)->m_Text.Set(&c, 1, false);
        }
    }
    std::string Read()
    {
        std::string strLetters;
        for (unsigned u = 0; u < m_list.GetRowCount(); ++u)
        {
            // Each reading also proves that the numbers are still without gaps.
            EXPECT_EQ(m_list.GetRowAt(u)->m_Index.Get(), u + 1);
            const CString& rstrText = m_list.GetRowAt(u)->m_Text.Get();
            strLetters += rstrText.IsEmpty() ? "_" : rstrText.CStr();
        }
        return strLetters;
    }

    CMixOwnerTable_Test_List m_list;
};

TEST_F(MixTableUtilitiesTest, MoveContentsWhileTheNumbersStay)
{
    using CChange = JxResult (*)(const CMixKey&, MixSwapRows, CMixOwnerTableBase&);
    // No row has the number 9: inserting then puts the empty row in front, and the other changes
    // do nothing. Inserting at 4, just behind the last row, appends. The first row cannot go up,
    // nor the last one down.
    static constexpr struct
    {
        CChange pfnChange;
        uint32_t uIndex;
        const char* pszAfter;
    } astCASES[] = {
        {MixTableRowInsert, 2, "A_BC"}, {MixTableRowInsert, 4, "ABC_"}, {MixTableRowInsert, 9, "_ABC"},
        {MixTableRowDelete, 2, "AC"},   {MixTableRowDelete, 3, "AB"},   {MixTableRowDelete, 9, "ABC"},
        {MixTableRowUp, 2, "BAC"},      {MixTableRowUp, 1, "ABC"},      {MixTableRowUp, 9, "ABC"},
        {MixTableRowDown, 2, "ACB"},    {MixTableRowDown, 3, "ABC"},    {MixTableRowDown, 9, "ABC"},
    };
    for (const auto& rstCase : astCASES)
    {
        Fill("ABC");
        rstCase.pfnChange(Key(rstCase.uIndex), SwapTexts, m_list);
        EXPECT_EQ(Read(), rstCase.pszAfter) << &rstCase - astCASES;
    }
}

TEST_F(MixTableUtilitiesTest, MakeTheRowsThoseOfAList)
{
    Fill("ABC");
    // Throws away the lines that Fill caused.
    m_service.TakeLog();
    // Rows 1 and 2 are not in the list and go, 4 is new, and 3 is in both. It is not made anew, so
    // it keeps its "C".
    UpdateTable(m_list, {MakeUInt32(3), MakeUInt32(4)});
    EXPECT_EQ(m_service.TakeLog(), (CLog{"told deleted List 1", "told deleted List 2", "told inserted List 4"}));
    EXPECT_EQ(Get(Key(3), TestList + 2), "C");
    EXPECT_EQ(MixTableAppendRow(m_list), resS_OK);
    EXPECT_EQ(Walk(TestList), "3 4 5");
    UpdateTable(m_list, {});
    EXPECT_EQ(m_list.GetRowCount(), 0u);

    m_list.Uninitialize();
    EXPECT_EQ(MixTableAppendRow(m_list), resFE_MIX_NO_OWNER);
    UpdateTable(m_list, {MakeUInt32(1)});
}

} // namespace
