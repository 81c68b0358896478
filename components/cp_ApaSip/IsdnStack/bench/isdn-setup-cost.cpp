// What the stack spends on reading and acknowledging one SETUP and its RELEASE COMPLETE on a primary-rate line:
//
//     valgrind --tool=callgrind --toggle-collect='*CIsdnStack::Serve*' isdn-setup-cost
//
// "Collected", divided by the number of pairs, should stay below 30,000 instructions.

#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnStack/CIsdnStack.h"
#include "platform/Device.h"

#include <sys/socket.h>

using namespace JxTech;

namespace
{

class CExchange final : public IPlayedDevice, public IIsdnCCbMessage
{
public:
    std::optional<int> Open(int) override
    {
        // A packet socket keeps the frame boundaries. The stack gets one end and Send writes to
        // the other; a failure comes back as the negative errno.
        return socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK, 0, m_anPair) == 0 ? m_anPair[0] : -errno;
    }
    // What the stack sends is dropped and counts as written in full, so its output neither blocks
    // nor piles up.
    std::optional<ssize_t> Write(const void*, size_t uSize) override { return uSize; }
    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        m_nCalls += message.m_ePrimitive == eISDN_SETUP_INDICATION;
    }

    void Send(CIsdnStack& rStack, const std::vector<uint8_t>& rvecFrame) const
    {
        send(m_anPair[1], rvecFrame.data(), rvecFrame.size(), 0);
        // poll passes over a negative descriptor, so no wake-up is needed, and false keeps Serve
        // from waiting.
        rStack.Serve(-1, false);
    }

    int m_nCalls = 0;

private:
    int m_anPair[2] = {};
};

} // namespace

int main()
{
    constexpr int nPAIRS = 1000;
    const auto spExchange = std::make_shared<CExchange>();
    CIsdnInterfaceInfo info = MakeLine(false, false, eSWITCH_DSS1_PRI);
    info.m_strDevice = "/dev/isdn/d-0";
    PlayDevice(info.m_strDevice, spExchange);

    // The time stands still at 0, so that no timer runs out among the frames measured.
    CIsdnTimerMux mux([] { return 0; });
    CIsdnStack stack(*spExchange, nullptr, {info}, mux);
    stack.Start();
    spExchange->Send(stack, FromHex("54 4c 51 00 00 00 00 03"));
    spExchange->Send(stack, FromHex("02 01 7f"));

    std::vector<uint8_t> avecFrames[] = {FromHex("02 01 00 00 08 02 00 01 05 04 03 80 90 a3 18 03 a1 83 81 28 03 41 6e "
                                                 "6e 6c 05 21 81 35 35 35 70 04 a1 31 30 30 a1"),
                                         FromHex("02 01 00 00 08 02 00 01 5a 08 02 82 90")};
    for (int nFrame = 0; nFrame < 2 * nPAIRS; ++nFrame)
    {
        // The third octet carries the send number in its upper seven bits and must go up by one
        // per frame, modulo 128: frame 1 gives 02, frame 127 gives fe, and frame 128 is cut to 00.
        avecFrames[nFrame % 2][2] = static_cast<uint8_t>(nFrame << 1);
        spExchange->Send(stack, avecFrames[nFrame % 2]);
    }
    printf("%d pairs\n", spExchange->m_nCalls);
    return spExchange->m_nCalls == nPAIRS ? 0 : 1;
}
