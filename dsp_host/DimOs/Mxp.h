#pragma once

// Partitions of equal blocks and bounded queues of pointers. Any thread may call these; none waits or uses the heap.

#include <array>
#include <cstddef>
#include <cstdint>
#include <source_location>
#include <span>
#include <string_view>

namespace JxTech
{

enum class EMxp
{
    eOK = 0,
    eNAME_EXISTS = 3,
    eNO_QUEUE = 7,
    eBAD_QUEUE = 8,
    eQUEUE_FULL = 9,
    eQUEUE_EMPTY = 10,
    eNO_ROOM = 18,
    eNO_SEGMENT = 20,
    eBAD_SEGMENT = 21,
    eNOT_ALLOCATED = 22,
    eBAD_PARTITION = 24
};

// Ends the process on anything but eOK.
void MxpMustSucceed(EMxp eCode, std::source_location where = std::source_location::current());

using MXP_NAME = std::array<char, 4>;

// Two letters of the prefix and the number in two digits of base 62.
MXP_NAME utl_gen_unique_name(std::string_view strPrefix, unsigned uNumber);

struct SMxpSegment;
struct SMxpPartition;
struct SMxpQueue;

// Forgets all segments.
void XsegInit();
EMxp XsegCreate(MXP_NAME name, std::span<std::byte> area, SMxpSegment*& rpSegment); // The area is aligned to 8.

// What a partition takes of its segment. A block begins 4 bytes behind a multiple of 8.
size_t XpFootprint(uint32_t uBlocks, uint32_t uBlockSize);
EMxp XpCreate(uint32_t uBlocks, uint32_t uBlockSize, SMxpSegment* pSegment, SMxpPartition*& rpPartition);
EMxp XpBalloc(SMxpPartition* pPartition, std::byte*& rpBlock);
EMxp XpBfree(SMxpPartition* pPartition, std::byte* pBlock);
EMxp XpInquiry(const SMxpPartition* pPartition, uint32_t& ruFree);

// Forgets all queues.
void q_Init();
EMxp XqCreate(MXP_NAME name, uint32_t uMaxCount, SMxpQueue*& rpQueue);
EMxp XqPost(SMxpQueue* pQueue, void* pItem);
EMxp XqWait(SMxpQueue* pQueue, void*& rpItem);
bool XqIsEmpty(const SMxpQueue* pQueue);
uint32_t XqGetRoom(const SMxpQueue* pQueue); // How many more it takes.

// A queue of one kind of item. Until it is created it takes nothing and is empty.
template <class T>
class CMxpQueue
{
public:
    void Create(MXP_NAME name, uint32_t uMaxCount) { MxpMustSucceed(XqCreate(name, uMaxCount, m_pQueue)); }
    EMxp Post(T* pItem) { return XqPost(m_pQueue, pItem); }
    bool IsEmpty() const { return XqIsEmpty(m_pQueue); }
    uint32_t GetRoom() const { return XqGetRoom(m_pQueue); }

    T* Take() // Null when it is empty.
    {
        void* pItem = nullptr;
        XqWait(m_pQueue, pItem);
        return static_cast<T*>(pItem);
    }

private:
    SMxpQueue* m_pQueue = nullptr;
};

} // namespace JxTech
