#include "Kernel/CFile.h"

#include "Cap/CBlob.h"
#include "platform/Root.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>

using namespace JxTech;

namespace
{

// A root folder of its own for each test.
class CFileTest : public testing::Test
{
protected:
    CFileTest()
    {
        char szFolder[] = "/tmp/CFileTest.XXXXXX";
        m_strFolder = mkdtemp(szFolder);
        SetRoot(m_strFolder);
    }
    ~CFileTest() override
    {
        SetRoot("");
        std::filesystem::remove_all(m_strFolder);
    }

    static void WriteFile(const char* pszPath, const char* pszContent)
    {
        CFile file;
        ASSERT_EQ(file.Open(pszPath, CFile::eWRITE_ONLY | CFile::eCREATE | CFile::eTRUNCATE, 0600), resS_OK);
        ASSERT_EQ(file.Write(CBlob(pszContent, strlen(pszContent))), resS_OK);
    }

    static std::string ReadFile(const char* pszPath)
    {
        CFile file;
        CBlob blob;
        EXPECT_EQ(file.Open(pszPath, CFile::eREAD_ONLY, 0600), resS_OK);
        EXPECT_EQ(file.ReadAll(&blob), resS_OK);
        return std::string(blob.View());
    }

    std::string m_strFolder;
};

TEST_F(CFileTest, KeepsWhatIsWrittenBelowTheRoot)
{
    WriteFile("/file", "some text");
    EXPECT_EQ(ReadFile("/file"), "some text");
    EXPECT_EQ(std::filesystem::status(m_strFolder + "/file").permissions(), std::filesystem::perms(0600));
    WriteFile("/file", "less");
    EXPECT_EQ(ReadFile("/file"), "less");
}

TEST_F(CFileTest, RefusesFlagsThatMakeNoSense)
{
    WriteFile("/file", "text");
    struct SCase
    {
        const char* pszPath;
        unsigned uFlags;
        CFile::EMode uMode;
        JxResult res;
    };
    constexpr SCase astCASES[] = {
        {"/file", CFile::eREAD_ONLY, 0600, resS_OK},
        {"/file", CFile::eTRUNCATE, 0600, resS_OK},
        {"/file", 0, 0600, resFE_INVALID_ARGUMENT},
        {"/file", CFile::eREAD_ONLY, 0, resFE_INVALID_ARGUMENT},
        {"/file", CFile::eWRITE_ONLY | CFile::eREAD_ONLY, 0600, resFE_INVALID_ARGUMENT},
        {"/file", CFile::eREAD_ONLY | CFile::eCREATE, 0600, resFE_INVALID_ARGUMENT},
        {"/file", CFile::eREAD_ONLY | CFile::eTRUNCATE, 0600, resFE_INVALID_ARGUMENT},
        {"/file", CFile::eREAD_WRITE | 0x40000, 0600, resS_OK},
        {"/file", CFile::eREAD_WRITE | 0xC0000, 0600, resFE_INVALID_ARGUMENT},
        {"/none", CFile::eREAD_WRITE, 0600, resFE_FAIL},
        {"/none/file", CFile::eREAD_WRITE | CFile::eCREATE, 0600, resFE_FAIL},
        {nullptr, CFile::eREAD_WRITE, 0600, resFE_INVALID_ARGUMENT},
    };
    for (const SCase& rstCase : astCASES)
    {
        CFile file;
        EXPECT_EQ(file.Open(rstCase.pszPath, rstCase.uFlags, rstCase.uMode), rstCase.res) << rstCase.uFlags;
        EXPECT_EQ(file.IsOpen(), rstCase.res == resS_OK);
        if (file.IsOpen())
        {
            EXPECT_EQ(file.Open(rstCase.pszPath, rstCase.uFlags, rstCase.uMode), resFE_INVALID_STATE);
        }
    }
}

TEST_F(CFileTest, ClosedFileDoesNothing)
{
    CFile file;
    CBlob blob;
    CFile::SStat st;
    char c;
    EXPECT_EQ(file.Read(&c, 1), -1);
    EXPECT_EQ(file.Write("x", 1), -1);
    EXPECT_EQ(file.Seek(0, CFile::eSTART), -1);
    EXPECT_EQ(file.ReadAll(&blob), resFE_INVALID_STATE);
    EXPECT_EQ(file.Write(blob), resFE_INVALID_STATE);
    EXPECT_EQ(file.SetSize(0), resFE_INVALID_STATE);
    EXPECT_EQ(file.Stat(&st), resFE_INVALID_STATE);
    EXPECT_EQ(file.Close(), resS_OK);
}

TEST_F(CFileTest, SizeAndPositionFollow)
{
    WriteFile("/file", "0123456789");
    CFile file;
    ASSERT_EQ(file.Open("/file", CFile::eREAD_WRITE, 0600), resS_OK);
    EXPECT_EQ(file.Seek(-2, CFile::eEND), 8);
    EXPECT_EQ(file.SetSize(5), resS_OK);
    EXPECT_EQ(file.Seek(0, CFile::eCURRENT), 5);
    EXPECT_EQ(file.SetSize(7), resS_OK);
    EXPECT_EQ(file.Seek(0, CFile::eCURRENT), 5);
    EXPECT_EQ(file.SetSize(-1), resFE_INVALID_ARGUMENT);

    CFile::SStat st;
    EXPECT_EQ(file.Stat(&st), resS_OK);
    EXPECT_EQ(st.m_uSize, 7u);

    CBlob blob;
    file.Seek(3, CFile::eSTART);
    EXPECT_EQ(file.Read(&blob, 100), resS_OK);
    EXPECT_EQ(blob.View(), std::string_view("34\0\0", 4));
}

TEST_F(CFileTest, ReportsAWriteThatWasCutShort)
{
    signal(SIGXFSZ, SIG_IGN);
    rlimit stFormer;
    getrlimit(RLIMIT_FSIZE, &stFormer);
    const rlimit stFull = {1000, stFormer.rlim_max};
    setrlimit(RLIMIT_FSIZE, &stFull);

    CFile file;
    const std::string strData(1500, 'x');
    EXPECT_EQ(file.Open("/file", CFile::eWRITE_ONLY | CFile::eCREATE, 0600), resS_OK);
    EXPECT_EQ(file.Write(CBlob(strData.data(), strData.size())), resFE_FAIL);

    setrlimit(RLIMIT_FSIZE, &stFormer);
}

TEST_F(CFileTest, RenameNeverReplacesAFile)
{
    WriteFile("/a", "a");
    WriteFile("/b", "b");
    EXPECT_EQ(CFileTools::Rename("/a", "/b"), resFE_FAIL);
    EXPECT_EQ(ReadFile("/a") + ReadFile("/b"), "ab");
    EXPECT_EQ(CFileTools::MakeDirectory("/folder"), resS_OK);
    EXPECT_EQ(CFileTools::MakeDirectory("/folder"), resFE_FAIL);
    EXPECT_TRUE(JxRename("/a", "/folder/a"));
    EXPECT_EQ(ReadFile("/folder/a"), "a");
    EXPECT_TRUE(JxChangeMode("/b", 0400));
    EXPECT_TRUE(JxRemove("/b"));
    EXPECT_FALSE(JxRemove("/b"));
    EXPECT_EQ(CFileTools::Remove(nullptr), resFE_INVALID_ARGUMENT);
}

} // namespace
