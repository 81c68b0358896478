#pragma once

#include "DimApi/DimHost.h"
#include "DimHostPort/ILayoutManager.h"

#include <optional>

namespace JxTech
{

// One DSP's host port, and what its layout says about all buffers.
struct SHostPort
{
    void Read(void* pTo, uint32_t uOffset, size_t uBytes, bool bWords) const;
    void Write(uint32_t uOffset, const void* pFrom, size_t uBytes, bool bWords) const;
    void WriteWord(uint32_t uOffset, uint16_t uWord) const { Write(uOffset, &uWord, 2, true); }

    // For a word that the DSP may be changing: reads until it is the same twice.
    uint16_t dimp_lo_mgr_word_read(uint32_t uOffset) const;

    bool IsDescribed() const { return m_uVersion >= uHPI_VERSION_DESCRIBED; }
    bool HasWideIndexes() const { return (m_uAlignment & 4) != 0; }
    bool IsPadded() const { return (m_uAlignment & 0x104) == 0x104; }
    uint32_t GetIndexSpacing() const { return HasWideIndexes() ? 4 : 2; }
    uint32_t GetPacketHeaderSize() const { return IsDescribed() ? 4 : 8; }

    // The room that so many bytes take: whole words, or with padding whole pairs of them.
    size_t dimp_lo_mgr_alignment(size_t uBytes) const { return IsPadded() ? (uBytes + 3) & ~3ul : (uBytes + 1) & ~1ul; }

    uint16_t m_uDsp = 0;
    uint16_t m_uChannels = 0;
    const DIM_HW_IF* m_pHardware = nullptr;
    void* m_pHandle = nullptr;
    ILayoutResponse* m_pResponse = nullptr;
    uint16_t m_uVersion = uHPI_VERSION_LEGACY;
    uint16_t m_uAlignment = 0;
    uint32_t m_uIndexArea = 0;
    uint32_t m_uIndexAreaSize = 0;
    bool m_bTerminated = false;
};

// A place in an area of the DSP's memory, which moves on with each transfer, around the area's end, and no further
// than it was allowed to.
class CCursor final : public IRecordReader
{
public:
    CCursor(const SHostPort& rstPort, uint32_t uStart, uint32_t uSize, uint32_t uPosition, uint32_t uAllowed)
        : m_rstPort(rstPort), m_uStart(uStart), m_uSize(uSize), m_uPosition(uPosition), m_uAllowed(uAllowed)
    {
    }

    void ReadWords(std::span<uint16_t> words) override { Read(std::as_writable_bytes(words), true); }
    void ReadBytes(std::span<uint8_t> bytes) override { Read(std::as_writable_bytes(bytes), false); }
    void Skip(size_t uBytes) override { Take(uBytes); }
    void WriteWords(std::span<const uint16_t> words) { Write(std::as_bytes(words), true); }
    void WriteBytes(std::span<const uint8_t> bytes) { Write(std::as_bytes(bytes), false); }

    // Passes over the next bytes, and answers a cursor that has just those.
    CCursor Take(size_t uBytes);

    uint32_t GetPosition() const { return m_uPosition; }
    uint32_t GetAllowed() const { return m_uAllowed; }

private:
    void Read(std::span<std::byte> data, bool bWords);
    void Write(std::span<const std::byte> data, bool bWords);
    template <class TTransfer>
    void Move(size_t uBytes, TTransfer fnTransfer);

    const SHostPort& m_rstPort;
    uint32_t m_uStart;
    uint32_t m_uSize;
    uint32_t m_uPosition;
    uint32_t m_uAllowed;
};

enum class EBufferType : uint16_t
{
    eGENERAL,
    eFLOW_CONTROL,
    eCHANNELIZED,
    eMAILBOX,
    eINDEX
};

struct SBufferPlace
{
    EBufferType m_eType;
    bool m_bToDsp;
    uint16_t m_uClasses;
    uint32_t m_uStart; // A byte offset, as the next.
    uint32_t m_uIndexes;
    uint16_t m_uWords;
    uint16_t m_uOptions;
};

// One one-way buffer of a host port. The records are the same in all; how room is found and shown is not.
class CBuffer
{
public:
    CBuffer(const SHostPort& rstPort, const SBufferPlace& rstPlace) : m_rstPort(rstPort), m_stPlace(rstPlace) {}

    virtual void Reset(uint16_t uChannel) = 0;
    virtual size_t GetCapacity() const = 0;
    virtual bool HasSpace(uint16_t uChannel, size_t uBytes) = 0;
    virtual void PollMessages(uint16_t uClasses) = 0;
    virtual void PollPackets() = 0;

    bool SendPacket(uint16_t uChannel, std::span<const uint8_t> packet);
    void SendMessage(uint16_t uClass, SMessageHeader stHeader, std::span<const uint16_t> words,
                     std::span<const uint8_t> bytes);

    const SBufferPlace& GetPlace() const { return m_stPlace; }

    // Traces the indexes, the contents and what the host knows of it.
    void dimp_lo_show_hpi() const;

protected:
    enum class EDelivery
    {
        eTAKEN,
        eREFUSED,
        eBROKEN
    };

    // The header of the record that was read last.
    struct SRecord
    {
        uint32_t m_uPosition = 0;
        uint32_t m_uWords = 0;
        uint16_t m_uClass = 0;
        uint16_t m_uChannel = 0;
        uint16_t m_uCount = 0;
        uint16_t m_uLength = 0;
        uint16_t m_uId = 0;
        bool m_bRefused = false;
    };

    ~CBuffer() = default;

    virtual CCursor BeginWrite(uint16_t uChannel) = 0;
    virtual void EndWrite(uint16_t uChannel, const CCursor& rEnd) = 0;

    // Each offers the record at the cursor, which passes over it. ruTaken keeps, from one refusal to the next offer,
    // how many packets of the record are delivered.
    EDelivery DeliverMessage(CCursor& rData, uint16_t uClasses, const char* pszPoll);
    EDelivery DeliverPackets(CCursor& rData, uint16_t& ruTaken, const char* pszPoll);

    // The DSP has broken the rules, and is taken down.
    EDelivery Fail();

    const SHostPort& m_rstPort;
    const SBufferPlace m_stPlace;
    SRecord m_stRecord;
    uint16_t m_uNextRead = 0; // The host's copies of a ring's indexes.
    uint16_t m_uNextWrite = 0;

private:
    std::optional<CCursor> TakeRecord(CCursor& rData, uint32_t uMinBytes, uint32_t uBytes, const char* pszPoll);
    EDelivery OfferPackets(CCursor& rPackets, uint16_t& ruTaken);
    void TraceMemory(uint32_t uOffset, size_t uBytes) const;
};

} // namespace JxTech
