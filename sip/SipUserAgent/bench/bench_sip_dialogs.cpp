// What a message within a dialog costs, among few dialogs and among many, and whether a long call makes it dearer.
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <new>

// Counts for the whole process, array forms included, as the standard ones call the operator
// below. It is a plain number, so the counts hold only while a single thread allocates.
static size_t g_uAllocations = 0;

[[gnu::noinline]] void* operator new(size_t uSize)
{
    ++g_uAllocations;
    if (void* const p = std::malloc(uSize); p != nullptr)
    {
        return p;
    }
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* p) noexcept
{
    std::free(p);
}
// The compiler may choose the sized form or the plain one, so both must give back to free what
// came from malloc.
[[gnu::noinline]] void operator delete(void* p, size_t) noexcept
{
    std::free(p);
}

namespace JxTech
{

namespace
{

// Answers each request with 200 by itself. The client events stay empty, since the benchmark sends
// no request through this service.
struct SAnsweringMgr : ISipGenericMgr
{
    void EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket&) override
    {
        rControl.SendResponse(200, nullptr, nullptr, nullptr);
    }
    void EvProgress(ISipGenericSvc&, ISipClientEventControl&, const CSipPacket&) override {}
    void EvSuccess(ISipGenericSvc&, ISipClientEventControl&, const CSipPacket&) override {}
    void EvFailure(ISipGenericSvc&, ISipClientEventControl&, const CSipPacket&) override {}
};

// Returns the mean time of a request in microseconds. There must be at least one dialog, as
// uDialogs is a divisor below.
double MeasureRequest(unsigned uDialogs)
{
    CRegisteredClasses<CSipGenericSvc> classes;
    SUserAgentBed bed;
    SAnsweringMgr mgr;
    // The tags are the same everywhere, so the Call-ID alone tells the dialogs apart. Dialog and
    // number together make the branch unique, or a request would look like a retransmission of an
    // earlier one.
    const auto makeRequest = [](const char* pszMethod, unsigned uDialog, unsigned uNumber) {
        const std::string dialog = std::to_string(uDialog);
        return SUserAgentBed::Parse(
            std::string(pszMethod) + " sip:me@10.0.0.1 SIP/2.0\r\nVia: SIP/2.0/UDP 10.0.0.1;branch=z9hG4bK" + dialog +
            "." + std::to_string(uNumber) +
            "\r\nFrom: <sip:peer@10.0.0.1>;tag=peer\r\nTo: <sip:me@10.0.0.1>;tag=me\r\nCall-ID: " + dialog +
            "\r\nCSeq: " + std::to_string(uNumber) + " " + pszMethod + "\r\nContent-Length: 0\r\n\r\n");
    };
    for (unsigned u = 0; u < uDialogs; ++u)
    {
        ISipContext* const pContext = bed.MakeUserAgent({"CSipGenericSvc"});
        bed.Get<ISipGenericSvc>(pContext)->SetManager(&mgr);
        bed.Get<ISipUserAgentSvc>(pContext)->Establish(*makeRequest("INVITE", u, 1), ESipDirection::eRECEIVED);
    }

    constexpr unsigned uREQUESTS = 20000;
    std::chrono::steady_clock::duration time{};
    for (unsigned u = 0; u < uREQUESTS; ++u)
    {
        // Goes round the dialogs, and CSeq rises within each, starting after the 1 of the INVITE.
        // Among 20 dialogs, request 45 goes to dialog 5 with number 2 + 2 = 4.
        const CNewSipPacketPtr request = makeRequest("INFO", u % uDialogs, 2 + u / uDialogs);
        // Only Receive is timed; building the request and clearing up after it stay outside.
        const auto begin = std::chrono::steady_clock::now();
        bed.Receive(*request);
        time += std::chrono::steady_clock::now() - begin;
        bed.vecSent.clear();
        bed.Run(32000); // Its transaction ends.
    }
    return std::chrono::duration<double, std::micro>(time).count() / uREQUESTS;
}

// Prints its figures and checks none of them, so a slower run still passes.
TEST(Bench, Dialogs)
{
    const double few = MeasureRequest(20);
    const double many = MeasureRequest(2000);
    std::printf("request among 20 dialogs: %.2f us, among 2000: %.2f us\n", few, many);

    SUserAgentBed bed;
    STestSessionMgr mgr(bed);
    const CEComPtr<ISipSessionSvc> session = bed.Get<ISipSessionSvc>(bed.MakeUserAgent({"CSipSessionSvc"}));
    session->SetManager(&mgr);
    CEComPtr<ISipClientTransaction> transaction;
    session->Invite(nullptr, nullptr, nullptr, transaction);
    // All the responses belong to one INVITE. If the 1000th allocates more than the 10th, the cost
    // grows with the length of the call; the first few are not printed, as they may include
    // setting up.
    for (unsigned u = 1; u <= 1000; ++u)
    {
        const size_t uBefore = g_uAllocations;
        bed.Respond(180);
        if (u == 10 || u == 1000)
        {
            std::printf("provisional response %u: %zu allocations\n", u, g_uAllocations - uBefore);
        }
    }
}

} // namespace

} // namespace JxTech

int main(int nArguments, char** ppszArguments)
{
    testing::InitGoogleTest(&nArguments, ppszArguments);
    return RUN_ALL_TESTS();
}
