#include "cp_Cwmp/CCwmpDimarkClient.h"

#include "Csb/VornStorage.h"
#include "ECom/CEComPtr.h"
#include "cp_Cwmp/CCwmpComponent.h"
#include "cp_Cwmp/CwmpBase.h"
#include "cp_Cwmp/CwmpRecords.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <condition_variable>
#include <deque>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

using namespace std::string_literals;
using enum ICwmpClientCtrl::ECommandResult;

const std::string VOLATILE = "/vorn/volatile/Services/Cwmp/var/";
const std::string PERSISTENT = "/vorn/persistent/Services/Cwmp/var/";
constexpr char szPROGRAM[] = "/vorn/persistent/Components/CP_Cwmp/bin/dimclient";

// Keeps what it hears as texts. A parameter's value is its name, twice.
class CRecordingMgr final : public ICwmpClientMgr
{
public:
    std::string Next(uint64_t uWaitMs = uPATIENCE_MS)
    {
        std::unique_lock lock(m_mutex);
        if (!m_changed.wait_for(lock, std::chrono::milliseconds(uWaitMs), [&] { return !m_heard.empty(); }))
        {
            return "";
        }
        const std::string strNext = m_heard.front();
        m_heard.pop_front();
        return strNext;
    }

private:
    void Hear(const CString& rstrWhat)
    {
        const std::lock_guard lock(m_mutex);
        m_heard.push_back(rstrWhat.CStr());
        m_changed.notify_all();
    }

    void EvClientStartedA(JxResult res) override { Hear(JxSucceeded(res) ? "started" : "not started"); }
    void EvClientStoppedA() override { Hear("stopped"); }
    void EvClientDeadA() override { Hear("dead"); }
    void EvClientErrorA() override { Hear("error"); }
    void EvAcsSessionStatusA(bool bFailed, const CString& rstrUrl) override { Hear((bFailed ? "no " : "") + rstrUrl); }
    ECommandResult GetParameterValueS(const CString& rstrName, SParameterValue& rstValue) override
    {
        rstValue.m_strValue = rstrName + rstrName;
        return eSUCCESS;
    }
    ECommandResult SetParameterValueS(const CString& rstrName, const SParameterValue& rst) override
    {
        Hear(rstrName + '=' + (rst.IsText() ? rst.m_strValue : CString(std::to_string(rst.m_uValue))));
        return eINVALID_PARAMETER_VALUE;
    }
    ECommandResult SetParameterAttributesS(const CString& rstrName, uint8_t uNotification) override
    {
        Hear(rstrName + ':' + char('0' + uNotification));
        return eSUCCESS;
    }
    CString GetConnectionRequestAddressS() override { return "1.2"; }
    void EvRebootRequestedA() override { Hear("reboot"); }
    void EvDownloadRequestedA(const CString& rstrKey, const SDownloadRequest& rst) override
    {
        Hear(rstrKey + char('0' + rst.m_eType) + rst.m_strUrl + rst.m_strUsername + rst.m_strPassword);
    }
    STransferStatus GetTransferStatusS(const CString&) override { return {eTRANSFER_COMPLETE, eDOWNLOAD_FAILURE}; }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<std::string> m_heard;
};

std::string Record(char cType, const std::string& rstrBody = {})
{
    const size_t uSize = rstrBody.size() + 4;
    return std::string{char(uSize >> 8), char(uSize), cType, 77} + rstrBody;
}

struct SExchange
{
    std::string m_strRequest;
    std::string m_strResponse;
    std::string m_strHeard = {};
};
const std::string INTERNAL = "\x23\x2a"; // 9002
const std::string DOWNLOAD = "\0\0\0\10\0\2\0\4\0\6k\0u\0n\0p\0"s;
const SExchange astEXCHANGES[] = {
    {Record(1, "\0\1xab\0"s), Record(2, "\0\0\6\0\0abab\0"s)},
    {Record(1, "\0\0\0"s), Record(2, INTERNAL + "\6\0\0"s)},
    {Record(1, "\0\0unended"s), Record(2, INTERNAL + "\6\0\0"s)},
    {Record(1, "\xff\xffz\0"s), Record(2, INTERNAL + "\6\0\0"s)},
    {Record(1, "\0\0"s + std::string(1020, 'x') + '\0'), Record(2, INTERNAL + "\6\0\0"s)},
    {Record(3, "\13\0\0\0\2n\0v\0"s), Record(4, "\x23\x2f"), "n=v"},
    {Record(3, "\22\0\0\0\2n\0\0\0\1\1"s), Record(4, "\x23\x2f"), "n=257"},
    {Record(3, "\11\0\0\0\2n\0\0\0\1"s), Record(4, INTERNAL)},
    {Record(3, "\10\0\0\0\2n\0\0\0\0\1"s), Record(4, INTERNAL)},
    {Record(3), Record(4, INTERNAL)},
    {Record(7, DOWNLOAD + "3 VENDOR configuration file\0"s), Record(8, "\0\0"s), "k1unp"},
    {Record(7, DOWNLOAD + "1 Firmware Upgrade Image\0"s), Record(8, "\0\0"s), "k0unp"},
    {Record(7, DOWNLOAD + "2 Web Content\0"s), Record(8, "\x23\x32")},
    {Record(7, DOWNLOAD + "1 Firmware Upgrade Image"), Record(8, INTERNAL)},
    {Record(9, "\0\0k\0"s), Record(10, "\1\x23\x32")},
    {Record(9, "\0\0k"s), Record(10, "\2" + INTERNAL)},
    {Record(11, "\1\0\0acs\0"s), Record(12), "acs"},
    {Record(11, "\2\0\0acs\0"s), Record(12), "no acs"},
    {Record(17, "\1"), Record(18), "error"},
    {Record(17, "\2"), Record(18)},
    {Record(19, "\1\2\0\0n\0"s), Record(20, "\0\0"s), "n:2"},
    {Record(21), Record(22, "\0\0"s + "1.2" + '\0')},
    {Record(13), ""},
};

// The FIFOs without a thread, and the daemon's end of them.
class CCwmpFifosTest : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_TRUE(m_fifos.Open("/tmp/"));
        m_nRequests = open(RootedPath("/tmp/event.request.fifo").c_str(), O_WRONLY);
    }
    void TearDown() override { close(m_nRequests); }

    // Answers all the responses.
    std::string Send(std::string_view bytes)
    {
        EXPECT_EQ(write(m_nRequests, bytes.data(), bytes.size()), ssize_t(bytes.size()));
        std::string strResponses;
        for (size_t uLeft = bytes.size() / CwmpRecords::uMAX_SIZE + 1; uLeft > 0; --uLeft)
        {
            m_fifos.Receive();
            for (CBlob blob; !(blob = m_fifos.TakeRequest()).IsEmpty();)
            {
                strResponses += CwmpRecords::Answer(blob, m_mgr).View();
            }
        }
        return strResponses;
    }

    CBoardCopy m_board;
    CCwmpFifos m_fifos;
    CRecordingMgr m_mgr;
    int m_nRequests = -1;
};

class CCwmpDimarkClientTest : public testing::Test
{
protected:
    void SetUp() override
    {
        InitializeVornStorage(true, false);
        m_board.CopyDaemons();
        g_stCwmpTimes = {.m_uSupervisionMs = 20, .m_uQuitMs = 10 * uPATIENCE_MS, .m_uAfterStopMs = 1};
        CCwmpInitializer::Initialize();
    }
    void TearDown() override
    {
        m_spClient.Reset();
        CCwmpInitializer::Finalize();
        g_stCwmpTimes = {};
    }

    std::string Start()
    {
        m_spClient.Reset();
        m_stStart.m_spMgr = m_spMgr = std::make_shared<CRecordingMgr>();
        EXPECT_EQ(m_spClient.CreateInstance(CLSID_CCwmpDimarkClient), resS_OK);
        m_spClient->StartA(m_stStart);
        return m_spMgr->Next();
    }
    void PlayDaemon(const char* pszScript) const { m_board.PlayProgram(szPROGRAM, pszScript); }
    static bool Exists(const std::string& rstrPath) { return std::filesystem::exists(RootedPath(rstrPath)); }

    CBoardCopy m_board;
    ICwmpClientCtrl::SStart m_stStart;
    std::shared_ptr<CRecordingMgr> m_spMgr;
    CEComPtr<ICwmpClientCtrl> m_spClient;
};

} // namespace

TEST_F(CCwmpFifosTest, AnswersEachRequest)
{
    for (const SExchange& rst : astEXCHANGES)
    {
        SCOPED_TRACE(&rst - astEXCHANGES);
        EXPECT_EQ(Send(rst.m_strRequest), rst.m_strResponse);
        EXPECT_EQ(m_mgr.Next(0), rst.m_strHeard);
    }
}

TEST_F(CCwmpFifosTest, FindsTheRecordsHoweverTheyArrive)
{
    const std::string& rstrRequest = astEXCHANGES[0].m_strRequest;
    const std::string& rstrResponse = astEXCHANGES[0].m_strResponse;
    EXPECT_EQ(Send(rstrRequest.substr(0, 1)), "");
    EXPECT_EQ(Send(rstrRequest.substr(1) + rstrRequest + rstrRequest.substr(0, 5)), rstrResponse + rstrResponse);
    EXPECT_EQ(Send(rstrRequest.substr(5)), rstrResponse);
    for (const std::string& rstrNonsense : {"\0\3\1\0"s, Record(1, std::string(2045, 'x')), std::string(9000, 'x')})
    {
        EXPECT_EQ(Send(rstrNonsense), "");
        EXPECT_EQ(Send(rstrRequest), rstrResponse);
    }
}

TEST_F(CCwmpFifosTest, OutlastsMutatedRecords)
{
    std::minstd_rand random;
    for (unsigned u = 0; u < 100'000; ++u)
    {
        std::string strRecord = astEXCHANGES[random() % std::size(astEXCHANGES)].m_strRequest;
        for (unsigned uChanges = 1 + random() % 3; uChanges > 0; --uChanges)
        {
            strRecord[random() % std::min<size_t>(strRecord.size(), 40)] = char(random() >> random() % 32);
        }
        Send(strRecord);
    }
    // These end a record that is under way, and begin no other.
    Send(std::string(2 * CwmpRecords::uMAX_SIZE, '\xff'));
    Send("\xff\xff");
    EXPECT_EQ(Send(astEXCHANGES[0].m_strRequest), astEXCHANGES[0].m_strResponse);
}

TEST_F(CCwmpDimarkClientTest, GivesTheDaemonItsFilesAndStopsItOnce)
{
    std::filesystem::create_directories(RootedPath(VOLATILE));
    m_board.Write(VOLATILE + "cacert.pem", "old");
    m_board.Write(VOLATILE + "EventVolatile.dat", "old");
    m_stStart.m_bEraseEvents = true;
    m_stStart.m_mapParameters = {
        {"B", {{ICwmpClientCtrl::eTYPE_STRING, "x\nPassword;6"}, 1, 2, ICwmpClientCtrl::eACCESS_WRITE, true, true}},
        {"A.", {{ICwmpClientCtrl::eTYPE_OBJECT}}},
        {"A.I", {{ICwmpClientCtrl::eTYPE_INT, {}, 0xFFFFFFFF}, 0, 0, ICwmpClientCtrl::eACCESS_READ_WRITE}}};
    ASSERT_EQ(Start(), "started");
    EXPECT_EQ(m_board.Read(VOLATILE + "dps.param"), "A.;98;0;0;0;1;-1;-1;-1;;\n"
                                                    "A.I;7;0;0;0;1;-1;0;0;;-1\n"
                                                    "B;6;0;1;2;1;-1;-1;2;;\n");
    EXPECT_FALSE(Exists(VOLATILE + "cacert.pem") || Exists(VOLATILE + "EventVolatile.dat"));
    EXPECT_TRUE(Exists(PERSISTENT + "transferlist"));
    for (const auto& rEntry : std::filesystem::directory_iterator(RootedPath(VOLATILE)))
    {
        EXPECT_EQ(rEntry.status().permissions(), std::filesystem::perms(0600)) << rEntry;
    }

    m_spClient->StopA();
    EXPECT_EQ(m_spMgr->Next(), "stopped");
    m_spClient->StopA();
    m_spClient.Reset();
    EXPECT_EQ(m_spMgr->Next(0), "");
}

TEST_F(CCwmpDimarkClientTest, ServesNothingBehindTheDaemonsFarewell)
{
    PlayDaemon(R"(printf '\0\4\17\0\0\4\17\0\0\4\5\0' >"$2/event.request.fifo"; read x <"$2/control.request.fifo")");
    ASSERT_EQ(Start(), "started");
    EXPECT_EQ(m_spMgr->Next(), "stopped");
    m_spClient.Reset();
    EXPECT_EQ(m_spMgr->Next(0), "");
}

TEST_F(CCwmpDimarkClientTest, EndsADaemonThatDoesNotQuit)
{
    g_stCwmpTimes.m_uQuitMs = 20;
    PlayDaemon(R"(read x <"$2/event.response.fifo")");
    ASSERT_EQ(Start(), "started");
    m_spClient->StopA();
    EXPECT_EQ(m_spMgr->Next(), "stopped");
}

TEST_F(CCwmpDimarkClientTest, ReportsADaemonThatDiesOrIsMissing)
{
    PlayDaemon(R"(head -c1 "$2/control.request.fifo" >/dev/null)");
    ASSERT_EQ(Start(), "started");
    m_spClient->SetTraceLevelA(7);
    EXPECT_EQ(m_spMgr->Next(), "dead");

    std::filesystem::remove(RootedPath(szPROGRAM));
    EXPECT_EQ(Start(), "not started");
}

} // namespace JxTech
