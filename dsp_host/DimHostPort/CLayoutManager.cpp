/*
 * Sets up the buffers of one DSP's host port from a layout, either built in or read from a
 * descriptor in the DSP's memory, and routes messages and packets to them by class. The layout's
 * entries become mailboxes and rings, whose places are worked out here. After that, a class bit
 * and a direction pick the buffer for a space check, a send or a poll. The buffers share one port
 * record, whose version and alignment must be set before sizes and index slots are computed from
 * them. Initialization comes first; termination stops polling until a reset or a new
 * initialization.
 */
#include "DimHostPort/CLayoutManager.h"

#include "DimOs/Spy.h"

#include <algorithm>
#include <cstring>
#include <ranges>
#include <utility>

namespace JxTech
{

// As it stands in the DSP's memory. Addresses count words from the descriptor's own.
struct CLayoutManager::SDescriptor
{
    // Bounds the read in ReadDescriptor: a larger hpi_size is refused before it serves as a
    // length, so at most 128 bytes are fetched.
    static constexpr size_t uMAX_WORDS = 64;

    struct SAddress
    {
        // Widens the high half before shifting it, and doubles the result because the port counts
        // bytes: {0, 0x47F} from base 0 gives 0x8FE.
        uint32_t ToOffset(uint32_t uBase) const { return uBase + 2 * (uint32_t{m_uHigh} << 16 | m_uLow); }

        // High half first, as the descriptor has it. A single uint32_t would come out with its
        // halves swapped on a little-endian host.
        uint16_t m_uHigh, m_uLow;
    };

    // Six words without gaps. The descriptor is copied over the struct as raw memory, so a new or
    // wider field would shift all that follow.
    struct SEntry
    {
        // Comes raw from the DSP and may hold a value that is no enumerator; AddBuffer's default
        // case catches that.
        EBufferType fifo_type;
        uint16_t pkt_classes;
        SAddress fifo_start;
        uint16_t fifo_size, fifo_options;
    };

    // hpi_size counts words, itself included: seven up to the entries, and six for an entry, so
    // six entries make 43.
    uint16_t hpi_size, version_id, d2m_fifos, m2d_fifos;
    SAddress acs_sa;
    uint16_t alignment;
    // Buffers to the host come first, and those to the DSP follow directly, not from a fixed
    // halfway point.
    std::array<SEntry, 2 * uMAX_BUFFERS_EACH_WAY> entries;
};

namespace
{

// Negation keeps the lowest set bit and flips those above it, so 0x0006 gives 0x0002. Zero stays
// zero, which matches no buffer in Find.
uint16_t LowestClass(uint16_t uClasses)
{
    return uClasses & -uClasses;
}

// Expects a single bit, since the table is searched for equality; a mask such as 0x0006 would come
// out as UNKNOWN.
const char* ClassName(uint16_t uClass)
{
    constexpr std::pair<uint16_t, const char*> astNAMES[] = {{0x1, "HIGH PRIORITY MSG"}, {0x2, "NORMAL PRIORITY MSG"},
                                                             {0x4, "LOW PRIORITY MSG"},  {0x8, "ANNOUNCEMENTS"},
                                                             {0x100, "BULK DELAY"},      {0x200, "DEBUG"},
                                                             {0x8000, "VOICE/FAX/DATA"}};
    const auto* pstName = std::ranges::find_if(astNAMES, [&](const auto& rst) { return rst.first == uClass; });
    return pstName != std::end(astNAMES) ? pstName->second : "UNKNOWN";
}

// Takes a byte offset but prints a word address in two halves, so 0x900 shows as 0x0000 0480.
void PrintAddress(const char* pszName, uint32_t uOffset)
{
    XdbgPrintf("DIM: ---- %-18s= 0x%04x %04x\n", pszName, uOffset / 2 >> 16, uOffset / 2 & 0xFFFF);
}

// Shows the place as AddBuffer left it, so the start and size of an INDEX buffer leave out its two
// index words. AddBuffer's choice of types also keeps the lookup in the name table within range.
void PrintBuffer(const SBufferPlace& rstPlace)
{
    constexpr const char* apszTYPES[] = {"GENERAL", "FLOW CONTROL", "CHANNELIZED", "MAILBOX", "INDEX"};

    XdbgPrintf("DIM: ---- FIFO Type         = %s\n", apszTYPES[static_cast<size_t>(rstPlace.m_eType)]);
    XdbgPutS("DIM: ---- Allowed Pkt Types = ");
    const char* pszSeparator = "";
    // Clearing the lowest bit each round lists the classes in rising order: 0x0006 names 0x2, then
    // 0x4. The separator is empty before the first name and a slash from then on.
    for (uint16_t uRest = rstPlace.m_uClasses; uRest != 0; uRest &= uRest - 1)
    {
        XdbgPrintf("%s%s", std::exchange(pszSeparator, "/"), ClassName(LowestClass(uRest)));
    }
    XdbgPutS("\n");
    PrintAddress("FIFO Start", rstPlace.m_uStart);
    XdbgPrintf("DIM: ---- FIFO Size         = 0x%04x (%d)\n", rstPlace.m_uWords, rstPlace.m_uWords);
    PrintAddress("ACS Offset", rstPlace.m_uIndexes);
}

} // namespace

// Keeps the hardware by address, so rstHardware must outlive its use here. The port has no
// response until dim_lo_mgr_init supplies one.
CLayoutManager::CLayoutManager(uint16_t uDsp, uint16_t uChannels, const DIM_HW_IF& rstHardware, void* pHandle,
                               bool bNeedsPadding)
    : m_stPort{uDsp, uChannels, &rstHardware, pHandle}, m_bNeedsPadding(bNeedsPadding)
{
}

// Takes the built-in layout for the legacy version, and reads a descriptor at uOffset for a
// described one; addresses count from uOffset either way. What governs afterwards is the
// version_id in the layout, not uVersion. rResponse is kept by address, so it must outlive the
// polling.
bool CLayoutManager::dim_lo_mgr_init(ILayoutResponse& rResponse, uint16_t uVersion, uint32_t uOffset,
                                     SLayoutLimits& rstLimits)
{
    using enum EBufferType;
    // Each way has two mailboxes and a ring. The alignment of 2 is the one that ReadDescriptor
    // accepts for legacy versions too.
    constexpr SDescriptor stBUILT_IN{43,
                                     uHPI_VERSION_LEGACY,
                                     3,
                                     3,
                                     {0, 0x47F},
                                     2,
                                     {{{eMAILBOX, 0x0006, {0, 0x040}, 0x40, 0},
                                       {eMAILBOX, 0x0001, {0, 0x0C0}, 0x40, 0},
                                       {eINDEX, 0x8000, {0, 0x480}, 0x380, 0},
                                       {eMAILBOX, 0x0006, {0, 0x000}, 0x40, 0},
                                       {eMAILBOX, 0x0001, {0, 0x080}, 0x40, 0},
                                       {eINDEX, 0x8000, {0, 0x100}, 0x380, 0}}}};

    const int nDsp = m_stPort.m_uDsp;
    SDescriptor st = stBUILT_IN;
    if (uVersion < uHPI_VERSION_DESCRIBED && uVersion != uHPI_VERSION_LEGACY)
    {
        return DimRefuse(false, 4, "DIM: Err. HPI legacy version 0x%04x is not currently supported", uVersion);
    }
    if (uVersion >= uHPI_VERSION_DESCRIBED && !ReadDescriptor(uOffset, st))
    {
        return false;
    }
    DimSpy(0, "DIM: %d:*, HPI Info: hpi_size=0x%04x, version_id=0x%04x, d2m_fifos=%d, m2d_fifos=%d", nDsp, st.hpi_size,
           st.version_id, st.d2m_fifos, st.m2d_fifos);
    DimSpy(0, "DIM: %d:*, HPI Info: acs_sa=0x%04x %04x, alignment=0x%04x", nDsp, st.acs_sa.m_uHigh, st.acs_sa.m_uLow,
           st.alignment);

    m_stPort.m_pResponse = &rResponse;
    if (!SetUp(st, uOffset))
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. DSP Layout initilization failed!", nDsp);
    }
    // Has to come last, as it searches the buffers that SetUp has just added.
    return FindLimits(rstLimits);
}

bool CLayoutManager::ReadDescriptor(uint32_t uOffset, SDescriptor& rst) const
{
    const int nDsp = m_stPort.m_uDsp;
    uint16_t uWords;
    m_stPort.Read(&uWords, uOffset, 2, true);
    if (uWords > SDescriptor::uMAX_WORDS)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. HPI Size in HPI Descriptor (%d) > (%zu) max words!", nDsp, uWords,
                         SDescriptor::uMAX_WORDS);
    }
    // The caller hands in the built-in layout, which must not show through where a short
    // descriptor ends. Zeroes left there are refused: an alignment of 0 below, an entry of size 0
    // in AddBuffer.
    rst = {};
    m_stPort.Read(&rst, uOffset, 2 * uWords, true);

    // The low byte is the alignment in bytes, and bit 0x100 asks for padding: 0x104 means 32 bits
    // with padding.
    const int nAlignment = rst.alignment & 0xFF;
    if (rst.version_id > uHPI_VERSION_LEGACY && rst.version_id != uHPI_VERSION_DESCRIBED)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. Invalid HPI Version ID (0x%X)", nDsp, rst.version_id);
    }
    // Holding each count to the limit for one way keeps their sum within the entries array, on
    // which the span in SetUp depends.
    if (rst.d2m_fifos > uMAX_BUFFERS_EACH_WAY || rst.m2d_fifos > uMAX_BUFFERS_EACH_WAY)
    {
        const bool bToHost = rst.d2m_fifos > uMAX_BUFFERS_EACH_WAY;
        return DimRefuse(false, 4, "DIM: %d:*, Err. %s Fifos (%d) > (%d) max allowed!", nDsp,
                         bToHost ? "DSP->MIC" : "MIC->DSP", bToHost ? rst.d2m_fifos : rst.m2d_fifos,
                         uMAX_BUFFERS_EACH_WAY);
    }
    if (nAlignment != 1 && nAlignment != 2 && nAlignment != 4)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. Invalid HPI Alignment (0x%X)", nDsp, rst.alignment);
    }
    if (nAlignment != 2 && rst.version_id < uHPI_VERSION_DESCRIBED)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. %d-bit alignment not supported for legacy HPI!", nDsp,
                         8 * nAlignment);
    }
    if (rst.alignment >> 9 != 0)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. Invalid HPI Alignment Option bits (0x%X)", nDsp, rst.alignment);
    }
    if (m_bNeedsPadding && rst.alignment != 0x104)
    {
        return DimRefuse(false, 4, "DIM: %d:*, Err. Invalid alignment field (0x%X) for Janus!", nDsp, rst.alignment);
    }
    return true;
}

// Fills in the port before adding buffers, since AddBuffer asks it for padding and index spacing.
// A repeated call starts again from no buffers and lifts an earlier termination.
bool CLayoutManager::SetUp(const SDescriptor& rst, uint32_t uOffset)
{
    m_stPort.m_uVersion = rst.version_id;
    m_stPort.m_uAlignment = rst.alignment;
    m_stPort.m_uIndexArea = rst.acs_sa.ToOffset(uOffset);
    m_stPort.m_bTerminated = false;
    m_bConfigured = true;
    m_uBuffers = 0;
    if (m_stPort.IsDescribed())
    {
        DimSpy(2, "DIM: %d:*, HPI Info: Ver=0x%04X, D2M FIFOs=0x%04X, M2D FIFOs=0x%04X, ACS-SA=0x%08X", m_stPort.m_uDsp,
               rst.version_id, rst.d2m_fifos, rst.m2d_fifos, m_stPort.m_uIndexArea);
    }

    // The area's first slot belongs to no buffer. With the area at 0x100 and a spacing of 4, two
    // GENERAL buffers get their indexes at 0x104 and 0x10C, and the area's size becomes 0x14.
    uint32_t uNextIndexes = m_stPort.m_uIndexArea + m_stPort.GetIndexSpacing();
    for (const SDescriptor::SEntry& rstEntry : std::span(rst.entries).first(rst.d2m_fifos + rst.m2d_fifos))
    {
        // m_uBuffers doubles as this entry's number, because a failed entry ends the loop. With
        // counts of 3 and 3, entries 0 to 2 lead to the host and 3 to 5 to the DSP.
        const SBufferPlace stPlace{rstEntry.fifo_type,
                                   m_uBuffers >= rst.d2m_fifos,
                                   rstEntry.pkt_classes,
                                   rstEntry.fifo_start.ToOffset(uOffset),
                                   0,
                                   rstEntry.fifo_size,
                                   rstEntry.fifo_options};
        if (!AddBuffer(stPlace, uNextIndexes))
        {
            return DimRefuse(false, 4, "DIM: %d:*, Err. Failed to initialize FIFO!", m_stPort.m_uDsp);
        }
    }
    m_stPort.m_uIndexAreaSize = uNextIndexes - m_stPort.m_uIndexArea;
    return true;
}

// Takes the place by value, to adjust it before the buffer is built from it. ruNextIndexes moves
// on for GENERAL buffers alone, as the others keep nothing in the shared index area.
bool CLayoutManager::AddBuffer(SBufferPlace stPlace, uint32_t& ruNextIndexes)
{
    constexpr uint16_t uMIN_WORDS = 8;

    // Padded records fill pairs of words, and an odd size would split a pair at the buffer's end.
    if (m_stPort.IsPadded() && stPlace.m_uWords % 2 != 0)
    {
        return DimRefuse(false, 4, "DIM: Err. Odd FIFO size (%d) for given alignment parameters", stPlace.m_uWords);
    }
    // Tested before an INDEX buffer gives up two words, so at least six remain for its records.
    if (stPlace.m_uWords < uMIN_WORDS)
    {
        return false;
    }
    switch (stPlace.m_eType)
    {
    case EBufferType::eGENERAL:
        // The buffer gets the old value, and the next one starts two slots on, past this buffer's
        // pair of indexes.
        stPlace.m_uIndexes = std::exchange(ruNextIndexes, ruNextIndexes + 2 * m_stPort.GetIndexSpacing());
        break;
    case EBufferType::eINDEX:
        // The indexes lie at the head of the buffer itself. The built-in entry at word 0x480, with
        // uOffset 0, has them at byte 0x900, its data from 0x904, and 0x37E of its 0x380 words
        // left.
        stPlace.m_uIndexes = std::exchange(stPlace.m_uStart, stPlace.m_uStart + 4);
        stPlace.m_uWords -= 2;
        break;
    case EBufferType::eMAILBOX:
        break;
    case EBufferType::eFLOW_CONTROL:
        return DimRefuse(false, 4, "DIM: Err. Flow Control FIFO is not supported!");
    // CHANNELIZED ends up here as well.
    default:
        return DimRefuse(false, 4, "DIM: Err. Invalid FIFO Type (%d) specified!", static_cast<int>(stPlace.m_eType));
    }
    DimSpy(0, "DIM: fifo_type=%d, pkt_classes=0x%04x, fifo_start=0x%04x, fifo_size=0x%04x, acs_offset=0x%04x",
           static_cast<int>(stPlace.m_eType), stPlace.m_uClasses, stPlace.m_uStart / 2, stPlace.m_uWords,
           stPlace.m_uIndexes / 2);

    // GENERAL and INDEX buffers are both rings. They differ in where their indexes lie, which the
    // place already tells.
    if (stPlace.m_eType == EBufferType::eMAILBOX)
    {
        // Replaces whatever an earlier setup left in this slot. m_apBuffers points into
        // m_aStorage, so a pointer to a buffer must not be kept across dim_lo_mgr_init.
        m_apBuffers[m_uBuffers] = &m_aStorage[m_uBuffers].emplace<CMailbox>(m_stPort, stPlace);
    }
    else
    {
        m_apBuffers[m_uBuffers] = &m_aStorage[m_uBuffers].emplace<CRing>(m_stPort, stPlace);
    }
    ++m_uBuffers;
    return true;
}

// A layout is refused unless all three message classes have a buffer to the DSP. Limits are capped
// at 256, which also makes the narrowing to 16 bits harmless. A missing packet buffer to the host
// is no failure and counts as no mailbox.
bool CLayoutManager::FindLimits(SLayoutLimits& rstLimits) const
{
    constexpr size_t uMAX_MESSAGE = 256;

    for (const auto& [uClass, puLimit] : {std::pair{uCLASS_SIGNALLING, &rstLimits.max_hiprio_msglen_b},
                                          std::pair{uCLASS_CONTROL, &rstLimits.max_msglen_b},
                                          std::pair{uCLASS_LOW_PRIORITY, &rstLimits.max_loprio_msglen_b}})
    {
        const CBuffer* pBuffer = Find(uClass, true);
        if (pBuffer == nullptr)
        {
            return DimRefuse(false, 4, "DIM: %d:*, Err. One or more MSG types have no associated FIFOs in this layout!",
                             m_stPort.m_uDsp);
        }
        *puLimit = static_cast<uint16_t>(std::min(pBuffer->GetCapacity(), uMAX_MESSAGE));
    }
    const CBuffer* pPackets = Find(uCLASS_PACKETS, false);
    rstLimits.m_bPacketMailbox = pPackets != nullptr && pPackets->GetPlace().m_eType == EBufferType::eMAILBOX;
    rstLimits.dnld_mode = SLayoutLimits::EDownload::eHPI;
    return true;
}

bool CLayoutManager::IsConfigured() const
{
    return m_bConfigured || DimRefuse(false, 3, "DIM: Err. Invalid Or Unconfigured dsp (%d)", m_stPort.m_uDsp);
}

// Of several buffers for a class, the last one serves it.
CBuffer* CLayoutManager::Find(uint16_t uClass, bool bToDsp, const char* pszCaller) const
{
    const int nDsp = m_stPort.m_uDsp;
    for (CBuffer* pBuffer : std::span(m_apBuffers).first(m_uBuffers) | std::views::reverse)
    {
        // Just the lowest bit of uClass is looked for, so a mask gets the buffer of its lowest
        // class, and 0 finds nothing.
        if (pBuffer->GetPlace().m_bToDsp == bToDsp && (pBuffer->GetPlace().m_uClasses & LowestClass(uClass)) != 0)
        {
            return pBuffer;
        }
    }
    if (!m_bConfigured)
    {
        DimSpy(3, "DIM: %d:*, Err. Invalid Or Unconfigured dsp.", nDsp);
    }
    else
    {
        DimSpy(4, "DIM: %d:*, Err. Packet type (%d) is not %s.", nDsp, uClass,
               uClass != 0 ? "associated with any FIFOs" : "found in the lookup table");
    }
    if (pszCaller != nullptr)
    {
        DimSpy(4, "DIM: %d,*: Err. %s() FIFO not found (0x%x)", nDsp, pszCaller, uClass);
    }
    return nullptr;
}

// Sets a flag and leaves the buffers in place. The poll loop heeds it, and dim_lo_mgr_reset can
// lift it without a new setup.
void CLayoutManager::dim_lo_mgr_term()
{
    if (IsConfigured())
    {
        m_stPort.m_bTerminated = true;
        DimSpy(0, "DIM: %d,*: Layout Manager Terminated...", m_stPort.m_uDsp);
    }
}

// A single channel can be reset for packets alone, and any other mix of classes needs
// uALL_CHANNELS. Buffers of both directions are reset.
bool CLayoutManager::dim_lo_mgr_reset(uint16_t uChannel, uint16_t uClasses)
{
    if (uChannel != uALL_CHANNELS && uClasses != uCLASS_PACKETS)
    {
        return false;
    }
    for (CBuffer* pBuffer : std::span(m_apBuffers).first(m_uBuffers))
    {
        // One shared class is enough, and Reset isn't told which: asking for 0x0002 also resets a
        // mailbox that serves 0x0006.
        if ((pBuffer->GetPlace().m_uClasses & uClasses) != 0)
        {
            pBuffer->Reset(uChannel);
        }
    }
    m_stPort.m_bTerminated = false;
    if (uChannel == uALL_CHANNELS)
    {
        DimSpy(0, "DIM: %d:*, Layout Manager Reset for pkt_type=0x%04x", m_stPort.m_uDsp, uClasses);
    }
    else
    {
        DimSpy(0, "DIM: %d:%d, Layout Manager Reset for pkt_type=0x%04x", m_stPort.m_uDsp, uChannel, uClasses);
    }
    return true;
}

bool CLayoutManager::dim_lo_mgr_check_space(uint16_t uChannel, uint16_t uClass, size_t uBytes)
{
    if ((uClass & uCLASS_MESSAGES) != 0 && uChannel != uALL_CHANNELS)
    {
        return DimRefuse(false, 4,
                         "DIM: %d,*: Err. dim_lo_mgr_check_space() cannot be channel specific for messages (0x%x)",
                         m_stPort.m_uDsp, uClass);
    }
    CBuffer* pBuffer = Find(uClass, true, __func__);
    // The packet header counts towards the room, and rounding comes after it. Five bytes with a
    // 4-byte header make 9, which takes 12 with padding and 10 without. For messages, uBytes is
    // taken as given.
    uBytes += uClass == uCLASS_PACKETS ? m_stPort.GetPacketHeaderSize() : 0;
    return pBuffer != nullptr && pBuffer->HasSpace(uChannel, m_stPort.dimp_lo_mgr_alignment(uBytes));
}

bool CLayoutManager::dim_lo_mgr_send_pkt_dsp(uint16_t uChannel, std::span<const uint8_t> packet)
{
    // Nothing to send counts as success, and no buffer is looked up.
    if (packet.empty())
    {
        return true;
    }
    CBuffer* pBuffer = Find(uCLASS_PACKETS, true, __func__);
    return pBuffer != nullptr && pBuffer->SendPacket(uChannel, packet);
}

// SendMessage returns nothing, so true means that a buffer serves the class, not that there was
// room. Classes other than messages pass for described layouts alone.
bool CLayoutManager::dim_lo_mgr_send_msg_dsp(uint16_t uClass, const SMessageHeader& rstHeader,
                                             std::span<const uint16_t> words, std::span<const uint8_t> bytes)
{
    if ((uClass & uCLASS_MESSAGES) == 0 && !m_stPort.IsDescribed())
    {
        return DimRefuse(false, 4, "DIM: %d,*: Err. dim_lo_mgr_send_msg_dsp() called with wrong type (0x%x)",
                         m_stPort.m_uDsp, uClass);
    }
    CBuffer* pBuffer = Find(uClass, true, __func__);
    if (pBuffer != nullptr)
    {
        pBuffer->SendMessage(uClass, rstHeader, words, bytes);
    }
    return pBuffer != nullptr;
}

// Goes from the lowest class bit up, and lets one buffer handle all its requested classes in one
// go. The flag is tested before each round, because the port can be terminated while a buffer is
// being polled.
void CLayoutManager::dim_lo_mgr_poll(uint16_t uClasses)
{
    while (uClasses != 0 && !m_stPort.m_bTerminated)
    {
        const uint16_t uClass = LowestClass(uClasses);
        CBuffer* pBuffer = Find(uClass, false);
        // With the built-in layout, 0x8007 is served as 0x0001, then 0x0006, then 0x8000. A class
        // without a buffer counts as served; otherwise the loop would not end.
        const uint16_t uServed = pBuffer != nullptr ? pBuffer->GetPlace().m_uClasses & uClasses : uClass;
        uClasses &= ~uServed;
        if (pBuffer == nullptr)
        {
            continue;
        }

        if ((uClass & uCLASS_MESSAGES) != 0)
        {
            pBuffer->PollMessages(uServed & uCLASS_MESSAGES);
        }
        else if (uClass == uCLASS_PACKETS)
        {
            pBuffer->PollPackets();
        }
        else
        {
            DimSpy(4, "DIM: %d,*: Err. Poll is not defined for this packet class (0x%04x)", m_stPort.m_uDsp, uClass);
        }
        if (m_stPort.m_bTerminated)
        {
            DimSpy(0, "DIM: %d,*: Layout Manger was recently terminated.", m_stPort.m_uDsp);
        }
    }
}

bool CLayoutManager::dim_lo_mgr_write_dsp_mem(uint32_t uOffset, std::span<const std::byte> data, bool bWords,
                                              bool bVerify)
{
    // Empty data succeeds even on an unconfigured DSP, and without a complaint, as it is tested
    // first.
    if (data.empty() || !IsConfigured())
    {
        return data.empty();
    }
    m_stPort.Write(uOffset, data.data(), data.size(), bWords);
    return !bVerify || Verify(uOffset, data, bWords);
}

// Reads back in blocks of 64 bytes and goes on after a difference, so that the trace shows all of
// them. bWords should be the same as for the write.
bool CLayoutManager::Verify(uint32_t uOffset, std::span<const std::byte> data, bool bWords) const
{
    DimSpy(0, "DIM: %d, Verifying Dnld. HPI offset=0x%08x, Len=0x%zx", m_stPort.m_uDsp, uOffset, data.size());
    bool bSame = true;
    for (uint32_t uDone = 0; uDone < data.size(); uDone += 64)
    {
        // Both start as zeroes, so the unused tail of a short last block compares equal: 100 bytes
        // are checked as 64 and 36.
        std::array<uint16_t, 32> auRead{}, auExpected{};
        const size_t uBytes = std::min(sizeof(auRead), data.size() - uDone);
        memcpy(auExpected.data(), &data[uDone], uBytes);
        m_stPort.Read(auRead.data(), uOffset + uDone, uBytes, bWords);
        if (auRead == auExpected)
        {
            continue;
        }
        bSame = false;
        DimSpy(4, "DIM: Error writing data to DSP #%d", m_stPort.m_uDsp);
        DimSpy(4, "DIM: Memory range at hpi offset 0x%x does not match 0x%x for %zu bytes", uOffset + uDone, uDone,
               uBytes);
        for (uint32_t uWord = 0; uWord < auRead.size(); ++uWord)
        {
            if (auRead[uWord] != auExpected[uWord])
            {
                // What the DSP holds is on the left, what was written on the right.
                DimSpy(4, "DIM: %8.8X: %4.4X <== %4.4X", uOffset + uDone + 2 * uWord, auRead[uWord], auExpected[uWord]);
            }
        }
    }
    return bSame;
}

// On failure the words are left as they were.
bool CLayoutManager::dim_lo_mgr_read_dsp_mem(uint32_t uOffset, std::span<uint16_t> words)
{
    if (!IsConfigured())
    {
        return false;
    }
    m_stPort.Read(words.data(), uOffset, words.size_bytes(), true);
    return true;
}

// Returns false without a trace when unconfigured, unlike the methods that ask IsConfigured.
bool CLayoutManager::PrintDetails() const
{
    constexpr char szRULE[] = "DIM: ------------------------------------\n";

    if (!m_bConfigured)
    {
        return false;
    }
    const auto buffers = std::span(m_apBuffers).first(m_uBuffers);
    const size_t uToDsp = std::ranges::count_if(buffers, [](const CBuffer* p) { return p->GetPlace().m_bToDsp; });
    XdbgPrintf("%sDIM: ---- HPI Layout Details for DSP %d\n%s", szRULE, m_stPort.m_uDsp, szRULE);
    XdbgPrintf("DIM: ---- Version ID        = %s\n", m_stPort.IsDescribed()     ? "1.0 (Version C)"
                                                     : m_stPort.m_uVersion != 0 ? "0.1 (Legacy)"
                                                                                : "0.0 (Default)");
    XdbgPrintf("DIM: ---- DSP2MIC FIFOs     = %zu\n", m_uBuffers - uToDsp);
    XdbgPrintf("DIM: ---- MIC2DSP FIFOs     = %zu\n", uToDsp);
    PrintAddress("ACS Start Address", m_stPort.m_uIndexArea);
    XdbgPrintf("DIM: ---- HPI Alignment     = %d-BIT ALIGNMENT, PADDING %s\n", 8 * (m_stPort.m_uAlignment & 0xFF),
               (m_stPort.m_uAlignment & 0x100) != 0 ? "ENABLED" : "DISABLED");
    // Splitting by count works because SetUp adds the buffers to the host before those to the DSP.
    for (const auto& [pszHeading, group] : {std::pair{"DPS to MICRO", buffers.first(m_uBuffers - uToDsp)},
                                            std::pair{"MICRO to DSP", buffers.last(uToDsp)}})
    {
        XdbgPrintf("DIM: ---- %s FIFOs ------------\n", pszHeading);
        for (const CBuffer* pBuffer : group)
        {
            PrintBuffer(pBuffer->GetPlace());
            XdbgPutS(szRULE);
        }
    }
    return true;
}

} // namespace JxTech
