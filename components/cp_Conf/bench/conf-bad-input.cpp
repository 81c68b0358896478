// conf-bad-input [COUNT]: so many damaged scripts, databases, certificates and RADIUS replies each. For the sanitizers.

#include "Radius/CFreeRadiusRequest.h"
#include "Services/ICertCtrl.h"
#include "cp_Conf/test/CConfServiceTest.h"
#include "platform/Root.h"

#include <future>
#include <openssl/evp.h>
#include <random>

namespace JxTech
{

namespace
{

int g_nCount = 250000;

void ForEachMutation(const std::string& rstrSound, const std::function<void(const std::string&)>& use)
{
    std::mt19937 random;
    for (int n = 0; n < g_nCount; ++n)
    {
        std::string strText = rstrSound;
        for (unsigned u = 1 + random() % 4; u > 0 && !strText.empty(); --u)
        {
            const std::string astrFills[] = {"", std::string(1, static_cast<char>(random())),
                                             rstrSound.substr(random() % rstrSound.size(), random() % 20)};
            strText.replace(random() % strText.size(), random() % 3, astrFills[random() % std::size(astrFills)]);
        }
        use(strText);
    }
}

} // namespace

TEST_F(CConfServiceTest, Scripts)
{
    ForEachMutation("alias P=Conf.ImageLocation # c\nConf.P=\"a \\\" "
                    "b\"\nAaa.Users[UserName=admin].Password=x\nConf.Alias\nunalias P\n",
                    [&](const std::string& rstrText) { EXPECT_NE(RunAtOnce(rstrText.c_str()), ""); });
}

TEST_F(CConfServiceTest, Databases)
{
    constexpr char szPATH[] = "/vorn/persistent/Services/Conf/var/database.cfg";
    RunJob("alias P=Conf.ImageLocation");
    Stop();
    ForEachMutation(m_board.Read(szPATH), [&](const std::string& rstrText) {
        m_board.Write(szPATH, rstrText);
        CConfDatabase([] {}).Get();
    });
}

TEST_F(CConfServiceTest, Certificates)
{
    const std::string strCommand = "cd " + RootedPath("/tmp") +
                                   "; openssl req -x509 -newkey ed25519 -nodes -subj /CN=a -keyout key "
                                   "-addext extendedKeyUsage=serverAuth -outform DER -out der 2>/dev/null";
    ASSERT_EQ(system(strCommand.c_str()), 0);
    const auto spCert = QueryCtrl<ICertCtrl>("Cert");
    ForEachMutation(m_board.Read("/tmp/der"), [&](const std::string& rstrText) {
        CVornConfigRequestInfo reply;
        spCert->StoreCertificateS("a", CBlob(rstrText.data(), rstrText.size()), ICertificateEvents::eOTHER_CERTIFICATE,
                                  reply);
        if (reply.m_eSeverity > eSEV_ERROR)
        {
            EXPECT_EQ(Execute(Object("Cert", "OthersCertificatesInfo")).find("CsbErr"), std::string::npos);
            spCert->DeleteCertificate("a", ICertificateEvents::eOTHER_CERTIFICATE);
        }
    });
}

// The server holds the secret, so its damaged attributes pass the gate.
TEST_F(CConfServiceTest, RadiusReplies)
{
    const int nSocket = socket(AF_INET, SOCK_DGRAM, 0);
    CSocketAddr address(CSocketAddr::eINET_LOOPBACK);
    socklen_t uLength = address.GetSockAddrLength();
    ASSERT_EQ(bind(nSocket, address.GetSockAddr(), uLength), 0);
    getsockname(nSocket, address.GetSockAddr(), &uLength);

    CRadiusReqInfo info;
    info.m_vecAttributes = {{CRadiusPacketInfo::eUSER_NAME, "a"}, {CRadiusPacketInfo::eUSER_PASSWORD, "b"}};
    info.m_server = CFqdn("127.0.0.1", address.GetPort());
    info.m_strSecret = "secret";
    info.m_uTimeoutS = 5;
    info.m_strDictionaryPath = "/vorn/persistent/Components/CP_Aaa/bin/dictionary";
    ForEachMutation({"\6\6\0\0\0\6\1\5ann\4\6\1\2\3\4\32\12\0\0\0\11\1\4ab", 27},
                    [&](const std::string& rstrAttributes) {
                        auto response = std::async(std::launch::async, [&] { return CFreeRadiusRequest(info).Run(); });
                        char acRequest[4096];
                        recvfrom(nSocket, acRequest, sizeof acRequest, 0, address.GetSockAddr(), &uLength);
                        const size_t uSize = 20 + rstrAttributes.size();
                        std::string strReply = std::string{2, acRequest[1], 0, static_cast<char>(uSize)} +
                                               std::string(acRequest + 4, 16) + rstrAttributes + "secret";
                        EVP_Digest(strReply.data(), strReply.size(), reinterpret_cast<uint8_t*>(&strReply[4]), nullptr,
                                   EVP_md5(), nullptr);
                        sendto(nSocket, strReply.data(), uSize, 0, address.GetSockAddr(), uLength);
                        EXPECT_NE(response.get().m_eStatus, CRadiusRespInfo::eTIMEOUT);
                    });
    close(nSocket);
}

} // namespace JxTech

int main(int nArguments, char** ppszArguments)
{
    testing::InitGoogleTest(&nArguments, ppszArguments);
    JxTech::g_nCount = nArguments > 1 ? atoi(ppszArguments[1]) : JxTech::g_nCount;
    return RUN_ALL_TESTS();
}
