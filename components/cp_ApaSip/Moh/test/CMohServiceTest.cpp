#include "Moh/CMohService.h"

#include "Moh/CMp3Player.h"
#include "Moh/CMp3Validator.h"
#include "ServiceBed/CEnginelessTelIf.h"
#include "ServiceBed/CServiceBed.h"
#include "platform/Root.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <fstream>
#include <poll.h>
#include <sstream>
#include <sys/stat.h>

namespace JxTech
{

namespace
{

std::string ReadMusic(const std::string& rstrName)
{
    return (std::ostringstream() << std::ifstream(MUSIC "/" + rstrName, std::ios::binary).rdbuf()).str();
}

// A web server that answers when the test says so.
class CWebServer
{
public:
    CWebServer()
    {
        sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        socklen_t uLength = sizeof address;
        EXPECT_EQ(bind(m_nSocket, reinterpret_cast<sockaddr*>(&address), uLength) | listen(m_nSocket, 4) |
                      getsockname(m_nSocket, reinterpret_cast<sockaddr*>(&address), &uLength),
                  0);
        m_strUrl = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/music.mp3";
    }
    ~CWebServer() { close(m_nSocket); }

    void Serve(const std::string& rstrContent, const std::string& rstrStatus = "200 OK") const
    {
        pollfd request{m_nSocket, POLLIN, 0};
        ASSERT_EQ(poll(&request, 1, uPATIENCE_MS), 1) << "no request";
        const int nClient = accept4(m_nSocket, nullptr, nullptr, SOCK_CLOEXEC);
        std::string strRequest;
        for (char c = 0; !strRequest.ends_with("\r\n\r\n") && read(nClient, &c, 1) == 1;)
        {
            strRequest += c;
        }
        const std::string strAnswer = "HTTP/1.0 " + rstrStatus +
                                      "\r\nContent-Length: " + std::to_string(rstrContent.size()) + "\r\n\r\n" +
                                      rstrContent;
        send(nClient, strAnswer.data(), strAnswer.size(), MSG_NOSIGNAL);
        close(nClient);
    }

    const int m_nSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::string m_strUrl;
};

// How often the mu-law samples of that many milliseconds change their sign; twice a period.
unsigned CountCrossings(const char* pszFifo, unsigned uMs)
{
    constexpr size_t uLEAD_IN = 2000;
    const int nFifo = open(RootedPath(pszFifo).c_str(), O_RDWR | O_CLOEXEC);
    std::string strSamples;
    char cSample = 0;
    for (pollfd readable{nFifo, POLLIN, 0}; strSamples.size() < uLEAD_IN + 8 * uMs &&
                                            poll(&readable, 1, uPATIENCE_MS) == 1 && read(nFifo, &cSample, 1) == 1;)
    {
        strSamples += cSample;
    }
    close(nFifo);
    unsigned uCrossings = 0;
    for (size_t u = uLEAD_IN; u < strSamples.size(); ++u)
    {
        uCrossings += ((strSamples[u] ^ strSamples[u - 1]) & 0x80) != 0;
    }
    return uCrossings;
}

class CMohTest : public testing::Test, protected CServiceBed
{
protected:
    CMohTest()
    {
        mkfifo(RootedPath(CEnginelessTelIf::szFIFO).c_str(), 0600);
        Start("Moh", [](CComponent& rComponent) {
            rComponent.m_pTelIfService = rComponent.Create<CEnginelessTelIf>();
            rComponent.Create<CMohService>();
        });
        Await(
            [] {
                return std::to_string(GetEventDispatcher<CServiceEventDispatcher>().IsServicesInitialStartCompleted());
            },
            "1");
        Restart("Moh"); // The end of the boot is behind it, whichever test comes first.
        Script("Moh.FileUrl=\"" + m_server.m_strUrl + '"');
    }

    std::string Outcome(const char* pszFileStatus)
    {
        AwaitValue("Moh.FileStatus", pszFileStatus);
        return Script("Moh.FileStatus\nMoh.LastTransferStatus");
    }

    const CWebServer m_server;
};

} // namespace

TEST(CMp3Validator, GoesByTheFirstTenHeadersOfAVersion)
{
    const auto repeat = [](unsigned uCount, const char* pszHeader) {
        std::string strFrames;
        for (; uCount > 0; --uCount)
        {
            strFrames += pszHeader + std::string("audio");
        }
        return strFrames;
    };
    constexpr char szFITTING[] = "\xFF\xE3\x28\xC4";
    constexpr char szSTEREO[] = "\xFF\xE3\x28\x04";
    constexpr char sz12KHZ[] = "\xFF\xE3\x24\xC4";
    constexpr char szMPEG1[] = "\xFF\xFB\x98\xC4";
    const std::pair<std::string, bool> aCASES[] = {
        {ReadMusic("440Hz.mp3"), true},
        {ReadMusic("stereo.mp3"), false},
        {"", false},
        {repeat(9, szFITTING), false},
        {repeat(2, szSTEREO) + repeat(2, sz12KHZ) + repeat(6, szFITTING), true},
        {repeat(3, szSTEREO) + repeat(2, sz12KHZ) + repeat(20, szFITTING), false},
        {repeat(9, szMPEG1) + repeat(10, szFITTING), true},
        {repeat(9, szFITTING) + repeat(10, szMPEG1) + szFITTING, false},
        {repeat(9, szFITTING) + std::string(131072, ' ') + szFITTING, false},
    };
    const CBoardCopy board;
    for (const auto& rCase : aCASES)
    {
        board.Write("/tmp/music.mp3", rCase.first);
        EXPECT_EQ(CMp3Validator::Validate8KhzMono("/tmp/music.mp3"), rCase.second) << &rCase - aCASES;
    }
    EXPECT_FALSE(CMp3Validator::Validate8KhzMono("/tmp/missing.mp3"));
}

TEST(CMp3Player, PlaysOnceAndLeavesOtherDecodersAlone)
{
    const CBoardCopy board;
    CMp3Player player("CP_ApaSip", {"/tmp/music.mp3", "/tmp/one", true, 8, 8000, true});
    CMp3Player other("CP_ApaSip", {"/tmp/music.mp3", "/tmp/other", true, 8, 8000, true});
    EXPECT_EQ(player.Play(), CMp3Player::eFILE_NOT_ACCESSIBLE);
    board.Write("/tmp/music.mp3", ReadMusic("440Hz.mp3"));
    EXPECT_EQ(player.Play(), CMp3Player::eFIFO_NOT_ACCESSIBLE);
    EXPECT_EQ(player.Stop(), CMp3Player::eNOT_PLAYING);
    mkfifo(RootedPath("/tmp/one").c_str(), 0600);
    mkfifo(RootedPath("/tmp/other").c_str(), 0600);

    ASSERT_EQ(other.Play(), CMp3Player::eSUCCESS);
    for (int nRound = 0; nRound < 2; ++nRound)
    {
        ASSERT_EQ(player.Play(), CMp3Player::eSUCCESS);
        EXPECT_EQ(player.Play(), CMp3Player::eALREADY_PLAYING);
        EXPECT_EQ(player.Stop(), CMp3Player::eSUCCESS);
        EXPECT_FALSE(player.IsPlaying());
    }
    EXPECT_GT(CountCrossings("/tmp/other", 5000), 3500u); // Longer than the file.
}

TEST_F(CMohTest, PlaysWhatItHasFetchedAndFetchesItAgainAtEachStart)
{
    EXPECT_EQ(Script("Moh.Transfer\nMoh.FileStatus\nMoh.Transfer"), "Downloading CurrentlyDownloading");
    m_server.Serve(ReadMusic("440Hz.mp3"));
    EXPECT_EQ(Outcome("FileReady"), "FileReady Success");
    EXPECT_NEAR(CountCrossings(CEnginelessTelIf::szFIFO, 1000), 880, 4);

    const std::string strDate = Script("Moh.LastTransferDateTime");
    EXPECT_EQ(strDate.size(), sizeof "2000-01-01 00:00:00" - 1);
    Restart("Moh");
    EXPECT_EQ(Script("Moh.FileStatus\nMoh.LastTransferDateTime"), "Downloading " + strDate);
    EXPECT_EQ(m_board.Read("/vorn/persistent/Services/Moh/var/mohPersistentStatus.cfg"),
              "LastTransferDateTime=" + strDate);
}

TEST_F(CMohTest, TellsWhatWasWrongWithAFile)
{
    Script("Moh.Transfer");
    m_server.Serve(ReadMusic("stereo.mp3"));
    EXPECT_EQ(Outcome("InvalidFormat"), "InvalidFormat Success");

    Script("Moh.Transfer");
    m_server.Serve("", "404 Not Found");
    EXPECT_EQ(Outcome("NoFile"), "NoFile Failed");

    Script("Moh.MaxFileSizeKb=1\nMoh.Transfer");
    m_server.Serve(ReadMusic("440Hz.mp3"));
    EXPECT_EQ(Outcome("FileTooLarge"), "FileTooLarge Failed");

    EXPECT_EQ(Script("Moh.CancelTransfer\nMoh.Transfer\nMoh.CancelTransfer"), "NoCurrentDownload");
    EXPECT_EQ(Outcome("NoFile"), "NoFile Failed");
}

TEST_F(CMohTest, EndsADecoderThatFindsNoSoundBehindFittingHeaders)
{
    std::string strHeaders;
    for (int nFrame = 0; nFrame < 12; ++nFrame)
    {
        strHeaders += "\xFF\xE3\x28\xC4"
                      "audio";
    }
    Script("Moh.Transfer");
    m_server.Serve(strHeaders);
    EXPECT_EQ(Outcome("FileReady"), "FileReady Success");
    EXPECT_EQ(Outcome("InvalidFormat"), "InvalidFormat Success");
}

TEST_F(CMohTest, RefusesOtherUrlsWithoutShowingAPassword)
{
    for (const auto& [pszUrl, pszShown] : {std::pair{"https://bob:secret@host/a.mp3", "\"https://host/a.mp3\""},
                                           {"htp://bob:se/c@ret@host/a.mp3", "\"htp://host/a.mp3\""},
                                           {"bob:secret://@host", "\"host\""},
                                           {"file://Persistent:a.mp3", "\"file://Persistent:a.mp3\""}})
    {
        EXPECT_EQ(Script(std::string("Moh.FileUrl=\"") + pszUrl + "\"\nMoh.Transfer\nMoh.LastTransferStatus"),
                  "InvalidUrlSyntax Failed");
        EXPECT_TRUE(m_strLastRefusal.starts_with(pszShown)) << m_strLastRefusal;
    }
    EXPECT_EQ(Script("Moh.FileUrl=\"\"\nMoh.Transfer\nMoh.FileStatus"), "NoFile");
}

} // namespace JxTech
