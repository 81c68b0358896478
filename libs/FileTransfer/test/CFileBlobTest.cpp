#include "FileTransfer/CFileBlob.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

namespace JxTech
{

namespace
{

void Fill(CFileBlob& rBlob, std::string_view text)
{
    ASSERT_EQ(resS_OK, rBlob.InitializeForDownload());
    ASSERT_EQ(resS_OK, rBlob.Append(text.data(), text.size() / 2));
    ASSERT_EQ(resS_OK, rBlob.Append(text.data() + text.size() / 2, text.size() - text.size() / 2));
    ASSERT_EQ(resS_OK, rBlob.DownloadComplete());
    ASSERT_EQ(text, std::string_view(reinterpret_cast<const char*>(rBlob.GetFirstIndexPtr()), rBlob.GetSize()));
}

bool HasTemporaryFiles()
{
    return std::ranges::any_of(std::filesystem::directory_iterator(RootedPath("/tmp")), [](const auto& rEntry) {
        return rEntry.path().filename().string().starts_with("CFileBlob");
    });
}

} // namespace

TEST(CFileBlob, StoresItsContentUnderANewOrAnOldName)
{
    const CBoardCopy board;
    for (const char* pszText : {"the first and longer text", "the second"})
    {
        CFileBlob blob;
        Fill(blob, pszText);
        EXPECT_TRUE(HasTemporaryFiles());
        EXPECT_EQ(resS_OK, blob.WriteFile("/tmp/module"));
        EXPECT_EQ(pszText, board.Read("/tmp/module"));
        EXPECT_EQ(0u, blob.GetSize());
        EXPECT_FALSE(HasTemporaryFiles());
    }
    CFileBlob blob;
    Fill(blob, "text");
    EXPECT_EQ(resFE_FAIL, blob.WriteFile("/none/module"));
}

TEST(CFileBlob, TellsThatTheDiskIsFull)
{
    CFileBlob blob;
    ASSERT_EQ(resS_OK, blob.InitializeForDownload("/dev/full"));
    EXPECT_EQ(resFE_FAIL, blob.Append("text", 4));
    EXPECT_EQ(0u, blob.GetSize());
}

} // namespace JxTech
