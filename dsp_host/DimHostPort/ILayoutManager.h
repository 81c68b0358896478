#pragma once

#include <cstdint>
#include <span>

namespace JxTech
{

// What a buffer of the host port carries, a bit each.
inline constexpr uint16_t uCLASS_SIGNALLING = 0x0001;
inline constexpr uint16_t uCLASS_CONTROL = 0x0002;
inline constexpr uint16_t uCLASS_LOW_PRIORITY = 0x0004;
inline constexpr uint16_t uCLASS_MESSAGES = 0x0007;
inline constexpr uint16_t uCLASS_PACKETS = 0x8000;

inline constexpr uint16_t uALL_CHANNELS = 0xFFF8;

inline constexpr uint16_t uHPI_VERSION_LEGACY = 1;        // The layout is built in.
inline constexpr uint16_t uHPI_VERSION_DESCRIBED = 0x100; // The DSP describes it.

inline constexpr int nHPI_INCONSISTENT = -5;

// The length of a message counts five words before its parameters, one of which is never sent.
inline constexpr uint16_t uMESSAGE_HEADER_WORDS = 5;
inline constexpr uint16_t uADDRESS_ALL_CHANNELS = 0xFFFF;

struct SMessageHeader
{
    uint16_t m_uLength;
    uint16_t m_uAddress;
    uint16_t m_uId;
    uint16_t m_uTransId;
};

// Copies the next part of a record straight from the DSP's memory. Beyond the record's end there are zeros.
class IRecordReader
{
public:
    virtual void ReadWords(std::span<uint16_t> words) = 0;
    virtual void ReadBytes(std::span<uint8_t> bytes) = 0;
    virtual void Skip(size_t uBytes) = 0;

protected:
    ~IRecordReader() = default;
};

// Gets what a poll finds. What it answers with false stays where it is, and is offered again by the next poll.
class ILayoutResponse
{
public:
    virtual bool lo_resp_recv_pkt_dsp(uint16_t uDsp, uint16_t uChannel, uint16_t uLength, IRecordReader& rPacket) = 0;
    virtual bool lo_resp_recv_msg_dsp(uint16_t uDsp, uint16_t uClass, const SMessageHeader& rstHeader,
                                      IRecordReader& rParameters) = 0;
    virtual void lo_resp_dpr_err(uint16_t uDsp, uint16_t uChannel, int nError) = 0;

protected:
    ~ILayoutResponse() = default;
};

struct SLayoutLimits
{
    enum class EDownload : uint16_t
    {
        eNONE,
        eHPI,
        eMESSAGES
    };

    // The largest message of each class.
    uint16_t max_msglen_b = 0;
    uint16_t max_hiprio_msglen_b = 0;
    uint16_t max_loprio_msglen_b = 0;
    EDownload dnld_mode = EDownload::eNONE;
    bool m_bPacketMailbox = false; // A channel has room for one packet only.
};

// Passes messages and packets through the buffers that one DSP's firmware has laid out in its host port.
//
// Nothing here waits. The buffers are for one thread, the one that polls; plain memory is for any.
class ILayoutManager
{
public:
    // Reads the layout at the byte offset, or takes the built-in one there, and empties all buffers.
    virtual bool dim_lo_mgr_init(ILayoutResponse& rResponse, uint16_t uVersion, uint32_t uOffset,
                                 SLayoutLimits& rstLimits) = 0;

    // Ends polling, also a poll that is running, until the next reset.
    virtual void dim_lo_mgr_term() = 0;

    // A single channel goes with uCLASS_PACKETS alone.
    virtual bool dim_lo_mgr_reset(uint16_t uChannel, uint16_t uClasses) = 0;

    // Sending trusts that this was asked just before.
    virtual bool dim_lo_mgr_check_space(uint16_t uChannel, uint16_t uClass, size_t uBytes) = 0;
    virtual bool dim_lo_mgr_send_pkt_dsp(uint16_t uChannel, std::span<const uint8_t> packet) = 0;
    // The parameters are the words, then the bytes, whose count is even.
    virtual bool dim_lo_mgr_send_msg_dsp(uint16_t uClass, const SMessageHeader& rstHeader,
                                         std::span<const uint16_t> words, std::span<const uint8_t> bytes) = 0;
    virtual void dim_lo_mgr_poll(uint16_t uClasses) = 0;

    // With bVerify the data are read back, and false tells of a difference.
    virtual bool dim_lo_mgr_write_dsp_mem(uint32_t uOffset, std::span<const std::byte> data, bool bWords,
                                          bool bVerify) = 0;
    virtual bool dim_lo_mgr_read_dsp_mem(uint32_t uOffset, std::span<uint16_t> words) = 0;

protected:
    ~ILayoutManager() = default;
};

} // namespace JxTech
