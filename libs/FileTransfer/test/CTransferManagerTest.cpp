#include "FileTransfer/CTransferManager.h"

#include "Csb/VornStorage.h"
#include "Events/IFileSystemEvents.h"
#include "FileTransfer/ITransferCallback.h"
#include "FileTransfer/test/CTestServers.h"
#include "Pki/test/CTestAuthority.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <filesystem>
#include <fstream>
#include <map>

namespace JxTech
{

namespace
{

using M = CTransferManager;
using C = CTransferConfiguration;

// A service with a transfer manager: the test is its thread.
class CRequester : private ITransferCallback, private IFileSystemEvents
{
public:
    CRequester()
    {
        m_thread.Run([this] {
            m_ctrl.Publish("Requester", this, m_thread.GetThread());
            GetEventDispatcher<CFileSystemEventDispatcher>().RegisterListener(this, m_thread.GetThread());
        });
    }
    ~CRequester()
    {
        m_thread.Run([this] {
            GetEventDispatcher<CFileSystemEventDispatcher>().UnregisterListener(this);
            m_ctrl.Withdraw();
        });
    }

    // Ends with the error of the transfer.
    M::ETransferManagerError Download(const C& rConfig, CBlob& rblobContent)
    {
        const uint32_t uTransfer = m_manager.StartDownload(rConfig);
        if (uTransfer != 0 && WaitFor(uTransfer))
        {
            m_manager.GetDownloadedContent(uTransfer, rblobContent);
        }
        return m_manager.GetLastTransferError();
    }
    M::ETransferManagerError Download(const CString& rstrUrl)
    {
        CBlob blobContent;
        return Download(Parse(rstrUrl), blobContent);
    }
    M::ETransferManagerError Upload(const C& rConfig, const CBlob& rblobContent)
    {
        const uint32_t uTransfer = m_manager.StartUpload(rConfig, rblobContent);
        if (uTransfer != 0)
        {
            WaitFor(uTransfer);
        }
        return m_manager.GetLastTransferError();
    }

    bool WaitFor(uint32_t uTransfer)
    {
        EXPECT_TRUE(m_semCompleted.Wait(uPATIENCE_MS));
        bool bSuccess = false;
        m_thread.Run([&] {
            EXPECT_EQ(1u, m_mapCompleted.count(uTransfer));
            bSuccess = m_mapCompleted[uTransfer];
        });
        return bSuccess;
    }

    std::string GetAddedFiles()
    {
        std::string files;
        m_thread.Run([&] { files = m_addedFiles; });
        return files;
    }
    CVector<EOcspStatus> TakeOcspStatuses()
    {
        CVector<EOcspStatus> vecStatuses;
        m_thread.Run([&] { vecStatuses = std::move(m_vecStatuses); });
        return vecStatuses;
    }

    static C Parse(const CString& rstrUrl)
    {
        C config;
        EXPECT_EQ(resS_OK, config.ParseUrl(rstrUrl, true)) << rstrUrl.CStr();
        return config;
    }

    CTransferManager m_manager{"Requester"};

private:
    void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) override
    {
        m_mapCompleted[uTransfer] = bSuccess;
        m_semCompleted.Signal();
    }
    void NotifyOcspStatusA(const CString&, const CString&, const CString&, EOcspStatus eStatus) override
    {
        m_vecStatuses.Append(eStatus);
    }
    void EvFileAddedA(const CString& rstrFile) override { m_addedFiles += std::string(rstrFile.View()) + ' '; }

    CRunner m_thread;
    CVornPublishedCtrl<CTransferCallbackCtrlSerializer> m_ctrl;
    CSemaphore m_semCompleted{0, 1000};
    std::map<uint32_t, bool> m_mapCompleted;
    CVector<EOcspStatus> m_vecStatuses;
    std::string m_addedFiles;
};

CBlob MakeContent(unsigned uSize)
{
    std::string content;
    for (unsigned u = 0; content.size() < uSize; ++u)
    {
        content += std::to_string(u) + '\n';
    }
    return CBlob(content.data(), uSize);
}

class CTransferManagerTest : public testing::Test
{
protected:
    static void SetUpTestSuite() { setenv("all_proxy", "http://127.0.0.1:1", 1); } // The unit asks no proxy.
    CTransferManagerTest() { InitializeVornStorage(true, false); }

    const CBoardCopy m_board;
    const COpenSslTool m_folder;
    CRequester m_requester;
};

} // namespace

TEST_F(CTransferManagerTest, MovesFilesOverEveryProtocol)
{
    const CTestServers servers(m_folder.GetPath());
    const CString strFromRoot = servers.Ftp((m_folder.GetPath() + "/a b.cfg").c_str());
    // The last block of TFTP is empty.
    for (const unsigned uSize : {0u, 1u, 512'000u})
    {
        const CBlob blobContent = MakeContent(uSize);
        m_folder.Write("a b.cfg", blobContent);
        for (const CString& rstrUrl :
             {servers.Http("a b.cfg"), servers.Ftp("a b.cfg"), strFromRoot, servers.Tftp("a b.cfg")})
        {
            SCOPED_TRACE(rstrUrl.CStr());
            CBlob blobRead;
            EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(CRequester::Parse(rstrUrl), blobRead));
            EXPECT_EQ(blobContent, blobRead);
        }
        for (const CString& rstrUrl : {servers.Ftp("up#1.cfg"), servers.Tftp("up#1.cfg")})
        {
            SCOPED_TRACE(rstrUrl.CStr());
            m_folder.Write("up#1.cfg", CBlob("old", 3));
            EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Upload(CRequester::Parse(rstrUrl), blobContent));
            EXPECT_EQ(blobContent, m_folder.Read("up#1.cfg"));
        }
    }
    EXPECT_EQ(M::eTM_INVALID_CONFIGURATION, m_requester.Upload(CRequester::Parse(servers.Http("a")), MakeContent(1)));
}

TEST_F(CTransferManagerTest, KeepsUsersFilesInTheirStore)
{
    const CBlob blobContent = MakeContent(1000);
    for (const char* pszUrl :
         {"file://Persistent:scripts/a%.cfg", "file://volatile:logs/a?.cfg", "file://Persistent:b.cfg"})
    {
        SCOPED_TRACE(pszUrl);
        const C config = CRequester::Parse(pszUrl);
        const EVornStorageType eType =
            config.m_strPath.View().starts_with("vol") ? eSTORAGE_TYPE_VOLATILE : eSTORAGE_TYPE_PERSISTENT;
        VornMakeRepositoryDir(eType, eSTORAGE_CLASS_USER, eSTORAGE_ENTITY_USER, "admin");
        for (const char* pszFolder : {"scripts", "logs"})
        {
            std::filesystem::create_directories(RootedPath(
                VornGetRepositoryPath(eType, eSTORAGE_CLASS_USER, eSTORAGE_ENTITY_USER, "admin", pszFolder)));
        }
        CBlob blobRead;
        EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Upload(config, blobContent));
        EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(config, blobRead));
        EXPECT_EQ(blobContent, blobRead);
    }
    EXPECT_EQ("scripts/a%.cfg b.cfg ", m_requester.GetAddedFiles());

    // Any other name may be another file, and has all the room that the file system gives it.
    const CString strLongest("file://" + std::string(255, 'x'));
    for (const CString& rstrUrl : {CString("file://b.cfg.new"), strLongest, CString("file://b.cfg")})
    {
        EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Upload(CRequester::Parse(rstrUrl), blobContent)) << rstrUrl.CStr();
    }
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download("file://b.cfg.new"));

    // One that cannot be written leaves the old file.
    std::filesystem::create_directories(RootedPath("/vorn/persistent/Services/Requester/var/upload"));
    CBlob blobOld;
    EXPECT_EQ(M::eTM_INTERNAL_ERROR, m_requester.Upload(CRequester::Parse("file://b.cfg"), MakeContent(5)));
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(CRequester::Parse("file://b.cfg"), blobOld));
    EXPECT_EQ(blobContent, blobOld);

    for (const char* pszUrl : {"file://../../../x", "file://%2e%2e/%2E%2e/x", "file://Volatile:../x", "file://a/b%00c"})
    {
        EXPECT_EQ(M::eTM_ILLEGAL_FILE_PATH, m_requester.Upload(CRequester::Parse(pszUrl), blobContent)) << pszUrl;
        EXPECT_EQ(M::eTM_ILLEGAL_FILE_PATH, m_requester.Download(pszUrl)) << pszUrl;
    }
    for (const char* pszUrl : {"file://none.cfg", "file://scripts", "file:///x"})
    {
        EXPECT_EQ(M::eTM_FILE_NOT_FOUND, m_requester.Download(pszUrl)) << pszUrl;
    }
}

TEST_F(CTransferManagerTest, TellsWhyATransferFailed)
{
    const CTestServers servers(m_folder.GetPath());
    std::filesystem::create_directory(m_folder.GetPath() + "/private");
    m_folder.Write("private/a", MakeContent(100));
    // Too long for a name: nobody is asked.
    const CString strNoName(("http://" + std::string(64, 'x') + "/a").c_str());
    const struct
    {
        CString strUrl;
        M::ETransferManagerError eError;
    } astCASES[] = {
        {servers.Http("none"), M::eTM_FILE_NOT_FOUND},
        {servers.Ftp("none"), M::eTM_FILE_NOT_FOUND},
        {servers.Tftp("none"), M::eTM_FILE_NOT_FOUND},
        {servers.Http("private/a"), M::eTM_AUTH_FAILED},
        {servers.Http("private/a", "user:wrong@"), M::eTM_AUTH_FAILED},
        {servers.Ftp("private/a", "user:wrong@"), M::eTM_AUTH_FAILED},
        {servers.Http("private/a", "user:secret@"), M::eTM_NO_ERROR},
        {servers.Http("broken"), M::eTM_COULDNT_CONNECT},
        {servers.Http("cut"), M::eTM_COULDNT_CONNECT},
        {servers.Ftp("closed/a"), M::eTM_COULDNT_CONNECT},
        {servers.Http("private"), M::eTM_COULDNT_CONNECT}, // Redirected.
        {CString("http") + CString(servers.Ftp("a", "").View().substr(3)), M::eTM_COULDNT_CONNECT},
        {servers.Tftp("broken"), M::eTM_COULDNT_CONNECT},
        {"http://127.0.0.1:65536/a", M::eTM_INVALID_CONFIGURATION},
        {"http://127.0.0.1:1/a", M::eTM_HOST_OR_PORT_UNREACHABLE},
        {"http://[::1]:1/a", M::eTM_HOST_OR_PORT_UNREACHABLE},
        {strNoName, M::eTM_COULDNT_RESOLVE_HOST},
    };
    for (const auto& [strUrl, eError] : astCASES)
    {
        EXPECT_EQ(eError, m_requester.Download(strUrl)) << strUrl.CStr();
    }

    CBlob blobRead;
    C silent = CRequester::Parse(servers.Http("silent"));
    silent.m_uMaxSilenceS = 1;
    EXPECT_EQ(M::eTM_TIMEOUT, m_requester.Download(silent, blobRead));

    C config = CRequester::Parse(servers.Ftp("private/a"));
    config.m_uMaxFileSize = 99;
    EXPECT_EQ(M::eTM_FILE_TOO_LARGE, m_requester.Download(config, blobRead));
    config.m_uMaxFileSize = 100;
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(config, blobRead));
    EXPECT_EQ(100u, blobRead.GetSize());
}

TEST_F(CTransferManagerTest, DoesNotFloodAServerThatClosesEachConnectionOfALogin)
{
    const CTestServers servers(m_folder.GetPath());
    EXPECT_EQ(M::eTM_AUTH_FAILED, m_requester.Download(servers.Http("ntlm/a", "user:secret@")));
    EXPECT_LE(m_folder.Read("requests").GetSize(), 10 * sizeof "ntlm/a");
}

TEST_F(CTransferManagerTest, EnciphersWhatLeavesTheUnit)
{
    const CTestServers servers(m_folder.GetPath());
    const CBlob blobContent = MakeContent(1000);
    C config = CRequester::Parse(servers.Ftp("secret"));
    config.m_eEncryptionAlgo = C::eENCRYPTION_BLOWFISH_CBC;
    EXPECT_EQ(M::eTM_MISSING_CRYPTO_PASSWORD, m_requester.Upload(config, blobContent));
    config.m_strEncryptionKey = "key";
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Upload(config, blobContent));
    EXPECT_EQ(1 + 1000 + 8u, m_folder.Read("secret").GetSize());

    CBlob blobRead;
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(config, blobRead));
    EXPECT_EQ(blobContent, blobRead);
    config.m_strEncryptionKey = "another";
    EXPECT_EQ(M::eTM_DECRYPTION_FAILED, m_requester.Download(config, blobRead));
}

TEST_F(CTransferManagerTest, HandsOverAFileOnce)
{
    const CTestServers servers(m_folder.GetPath());
    m_folder.Write("a", MakeContent(1000));
    const C config = CRequester::Parse(servers.Http("a"));

    const uint32_t uTransfer = m_requester.m_manager.StartDownload(config);
    ASSERT_TRUE(m_requester.WaitFor(uTransfer));
    const std::unique_ptr<CFileBlob> spFile = m_requester.m_manager.GetDownloadedFile(uTransfer);
    ASSERT_NE(nullptr, spFile);
    EXPECT_EQ(MakeContent(1000), CBlob(spFile->GetFirstIndexPtr(), spFile->GetSize()));
    EXPECT_EQ(nullptr, m_requester.m_manager.GetDownloadedFile(uTransfer));
    EXPECT_EQ(M::eTM_INTERNAL_ERROR, m_requester.m_manager.GetLastTransferError());

    const uint32_t uIntoFile = m_requester.m_manager.StartDownload(config, "/tmp/moh");
    ASSERT_TRUE(m_requester.WaitFor(uIntoFile));
    EXPECT_EQ(MakeContent(1000).View(), m_board.Read("/tmp/moh"));
    EXPECT_EQ(nullptr, m_requester.m_manager.GetDownloadedFile(uIntoFile));
}

TEST_F(CTransferManagerTest, CancelsOneTransferAndServesTheOthers)
{
    const CTestServers servers(m_folder.GetPath());
    m_folder.Write("a", MakeContent(1000));
    const uint32_t uSilent = m_requester.m_manager.StartDownload(CRequester::Parse(servers.Http("silent")));
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(servers.Http("a")));

    m_requester.m_manager.CancelTransfer(uSilent);
    EXPECT_EQ(M::eTM_CANCELLED, m_requester.m_manager.GetLastTransferError());
    EXPECT_FALSE(m_requester.WaitFor(uSilent));

    // One that waits to be collected has told its end already.
    const uint32_t uFinished = m_requester.m_manager.StartDownload(CRequester::Parse(servers.Http("a")));
    ASSERT_TRUE(m_requester.WaitFor(uFinished));
    m_requester.m_manager.CancelTransfer(uFinished);
    EXPECT_EQ(nullptr, m_requester.m_manager.GetDownloadedFile(uFinished));
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(servers.Http("a")));

    m_requester.m_manager.StartDownload(CRequester::Parse(servers.Http("silent"))); // Still runs at the end.
}

TEST_F(CTransferManagerTest, TrustsOnlyTheConfiguredAuthorities)
{
    const CTestAuthority authority("-algorithm EC -pkeyopt ec_paramgen_curve:P-256", "-sha256",
                                   "subjectAltName=IP:127.0.0.1");
    authority.Write("a", MakeContent(1000));
    const CTestServers servers(authority.GetPath());

    C config = CRequester::Parse(servers.Https("a"));
    CBlob blobRead;
    EXPECT_EQ(M::eTM_UNTRUSTED_CERTIFICATE, m_requester.Download(config, blobRead));
    config.m_vecCertificates.Append(authority.Get("root"));
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(config, blobRead));
    EXPECT_EQ(MakeContent(1000), blobRead);
    config.m_strHost = "localhost";
    EXPECT_EQ(M::eTM_CERTIFICATE_HOSTNAME_ERROR, m_requester.Download(config, blobRead));
    config.m_vecCertificates.EraseAll();
    EXPECT_EQ(M::eTM_UNTRUSTED_CERTIFICATE, m_requester.Download(config, blobRead));
    config.m_eCertificateValidation = C::eVALIDATION_NONE;
    EXPECT_EQ(M::eTM_NO_ERROR, m_requester.Download(config, blobRead));
}

TEST_F(CTransferManagerTest, SendsNothingToAServerWhoseCertificateWasRevoked)
{
    const CTestAuthority authority("-algorithm EC -pkeyopt ec_paramgen_curve:P-256", "-sha256",
                                   "subjectAltName=IP:127.0.0.1");
    authority.Write("a", MakeContent(1000));
    // The root issues the server's certificate itself, and answers for it.
    ASSERT_TRUE(authority.Run("cp root intermediate && cp root.key intermediate.key && "
                              "openssl x509 -in root -signkey root.key -days 60 -out renewed"));
    ASSERT_TRUE(authority.Issue("server", "intermediate", "/CN=server", "server.ext", "-sha256"));
    const struct
    {
        const char* pszEntry;
        C::EOcspMode eMode;
        M::ETransferManagerError eError;
        ITransferCallback::EOcspStatus eStatus;
    } astCASES[] = {
        {"V\\t491231235959Z\\t", C::eOCSP_MANDATORY, M::eTM_NO_ERROR, ITransferCallback::eOCSP_STATUS_GOOD},
        {"R\\t491231235959Z\\t250101000000Z", C::eOCSP_OPTIONAL, M::eTM_UNTRUSTED_CERTIFICATE,
         ITransferCallback::eOCSP_STATUS_REVOKED},
        {nullptr, C::eOCSP_OPTIONAL, M::eTM_NO_ERROR, ITransferCallback::eOCSP_STATUS_UNKNOWN},
        {nullptr, C::eOCSP_MANDATORY, M::eTM_UNTRUSTED_CERTIFICATE, ITransferCallback::eOCSP_STATUS_UNKNOWN},
    };
    for (const auto& rstCase : astCASES)
    {
        SCOPED_TRACE(testing::Message() << rstCase.eMode << ' ' << rstCase.eStatus);
        const std::string entry =
            rstCase.pszEntry == nullptr
                ? ""
                : rstCase.pszEntry +
                      std::string("\\t$(openssl x509 -in server -noout -serial | cut -d= -f2)\\tunknown\\t/CN=x\\n");
        ASSERT_TRUE(authority.Run("rm -f requests; printf \"" + entry + "\" >index"));
        const CTestServers servers(authority.GetPath());

        C config = CRequester::Parse(servers.Https("a"));
        config.m_vecCertificates = {authority.Get("root"), authority.Get("renewed")};
        config.m_vecOcspUrls = {servers.Ocsp(), servers.Ocsp()};
        config.m_eOcspMode = rstCase.eMode;
        CBlob blobRead;
        EXPECT_EQ(rstCase.eError, m_requester.Download(config, blobRead));
        EXPECT_EQ(rstCase.eError == M::eTM_NO_ERROR, std::filesystem::exists(authority.GetPath() + "/requests"));
        const CVector<ITransferCallback::EOcspStatus> vecStatuses = m_requester.TakeOcspStatuses();
        ASSERT_EQ(1u, vecStatuses.GetSize());
        EXPECT_EQ(rstCase.eStatus, *vecStatuses[0]);
    }
}

} // namespace JxTech
