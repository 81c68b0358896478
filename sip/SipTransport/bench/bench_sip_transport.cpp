#include "Basic/JxTrace.h"
#include "Network/CAsyncSocketFactory.h"
#include "Network/CUdpSocket.h"
#include "ServicingThread/IServicingThread.h"
#include "SipTransport/CSipTransportMgr.h"
#include "SipTransport/SipStackGlobals.h"
#include "Startup/CFrameworkInitializer.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

using namespace JxTech;

// Sends OPTIONS requests to the transport over UDP and has each one answered: bench_sip_transport ROUNDS

namespace
{

constexpr unsigned uWINDOW = 32; // Requests on their way at a time.

struct SAnswerer : ISipTransportObserver, ISipTransportUser
{
    JxResult EvPacketReceived(const CSipPacket& rPacket, bool) override
    {
        pMgr->SendA(*CNewSipPacketPtr::Make(rPacket, 200, "OK", CSipPacket::eDONT_COPY_RECORD_ROUTE), nullptr, nullptr);
        return resS_OK;
    }
    void EvTransportError(JxResult, const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
    void EvConnectionClosed(const CSocketAddr&, const CSocketAddr&, ESipTransport, EClosureType) override {}
    void EvConnectionEstablished(const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
    void EvObserverRemoved() override {}
    void EvCommandResult(JxResult, void*) override { semDone.Signal(); }

    CSipTransportMgr* pMgr = new CSipTransportMgr;
    CBinarySemaphore semDone{0};
};

} // namespace

int main(int nArguments, char** ppszArguments)
{
    const unsigned uRounds = nArguments > 1 ? static_cast<unsigned>(std::atoi(ppszArguments[1])) : 100000;
    CFrameworkInitializer::Initialize();
    InitializeCHeaderDefinition();
    InitializeCSipPacket();
    {
        CEComPtr<IActivationService> pThread;
        pThread.CreateInstance(CLSID_CServicingThread);
        pThread->Activate("SipTransport", 0, CThread::eNORMAL);
        CBlob principalBuffer(uPRINCIPAL_BUFFER_SIZE);
        g_pPrincipalBuffer = &principalBuffer;
        g_pTransportThread = pThread.Get();

        SAnswerer answerer;
        answerer.pMgr->Initialize();
        answerer.pMgr->AddObserverA(&answerer, ISipTransportMgr::eLAST);
        const CSocketAddr loopback(CSocketAddr::eINET_LOOPBACK);
        answerer.pMgr->ListenA(eUDP, loopback, &answerer, nullptr);
        answerer.semDone.Wait();
        CSocketAddr address;
        (*CAsyncSocketFactory::GetSocketList()[0])->GetLocalAddress(&address);

        CUdpSocket peer;
        peer.Create(CSocketAddr::eINET);
        peer.Bind(&loopback);
        peer.Connect(&address);
        const std::string request =
            "OPTIONS sip:bob@example.com SIP/2.0\r\nVia: SIP/2.0/UDP 127.0.0.1;branch=z9hG4bK1;rport\r\n"
            "Max-Forwards: 70\r\nFrom: <sip:alice@example.com>;tag=a1\r\nTo: <sip:bob@example.com>\r\n"
            "Call-ID: call1@127.0.0.1\r\nCSeq: 1 OPTIONS\r\nContact: <sip:alice@127.0.0.1>\r\nContent-Length: "
            "0\r\n\r\n";
        const auto begin = std::chrono::steady_clock::now();
        for (unsigned uSent = 0, uAnswered = 0; uAnswered < uRounds;)
        {
            uint8_t auAnswer[2000];
            unsigned uSize = 0;
            for (; uSent < uRounds && uSent - uAnswered < uWINDOW; ++uSent)
            {
                peer.Send(reinterpret_cast<const uint8_t*>(request.data()), static_cast<unsigned>(request.size()),
                          &uSize);
            }
            uAnswered += JxSucceeded(peer.Recv(auAnswer, sizeof auAnswer, &uSize));
        }
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
        std::printf("%.0f answered requests a second\n", uRounds / time.count());

        answerer.pMgr->ShutdownA(&answerer, nullptr);
        answerer.semDone.Wait();
        answerer.pMgr->Release();
        g_pTransportThread = nullptr;
    }
    FinalizeCSipPacket();
    CFrameworkInitializer::Finalize();
}
