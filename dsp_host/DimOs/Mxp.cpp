#include "DimOs/Mxp.h"

#include "DimOs/KitLock.h"
#include "DimOs/Spy.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace JxTech
{

struct SMxpSegment
{
    bool m_bInUse = false;
    MXP_NAME m_name{};
    std::span<std::byte> m_free;
};

// Blocks that were never used are on no list, so that their pages need not exist yet.
struct SMxpPartition
{
    std::byte* m_pBlocks;
    uint32_t m_uStride;
    uint32_t m_uBlocks;
    uint32_t m_uFree;
    uint32_t m_uEverUsed = 0;
    uint32_t m_uFirstReturned = 0; // Counts while more are free than were never used.
};

struct SMxpQueue
{
    struct SEntry
    {
        SEntry* m_pNext;
        void* m_pItem;
    };

    bool m_bInUse = false;
    MXP_NAME m_name{};
    uint32_t m_uMaxCount = 0;
    uint32_t m_uCount = 0;
    SEntry* m_pFirst = nullptr;
    SEntry* m_pLast = nullptr;
};

namespace
{

// The word before a block; while the block is free, it is the index of the next one that is.
constexpr uint32_t uALLOCATED = 0xFFFFFFFF;

std::array<SMxpSegment, 32> g_astSegments;
std::array<SMxpQueue, 239> g_astQueues;
std::array<SMxpQueue::SEntry, 16384> g_astEntries;
size_t g_uEntriesEverUsed;
SMxpQueue::SEntry* g_pReturnedEntries;

uint32_t StrideOf(uint32_t uBlockSize)
{
    return (uBlockSize + sizeof(uALLOCATED) + 7) & ~7u;
}

uint32_t ExchangeMark(std::byte* pMark, uint32_t uNew)
{
    uint32_t uOld;
    memcpy(&uOld, pMark, sizeof(uOld));
    memcpy(pMark, &uNew, sizeof(uNew));
    return uOld;
}

template <class TRecord, size_t uCOUNT>
EMxp TakeRecord(std::array<TRecord, uCOUNT>& rastRecords, MXP_NAME name, EMxp eNoneFree, TRecord*& rpRecord)
{
    if (std::ranges::any_of(rastRecords, [&](const TRecord& r) { return r.m_bInUse && r.m_name == name; }))
    {
        return EMxp::eNAME_EXISTS;
    }
    const auto it = std::ranges::find(rastRecords, false, &TRecord::m_bInUse);
    if (it == rastRecords.end())
    {
        return eNoneFree;
    }
    it->m_bInUse = true;
    it->m_name = name;
    rpRecord = &*it;
    return EMxp::eOK;
}

SMxpQueue::SEntry* TakeEntry()
{
    if (g_pReturnedEntries != nullptr)
    {
        return std::exchange(g_pReturnedEntries, g_pReturnedEntries->m_pNext);
    }
    return g_uEntriesEverUsed < g_astEntries.size() ? &g_astEntries[g_uEntriesEverUsed++] : nullptr;
}

} // namespace

void MxpMustSucceed(EMxp eCode, std::source_location where)
{
    if (eCode != EMxp::eOK)
    {
        gg_fatal_error(static_cast<uint32_t>(eCode), "MXP return code", where);
    }
}

MXP_NAME utl_gen_unique_name(std::string_view strPrefix, unsigned uNumber)
{
    constexpr std::string_view strDIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz?";
    return {strPrefix[0], strPrefix[1], strDIGITS[std::min(uNumber / 62, 62u)], strDIGITS[uNumber % 62]};
}

void XsegInit()
{
    CKitLock lock;
    g_astSegments = {};
}

EMxp XsegCreate(MXP_NAME name, std::span<std::byte> area, SMxpSegment*& rpSegment)
{
    CKitLock lock;
    const EMxp eCode = TakeRecord(g_astSegments, name, EMxp::eNO_SEGMENT, rpSegment);
    if (eCode == EMxp::eOK)
    {
        rpSegment->m_free = area;
    }
    return eCode;
}

size_t XpFootprint(uint32_t uBlocks, uint32_t uBlockSize)
{
    return sizeof(SMxpPartition) + size_t{uBlocks} * StrideOf(uBlockSize);
}

EMxp XpCreate(uint32_t uBlocks, uint32_t uBlockSize, SMxpSegment* pSegment, SMxpPartition*& rpPartition)
{
    CKitLock lock;
    if (pSegment == nullptr || !pSegment->m_bInUse)
    {
        return EMxp::eBAD_SEGMENT;
    }
    const size_t uSize = XpFootprint(uBlocks, uBlockSize);
    if (uSize > pSegment->m_free.size())
    {
        return EMxp::eNO_ROOM;
    }
    std::byte* pStart = pSegment->m_free.data();
    rpPartition = new (pStart) SMxpPartition{pStart + sizeof(SMxpPartition), StrideOf(uBlockSize), uBlocks, uBlocks};
    pSegment->m_free = pSegment->m_free.subspan(uSize);
    return EMxp::eOK;
}

EMxp XpBalloc(SMxpPartition* pPartition, std::byte*& rpBlock)
{
    CKitLock lock;
    if (pPartition == nullptr)
    {
        return EMxp::eBAD_PARTITION;
    }
    if (pPartition->m_uFree == 0)
    {
        return EMxp::eNO_ROOM;
    }
    const bool bReturned = pPartition->m_uFree > pPartition->m_uBlocks - pPartition->m_uEverUsed;
    const uint32_t uIndex = bReturned ? pPartition->m_uFirstReturned : pPartition->m_uEverUsed++;
    std::byte* pMark = pPartition->m_pBlocks + size_t{uIndex} * pPartition->m_uStride;
    pPartition->m_uFirstReturned = ExchangeMark(pMark, uALLOCATED);
    --pPartition->m_uFree;
    rpBlock = pMark + sizeof(uALLOCATED);
    return EMxp::eOK;
}

EMxp XpBfree(SMxpPartition* pPartition, std::byte* pBlock)
{
    CKitLock lock;
    if (pPartition == nullptr)
    {
        return EMxp::eBAD_PARTITION;
    }
    std::byte* pMark = pBlock - sizeof(uALLOCATED);
    if (memcmp(pMark, &uALLOCATED, sizeof(uALLOCATED)) != 0)
    {
        return EMxp::eNOT_ALLOCATED;
    }
    ExchangeMark(pMark, pPartition->m_uFirstReturned);
    pPartition->m_uFirstReturned = static_cast<uint32_t>((pMark - pPartition->m_pBlocks) / pPartition->m_uStride);
    ++pPartition->m_uFree;
    return EMxp::eOK;
}

EMxp XpInquiry(const SMxpPartition* pPartition, uint32_t& ruFree)
{
    CKitLock lock;
    if (pPartition == nullptr)
    {
        return EMxp::eBAD_PARTITION;
    }
    ruFree = pPartition->m_uFree;
    return EMxp::eOK;
}

void q_Init()
{
    CKitLock lock;
    g_astQueues = {};
    g_uEntriesEverUsed = 0;
    g_pReturnedEntries = nullptr;
}

EMxp XqCreate(MXP_NAME name, uint32_t uMaxCount, SMxpQueue*& rpQueue)
{
    CKitLock lock;
    const EMxp eCode = TakeRecord(g_astQueues, name, EMxp::eNO_QUEUE, rpQueue);
    if (eCode == EMxp::eOK)
    {
        rpQueue->m_uMaxCount = uMaxCount;
    }
    return eCode;
}

EMxp XqPost(SMxpQueue* pQueue, void* pItem)
{
    CKitLock lock;
    if (pQueue == nullptr || !pQueue->m_bInUse)
    {
        return EMxp::eBAD_QUEUE;
    }
    SMxpQueue::SEntry* pEntry = pQueue->m_uCount < pQueue->m_uMaxCount ? TakeEntry() : nullptr;
    if (pEntry == nullptr)
    {
        return EMxp::eQUEUE_FULL;
    }
    *pEntry = {nullptr, pItem};
    (pQueue->m_uCount++ == 0 ? pQueue->m_pFirst : pQueue->m_pLast->m_pNext) = pEntry;
    pQueue->m_pLast = pEntry;
    return EMxp::eOK;
}

EMxp XqWait(SMxpQueue* pQueue, void*& rpItem)
{
    CKitLock lock;
    if (pQueue == nullptr || !pQueue->m_bInUse)
    {
        return EMxp::eBAD_QUEUE;
    }
    if (pQueue->m_uCount == 0)
    {
        return EMxp::eQUEUE_EMPTY;
    }
    SMxpQueue::SEntry* pEntry = std::exchange(pQueue->m_pFirst, pQueue->m_pFirst->m_pNext);
    --pQueue->m_uCount;
    rpItem = pEntry->m_pItem;
    pEntry->m_pNext = std::exchange(g_pReturnedEntries, pEntry);
    return EMxp::eOK;
}

bool XqIsEmpty(const SMxpQueue* pQueue)
{
    CKitLock lock;
    return pQueue == nullptr || pQueue->m_uCount == 0;
}

uint32_t XqGetRoom(const SMxpQueue* pQueue)
{
    CKitLock lock;
    return pQueue != nullptr && pQueue->m_bInUse ? pQueue->m_uMaxCount - pQueue->m_uCount : 0;
}

} // namespace JxTech
