/*
 * Checks that an image is read back as it was written, and that ParseImage() refuses damaged text
 * and file names that lead out of their directory.
 */
#include "ConfImages/ConfigImage.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(ConfigImage, IsReadBackWhateverItsNamesHold)
{
    // The length 3 is given because the content begins with a zero byte, where a C string would
    // end. The second file has no content.
    SRestoreData stWritten{"CP_Cert", 7, {}, {{"Host", "a&\"<.pem", CBlob("\0\1x", 3)}, {"Host", "empty", {}}}};
    stWritten.m_blobConfig.Append("<JX_Config_File A=\"1\"><B>&amp;</B></JX_Config_File>");
    CBlob blobImage;
    // The header holds dashes and an end mark of its own, which must not end the XML comment
    // early.
    BeginImage(blobImage, "<!--\r\n# a --- b --> c\r\n-->\r\n", true);
    ASSERT_TRUE(AppendImagePart(blobImage, "Cert", stWritten));
    EndImage(blobImage);

    SConfigImage stImage;
    ASSERT_TRUE(ParseImage(blobImage.View(), stImage)) << blobImage.View();
    const SRestoreData& rstRead = stImage.m_mapParts["Cert"];
    EXPECT_TRUE(stImage.m_bIncludesCertificates);
    EXPECT_EQ(7u, rstRead.m_uComponentVersion);
    // The text comes back with a line break behind its first tag.
    EXPECT_EQ("<JX_Config_File A=\"1\">\n<B>&amp;</B></JX_Config_File>", rstRead.m_blobConfig.View());
    // Two files were written, but the empty one does not come back.
    ASSERT_EQ(1u, rstRead.m_vecExternalFiles.GetSize());
    EXPECT_STREQ("a&\"<.pem", rstRead.m_vecExternalFiles[0]->m_strName.CStr());
    EXPECT_EQ(std::string_view("\0\1x", 3), rstRead.m_vecExternalFiles[0]->m_blobContent.View());
}

TEST(ConfigImage, RefusesWhatIsDamagedOrLeavesTheStore)
{
    const auto file = [](const std::string& rstrType, const std::string& rstrName, const std::string& rstrText) {
        return "<A version='1'><JX_External_File FileType='" + rstrType + "' FileDescription='Host' FileName='" +
               rstrName + "'>" + rstrText + "</JX_External_File></A>";
    };
    // QUJD is Base64 for ABC, and white space within it is allowed. A foreign character or a fifth
    // one without its group of four is not. The content of another file type is not decoded, so it
    // may be anything. Further cases repeat a part, omit its version or leave its tag open.
    const std::pair<std::string, bool> aCASES[] = {
        {file("certificate", "a", "QU\n JD"), true},
        {file("other", "a", "<x/>!"), true},
        {file("certificate", "a", "QU!D"), false},
        {file("certificate", "a", "QUJDR"), false},
        {file("certificate", "../a", "QUJD"), false},
        {"<A version='1'/><A version='1'/>", false},
        {"<A Component_Name='a' version='1' x='1'/>", false},
        {"<A Component_Name='a'><JX_Config_File/></A>", false},
        {"<A version='1'>", false},
    };
    for (const auto& [strContent, bValid] : aCASES)
    {
        // Made anew for each case, so that part A of one is not in the map for the next.
        SConfigImage stImage;
        EXPECT_EQ(bValid, ParseImage("<TollenarConfigImage>" + strContent + "</TollenarConfigImage>", stImage))
            << strContent;
    }
}

} // namespace JxTech
