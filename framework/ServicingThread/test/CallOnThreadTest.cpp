/*
 * Checks that calls reach an object's thread in the order they were made, and that a call that
 * cannot be posted leaves nothing behind. SNotes gathers text through waiting calls (OnThread) and
 * posted ones (PostToThread), and Get reads the result the same way.
 */
#include "ServicingThread/CallOnThread.h"
#include "Cap/CString.h"
#include "ServicingThread/test/Loops.h"

#include <memory>

using namespace JxTech;

namespace
{

struct SNotes : CCallOnThread
{
    JxResult Add(const CString& rstrText)
    {
        // The text is captured by reference, so the call must be over before Add returns.
        return OnThread([&] {
            strNotes += rstrText;
            return resS_OK;
        });
    }
    JxResult AddA(const CString& rstrText)
    {
        // The lambda may run after the caller's string is gone, so it owns a copy.
        return PostToThread([this, strText = rstrText] { strNotes += strText; });
    }
    JxResult AddA(char c)
    {
        return PostToThread([this, c] { strNotes += c; });
    }
    JxResult Keep(std::shared_ptr<int> p)
    {
        return PostToThread([p] {});
    }
    CString Get()
    {
        return OnThread([&] { return strNotes; });
    }

    CString strNotes;
};

TEST(CallOnThread, KeepsTheOrderOfCalls)
{
    SLoop loop("Notes");
    SNotes* pNotes = new SNotes;
    ASSERT_EQ(resS_OK, pNotes->Activate(loop.activation.Get()));
    EXPECT_EQ(resS_OK, pNotes->AddA('a'));
    EXPECT_EQ(resS_OK,
              pNotes->AddA("text too long to lie in the first segment of a marshaler, if it were copied there;"));
    EXPECT_EQ(resS_OK, pNotes->Add("c"));
    EXPECT_TRUE(pNotes->Get() ==
                "atext too long to lie in the first segment of a marshaler, if it were copied there;c");
    pNotes->Release();
}

TEST(CallOnThread, DropsWhatItCannotPost)
{
    SNotes* pNotes = new SNotes;
    const auto p = std::make_shared<int>(0);
    EXPECT_EQ(resFE_INVALID_STATE, pNotes->Keep(p));
    // The lambda held a second reference; a count of 1 shows that it was destroyed.
    EXPECT_EQ(1, p.use_count());
    EXPECT_EQ(resFE_INVALID_STATE, pNotes->AddA('a'));
    EXPECT_EQ(resS_OK, pNotes->Add("b")); // Nobody else has it yet.
    EXPECT_TRUE(pNotes->Get() == "b");
    pNotes->Release();
}

} // namespace
