/*
 * Tests how catalogue texts are found and filled with arguments, and how the finished message
 * reaches syslog. Each test writes a small catalogue for the component CP_Words onto a board copy
 * and asks the catalogue manager for texts from it. The texts hold odd placeholders on purpose:
 * none may be filled from an argument that is not there, and none inside an argument may be filled
 * at all.
 */
#include "Config/CVornCatalogManager.h"
#include "NlmCore/NlmCoreSyslog.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace JxTech
{

class CVornCatalogManagerTest : public testing::Test
{
protected:
    void SetUp() override
    {
        std::filesystem::create_directories(RootedPath("/vorn/persistent/Components/CP_Words/bin"));
        // The sections hold a display name, messages by key and texts by number. One line ends
        // with a carriage return, which must not show up in the text.
        m_board.Write("/vorn/persistent/Components/CP_Words/bin/Words.cat",
                      "# Comment = no\n[Names]\nWords = Words & more\n[Messages]\nTwo = %s has %d%%, %x\r\n"
                      "Bad = %s %s %n\nLines = a\\nb\n[Texts]\n5 = five = 5\n");
    }
    static std::string Text(const char* pszKey, CVornMsgArguments arguments)
    {
        CVornCatalogManager& rManager = *CVornCatalogManager::Instance();
        return rManager
            .GetMessageDisplayText("CP_Words", "Words", {pszKey, 1, eSEV_INFO}, eSTORAGE_ENTITY_COMPONENTS, arguments)
            .CStr();
    }

    CBoardCopy m_board;
};

TEST_F(CVornCatalogManagerTest, PutsArgumentsWhereTheTextWantsThem)
{
    // The "%s" that comes with the argument stays as it is, "%d%%" becomes "50%", and "%x" stays
    // because no argument is left for it.
    EXPECT_EQ(Text("Two", {"A%s", 50}), "A%s has 50%, %x");
    EXPECT_EQ(Text("Bad", {"one"}), "one %s %n") << "A text never asks for more than there is";
    EXPECT_EQ(Text("Lines", {}), "a\nb");
    // A key without a text is shown itself, and further down a number or an object name likewise.
    EXPECT_EQ(Text("Missing", {1}), "Missing");
    CVornCatalogManager& rManager = *CVornCatalogManager::Instance();
    // Only the first "=" ends the key, so the text may hold another one.
    EXPECT_STREQ(rManager.GetUiDisplayText("CP_Words", "Words", 5, eSTORAGE_ENTITY_COMPONENTS).CStr(), "five = 5");
    EXPECT_STREQ(rManager.GetUiDisplayText("CP_Words", "Words", 6, eSTORAGE_ENTITY_COMPONENTS).CStr(), "6");
    EXPECT_STREQ(rManager.GetConfigObjDisplayName("CP_None", "None", "Object", eSTORAGE_ENTITY_COMPONENTS).CStr(),
                 "Object");
}

TEST_F(CVornCatalogManagerTest, SendsMessagesToSyslog)
{
    std::string strLine;
    // The handler keeps only the latest line, so each check sees the message just sent.
    NlmCoreRegisterSyslogHanlder(
        [](void* pOpaque, std::string_view line) { *static_cast<std::string*>(pOpaque) = line; }, &strLine);
    VornSendMessage("CP_Words", eSTORAGE_ENTITY_COMPONENTS, 7, "Words", {"Two", 110, eSEV_ERROR}, {"%n", 1u});
    // 7 is the service's number and 110 the message's; "Words & more" comes from the section of
    // names.
    EXPECT_NE(strLine.find("7-Words & more: 110-%n has 1%, %x"), std::string::npos) << strLine;
    VornSendMessage("CP_Words", eSTORAGE_ENTITY_COMPONENTS, 7, "Words", {"Two", 110, eSEV_ERROR},
                    {CString(std::string(5000, 'x')), 1u});
    // Of 5000 characters 900 are left, and the rest of the message falls away behind them.
    EXPECT_TRUE(strLine.ends_with("110-" + std::string(900, 'x'))) << "A long argument hides no message: " << strLine;
    // strLine is a local variable, so the handler must go before the test ends.
    NlmCoreRegisterSyslogHanlder(nullptr, nullptr);
}

} // namespace JxTech
