#include "cp_Cwmp/CCwmpDatabase.h"

#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

constexpr char szPATH[] = "/tmp/database.cfg";

class CCwmpDatabaseTest : public testing::Test
{
protected:
    static CCwmpDatabase::SDownload Download(const CString& rstrKey, const CString& rstrUrl = "http://a/b")
    {
        return {{ICwmpClientMgr::eFILE_FIRMWARE, rstrUrl, "me", "a secret of more than one block"}, rstrKey};
    }
    void Write(const std::string& rstrElements, const char* pszVersion = "1") const
    {
        m_board.Write(szPATH, std::string("<JX_Cwmp_Database VersionNumber='") + pszVersion + "'>" + rstrElements +
                                  "</JX_Cwmp_Database>");
    }

    CBoardCopy m_board;
};

} // namespace

TEST_F(CCwmpDatabaseTest, WritesItsFileAndReadsItBack)
{
    CCwmpDatabase written(szPATH);
    written.SetParameterKey("a&\"b\n");
    written.SetProvisioningCode("not UTF-8: \xff");
    written.SetAcsContacted(true, "http://first");
    written.SetAcsContacted(false, "http://second");
    written.SetParameterAttributeOverride("B", 6);
    written.SetParameterAttributeOverride("A", 1);
    written.SetParameterAttributeOverride("A", 4);
    written.SetEndpointUri("Line", "1@x");
    written.AddDownload({{ICwmpClientMgr::eFILE_CONFIGURATION, "u", "", ""}, "plain"});
    EXPECT_EQ(m_board.Read(szPATH), R"(<?xml version="1.0" encoding="US-ASCII" standalone="yes"?>

<JX_Cwmp_Database VersionNumber="1">
<Scalar Name="ParameterKey" Value="a&#38;&#34;b&#10;"/>
<Scalar Name="UpgradesManaged" Value="0"/>
<Scalar Name="ProvisioningCode" Value="not UTF-8: ?"/>
<Scalar Name="AcsContacted" Value="1"/>
<Scalar Name="FirstAcsContactUsingDhcp" Value="1"/>
<Scalar Name="NextRequestId" Value="2"/>
<Scalar Name="AcsUrl" Value="http://second"/>
<Download Key="plain" RequestId="1" Type="1" Url="u" Username="" Password="" Result="0" State="0"/>
<Attribute Name="B" Notification="2"/>
<Endpoint Name="Line" URI="1@x"/>
</JX_Cwmp_Database>
)");

    const CString strLongName = std::string(5000, 'x').c_str();
    written.SetParameterAttributeOverride(strLongName, 1);
    written.AddDownload(Download("firmware"));
    EXPECT_EQ(m_board.Read(szPATH).find("secret"), std::string::npos);
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(RootedPath(szPATH) + ".key").permissions(),
              perms::owner_read | perms::owner_write);

    const CCwmpDatabase read(szPATH);
    EXPECT_STREQ(read.GetParameterKey().CStr(), "a&\"b\n");
    EXPECT_TRUE(read.IsFirstAcsContactUsingDhcp());
    EXPECT_EQ(read.GetParameterAttributeOverride(strLongName), 1);
    EXPECT_STREQ(read.GetEndpointUri("Line").CStr(), "1@x");
    ASSERT_NE(read.GetDownload("firmware"), nullptr);
    EXPECT_STREQ(read.GetDownload("firmware")->m_strPassword.CStr(), "a secret of more than one block");
}

TEST_F(CCwmpDatabaseTest, KeepsWhatStandsBeforeAFaultOfTheStructure)
{
    const std::string strBefore = "<Scalar Value='k' Name='ParameterKey'/>";
    const std::string strBehind = "<Scalar Name='AcsUrl' Value='u'/>";
    const std::pair<const char*, bool> aGoesOn[] = {{"<Scalar Name='Other' Value='1'/><Endpoint Name='x'/>", true},
                                                    {"<Other/>", false},
                                                    {"<Attribute Name='a' Notification='1' More='2'/>", false},
                                                    {"<Download Key='k'/>", false},
                                                    {"<JX_Cwmp_Database VersionNumber='1'/>", false}};
    for (const auto& [pszElement, bGoesOn] : aGoesOn)
    {
        Write(strBefore + pszElement + strBehind);
        const CCwmpDatabase database(szPATH);
        EXPECT_STREQ(database.GetParameterKey().CStr(), "k") << pszElement;
        EXPECT_STREQ(database.GetAcsUrl().CStr(), bGoesOn ? "u" : "") << pszElement;
    }
    Write(strBefore, "2");
    EXPECT_STREQ(CCwmpDatabase(szPATH).GetParameterKey().CStr(), "");
}

TEST_F(CCwmpDatabaseTest, TrustsNoDownloadOfAFileThatIsCutShort)
{
    CCwmpDatabase written(szPATH);
    written.SetAcsContacted(true, "http://acs");
    written.AddDownload(Download("a"));
    const std::string strWhole = m_board.Read(szPATH);
    for (size_t uSize = 0; uSize < strWhole.size() - 1; uSize += 7)
    {
        m_board.Write(szPATH, strWhole.substr(0, uSize));
        const CCwmpDatabase read(szPATH);
        ASSERT_EQ(read.GetDownload("a"), nullptr) << uSize;
        ASSERT_FALSE(read.IsFirstAcsContactUsingDhcp()) << uSize;
    }
    EXPECT_STREQ(CCwmpDatabase(szPATH).GetAcsUrl().CStr(), "http://acs");
}

TEST_F(CCwmpDatabaseTest, QueuesDownloadsUnderKeysAndIdsOfTheirOwn)
{
    Write("<Scalar Name='NextRequestId' Value='65535'/>"
          "<Download Key='old' RequestId='2' Type='0' Url='' Username='' Password='plain' Result='0' State='2'/>");
    CCwmpDatabase database(szPATH);
    EXPECT_STREQ(database.GetDownload("old")->m_strPassword.CStr(), "plain");
    EXPECT_TRUE(database.AddDownload(Download("a")));
    EXPECT_TRUE(database.AddDownload(Download("b")));
    EXPECT_FALSE(database.AddDownload(Download("c"))) << "its id is that of the old one";
    EXPECT_FALSE(database.AddDownload(Download("a")));
    EXPECT_TRUE(database.AddDownload(Download("old")));

    EXPECT_EQ(database.GetNextDownloadIdle()->m_uRequestId, 65535u);
    EXPECT_EQ(database.GetNextDownloadIdle(), nullptr);
    database.SetDownloadResult(65535, ICwmpClientCtrl::eSUCCESS);
    EXPECT_EQ(database.GetNextDownloadIdle()->m_uRequestId, 1u);
    EXPECT_EQ(CCwmpDatabase(szPATH).GetDownloadInProgress()->m_uRequestId, 1u);
}

TEST_F(CCwmpDatabaseTest, NeverWritesMoreThanItCanRead)
{
    CCwmpDatabase database(szPATH);
    const CString strLong = std::string(10'000, 'x').c_str();
    unsigned uCount = 0;
    while (uCount < 100 && database.AddDownload(Download(std::to_string(uCount).c_str(), strLong)))
    {
        ++uCount;
    }
    EXPECT_NE(CCwmpDatabase(szPATH).GetDownload(std::to_string(uCount - 1).c_str()), nullptr);

    database.SetDownloadResult(1, ICwmpClientCtrl::eSUCCESS);
    EXPECT_TRUE(database.AddDownload(Download("n", strLong))) << "a result that nobody fetches gives way";
}

} // namespace JxTech
