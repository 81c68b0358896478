/*
 * Checks the OCSP query of a certificate against real sockets on the loopback address. CResponder
 * runs the openssl tool as a child process that answers from an index file, so a test writes the
 * index first, starts the responder and then asks at its URL. Other tests use a bare listener or a
 * name server that does not answer, to see that the time limit holds and that a waiting query does
 * not block other users of the certificate.
 */
#include "Kernel/CTimer.h"
#include "Pki/test/CTestAuthority.h"
#include "Resolver/test/CNameServer.h"
#include "Startup/CFrameworkInitializer.h"

#include <arpa/inet.h>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace JxTech
{

namespace
{

// "openssl ocsp" as the responder for the certificates of an authority, on a port of the kernel's choice.
class CResponder
{
public:
    CResponder(const CTestAuthority& rAuthority, const std::string& signer, bool bSendsCertificate)
    {
        int anPipe[2];
        EXPECT_EQ(pipe(anPipe), 0);
        m_nProcess = fork();
        if (m_nProcess == 0)
        {
            dup2(anPipe[1], STDOUT_FILENO);
            const std::string key = signer + ".key";
            // The index, the signer, its key and the authority are given as relative names, so the
            // child has to be in the authority's directory.
            if (chdir(rAuthority.GetPath().c_str()) == 0)
            {
                // Port 0 lets the kernel choose. The argument list ends at the first null pointer,
                // so either the responder sends its certificate or -resp_no_certs is still read.
                execlp("openssl", "openssl", "ocsp", "-index", "index", "-port", "0", "-rsigner", signer.c_str(),
                       "-rkey", key.c_str(), "-CA", "intermediate", "-ignore_err",
                       bSendsCertificate ? nullptr : "-resp_no_certs", nullptr);
            }
            // Reached only when chdir or exec fails. _exit ends the child without running the exit
            // handlers it inherited from the test program.
            _exit(1);
        }
        // While the parent holds the writing end open, fgets would wait forever for a child that
        // died without a word.
        close(anPipe[1]);
        // The first line reads "ACCEPT [::]:PORT PID=N".
        FILE* const pOutput = fdopen(anPipe[0], "r");
        // Starts empty, because fgets leaves it alone at end of file and strstr still needs a
        // string.
        char szLine[128] = "";
        EXPECT_NE(std::fgets(szLine, sizeof(szLine), pOutput), nullptr);
        std::fclose(pOutput);
        // For "ACCEPT [::]:43210 PID=7" the search skips the colons inside the brackets, and atoi
        // reads 43210 and stops at the space.
        const char* const pszPort = std::strstr(szLine, "]:");
        m_nPort = pszPort == nullptr ? 0 : std::atoi(pszPort + 2);
        EXPECT_NE(m_nPort, 0) << szLine;
    }
    ~CResponder()
    {
        kill(m_nProcess, SIGKILL);
        // Collects the killed child, so that no zombie remains.
        waitpid(m_nProcess, nullptr, 0);
    }
    // A copy would kill and wait for the same process a second time.
    CResponder(const CResponder&) = delete;
    CResponder& operator=(const CResponder&) = delete;

    CString GetUrl() const { return CString(("http://127.0.0.1:" + std::to_string(m_nPort) + "/").c_str()); }

private:
    pid_t m_nProcess;
    int m_nPort = 0;
};

std::string GetSerial(const CCertificate& rCertificate)
{
    CBlob blob;
    rCertificate.GetSerialNumber(&blob);
    std::string text;
    for (const uint8_t uByte : blob.Span())
    {
        char szByte[3];
        // Two digits for each byte, so 0x0A gives "0A", as the index writes serial numbers.
        std::snprintf(szByte, sizeof(szByte), "%02X", uByte);
        text += szByte;
    }
    return text;
}

} // namespace

TEST(CCertificateRevocation, AsksTheResponder)
{
    const CTestAuthority authority;
    const CTestAuthority stranger;
    const CCertificate server = authority.Get("server");
    const CCertificate issuer = authority.Get("intermediate");
    const CVector<CCertificate> vecTrusted{authority.Get("root"), issuer};
    const CVector<CCertificate> vecIssuer{issuer};
    const CVector<CCertificate> vecStrangers{stranger.Get("root")};

    // The rest of an index line after its dates. A valid certificate has an empty revocation date,
    // so its line shows two tabs in a row there, while a revoked one has 250101000000Z between
    // them.
    const std::string entry = "\\t" + GetSerial(server) + "\\tunknown\\t/CN=server.example\\n";
    const struct
    {
        std::string index;
        JxResult res;
    } astCASES[] = {
        {"V\\t491231235959Z\\t" + entry, resS_OK},
        {"R\\t491231235959Z\\t250101000000Z" + entry, resFE_TAVIKFW_OCSP_REVOKED},
        {"", resFE_TAVIKFW_OCSP_STATUSUNKNOWN},
    };
    for (const auto& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.index);
        ASSERT_TRUE(authority.Run("printf '" + rstCase.index + "' >index"));
        for (const bool bSendsCertificate : {true, false})
        {
            // Started anew after the index is written. Without a certificate in the response, the
            // client has to find the signer's among those it knows.
            const CResponder responder(authority, "intermediate", bSendsCertificate);
            CString strUrl = responder.GetUrl();
            EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, vecTrusted, &strUrl, 10), rstCase.res);
            EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, vecIssuer, &strUrl, 10), rstCase.res);
            // A response whose signer is not trusted is invalid whatever status it carries, even
            // "revoked".
            EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, vecStrangers, &strUrl, 10),
                      resFE_TAVIKFW_OCSP_INVALIDRESPONSE);
        }
    }

    // The authority has a new certificate for the same key, which only the responder knows yet.
    ASSERT_TRUE(authority.Run("cp intermediate.key renewed.key"));
    // Same name and key as the intermediate, so a response signed with it must be accepted
    // although the client holds the older certificate.
    ASSERT_TRUE(authority.Issue("renewed", "root", "/C=CA/O=Works/CN=Intermediate", "authority.ext", "-sha256"));
    const CResponder responder(authority, "renewed", true);
    CString strUrl = responder.GetUrl();
    // The index is still empty from the last pass of the loop, hence the unknown status.
    EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, vecIssuer, &strUrl, 10), astCASES[2].res);
}

TEST(CCertificateRevocation, NeedsAUsableUrl)
{
    const CTestAuthority authority;
    const CCertificate server = authority.Get("server");
    const CCertificate issuer = authority.Get("intermediate");
    CString strUrl;
    EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, {}, &strUrl, 1), resFE_TAVIKFW_OCSP_INVALIDURL);
    strUrl = "http://127.0.0.1:port/";
    EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, {}, &strUrl, 1), resFE_TAVIKFW_OCSP_INVALIDURL);
    // The URL is still unusable here, so the missing issuer is noticed first.
    EXPECT_EQ(server.VerifyRevocationWithOcsp(nullptr, {}, &strUrl, 1), resFE_INVALID_ARGUMENT);
}

TEST(CCertificateRevocation, ASilentResponderHoldsUpNobodyElse)
{
    const CTestAuthority authority;
    const CCertificate server = authority.Get("server");
    const CCertificate issuer = authority.Get("intermediate");

    const int nListener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in stAddress{};
    stAddress.sin_family = AF_INET;
    stAddress.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t uLength = sizeof(stAddress);
    ASSERT_EQ(bind(nListener, reinterpret_cast<sockaddr*>(&stAddress), sizeof(stAddress)), 0);
    ASSERT_EQ(listen(nListener, 1), 0);
    // The address was bound with port 0, so the port the kernel chose has to be read back.
    getsockname(nListener, reinterpret_cast<sockaddr*>(&stAddress), &uLength);
    CString strUrl(("http://127.0.0.1:" + std::to_string(ntohs(stAddress.sin_port))).c_str());

    // The responder keeps the question open until the certificate has been read.
    std::atomic<bool> bAnswered{false};
    std::thread reader([&] {
        const int nQuestion = accept(nListener, nullptr, nullptr);
        char acQuestion[4096];
        // Once the question has arrived, the query is surely under way and waiting.
        EXPECT_GT(read(nQuestion, acQuestion, sizeof acQuestion), 0);
        CCertificate copy = server;
        CBlob blob;
        copy.StoreDer(&blob);
        copy.IsIssuedBy(&issuer);
        // If copying, storing or checking the issuer had to wait for the query, the answer would
        // have come first and this would fail.
        EXPECT_FALSE(bAnswered);
        // Ends the connection without an answer, then reads until the client has closed its side
        // too.
        shutdown(nQuestion, SHUT_WR);
        while (read(nQuestion, acQuestion, sizeof acQuestion) > 0)
        {
        }
        close(nQuestion);
    });
    EXPECT_TRUE(JxFailed(server.VerifyRevocationWithOcsp(&issuer, {}, &strUrl, 1000)));
    bAnswered = true;
    reader.join();

    // Nobody takes this one.
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    // The kernel completes the connection from the listen queue although nobody accepts it, so the
    // query runs into its limit of one second.
    EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, {}, &strUrl, 1), resFE_TAVIKFW_OCSP_UNREACHABLE);
    EXPECT_GE(CTimer::GetSystemUpTimeMs() - uStartMs, 1000u);
    close(nListener);
}

TEST(CCertificateRevocation, FindsTheResponderInTheGivenTime)
{
    const CTestAuthority authority;
    const CCertificate server = authority.Get("server");
    const CCertificate issuer = authority.Get("intermediate");
    ASSERT_EQ(CFrameworkInitializer::Initialize(), resS_OK);
    {
        CNameServer nameServer;
        nameServer.Hold("silent.test");
        CString strUrl("http://silent.test/");
        // With no time at all, looking up the host name must not hold up the call either.
        EXPECT_EQ(server.VerifyRevocationWithOcsp(&issuer, {}, &strUrl, 0), resFE_TAVIKFW_OCSP_UNREACHABLE);
        nameServer.WaitUntilHeld();
    }
    // The name server has left its scope by now, before the framework is taken down.
    CFrameworkInitializer::Finalize();
}

} // namespace JxTech
