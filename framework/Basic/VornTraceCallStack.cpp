/*
 * Writes the calling thread's stack to the trace, one line for each frame, and after a fault the
 * registers too. In a plain call backtrace gives the frames. With a signal context GetRegisters
 * takes the interrupted state, and WalkInterruptedStack uses it to drop the handler's frames or,
 * where the unwinder finds no way on, to follow the frame pointers itself. The addresses lie in a
 * fixed array on the stack, and TraceFrame names them through dladdr.
 */
#include "Basic/VornTraceCallStack.h"

#include "Basic/FrameworkTraceNodes.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <memory>
#include <sys/prctl.h>
#include <sys/uio.h>
#include <ucontext.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr size_t uMAX_FRAMES = 64;
using CFrames = std::array<uintptr_t, uMAX_FRAMES>;

// Reads a word that may lie nowhere.
bool ReadWord(uintptr_t uAddress, uintptr_t& ruWord)
{
    // The kernel copies the word, so an unmapped address makes the call fail where a plain load
    // would fault again.
    const iovec stLocal = {&ruWord, sizeof(ruWord)};
    const iovec stRemote = {reinterpret_cast<void*>(uAddress), sizeof(ruWord)};
    return process_vm_readv(getpid(), &stLocal, 1, &stRemote, 1, 0) == sizeof(ruWord);
}

// The processor's registers as the signal found them.
struct SRegisters
{
    uintptr_t m_uProgramCounter;
    uintptr_t m_uReturnAddress; // Of the last call.
    uintptr_t m_uFramePointer;  // 0 where functions keep none.
    std::array<unsigned long, 32> m_auGeneral;
    // A multiple of 8, as TraceRegisters writes eight to a line. 0 without a fault, which leaves
    // those lines out.
    unsigned m_uGeneralCount;
};

SRegisters GetRegisters(const void* pSignalContext)
{
    const mcontext_t& rstContext = static_cast<const ucontext_t*>(pSignalContext)->uc_mcontext;
    SRegisters stRegisters{};
#if defined(__x86_64__)
    stRegisters.m_uProgramCounter = rstContext.gregs[REG_RIP];
    // A call has just pushed its return address when it arrives nowhere, so the address lies on
    // top of the stack.
    ReadWord(rstContext.gregs[REG_RSP], stRegisters.m_uReturnAddress);
    stRegisters.m_uFramePointer = rstContext.gregs[REG_RBP];
    stRegisters.m_uGeneralCount = 16;
    std::copy_n(rstContext.gregs, stRegisters.m_uGeneralCount, stRegisters.m_auGeneral.begin());
#elif defined(__aarch64__)
    stRegisters.m_uProgramCounter = rstContext.pc;
    stRegisters.m_uReturnAddress = rstContext.regs[30];
    stRegisters.m_uFramePointer = rstContext.regs[29];
    stRegisters.m_uGeneralCount = 32;
    std::copy_n(rstContext.regs, 31, stRegisters.m_auGeneral.begin());
    // The context keeps the stack pointer apart from the 31 general registers.
    stRegisters.m_auGeneral[31] = rstContext.sp;
#elif defined(__mips__)
    stRegisters.m_uProgramCounter = rstContext.pc;
    stRegisters.m_uReturnAddress = rstContext.gregs[31];
    stRegisters.m_uGeneralCount = 32;
    std::copy_n(rstContext.gregs, stRegisters.m_uGeneralCount, stRegisters.m_auGeneral.begin());
#elif defined(__s390x__)
    stRegisters.m_uProgramCounter = rstContext.psw.addr;
    stRegisters.m_uReturnAddress = rstContext.gregs[14];
    stRegisters.m_uGeneralCount = 16;
    std::copy_n(rstContext.gregs, stRegisters.m_uGeneralCount, stRegisters.m_auGeneral.begin());
#else
    static_cast<void>(rstContext);
#endif
    return stRegisters;
}

bool IsInModule(uintptr_t uAddress)
{
    Dl_info stInfo;
    return dladdr(reinterpret_cast<void*>(uAddress), &stInfo) != 0;
}

size_t WalkOwnStack(CFrames& rauFrames)
{
    static_assert(sizeof(void*) == sizeof(uintptr_t));
    return static_cast<size_t>(backtrace(reinterpret_cast<void**>(rauFrames.data()), rauFrames.size()));
}

size_t WalkInterruptedStack(const SRegisters& rstRegisters, CFrames& rauFrames)
{
    const auto itEnd = rauFrames.begin() + WalkOwnStack(rauFrames);
    // With handler frames H1 and H2 the list reads H1, H2, PC, F1, F2, and the result is PC, F1,
    // F2. When PC is missing or last, the unwinder got no further, and the way below is taken.
    const auto itInterrupted = std::find(rauFrames.begin(), itEnd, rstRegisters.m_uProgramCounter);
    if (itEnd - itInterrupted > 1)
    {
        return std::copy(itInterrupted, itEnd, rauFrames.begin()) - rauFrames.begin();
    }

    // A call to nowhere: no function tells how to unwind it, but the caller left its return address, and the
    // functions before it may have left their frame pointers.
    size_t uFrames = 0;
    rauFrames[uFrames++] = rstRegisters.m_uProgramCounter;
    uintptr_t uReturnAddress = rstRegisters.m_uReturnAddress;
    uintptr_t uFramePointer = rstRegisters.m_uFramePointer;
    // Ends at the first address outside a loaded module, and at 64 frames even if the frame
    // pointers run in a circle.
    while (IsInModule(uReturnAddress) && uFrames < rauFrames.size())
    {
        rauFrames[uFrames++] = uReturnAddress;
        // The return address lies one word above the caller's saved frame pointer. It must be read
        // first, as the second read overwrites uFramePointer.
        if (!ReadWord(uFramePointer + sizeof(uintptr_t), uReturnAddress) || !ReadWord(uFramePointer, uFramePointer))
        {
            break;
        }
    }
    return uFrames;
}

void TraceFrame(size_t uIndex, uintptr_t uAddress, bool bMayAllocate)
{
    // Zeroed, so that an address in no module shows "?" and its own value as the offset.
    Dl_info stInfo{};
    dladdr(reinterpret_cast<void*>(uAddress), &stInfo);
    const uintptr_t uModuleOffset = uAddress - reinterpret_cast<uintptr_t>(stInfo.dli_fbase);
    const char* pszModule = stInfo.dli_fname != nullptr ? stInfo.dli_fname : "?";
    if (stInfo.dli_sname == nullptr)
    {
        JxTrace1(nullptr, g_stAllTracesNode, "#%02zu 0x%08zx ? (%s+0x%zx)", uIndex, uAddress, pszModule, uModuleOffset);
        return;
    }

    std::unique_ptr<char, decltype(&free)> spszReadable(nullptr, free);
    if (bMayAllocate)
    {
        // The demangled text comes from malloc, hence free. A name that is not C++ gives null, and
        // the raw symbol is shown.
        spszReadable.reset(abi::__cxa_demangle(stInfo.dli_sname, nullptr, nullptr, nullptr));
    }
    JxTrace1(nullptr, g_stAllTracesNode, "#%02zu 0x%08zx %s+0x%zx (%s+0x%zx)", uIndex, uAddress,
             spszReadable != nullptr ? spszReadable.get() : stInfo.dli_sname,
             uAddress - reinterpret_cast<uintptr_t>(stInfo.dli_saddr), pszModule, uModuleOffset);
}

void TraceRegisters(const SRegisters& rstRegisters)
{
    for (unsigned uFirst = 0; uFirst < rstRegisters.m_uGeneralCount; uFirst += 8)
    {
        const unsigned long* pu = &rstRegisters.m_auGeneral[uFirst];
        JxTrace1(nullptr, g_stAllTracesNode, "GPR%02d-%02d: %08lx %08lx %08lx %08lx %08lx %08lx %08lx %08lx", uFirst,
                 uFirst + 7, pu[0], pu[1], pu[2], pu[3], pu[4], pu[5], pu[6], pu[7]);
    }
}

} // namespace

void VornTraceCallStackFormatAndTrace(void* pSignalContext)
{
    // Bit 1 is the level of JxTrace1. Asked first, as walking the stack would be for nothing when
    // its lines are off.
    if (!g_stAllTracesNode.IsOn(0x2))
    {
        return;
    }
    char szThread[16] = "";
    prctl(PR_GET_NAME, szThread);
    JxTrace1(nullptr, g_stAllTracesNode, "Start dumping call stack of thread \"%s\"", szThread);

    const bool bFault = pSignalContext != nullptr;
    const SRegisters stRegisters = bFault ? GetRegisters(pSignalContext) : SRegisters{};
    CFrames auFrames;
    const size_t uFrames = bFault ? WalkInterruptedStack(stRegisters, auFrames) : WalkOwnStack(auFrames);
    for (size_t uFrame = 0; uFrame < uFrames; ++uFrame)
    {
        TraceFrame(uFrame, auFrames[uFrame], !bFault);
    }
    TraceRegisters(stRegisters);
    JxTrace1(nullptr, g_stAllTracesNode, "End dumping call stack");
}

} // namespace JxTech
