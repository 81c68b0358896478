#pragma once

// What the host gives the kit when it creates it.

#include "DimApi/DimCodes.h"
#include "DimApi/DimReports.h"

namespace JxTech
{

class ILayoutManager;
struct SImageAccess;

inline constexpr uint32_t DIM_OPMODE_INTERRUPT_DATA = 0;
inline constexpr uint32_t DIM_OPMODE_POLLED = 1;
inline constexpr uint32_t DIM_OPMODE_INTERRUPT_ALL = 2;

struct DIM_CONFIG
{
    static constexpr uint32_t POWER_CLK_CTRL = 1;
    static constexpr uint32_t POWER_IDLE2 = 2;
    static constexpr uint32_t NEVER_RESET = 1;

    uint32_t opmode = DIM_OPMODE_POLLED;
    uint16_t to_tele_q_depth = 0; // Packets that may wait for one channel; 0: none wait.
    uint16_t no_of_dsps = 0;
    uint16_t max_chan_per_dsp = 0;
    uint16_t num_tcids = 0;
    uint16_t poll_period_min = 0; // In ms; 0: no limit.
    uint16_t poll_period_max = 0;
    uint32_t pkt_xfer_mode = 0; // 1: packets move by hardware, not through the host.
    uint16_t hw_xfer_type = 0;
    uint32_t power_ctrl = 0;
    uint16_t num_transactions = 0;
    uint16_t max_dnlds = 0;
    uint32_t cfg_options = 0;
};

enum class EDimProcType : uint32_t
{
    eUNKNOWN,
    eC549,
    eC5420,
    eC5402,
    eC5410,
    eHERC,
    eC5409,
    eC5421,
    eORION,
    eC549_C5409,
    eC5441,
    eC5510,
    eC5561,
    eVDSP,
    eC5440,
    eTITAN,
    eC6416,
    eDSP_ON_HOST,
    eRURA = 1000, // A control processor, which has DSPs behind it.
    eC5320 = 1003,
    eC5444
};

struct DIM_PROC_NODE
{
    EDimProcType type = EDimProcType::eC5510;
    uint16_t proc_num = 0;
    uint16_t parent = DIM_NO_PROC;
    uint16_t sibling = DIM_NO_PROC;
    int16_t core = 0; // 1 core A, 0 core B, -1 core C and so on.
};

struct DIM_BOOT_PARAMS
{
    uint32_t kind = 1;
    std::array<uint16_t, 16> words{};
};

// The way to one DSP's host port. Offsets and counts are in bytes.
//
// With bWords the data are 16-bit words in the host's order; without, bytes, of which the one at the even offset is
// the high half of the DSP's word.
struct DIM_HW_IF
{
    void* (*hw_open)(uint16_t uDsp) = nullptr;
    void (*hw_copy_dsp2mic)(void* pHandle, void* pTo, uint32_t uOffset, uint32_t uCount, bool bWords) = nullptr;
    void (*hw_copy_mic2dsp)(void* pHandle, uint32_t uOffset, const void* pFrom, uint32_t uCount, bool bWords) = nullptr;

    // These may be null.
    void (*hw_reset)(void* pHandle) = nullptr;
    void (*hw_door_bell)(void* pHandle) = nullptr;
    void (*hw_release)(void* pHandle) = nullptr;
    void (*hw_power)(void* pHandle, bool bDown) = nullptr;
    ILayoutManager* (*hw_get_lo_mgr)(void* pHandle) = nullptr;
    uint32_t (*hw_boot_params)(void* pHandle, DIM_BOOT_PARAMS& rstParams) = nullptr; // Answers the count of words.
};

// Word 0 is the clock multiplier, word 1 the count of time slots, word 5 the companding law.
using DIM_HW_CONFIG = std::array<uint16_t, 28>;

// The kit's own access to the images that the program carries. Null when there is none or too many are open.
SImageAccess* dspi_image_open(uint32_t uImageId);
SImageAccess* dspi_image_open_section(uint32_t uImageId, uint32_t uKey);
std::span<const uint8_t> dspi_image_read(SImageAccess* pImage, size_t uMaxBytes); // Empty at the end.
void dspi_image_close(SImageAccess* pImage);

// Called on the thread that polls; set_poll_period and api_pending also on one that makes a request, so they must not
// wait for the poll. What is null is not called.
struct DIM_HOST_CB_IF
{
    void (*set_poll_period)(uint16_t uMs) = nullptr;
    SImageAccess* (*image_open)(uint32_t uImageId) = dspi_image_open;
    std::span<const uint8_t> (*image_read)(SImageAccess* pImage, size_t uMaxBytes) = dspi_image_read;
    void (*image_close)(SImageAccess* pImage) = dspi_image_close;
    void (*dsp_failure)(uint16_t uDsp, int nError) = nullptr;
    void (*mem_read_resp)(uint16_t uDsp, std::span<const uint16_t> words, uint16_t uTransId) = nullptr;
    void (*ecpath_coeff_resp)(uint16_t uTcid, std::span<const uint16_t> words) = nullptr;
    void (*debug_trace_ind)(uint16_t uDsp, std::span<const uint16_t> words) = nullptr;
    SImageAccess* (*image_open_section)(uint32_t uImageId, uint32_t uKey) = dspi_image_open_section;
    void (*api_pending)() = nullptr; // In DIM_OPMODE_INTERRUPT_ALL: poll soon.
    void (*congestion_cleared)(uint16_t uDsp) = nullptr;
    void (*global_pkt_stat_ind)(uint16_t uDsp, uint16_t uTransId, const DIM_STAT_REPORT& rstReport) = nullptr;
};

} // namespace JxTech
