#pragma once

#include <cstddef>
#include <cstdint>

namespace JxTech
{

// A ring of byte records of any length, written and read in place.
//
// Not locked. One record at a time may be open for writing and one for reading: a writer reserves it with
// Push, fills it and finalizes or cancels; a reader takes it with Pop and does the same.
class CMemoryQueue
{
public:
    CMemoryQueue() = default;
    ~CMemoryQueue() { Uninitialize(); }
    CMemoryQueue(const CMemoryQueue&) = delete;
    CMemoryQueue& operator=(const CMemoryQueue&) = delete;

    // The data of records is aligned to uAlignment, a power of two. Each costs its length word and the padding.
    bool Initialize(unsigned uQueueSize, unsigned uAlignment);
    void Uninitialize();

    // Room for up to uMaxSize bytes; null when the queue is too full. An empty queue takes whatever fits at all.
    void* Push(unsigned uMaxSize);
    void PushFinalize(unsigned uSize);
    void PushCancel();

    // The oldest record, which stays until it is finalized; null when there is none.
    void* Pop(unsigned* puSize);
    bool PopFinalize();
    void PopCancel();

    bool IsEmpty() const { return m_uRead == m_uWrite; }

private:
    uint64_t GetRecordSize(unsigned uDataSize) const;
    uint32_t& LengthAt(unsigned uPosition) { return *reinterpret_cast<uint32_t*>(m_puQueue + uPosition); }

    uint8_t* m_puQueue = nullptr;
    unsigned m_uSize = 0;
    unsigned m_uWrapEnd = 0; // Where the reader goes back to the start.
    unsigned m_uRead = 0;
    unsigned m_uWrite = 0;
    unsigned m_uAlignment = sizeof(uint32_t); // Also what the length word takes.
    bool m_bPopFinalized = true;
    bool m_bPushFinalized = true;
};

} // namespace JxTech
