/*
 * Declares the manager that carries one DSP's messages and packets through the rings and mailboxes
 * in its host port. dim_lo_mgr_init has to come first, because it fixes which buffers there are;
 * sending, polling and PrintDetails depend on that layout. Find picks a buffer by class and
 * direction, and the CBuffer interface hides whether it is a ring or a mailbox.
 */
#pragma once

#include "DimHostPort/CMailbox.h"
#include "DimHostPort/CRing.h"

#include <variant>

namespace JxTech
{

// The kit's own layout manager, for one DSP. It takes no memory but its own.
class CLayoutManager final : public ILayoutManager
{
public:
    // A DSP with bNeedsPadding moves only pairs of words.
    CLayoutManager(uint16_t uDsp, uint16_t uChannels, const DIM_HW_IF& rstHardware, void* pHandle, bool bNeedsPadding);
    // A copy would be wrong, because its m_apBuffers would still lead into the m_aStorage of the
    // first object.
    CLayoutManager(const CLayoutManager&) = delete;

    bool dim_lo_mgr_init(ILayoutResponse& rResponse, uint16_t uVersion, uint32_t uOffset,
                         SLayoutLimits& rstLimits) override;
    void dim_lo_mgr_term() override;
    bool dim_lo_mgr_reset(uint16_t uChannel, uint16_t uClasses) override;
    bool dim_lo_mgr_check_space(uint16_t uChannel, uint16_t uClass, size_t uBytes) override;
    bool dim_lo_mgr_send_pkt_dsp(uint16_t uChannel, std::span<const uint8_t> packet) override;
    bool dim_lo_mgr_send_msg_dsp(uint16_t uClass, const SMessageHeader& rstHeader, std::span<const uint16_t> words,
                                 std::span<const uint8_t> bytes) override;
    void dim_lo_mgr_poll(uint16_t uClasses) override;
    bool dim_lo_mgr_write_dsp_mem(uint32_t uOffset, std::span<const std::byte> data, bool bWords,
                                  bool bVerify) override;
    bool dim_lo_mgr_read_dsp_mem(uint32_t uOffset, std::span<uint16_t> words) override;

    // On the console. False when there is no layout yet.
    bool PrintDetails() const;

private:
    // Both arrays have room for twice this number, so six buffers to the DSP and six from it fit.
    static constexpr uint16_t uMAX_BUFFERS_EACH_WAY = 6;

    struct SDescriptor;

    bool ReadDescriptor(uint32_t uOffset, SDescriptor& rstDescriptor) const;
    bool SetUp(const SDescriptor& rstDescriptor, uint32_t uOffset);
    bool AddBuffer(SBufferPlace stPlace, uint32_t& ruNextIndexes);
    bool FindLimits(SLayoutLimits& rstLimits) const;
    bool Verify(uint32_t uOffset, std::span<const std::byte> data, bool bWords) const;
    bool IsConfigured() const;
    CBuffer* Find(uint16_t uClass, bool bToDsp, const char* pszCaller = nullptr) const;

    SHostPort m_stPort;
    const bool m_bNeedsPadding;
    bool m_bConfigured = false;
    // The buffers live inside the variants, so none needs the heap. An entry without a buffer
    // holds std::monostate.
    std::array<std::variant<std::monostate, CRing, CMailbox>, 2 * uMAX_BUFFERS_EACH_WAY> m_aStorage;
    std::array<CBuffer*, 2 * uMAX_BUFFERS_EACH_WAY> m_apBuffers{};
    size_t m_uBuffers = 0;
};

} // namespace JxTech
