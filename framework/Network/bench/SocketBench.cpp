// What the asynchronous sockets cost above the bare system calls, on their own thread.

#include "Cap/CMarshaler.h"
#include "ECom/CEComPtr.h"
#include "Kernel/CThread.h"
#include "Network/CAsyncUdpSocket.h"
#include "ServicingThread/CServicingThread.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <sys/socket.h>
#include <unistd.h>

using namespace JxTech;

static std::atomic<uint64_t> g_uAllocations{0};

extern "C" void* __libc_malloc(size_t uSize);
extern "C" void* malloc(size_t uSize)
{
    ++g_uAllocations;
    return __libc_malloc(uSize);
}

namespace
{

constexpr int nPACKETS = 100'000;
constexpr unsigned uPACKET_SIZE = 1400;

template <typename TCall>
double MeasureNs(const TCall& call)
{
    const auto start = std::chrono::steady_clock::now();
    for (int n = 0; n < nPACKETS; ++n)
    {
        call();
    }
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / nPACKETS;
}

} // namespace

int main()
{
    InitializeCThread();
    InitializeECom();
    InitializeCMarshaler();
    InitializeCServicingThread();
    InitializeCAsyncUdpSocket();

    CEComPtr<IActivationService> pThread;
    pThread.CreateInstance(CLSID_CServicingThread);
    CEComPtr<IAsyncSocket> pSocket;
    pSocket.CreateInstance(CLSID_CAsyncUdpSocket);
    pSocket->Activate(pThread.Get());
    CEComPtr<IAsyncClientSocket> pClient;
    CEComPtr<IAsyncIoSocket> pIo;
    pClient.QueryFrom(pSocket.Get());
    pIo.QueryFrom(pSocket.Get());

    // The socket is its own peer.
    const CSocketAddr loopback(CSocketAddr::eINET_LOOPBACK);
    bool bLastReference = false;
    pClient->BindA(&loopback);
    pThread->Activate(uint64_t{0}, &bLastReference);
    CSocketAddr address;
    pSocket->GetLocalAddress(&address);
    pClient->ConnectA(&address);
    int nSocket = -1;
    pSocket->GetHandle(&nSocket);

    uint8_t auPacket[uPACKET_SIZE] = {};
    unsigned uCount = 0;
    double bareNs = 1e9;
    double ownNs = 1e9;
    uint64_t uAllocations = 0;
    for (int nRound = 0; nRound < 7; ++nRound)
    {
        bareNs = std::min(bareNs, MeasureNs([&] {
                              if (send(nSocket, auPacket, uPACKET_SIZE, MSG_NOSIGNAL) != uPACKET_SIZE ||
                                  recv(nSocket, auPacket, uPACKET_SIZE, 0) != uPACKET_SIZE)
                              {
                                  std::abort();
                              }
                          }));
        const uint64_t uBefore = g_uAllocations;
        ownNs = std::min(ownNs, MeasureNs([&] {
                             if (pIo->Send(auPacket, uPACKET_SIZE, &uCount) != resS_OK ||
                                 pIo->Recv(auPacket, uPACKET_SIZE, &uCount) != resS_OK || uCount != uPACKET_SIZE)
                             {
                                 std::abort();
                             }
                         }));
        uAllocations += g_uAllocations - uBefore;
    }
    std::printf("send and receive of %u bytes: bare %.0f ns, asynchronous socket %.0f ns (%.3f), %llu allocations\n",
                uPACKET_SIZE, bareNs, ownNs, ownNs / bareNs, static_cast<unsigned long long>(uAllocations));
    std::fflush(stdout);
    _exit(uAllocations == 0 && ownNs <= 1.2 * bareNs ? 0 : 1);
}
