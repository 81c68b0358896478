#include "DimOs/Memory.h"

#include "DimOs/KitLock.h"
#include "DimOs/Mxp.h"

#include <cstdlib>
#include <cstring>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#else // Not every compiler has the header.
#define ASAN_POISON_MEMORY_REGION(pBlock, uSize)
#define ASAN_UNPOISON_MEMORY_REGION(pBlock, uSize)
#endif

namespace JxTech
{
namespace
{

struct SPool
{
    uint32_t m_uBlockSize;
    uint32_t m_uBlocks;
    SMxpPartition* m_pPartition = nullptr;
};

// The word before a block: the index of its pool, or this.
constexpr uint32_t uFREED = 0x7654DEAD;

SPool g_astPools[] = {{uSMALLEST_BLOCK, 1625}, {116, 813}, {500, 1613}, {2036, 11}};
std::span<std::byte> g_permanent;
std::span<std::byte> g_dynamic;
size_t g_uPermanentTaken;

// calloc leaves the pages untouched, so what is never used is never resident.
std::span<std::byte> TakeArea(size_t uSize, const char* pszFatal)
{
    void* pArea = calloc(uSize, 1);
    if (pArea == nullptr)
    {
        gg_fatal_error(GG_ERR_INTERNAL, pszFatal);
    }
    return {static_cast<std::byte*>(pArea), uSize};
}

unsigned LowAddress(const void* p)
{
    return static_cast<unsigned>(reinterpret_cast<uintptr_t>(p));
}

uint32_t CountInUse(const SPool& rstPool)
{
    uint32_t uFree = rstPool.m_uBlocks;
    XpInquiry(rstPool.m_pPartition, uFree);
    return rstPool.m_uBlocks - uFree;
}

} // namespace

void gg_mem_init(size_t uPermanentSize)
{
    CKitLock lock;
    gg_mem_release();

    size_t uDynamicSize = 0;
    for (const SPool& rstPool : g_astPools)
    {
        uDynamicSize += XpFootprint(rstPool.m_uBlocks, rstPool.m_uBlockSize + sizeof(uFREED));
    }
    g_permanent = TakeArea(uPermanentSize, "ROOT: Alloc for Perm Memory failed");
    g_dynamic = TakeArea(uDynamicSize, "ROOT: Alloc for Dynamic Memory failed");
    Xspy(SPY_ROOT, 0, "GG_PERM_STORAGE=%zu mem_params.perm_size=%zu, mem_params.perm_addr=0x%x", uPermanentSize,
         uPermanentSize, LowAddress(g_permanent.data()));
    Xspy(SPY_ROOT, 0, "GG_ALLOC_STORAGE=0x%zx mem_params.dynam_size=0x%zx, mem_params.dynam_addr=0x%x", uDynamicSize,
         uDynamicSize, LowAddress(g_dynamic.data()));

    SMxpSegment* pSegment = nullptr;
    MxpMustSucceed(XsegCreate({'G', 'S', 'E', 'G'}, g_dynamic, pSegment));
    for (SPool& rstPool : g_astPools)
    {
        MxpMustSucceed(
            XpCreate(rstPool.m_uBlocks, rstPool.m_uBlockSize + sizeof(uFREED), pSegment, rstPool.m_pPartition));
    }
}

void gg_mem_release()
{
    CKitLock lock;
    XsegInit();
    q_Init();
    for (SPool& rstPool : g_astPools)
    {
        rstPool.m_pPartition = nullptr;
    }
    free(g_permanent.data());
    free(g_dynamic.data());
    g_permanent = g_dynamic = {};
    g_uPermanentTaken = 0;
}

void* gg_permanent_malloc_id(size_t uLength, int nChannel)
{
    CKitLock lock;
    uLength = (uLength + 7) & ~size_t{7};
    void* pMemory = nullptr;
    if (uLength < g_permanent.size() - g_uPermanentTaken)
    {
        pMemory = g_permanent.data() + g_uPermanentTaken;
        g_uPermanentTaken += uLength;
    }
    const char* pszName = nChannel == 0 ? "not passed" : gg_spy_get_name(nChannel);
    Xspy(SPY_ROOT, pMemory != nullptr ? 1 : 5, "ROOT: gg_perm_malloc: %s (%3d) requests %8zu bytes at 0x%8.8X",
         pszName != nullptr && *pszName != '\0' ? pszName : "unknown", nChannel, uLength, LowAddress(pMemory));
    return pMemory;
}

// The address sanitizer is told where blocks end, or it would see only the one area.
void* gg_malloc(size_t uLength, size_t uLargestBlock)
{
    CKitLock lock;
    for (uint32_t uIndex = 0; uIndex < std::size(g_astPools); ++uIndex)
    {
        const SPool& rstPool = g_astPools[uIndex];
        std::byte* pBlock = nullptr;
        if (uLength <= rstPool.m_uBlockSize && rstPool.m_uBlockSize <= uLargestBlock &&
            XpBalloc(rstPool.m_pPartition, pBlock) == EMxp::eOK)
        {
            memcpy(pBlock, &uIndex, sizeof(uIndex));
            pBlock += sizeof(uIndex);
            ASAN_POISON_MEMORY_REGION(pBlock, rstPool.m_uBlockSize);
            ASAN_UNPOISON_MEMORY_REGION(pBlock, uLength);
            return memset(pBlock, 0, uLength);
        }
    }
    return nullptr;
}

void gg_free(void* pBlock)
{
    if (pBlock == nullptr)
    {
        return;
    }
    CKitLock lock;
    uint32_t uIndex;
    std::byte* pWord = static_cast<std::byte*>(pBlock) - sizeof(uIndex);
    memcpy(&uIndex, pWord, sizeof(uIndex));
    if (uIndex >= std::size(g_astPools))
    {
        Xspy(SPY_ROOT, 5, "ROOT: gg_free illegal partition number=0x%X for block at 0x%8.8X", uIndex,
             LowAddress(pBlock));
        if (uIndex != uFREED)
        {
            gg_fatal_error(GG_ERR_INTERNAL, "gg_free: Illegal partition number");
        }
        return;
    }
    memcpy(pWord, &uFREED, sizeof(uFREED));
    if (XpBfree(g_astPools[uIndex].m_pPartition, pWord) != EMxp::eOK)
    {
        gg_fatal_error(GG_ERR_INTERNAL, "gg_free failure");
    }
    ASAN_POISON_MEMORY_REGION(pBlock, g_astPools[uIndex].m_uBlockSize);
}

size_t gg_blocks_in_use()
{
    CKitLock lock;
    size_t uCount = 0;
    for (const SPool& rstPool : g_astPools)
    {
        uCount += CountInUse(rstPool);
    }
    return uCount;
}

void gg_memstat()
{
    CKitLock lock;
    XdbgPrintf("Total Perm Mem = %zu, Allocated = %zu\n", g_permanent.size(), g_uPermanentTaken);
    char cLetter = 'A';
    for (const SPool& rstPool : g_astPools)
    {
        XdbgPrintf("Partition: KPM%c\n\tBlock Size = %u, Total Blocks = %u, Curr usage = %u\n", cLetter++,
                   rstPool.m_uBlockSize, rstPool.m_uBlocks, CountInUse(rstPool));
    }
}

} // namespace JxTech
