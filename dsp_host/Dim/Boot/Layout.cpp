#include "Dim/Boot/Layout.h"

#include "Dim/Messages/Receive.h"

namespace JxTech
{
namespace
{

constexpr uint16_t uMIN_MESSAGE_BYTES = 128;
constexpr uint16_t uMAX_MESSAGE_BYTES = 258;

// Each core of a C5561 has its window in the one host port.
uint32_t GetCoreWindow(const SDsp& rDsp)
{
    return static_cast<uint32_t>(1 - rDsp.m_pNode->core) << 24;
}

ILayoutManager* ChooseLayoutManager(SDsp& rDsp)
{
    if (rDsp.m_pHardware->hw_get_lo_mgr != nullptr)
    {
        if (ILayoutManager* pLayout = rDsp.m_pHardware->hw_get_lo_mgr(rDsp.m_pHandle))
        {
            return pLayout;
        }
        DimSpy(1, "DIM: %d:*, dimp_find_and_init_lo_mgr(), hw_iface returned No Layout Mgr If", rDsp.m_uNumber);
    }
    if (!rDsp.m_ownLayout)
    {
        rDsp.m_ownLayout.emplace(rDsp.m_uNumber, dim_mcb.m_stConfig.max_chan_per_dsp, *rDsp.m_pHardware, rDsp.m_pHandle,
                                 rDsp.GetType() == EDimProcType::eC5561);
    }
    return &*rDsp.m_ownLayout;
}

bool Initialize(SDsp& rDsp, ILayoutManager& rLayout)
{
    const SDownload& rstDownload = rDsp.m_stDownload;
    const bool bDescribed = rstDownload.m_uHpiVersion >= uHPI_VERSION_DESCRIBED;
    SLayoutLimits stLimits{uMIN_MESSAGE_BYTES, uMIN_MESSAGE_BYTES, uMIN_MESSAGE_BYTES, SLayoutLimits::EDownload::eHPI};
    if (!rLayout.dim_lo_mgr_init(dim_lo_resp_if(), rstDownload.m_uHpiVersion,
                                 bDescribed ? rstDownload.m_uHpiOffset : GetBootBase(rDsp), stLimits))
    {
        return false;
    }
    if (stLimits.max_msglen_b < uMIN_MESSAGE_BYTES)
    {
        return DimRefuse(false, 4,
                         "DIM: %d:*, dimp_find_and_init_lo_mgr(). max_msglen_b(%d) from lo mgr < min reqd(%d)",
                         rDsp.m_uNumber, stLimits.max_msglen_b, uMIN_MESSAGE_BYTES);
    }
    stLimits.max_msglen_b = std::min(stLimits.max_msglen_b, uMAX_MESSAGE_BYTES);

    CKitLock lock;
    rDsp.m_stLimits = stLimits;
    return true;
}

bool Write(SDsp& rDsp, uint32_t uOffset, std::span<const std::byte> data, bool bWords)
{
    ILayoutManager* pLayout = rDsp.m_pLayout;
    return pLayout != nullptr &&
           pLayout->dim_lo_mgr_write_dsp_mem(uOffset, data, bWords, dim_mcb.HasOption(DIM_OPT_DNLD_VERIFY));
}

} // namespace

uint32_t GetBootBase(const SDsp& rDsp)
{
    using enum EDimProcType;
    constexpr std::pair<EDimProcType, uint32_t> astBASES[] = {
        {eC5420, 0x2000}, {eC5402, 0x2000}, {eC5410, 0x2000},  {eC5409, 0x2000},  {eC5441, 0x2000},
        {eC5440, 0x2000}, {eC5320, 0x2000}, {eC5444, 0x2000},  {eC5421, 0x2000},  {eORION, 0x3000},
        {eVDSP, 0x3000},  {eC5561, 0x3000}, {eC5510, 0x10000}, {eTITAN, 0x10000}, {eC6416, 0x10600}};

    const auto* pstBase = std::ranges::find_if(astBASES, [&](const auto& rst) { return rst.first == rDsp.GetType(); });
    return (pstBase != std::end(astBASES) ? pstBase->second : 0) +
           (rDsp.GetType() == eC5421 && rDsp.m_pNode->core == 0 ? 0x40000 : 0) +
           (rDsp.GetType() == eC5561 ? GetCoreWindow(rDsp) : 0);
}

bool dimp_find_and_init_lo_mgr(SDsp& rDsp)
{
    if (ILayoutManager* pBefore = rDsp.m_pLayout.exchange(nullptr))
    {
        pBefore->dim_lo_mgr_term();
    }
    if (rDsp.m_pHardware == nullptr)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Layout manager create failed.", rDsp.m_uNumber);
    }
    ILayoutManager* pLayout = ChooseLayoutManager(rDsp);
    if (!Initialize(rDsp, *pLayout))
    {
        pLayout->dim_lo_mgr_term();
        return false;
    }
    rDsp.m_pLayout = pLayout;

    // A C5561 that is loaded by messages takes them slowly.
    const bool bSlow =
        rDsp.GetType() == EDimProcType::eC5561 && rDsp.m_stLimits.dnld_mode == SLayoutLimits::EDownload::eMESSAGES;
    dim_mcb.m_astServices[eWORK_SIGNALLING] = bSlow ? SMessageService{1, 5} : stUSUAL_SIGNALLING_SERVICE;
    dim_mcb.m_astServices[eWORK_CONTROL] = bSlow ? SMessageService{1, 5} : stUSUAL_CONTROL_SERVICE;
    return true;
}

bool dimp_hpi_startup(SDsp& rDsp)
{
    constexpr uint32_t uINFORMATION_BLOCK = 0xFF2;
    constexpr uint16_t uOWNER_BITS = 6;

    const int nDsp = rDsp.m_uNumber;
    std::array<uint16_t, 4> auBlock;
    if (!rDsp.m_pLayout.load()->dim_lo_mgr_read_dsp_mem(GetBootBase(rDsp) + uINFORMATION_BLOCK, auBlock))
    {
        return false;
    }
    const auto [uHigh, uLow, uOptions, uVersion] = auBlock;
    DimSpy(2, "DIM: %d:*, HPI Info: SA=0x%04x-0x%04x, Options=0x%04x, Ver=0x%04x", nDsp, uHigh, uLow, uOptions,
           uVersion);
    if (uVersion > uHPI_VERSION_LEGACY && uVersion != uHPI_VERSION_DESCRIBED)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. HPI Version ID (%d) is not supported!", nDsp, uVersion);
    }
    if ((uOptions & ~uOWNER_BITS) != 0)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. HPI option (%d) is not supported!", nDsp, uOptions);
    }
    if (uOptions != 0)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. HPI option for FIFO owner (%d) is not supported!", nDsp,
                         uOptions >> 1);
    }

    rDsp.m_stDownload.m_uHpiVersion = uVersion;
    rDsp.m_stDownload.m_uHpiOffset = 2 * (uint32_t{uHigh} << 16 | uLow) -
                                     (rDsp.GetType() == EDimProcType::eORION ? 0x4000 : 0) +
                                     (rDsp.GetType() == EDimProcType::eC5561 ? GetCoreWindow(rDsp) : 0);
    DimSpy(2, "DIM: %d:*, dpr_offset=0x%04x (bytes)", nDsp, rDsp.m_stDownload.m_uHpiOffset);
    return dimp_find_and_init_lo_mgr(rDsp);
}

bool WriteDspWords(SDsp& rDsp, uint32_t uOffset, std::span<const uint16_t> words)
{
    return Write(rDsp, uOffset, std::as_bytes(words), true);
}

bool WriteDspBytes(SDsp& rDsp, uint32_t uOffset, std::span<const uint8_t> bytes)
{
    return Write(rDsp, uOffset, std::as_bytes(bytes), false);
}

} // namespace JxTech
