#include "FileTransfer/CTransferConfiguration.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CTransferConfiguration, ParsesUrls)
{
    struct SCase
    {
        const char* pszUrl;
        JxResult res;
        CTransferConfiguration::EProtocol eProtocol;
        const char* pszHost;
        const char* pszPort;
        const char* pszPath;
        const char* pszFile;
        const char* pszUser;
        const char* pszPassword;
    };
    using C = CTransferConfiguration;
    constexpr SCase astCASES[] = {
        {"ftp://host:2121/dir/sub/x.bin", resS_OK, C::ePROTOCOL_FTP, "host", "2121", "dir/sub", "x.bin", "", ""},
        {"  HTTP://10.0.0.1/a.cfg", resS_OK, C::ePROTOCOL_HTTP, "10.0.0.1", "0", "", "a.cfg", "", ""},
        {"https://[fe80::1%eth0]/a.cfg", resS_OK, C::ePROTOCOL_HTTPS, "[fe80::1%eth0]", "0", "", "a.cfg", "", ""},
        {"tftp://me@host/a", resS_OK, C::ePROTOCOL_TFTP, "host", "0", "", "a", "me", ""},
        {"http://me:a:b@c@host/a", resS_OK, C::ePROTOCOL_HTTP, "host", "0", "", "a", "me", "a:b@c"},
        {"http://me:a/b@host/a", resS_OK, C::ePROTOCOL_HTTP, "host", "0", "", "a", "me", "a/b"},
        {"http://a%3ab:12%2Fss%2525%41@host/a", resS_OK, C::ePROTOCOL_HTTP, "host", "0", "", "a", "a:b", "12/ss%25%41"},
        // The password goes to the host that stands behind the first "@", not to "v2".
        {"http://me:secret@host/rel@v2/a", resS_OK, C::ePROTOCOL_HTTP, "host", "0", "rel@v2", "a", "me", "secret"},
        {"file://Persistent:scripts/a.cfg", resS_OK, C::ePROTOCOL_FILE, "", "0", "Persistent:scripts", "a.cfg", "", ""},
        {"file://a.cfg", resS_OK, C::ePROTOCOL_FILE, "", "0", "", "a.cfg", "", ""},
        {"http://host:/a", resFE_FAIL, C::ePROTOCOL_HTTP, "", "0", "", "", "", ""},
        {"gopher://host/a", resFE_FAIL, C::ePROTOCOL_HTTPS, "host", "0", "", "a", "", ""},
        {"host/a", resFE_FAIL, C::ePROTOCOL_HTTPS, "", "0", "", "", "", ""},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszUrl);
        CTransferConfiguration config;
        config.m_strHost = "former";
        EXPECT_EQ(rstCase.res, config.ParseUrl(rstCase.pszUrl, true));
        EXPECT_EQ(rstCase.eProtocol, config.m_eProtocol);
        if (JxSucceeded(rstCase.res))
        {
            EXPECT_EQ(config.m_strHost, rstCase.pszHost);
            EXPECT_EQ(config.m_strPort, rstCase.pszPort);
            EXPECT_EQ(config.m_strPath, rstCase.pszPath);
            EXPECT_EQ(config.m_strFileName, rstCase.pszFile);
            EXPECT_EQ(config.m_strUserName, rstCase.pszUser);
            EXPECT_EQ(config.m_strPassword, rstCase.pszPassword);
        }
    }
    CTransferConfiguration config;
    EXPECT_EQ(resFE_FAIL, config.ParseUrl("http://[::1]/a", false));
}

TEST(CTransferConfiguration, AnyLoginFitsIntoAUrl)
{
    for (const char* pszLogin : {"12/ss", "a:b@c/d", "%2F%", "file://x"})
    {
        const CString strLogin = CTransferConfiguration::EscapeLogin(pszLogin);
        CTransferConfiguration config;
        EXPECT_EQ(resS_OK, config.ParseUrl("http://" + strLogin + ':' + strLogin + "@host/rel@v2/a", true));
        EXPECT_EQ(config.m_strHost, "host");
        EXPECT_EQ(config.m_strUserName, pszLogin);
        EXPECT_EQ(config.m_strPassword, pszLogin);
    }
}

TEST(CTransferConfiguration, ADownloadHasTheLoginOfWhoOrdersIt)
{
    CTransferConfiguration config;
    EXPECT_EQ(resS_OK, config.SetDownload("ftp://a:b@host/f", "", ""));
    EXPECT_EQ(config.m_strUserName + ':' + config.m_strPassword, "a:b");
    EXPECT_EQ(resS_OK, config.SetDownload("ftp://a:b@host/f", "c", ""));
    EXPECT_EQ(config.m_strUserName + ':' + config.m_strPassword, "c:");
    EXPECT_EQ(resFE_FAIL, config.SetDownload("file://f", "", ""));
}

TEST(CTransferConfiguration, KeepsTheRespondersWhenItIsCleared)
{
    CTransferConfiguration config;
    config.m_vecOcspUrls.Append("http://responder/");
    config.m_strEncryptionKey = "key";
    EXPECT_EQ(resFE_FAIL, config.ParseUrl("", true));
    EXPECT_EQ(config.m_strEncryptionKey, "key");
    EXPECT_EQ(resS_OK, config.ParseUrl("http://host/a", true));
    EXPECT_EQ(config.m_strEncryptionKey, "");
    ASSERT_EQ(1u, config.m_vecOcspUrls.GetSize());
    EXPECT_EQ(*config.m_vecOcspUrls[0], "http://responder/");
}

} // namespace JxTech
