/*
 * Checks files of a board copy against the code that uses them: the default profile must be read
 * and stored with nothing left over, and the message catalog must have a text for the listed
 * configuration messages.
 */
#include "Config/CConfigFileReader.h"
#include "Config/CVornCatalogManager.h"
#include "Config/FrameworkMessages.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(ShippedFiles, ProfileFitsTheModel)
{
    const CBoardCopy board;
    ASSERT_EQ(CMixInitializer::Initialize(g_stMixMib), resS_OK);
    {
        // The model is set up before the reader exists, and the inner block destroys the reader
        // and its objects before Finalize takes the model down.
        CConfigFileReader reader("JX_ProfileFile");
        EXPECT_EQ(reader.Read(board.Read("/vorn/persistent/profile/DefaultSettings/application.mds")), resS_OK);
        EXPECT_EQ(reader.GetUnknownCount(), 0u);
        // Without this, a profile that yields no objects would pass the other checks.
        EXPECT_GT(reader.GetObjects().GetSize(), 0u);
        EXPECT_EQ(StoreObjects(reader.GetObjects()).GetSize(), 0u);
    }
    CMixInitializer::Finalize();
}

TEST(ShippedFiles, CatalogHasTheWordsOfTheConfigurationItself)
{
    const CBoardCopy board;
    for (const SVornMsgInfo& rstMessage :
         {ms_stOK_WRITTEN, ms_stOK_EXECUTED, ms_stERR_FAILED, ms_stERR_SYNTAX, ms_stERR_ARGUMENT_MISSING,
          ms_stERR_RANGE, ms_stERR_EXISTS, ms_stERR_TABLE_FULL, ms_stERR_ROWS_FIXED, ms_stERR_NOT_FOUND,
          ms_stERR_WRITE_FORBIDDEN, ms_stERR_LOCKED, ms_stCONFIG_FILE_BROKEN, ms_stCONFIG_NOT_SAVED})
    {
        const CString strText = CVornCatalogManager::Instance()->GetMessageDisplayText("CP_None", "None", rstMessage,
                                                                                       eSTORAGE_ENTITY_COMPONENTS);
        // A text equal to the message's own key counts as a missing catalog entry.
        EXPECT_FALSE(strText == rstMessage.m_pszKey) << rstMessage.m_pszKey;
    }
}

} // namespace JxTech
