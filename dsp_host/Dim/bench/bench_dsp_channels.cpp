// What the kit costs, as counts, on the played board: idle, and with ten G.711 channels at 20 ms that hear each other.
//
// Fails when the kit takes from the heap after its start, or when voice passes the host port from or to another place
// than its user's buffer.

#include "Basic/testing/CountAllocations.h"
#include "Dim/Core/Message.h"
#include "Dim/Dim.h"
#include "platform/Device.h"
#include "platform/played/CPlayedBoard.h"
#include "platform/testing/CBoardCopy.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

using namespace JxTech;

namespace
{

constexpr uint16_t uDSPS = 2;
constexpr uint16_t uCHANNELS = 10;
// At 10 ms a poll, 2000 polls tell the kit that 20 s have passed.
constexpr unsigned uPOLLS = 2000;
constexpr uint16_t uPOLL_MS = 10;

// The port functions and PassToNeighbour() add to these. Poll() clears them first, so its answer
// covers that run alone.
struct SCounts
{
    unsigned m_uWordsRead = 0;
    unsigned m_uPackets = 0;
    unsigned m_uPacketBytes = 0;
    unsigned m_uBytesIntoBuffers = 0;
    unsigned m_uBytesOutOfBuffers = 0;
} g_stCounts;

// OpenPort() hands out plain pointers to these as the kit's handles, so they must stay until
// gg_app_free_mem() is done.
std::unique_ptr<IDspRegisters> g_aupRegisters[uDSPS];

// Taken in turn: a packet is back in the DSP long before its buffer comes round.
uint8_t g_aauBuffers[256][256];
// Wraps from 255 to 0 by its type, which fits the 256 buffers. Another number of buffers needs
// another way to wrap.
uint8_t g_uNextBuffer = 0;

// The library's comparisons order unrelated pointers too, for which the built-in operators promise
// nothing. Much of what passes the port lies outside the array.
bool IsInBuffers(const void* p)
{
    return std::greater_equal<const void*>()(p, g_aauBuffers) && std::less<const void*>()(p, std::end(g_aauBuffers));
}

// Offsets count bytes, but register 4 takes a word address: offset 0x200 becomes 0x100. The loops
// below seek once and then use register 2 repeatedly, so they rely on the address moving on with
// each access.
IDspRegisters& Seek(void* pHandle, uint32_t uOffset)
{
    IDspRegisters& rRegisters = *static_cast<IDspRegisters*>(pHandle);
    rRegisters.Write(4, Low(uOffset / 2));
    return rRegisters;
}

void* OpenPort(uint16_t uDsp)
{
    const int nFd = OpenDevice(uDsp == 0 ? "/dev/dsp/dsp0" : "/dev/dsp/dsp1", O_RDWR);
    g_aupRegisters[uDsp] = MapDspRegisters(nFd);
    close(nFd);
    return g_aupRegisters[uDsp].get();
}

// Without bWords the data is a byte stream with the high byte of each word first: 0x1234 arrives
// as 12 34. An odd count, say 5, reads three words and keeps one byte of the last.
void ReadPort(void* pHandle, void* pTo, uint32_t uOffset, uint32_t uCount, bool bWords)
{
    g_stCounts.m_uWordsRead += (uCount + 1) / 2;
    g_stCounts.m_uBytesIntoBuffers += IsInBuffers(pTo) ? uCount : 0;
    IDspRegisters& rRegisters = Seek(pHandle, uOffset);
    for (uint32_t u = 0; u < uCount; u += 2)
    {
        const uint16_t uWord = bWords ? rRegisters.Read(2) : htobe16(rRegisters.Read(2));
        memcpy(static_cast<uint8_t*>(pTo) + u, &uWord, std::min(uCount - u, 2u));
    }
}

void WritePort(void* pHandle, uint32_t uOffset, const void* pFrom, uint32_t uCount, bool bWords)
{
    g_stCounts.m_uBytesOutOfBuffers += IsInBuffers(pFrom) ? uCount : 0;
    IDspRegisters& rRegisters = Seek(pHandle, uOffset);
    for (uint32_t u = 0; u < uCount; u += 2)
    {
        // Starts at 0, so that the last word of an odd count is filled up with a zero byte.
        uint16_t uWord = 0;
        memcpy(&uWord, static_cast<const uint8_t*>(pFrom) + u, std::min(uCount - u, 2u));
        rRegisters.Write(2, bWords ? uWord : be16toh(uWord));
    }
}

// Refuses more than the 256 bytes of one buffer. The handle is the buffer itself, and nothing has
// to be given back.
bool GetBuffer(uint16_t, uint8_t** ppData, uint16_t uLength, void** ppHandle)
{
    *ppHandle = *ppData = g_aauBuffers[g_uNextBuffer++];
    return uLength <= sizeof g_aauBuffers[0];
}

// Flipping the lowest bit pairs the channels, 0 with 1 up to 8 with 9, so uCHANNELS must be even.
// The same buffer goes back in without a copy, so each packet should cross the port once in each
// direction.
bool PassToNeighbour(uint16_t uTcid, uint32_t, uint8_t* pData, uint16_t uLength, void* pHandle)
{
    ++g_stCounts.m_uPackets;
    g_stCounts.m_uPacketBytes += uLength;
    return dim_get_interface<DIM_PKT_RECV_IF>()->recv_packet(uTcid ^ 1, 0, pData, uLength, pHandle);
}

// The release writes to word 0xF000. The offset is doubled because Seek() halves it.
const DIM_HW_IF stHARDWARE{.hw_open = OpenPort,
                           .hw_copy_dsp2mic = ReadPort,
                           .hw_copy_mic2dsp = WritePort,
                           .hw_release = [](void* pHandle) { Seek(pHandle, 2 * 0xF000).Write(2, 0); }};
const DIM_PKT_SEND_IF stPACKETS{GetBuffer, [](uint16_t, uint8_t*, void*) {}, PassToNeighbour};
const DIM_HOST_CB_IF stHOST{};
const DIM_CHN_RESP_IF stLEGACY_RESPONSES{};
const DIM_CHAN2_RESP_IF stRESPONSES{};

// What the played board takes from the heap is not counted.
SCounts Poll(CPlayedBoard& rBoard, unsigned uPolls)
{
    g_stCounts = {};
    while (uPolls-- > 0)
    {
        // Put back after the board's step, so that only the kit's own allocations remain in the
        // count.
        const unsigned uAllocations = g_uAllocations;
        rBoard.Step();
        g_uAllocations = uAllocations;
        dim_get_interface<DIM_REQ_IF>()->dim_poll(uPOLL_MS);
    }
    return g_stCounts;
}

void StartKit(CPlayedBoard& rBoard)
{
    gg_app_create_mem();
    dspld_init_images();
    dspi_create(uPOLL_MS);
    dimhw_init(stHARDWARE);
    dim_create({.to_tele_q_depth = 100,
                .no_of_dsps = uDSPS,
                .max_chan_per_dsp = 16,
                .num_tcids = 20,
                .poll_period_min = 2,
                .poll_period_max = uPOLL_MS,
                .num_transactions = 120,
                .max_dnlds = 4},
               &stHOST, dim_hw_query_if_ptrs(), dim_hw_query_proc_node_ptrs());
    for (uint16_t uDsp = 0; uDsp < uDSPS; ++uDsp)
    {
        dim_get_interface<DIM_REQ_IF>()->dim_download_dsp_image(uDsp, 0, 16, {10, 32}, nullptr,
                                                                [](uint16_t, uint32_t, void*) {});
    }
    // Lets the downloads run, so that what they allocate falls before main() clears the count.
    Poll(rBoard, 20);
}

// Every channel sits on DSP 0, and its number there equals its TCID. The polls after opening give
// the DSP time to act before voice mode is asked for.
void StartCall(CPlayedBoard& rBoard, uint16_t uTcid)
{
    const DIM_CHAN2_REQ_IF& rChannel = *dim_get_interface<DIM_CHAN2_REQ_IF>();
    dim_get_interface<DIM_REQ_IF>()->dim_assoc_dsp_channel(uTcid, 0, uTcid, &stLEGACY_RESPONSES, &stPACKETS);
    rChannel.dim_register_if2(uTcid, DIM_CHAN2_RESP_IF::ID, &stRESPONSES);

    const DIM_TDM_CONFIG stTdm{3, Low(uTcid + 1), Low(uTcid + 1)};
    const DIM_ENCAP_CONFIG stEncap{.valid_params = 0x27, .encap = DIM_ENCAP_RTP, .ssrc = 1u + uTcid, .value16 = 1};
    const DIM_PROFILE stProfile{.encap = DIM_ENCAP_RTP, .num_vp = 1, .vp = {{{9, 0, 640}}}};
    const DIM_CHANNEL_CONFIG stChannel{.tdm = &stTdm, .encap = &stEncap, .profile = &stProfile};
    rChannel.dim_api_open_channel2(uTcid, 1, &stChannel);
    Poll(rBoard, 2);

    const DIM_ENCODE_CONFIG stEncode{7, DIM_ENCODE_CONFIG::VOICE_CODER, 0, 9, 0, 1280};
    const DIM_CHANNEL_STATE stOpen{0x11F, 0x1F, 0x11F, 0x1F};
    const DIM_VOICE_PLAYOUT stPlayout{7, 20, 40, 100};
    const DIM_VOICE_CONFIG stVoice{.encode = &stEncode, .playout = &stPlayout, .channel_state = &stOpen};
    rChannel.dim_api_voice_mode2(uTcid, 1, &stVoice);
    Poll(rBoard, 2);
}

} // namespace

int main()
{
    const CBoardCopy copy;
    CPlayedBoard board;
    StartKit(board);

    // From here to the end of the closing polls each allocation of the kit counts, those for
    // opening and closing channels too.
    g_uAllocations = 0;
    const SCounts stIdle = Poll(board, uPOLLS);
    for (uint16_t uTcid = 0; uTcid < uCHANNELS; ++uTcid)
    {
        StartCall(board, uTcid);
    }
    const SCounts stBusy = Poll(board, uPOLLS);
    for (uint16_t uTcid = 0; uTcid < uCHANNELS; ++uTcid)
    {
        dim_get_interface<DIM_CHAN2_REQ_IF>()->dim_api_close_channel2(uTcid, 0, nullptr);
    }
    Poll(board, 10);
    // Read before the kit is taken down, which is not part of the measurement.
    const unsigned uAllocations = g_uAllocations;
    gg_app_free_mem();
    std::ranges::fill(g_aupRegisters, nullptr);

    // 1.00 means that each packet byte was copied once from the port into the user's buffer; a
    // detour through a buffer of the kit would show as 0.00. If no packet passed, this is 0 / 0,
    // not a number, and the comparison at the end fails as it should.
    const double dIn = static_cast<double>(stBusy.m_uBytesIntoBuffers) / stBusy.m_uPacketBytes;
    const double dOut = static_cast<double>(stBusy.m_uBytesOutOfBuffers) / stBusy.m_uPacketBytes;
    std::printf("\nwords that an idle poll reads of a DSP    %.2f\n", 1.0 * stIdle.m_uWordsRead / uPOLLS / uDSPS);
    std::printf("packets each way                          %u\n", stBusy.m_uPackets);
    std::printf("copies of each, port to user's buffer     %.2f\n", dIn);
    std::printf("copies of each, user's buffer to port     %.2f\n", dOut);
    std::printf("allocations after the start               %u\n", uAllocations);
    // The margin of 0.01 allows for packets that are under way when a run begins or ends.
    return uAllocations == 0 && std::abs(dIn - 1) < 0.01 && std::abs(dOut - 1) < 0.01 ? 0 : 1;
}
