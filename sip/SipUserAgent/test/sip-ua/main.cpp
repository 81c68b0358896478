// A small SIP user agent, to try the stack with other ones:
//
//     sip-ua --listen 127.0.0.1:5070 [--transport udp|tcp|tls] [--user NAME --password SECRET] [--proxy HOST:PORT]
//            [--session-timer SECONDS] [--log FILE] [--trace]
//
// It reads one command a line and prints one line an event:
//
//     register sip:USER@HOST [EXPIRES]   unregister           subscribe EVENT sip:X@HOST   options sip:X@HOST
//     call sip:X@HOST                    ring                 progress                     answer
//     refuse CODE                        hold                 resume                       update
//     refer sip:Y@HOST                   refer-replace CALL   bye                          quit
//
// Where there are several calls, the number of the call follows the verb. For TLS it makes a certificate of its own,
// and believes every peer. The log has the messages; the trace, on standard error, has what the stack thinks of them.
#include "CUa.h"
#include "Kernel/CSemaphore.h"
#include "ServicingThread/IServicingThread.h"
#include "SipStartup/CSipStackInitializer.h"
#include "Tls/CTlsContext.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <future>
#include <getopt.h>
#include <iostream>
#include <openssl/pem.h>
#include <openssl/x509.h>

using namespace JxTech;

namespace
{

// Writes down every message with its direction and its addresses.
class CLogFile final : public ISipDataLogger
{
public:
    // A file of the same name is emptied when it is opened, as std::ofstream does by default.
    explicit CLogFile(const char* pszFile) : m_file(pszFile) {}

    // The blob can be larger than the message, so only its first uSize bytes are written. The
    // flush puts a message into the file at once, where it can be read while the program still
    // runs.
    void LogRawData(bool bSent, const CSocketAddr& rLocal, const CSocketAddr& rPeer, const CBlob& rblob,
                    unsigned uSize) override
    {
        m_file << (bSent ? "sent to " : "received from ") << rPeer.GetAddress(false).CStr() << ':' << rPeer.GetPort()
               << " at " << rLocal.GetAddress(false).CStr() << ':' << rLocal.GetPort() << '\n'
               << rblob.View().substr(0, uSize) << '\n'
               << std::flush;
    }
    // The raw data is written already, so the parsed form is left out.
    void LogPacket(bool, const CSipPacket&) override {}

private:
    std::ofstream m_file;
};

// Returns the exit code for a wrong command line, so that main can return the call itself.
int Usage()
{
    std::fprintf(stderr, "usage: sip-ua --listen ADDRESS:PORT [--transport udp|tcp|tls] [--user NAME --password "
                         "SECRET] [--proxy HOST:PORT]\n"
                         "              [--session-timer SECONDS] [--log FILE] [--trace]\n");
    return 2;
}

// Splits at the last colon, because an IPv6 address has colons of its own: "[::1]:5070" gives the
// host "[::1]", which loses its brackets, and the port 5070. Text without a colon is refused. So
// is port 0, which is also what atoi makes of a port that is no number; main relies on this when
// it takes port 0 for a missing address.
bool SetListenAddress(const std::string& text)
{
    const size_t uColon = text.rfind(':');
    if (uColon == std::string::npos)
    {
        return false;
    }
    std::string host = text.substr(0, uColon);
    if (host.starts_with('[') && host.ends_with(']'))
    {
        host = host.substr(1, host.size() - 2);
    }
    const int nPort = std::atoi(text.c_str() + uColon + 1);
    return nPort > 0 && nPort < 65536 &&
           JxSucceeded(g_stUaSettings.m_listenAddr.SetAddress(host.c_str(), static_cast<uint16_t>(nPort)));
}

// As a URI names it.
std::string GetListenAddress()
{
    const CHostPort host(g_stUaSettings.m_listenAddr.GetAddress(false), g_stUaSettings.m_listenAddr.GetPort());
    return host.GetHost().CStr() + (":" + std::to_string(host.GetPort()));
}

// Unknown text stores eINVALID_TRANSPORT and gives false, which makes main print the usage. The
// comparison is exact, so "UDP" is unknown.
bool SetTransport(const std::string& text)
{
    g_stUaSettings.m_eTransport = text == "udp"   ? eUDP
                                  : text == "tcp" ? eTCP
                                  : text == "tls" ? eTLS
                                                  : eINVALID_TRANSPORT;
    return g_stUaSettings.m_eTransport != eINVALID_TRANSPORT;
}

// Key and certificate, as one text.
CBlob MakeCertificate()
{
    constexpr long nDAY_S = 24 * 60 * 60;
    // The deleters free the OpenSSL objects on return; only the PEM text leaves the function.
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> pKey(EVP_RSA_gen(2048), &EVP_PKEY_free);
    const std::unique_ptr<X509, decltype(&X509_free)> pCertificate(X509_new(), &X509_free);
    X509_set_version(pCertificate.get(), X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(pCertificate.get()), 1);
    // Valid from one day before now until one day after, so that a peer whose clock is some hours
    // off still finds it valid.
    X509_gmtime_adj(X509_getm_notBefore(pCertificate.get()), -nDAY_S);
    X509_gmtime_adj(X509_getm_notAfter(pCertificate.get()), nDAY_S);
    X509_set_pubkey(pCertificate.get(), pKey.get());
    // This is the name inside the certificate and not a copy, so the entry added to it is at once
    // part of the certificate.
    X509_NAME* const pName = X509_get_subject_name(pCertificate.get());
    X509_NAME_add_entry_by_txt(pName, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("sip-ua"), -1, -1, 0);
    // Issuer and subject are the same, and the key signs its own certificate. The signature covers
    // the fields, so it has to come after the last of them is set.
    X509_set_issuer_name(pCertificate.get(), pName);
    X509_sign(pCertificate.get(), pKey.get(), EVP_sha256());

    const std::unique_ptr<BIO, decltype(&BIO_free)> pText(BIO_new(BIO_s_mem()), &BIO_free);
    // Without a cipher the key is written unencrypted, so it can be read back without a password.
    PEM_write_bio_PrivateKey(pText.get(), pKey.get(), nullptr, nullptr, 0, nullptr, nullptr);
    PEM_write_bio_X509(pText.get(), pCertificate.get());
    char* pcText = nullptr;
    // The pointer leads into the memory of pText and holds only as long as that lives.
    const long nSize = BIO_get_mem_data(pText.get(), &pcText);
    return CBlob(reinterpret_cast<const uint8_t*>(pcText), static_cast<unsigned>(nSize));
}

// Reads the key and the certificate out of the same text, joins them and makes the context the
// default for both directions, as a user agent both opens and accepts connections. Run calls it
// after Startup and before it listens, so that the first connection already finds the context.
bool SetUpTls(ISipCoreConfig& rConfig)
{
    const CBlob blob = MakeCertificate();
    CPrivateKey key;
    CCertificate certificate;
    CCertificateChain chain;
    if (JxFailed(key.RestorePem(&blob, static_cast<const char*>(nullptr))) || JxFailed(certificate.RestorePem(&blob)) ||
        JxFailed(certificate.SetPrivateKey(&key)) || JxFailed(chain.Extend(&certificate, true)))
    {
        return false;
    }
    CTlsContext context;
    context.SetPeerAuthentication(false);
    context.SetCertificateChain(&chain);
    CEComPtr<ISipTlsContextFactory> factory;
    return JxSucceeded(rConfig.GetTlsContextFactory(factory.Receive())) &&
           JxSucceeded(factory->SetDefaultClientTlsContext(context)) &&
           JxSucceeded(factory->SetDefaultServerTlsContext(context));
}

// A running servicing thread, held by its reference. Run declares its three before the CUa and the
// configuration, so they are released after both.
struct SThread
{
    explicit SThread(const char* pszName)
    {
        activation.CreateInstance(CLSID_CServicingThread);
        activation->Activate(pszName, 0, CThread::eNORMAL);
    }
    CEComPtr<IActivationService> activation;
};

// Serves commands until the last one. False: the stack does not start.
bool Run(ISipDataLogger* pLogger)
{
    const SUaSettings& rst = g_stUaSettings;
    SThread core("SipCore");
    SThread transport("SipTransport");
    SThread resolver("SipDns");
    // The two promises carry callbacks of the CUa over to this thread. A promise takes its value
    // only once and throws at the second, so each callback may come only once. Both lambdas refer
    // to locals of this function, which must not return while a callback can still come.
    std::promise<bool> listening;
    std::promise<void> ended;
    CUa ua([&](bool bListening) { listening.set_value(bListening); }, [&] { ended.set_value(); });

    CEComPtr<ISipCoreConfig> config;
    config.CreateInstance(CLSID_CSipCoreConfig);
    config->SetCoreThread(core.activation.Get());
    config->SetTransportThread(transport.activation.Get());
    config->SetDnsResolverThread(resolver.activation.Get());
    config->SetCoreUser(&ua);
    config->SetDefaultDialogMatcherList(&ua.GetDialogs());
    config->SetSupportedSipTransport(rst.m_eTransport);
    config->SetUdpMaxSizeThreshold(0);
    config->SetAddRport(true);
    config->SetUserAgentAndServerNames("sip-ua", nullptr);
    config->SetDataLogger(pLogger);
    void* pAddress = nullptr;
    void* pListen = nullptr;
    // The local address is added with port 0; the port itself goes to ListenA, together with the
    // handle that AddLocalAddress fills in.
    CSocketAddr address = rst.m_listenAddr;
    address.SetPort(0);
    // The order counts, and the first failure ends the chain. The last step blocks until the CUa
    // reports whether it listens. It is reached only when ListenA has succeeded, because otherwise
    // no report might come and the wait would not end.
    const bool bStarted =
        JxSucceeded(config->Startup()) && (rst.m_eTransport != eTLS || SetUpTls(*config.Get())) &&
        JxSucceeded(config->AddLocalAddress(address, {}, {}, pAddress)) &&
        JxSucceeded(config->ListenA(pAddress, rst.m_listenAddr.GetPort(), rst.m_eTransport, &ua, nullptr, pListen)) &&
        listening.get_future().get();
    if (bStarted)
    {
        Say("listening %s", GetListenAddress().c_str());
    }

    // Nobody waits for a command to be done, but a flood of them leaves the core time for the peers.
    constexpr unsigned uCOMMANDS_AHEAD = 2;
    // Counts the free places. With two commands posted and none done, the third is read but waits
    // here until the core has finished one and signals.
    const CSemaphore room(uCOMMANDS_AHEAD, uCOMMANDS_AHEAD);
    // The end of the input ends the loop just as "quit" does. When the start has failed, no
    // command is read at all.
    for (std::string command; bStarted && std::getline(std::cin, command) && command != "quit";)
    {
        room.Wait();
        // The command is copied, since the next getline overwrites the variable while the posted
        // work may still wait for its turn. The CUa and the semaphore are used by reference.
        PostToCore([&, command] {
            ua.Do(command);
            room.Signal();
        });
    }
    // The CUa ends its work on the core thread, where the commands run too, and before the stack
    // is told to shut down. This also happens after a failed start.
    CallOnCore([&] { ua.End(); });
    // Waits only when the shutdown has begun; if it is refused, nothing would fulfil the promise
    // and the program would hang.
    if (JxSucceeded(config->ShutdownA()))
    {
        ended.get_future().wait();
    }
    return bStarted;
}

} // namespace

// Fills the global settings from the options, then starts the stack and serves commands until Run
// returns. The exit code is 2 for a wrong command line, 1 when the stack does not start and 0
// otherwise.
int main(int nArguments, char** ppszArguments)
{
    // The last value of an entry is what getopt_long returns for it and what the switch below
    // tests. There are no short options, and the entry of zeros ends the table.
    static constexpr option astOPTIONS[] = {{"listen", required_argument, nullptr, 'l'},
                                            {"transport", required_argument, nullptr, 't'},
                                            {"user", required_argument, nullptr, 'u'},
                                            {"password", required_argument, nullptr, 'p'},
                                            {"proxy", required_argument, nullptr, 'x'},
                                            {"session-timer", required_argument, nullptr, 's'},
                                            {"log", required_argument, nullptr, 'f'},
                                            {"trace", no_argument, nullptr, 'd'},
                                            {nullptr, 0, nullptr, 0}};
    std::ios::sync_with_stdio(false); // Else the commands are read letter by letter.
    SUaSettings& rst = g_stUaSettings;
    std::unique_ptr<CLogFile> pLogFile;
    bool bTrace = false;
    // Gathers the verdicts with &=, so that a good option does not make up for a bad one before
    // it.
    bool bValid = true;
    for (int nOption; (nOption = getopt_long(nArguments, ppszArguments, "", astOPTIONS, nullptr)) != -1;)
    {
        switch (nOption)
        {
        case 'l':
            bValid &= SetListenAddress(optarg);
            break;
        case 't':
            bValid &= SetTransport(optarg);
            break;
        case 'u':
            rst.m_user = optarg;
            break;
        case 'p':
            rst.m_password = optarg;
            break;
        case 'x':
            rst.m_proxy = optarg;
            break;
        case 's':
            // Text that is no number gives 0.
            rst.m_uSessionTimerSec = static_cast<unsigned>(std::strtoul(optarg, nullptr, 10));
            break;
        case 'd':
            bTrace = true;
            break;
        case 'f':
            // The logger belongs to main and outlives Run, which only passes a plain pointer on to
            // the stack.
            pLogFile = std::make_unique<CLogFile>(optarg);
            break;
        default:
            bValid = false;
            break;
        }
    }
    // The port is still 0 when --listen was not given. The last condition refuses words left over
    // after the options.
    if (!bValid || rst.m_listenAddr.GetPort() == 0 || optind != nArguments)
    {
        return Usage();
    }
    rst.m_address = "sip:" + rst.m_user + "@" + GetListenAddress();

    if (JxFailed(CSipStackInitializer::Initialize()))
    {
        std::fprintf(stderr, "The SIP stack does not start.\n");
        return 1;
    }
    JxTraceSetOutputHandler(bTrace ? &JxTraceStdErrOutputHandler : nullptr);
    const bool bStarted = Run(pLogFile.get());
    // Comes after Run has returned, when its configuration, CUa and threads have been released.
    CSipStackInitializer::Finalize();
    if (!bStarted)
    {
        std::fprintf(stderr, "The SIP stack does not start at that address.\n");
    }
    return bStarted ? 0 : 1;
}
