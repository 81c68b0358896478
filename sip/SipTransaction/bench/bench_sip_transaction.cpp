/*
 * Fills a manager with client INVITE transactions over a transport that confirms each send at
 * once, then times a million 180 responses handed to them in turn. Each is served on a virtual
 * thread before the next one comes. The average is printed for three table sizes, which shows
 * whether the cost grows with the table.
 */
#include "SipTransaction/CSipTransactionMgr.h"
#include "SipTransaction/test/CVirtualThread.h"
#include "SipTransaction/test/SNoTransportMgr.h"
#include "SipTransport/SipStackGlobals.h"
#include "Startup/CFrameworkInitializer.h"

#include <chrono>
#include <cstdio>
#include <string>
#include <vector>

using namespace JxTech;

// What it costs to hand a response to its transaction, among few and among many.

namespace
{

struct SSender : SNoTransportMgr
{
    void SendA(const CSipPacket&, ISipTransportUser* pUser, void* pOpaque) override
    {
        // The user is called unchecked. The null one of RejectForLackOfRoom does not occur, since
        // only received requests are refused for room.
        pUser->EvCommandResult(resS_OK, pOpaque);
    }
};

struct SNobody : ISipTransportUser
{
    void EvCommandResult(JxResult, void*) override {}
};

double Measure(unsigned uTransactions)
{
    // The thread comes first, because the manager's constructor takes it from the global.
    CVirtualThread thread;
    g_pTransactionThread = thread.Get();
    SSender transport;
    SNobody nobody;
    CSipTransactionMgr* pMgr = new CSipTransactionMgr;
    pMgr->Initialize(&transport);

    std::vector<CNewSipPacketPtr> vecResponses;
    for (unsigned u = 0; u < uTransactions; ++u)
    {
        // The number goes into branch and Call-ID, so that each INVITE is a transaction of its
        // own.
        const std::string number = std::to_string(u);
        auto pHeaders = std::make_unique<CHeaderList>();
        for (const auto& [pszName, value] :
             {std::pair<const char*, std::string>{"Via", "SIP/2.0/UDP 192.0.2.1;branch=z9hG4bK00000000" + number},
              {"From", "<sip:a@b>;tag=1"},
              {"To", "<sip:b@b>"},
              {"Call-ID", number},
              {"CSeq", "1 INVITE"}})
        {
            pHeaders->Insert(std::make_unique<CSipHeader>(pszName, CRawHeader(value.c_str())));
        }
        const CNewSipPacketPtr pInvite = CNewSipPacketPtr::Make("INVITE", std::move(pHeaders), nullptr);
        pInvite->SetTransport(eUDP);
        pMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *pInvite, nullptr, nullptr, nullptr, nullptr);
        vecResponses.push_back(CNewSipPacketPtr::Make(*pInvite, 180, "Ringing", CSipPacket::eDONT_COPY_RECORD_ROUTE));
    }
    // Virtual time stays at 0: posted work is done, but no retransmission falls due and blurs the
    // figures.
    thread.RunUntil(0);

    constexpr unsigned uROUNDS = 1000000;
    const auto begin = std::chrono::steady_clock::now();
    for (unsigned u = 0; u < uROUNDS; ++u)
    {
        // A 180 leaves the INVITE waiting, so the same response can be given again. With 20
        // transactions each one takes 50,000 of them.
        if (pMgr->EvPacketReceived(*vecResponses[u % uTransactions], false) != resS_OK)
        {
            std::puts("a response was not taken");
            return 0;
        }
        thread.RunUntil(0);
    }
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - begin;
    pMgr->ShutdownA(&nobody, nullptr);
    // The result of the shutdown is posted, so it has to be served while the user still exists.
    thread.RunUntil(0);
    pMgr->Release();
    thread.RunUntil(0);
    return time.count() / uROUNDS;
}

} // namespace

int main()
{
    CFrameworkInitializer::Initialize();
    InitializeCHeaderDefinition();
    InitializeCSipPacket();
    for (const unsigned uTransactions : {20u, 2000u, 20000u})
    {
        std::printf("%5u transactions: %.0f ns for each response\n", uTransactions, Measure(uTransactions));
    }
    FinalizeCSipPacket();
    CFrameworkInitializer::Finalize();
}
