/*
 * Turns a trace call into one line of text and hands it to at most two output handlers.
 * JxTraceLine and JxTraceHex gather the arguments; EmitLine numbers the line, lets the format
 * handler fill a buffer on the stack and passes that buffer on. Settings are atomics that lines
 * read without a lock, so they can change while other threads trace. InitializeJxTrace comes
 * first: it installs FormatLine and standard output, and resets settings made before it.
 */
#include "Basic/JxTrace.h"

#include "Basic/CMutex.h"
#include "Basic/JxAssert.h"
#include "Basic/JxStringFormat.h"
#include "Basic/VornTraceCallStack.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstring>
#include <pthread.h>
#include <string_view>
#include <unistd.h>

namespace JxTech
{

JxTraceHostNameFiller g_pfnFillHostNameField = nullptr;

namespace
{

// A format handler is not told this size, so a replacement for FormatLine must keep to it by
// itself.
constexpr size_t uLINE_SIZE = 512;
constexpr size_t uTEXT_SIZE = uLINE_SIZE - 2; // What a line feed and a NUL leave.
constexpr size_t uHOST_NAME_SIZE = 16;
constexpr unsigned uFIELDS = 9;

constexpr uint32_t Bit(unsigned uField)
{
    return 1u << uField;
}
// Bits 0, 3, 6, 7 and 8, which make 0x1C9.
constexpr uint32_t uDEFAULT_FIELDS = Bit(eTRACE_FIELD_PRIORITY) | Bit(eTRACE_FIELD_LEVEL) | Bit(eTRACE_FIELD_THREAD) |
                                     Bit(eTRACE_FIELD_SYSTEM_TIME) | Bit(eTRACE_FIELD_SEQUENCE);

std::atomic<uint32_t> ms_uFields{uDEFAULT_FIELDS};
std::atomic<uint32_t> ms_uSequence{0};

// Two words, so that a line may read it while it changes.
struct SHostName
{
    uint64_t m_auWords[2];
};
// The words change one after the other, so a line may show half of each name. The last byte stays
// NUL in any mix, and the text still ends.
std::atomic<uint64_t> ms_auHostName[2];

CMutex ms_mutexHandlers; // For changes of the output handlers; lines read them without it.
std::atomic<JxTraceOutputHandler> ms_apfnOutput[2];
std::atomic<JxTraceFormatHandler> ms_pfnFormat{nullptr};
std::atomic<JxTraceTextHandler> ms_pfnTime{nullptr};
std::atomic<JxTraceTextHandler> ms_pfnSystemTime{nullptr};

bool IsOn(unsigned uField)
{
    return (ms_uFields.load(std::memory_order_relaxed) & Bit(uField)) != 0;
}

// Fills a line from the left; what does not fit in whole is left out.
class CLineWriter
{
public:
    explicit CLineWriter(char* pszLine) : m_pszLine(pszLine) {}

    // Adds no NUL, as Finish ends the line. With 505 of the 510 characters used, a text of 5 still
    // goes in and one of 6 is dropped.
    void Add(std::string_view text)
    {
        if (text.size() <= uTEXT_SIZE - m_uUsed)
        {
            memcpy(m_pszLine + m_uUsed, text.data(), text.size());
            m_uUsed += text.size();
        }
    }

    void Add(uint64_t uNumber, EJxBase eBase)
    {
        size_t uLength = 0;
        JxUintToString(uNumber, uTEXT_SIZE + 1 - m_uUsed, m_pszLine + m_uUsed, &uLength, eBase);
        m_uUsed += uLength;
    }

    void Add(JxTraceTextHandler pfn)
    {
        if (pfn != nullptr)
        {
            const size_t uRoom = uTEXT_SIZE - m_uUsed;
            m_uUsed += std::min(pfn(m_pszLine + m_uUsed, uRoom), uRoom);
        }
    }

    // Adds the message, ends the line and answers its length with the NUL.
    [[gnu::format(printf, 2, 0)]] size_t Finish(const char* pszFormat, va_list arguments)
    {
        // The formatter's NUL may stand in the place of the line feed.
        const size_t uRoom = uTEXT_SIZE + 1 - m_uUsed;
        // With 100 characters used the room is 411, so at most 410 characters of the message
        // count; line feed and NUL then make 512. The cap also holds should the formatter answer
        // the length of the uncut text.
        m_uUsed += std::min(JxVsnprintf(m_pszLine + m_uUsed, uRoom, pszFormat, arguments), uRoom - 1);
        m_pszLine[m_uUsed++] = '\n';
        m_pszLine[m_uUsed++] = '\0';
        return m_uUsed;
    }

private:
    char* m_pszLine;
    size_t m_uUsed = 0;
};

// The seven separators are written even where a field is off, so the message stands behind the
// seventh. With the default fields and no time handler, an error at level 2 reads "<10>
// |2|||thread||1|text".
size_t FormatLine(uint32_t uMask, const void*, char* pszBuffer, const char* pszFormat, va_list* pArguments,
                  uint32_t uSequence)
{
    constexpr unsigned uSEVERAL_LEVELS = 9;
    constexpr unsigned uFIRST_PRIORITY = 8;
    constexpr unsigned uLAST_PRIORITY = 15;
    // A mask of 0x4 gives level 2. A mask of several bits, of none or of a bit above 9 gives 9.
    const unsigned uLevel =
        std::has_single_bit(uMask) ? std::min<unsigned>(std::countr_zero(uMask), uSEVERAL_LEVELS) : uSEVERAL_LEVELS;

    CLineWriter line(pszBuffer);
    if (IsOn(eTRACE_FIELD_PRIORITY))
    {
        line.Add("<");
        line.Add(std::min(uFIRST_PRIORITY + uLevel, uLAST_PRIORITY), EJxBase::eDECIMAL);
        line.Add("> ");
    }
    if (IsOn(eTRACE_FIELD_TIME))
    {
        line.Add(ms_pfnTime.load(std::memory_order_relaxed));
    }
    if (IsOn(eTRACE_FIELD_HOST_NAME))
    {
        const auto szHostName =
            std::bit_cast<std::array<char, uHOST_NAME_SIZE>>(SHostName{{ms_auHostName[0], ms_auHostName[1]}});
        line.Add(szHostName.data());
        line.Add(" ");
    }
    line.Add("|");
    if (IsOn(eTRACE_FIELD_LEVEL))
    {
        line.Add(uLevel, EJxBase::eDECIMAL);
    }
    line.Add("||");
    if (IsOn(eTRACE_FIELD_PROCESS))
    {
        line.Add(static_cast<uint64_t>(getpid()), EJxBase::eHEXADECIMAL);
    }
    line.Add("|");
    if (IsOn(eTRACE_FIELD_THREAD))
    {
        line.Add(pthread_self(), EJxBase::eHEXADECIMAL);
    }
    line.Add("|");
    if (IsOn(eTRACE_FIELD_SYSTEM_TIME))
    {
        line.Add(ms_pfnSystemTime.load(std::memory_order_relaxed));
    }
    line.Add("|");
    if (IsOn(eTRACE_FIELD_SEQUENCE))
    {
        line.Add(uSequence, EJxBase::eDECIMAL);
    }
    line.Add("|");
    return line.Finish(pszFormat, *pArguments);
}

// Stands in when no format handler is set. The answer 1 counts the NUL, so the output handlers
// still run but get an empty line.
size_t FormatNothing(uint32_t, const void*, char* pszBuffer, const char*, va_list*, uint32_t)
{
    pszBuffer[0] = '\0';
    return 1;
}

// Unbuffered, so that the last lines before a crash are not lost.
void WriteLine(int nDescriptor, const char* pszLine, size_t uLength)
{
    while (write(nDescriptor, pszLine, uLength - 1) < 0 && errno == EINTR)
    {
    }
}

void StdOutOutputHandler(uint32_t, const void*, const char* pszLine, size_t uLength)
{
    WriteLine(STDOUT_FILENO, pszLine, uLength);
}

void EmitLine(uint32_t uMask, const void* pContext, const char* pszFormat, va_list arguments)
{
    const int nError = errno; // The caller may still want to look at it.

    va_list argumentsCopy; // A parameter of this type has no address of the type.
    va_copy(argumentsCopy, arguments);
    char szLine[uLINE_SIZE];
    // fetch_add answers the value before, hence the 1. Lines of two threads may come out in
    // another order than their numbers.
    const uint32_t uSequence = ms_uSequence.fetch_add(1, std::memory_order_relaxed) + 1;
    const JxTraceFormatHandler pfnFormat = ms_pfnFormat.load(std::memory_order_relaxed);
    const size_t uLength = (pfnFormat != nullptr ? pfnFormat : FormatNothing)(uMask, pContext, szLine, pszFormat,
                                                                              &argumentsCopy, uSequence);
    va_end(argumentsCopy);

    for (const std::atomic<JxTraceOutputHandler>& rpfnOutput : ms_apfnOutput)
    {
        // Loaded once, so that a removal between the test and the call cannot leave a null
        // pointer. A handler may thus still be called just after its removal.
        if (const JxTraceOutputHandler pfnOutput = rpfnOutput.load(std::memory_order_relaxed))
        {
            pfnOutput(uMask, pContext, szLine, uLength);
        }
    }
    errno = nError;
}

// uSize must be 16 at most, or the text column runs past the buffer. A byte 0x41 at index 2 puts
// '4' and '1' in columns 11 and 12 and 'A' in column 55.
void TraceHexLine(uint32_t uMask, const void* pContext, size_t uOffset, const uint8_t* puData, size_t uSize)
{
    constexpr size_t uTEXT_COLUMN = 5 + 16 * 3;
    constexpr char acDIGITS[] = "0123456789ABCDEF";

    char szLine[uTEXT_COLUMN + 16 + 1];
    memset(szLine, ' ', sizeof(szLine) - 1);
    szLine[sizeof(szLine) - 1] = '\0';
    for (unsigned uDigit = 0; uDigit < 4; ++uDigit)
    {
        // Only the low 16 bits are shown: 0x1A30 gives 1, A, 3, 0, and the line at 0x10000 reads
        // 0000 again.
        szLine[uDigit] = acDIGITS[(uOffset >> (12 - 4 * uDigit)) & 0xF];
    }
    for (size_t uIndex = 0; uIndex < uSize; ++uIndex)
    {
        const uint8_t uByte = puData[uIndex];
        szLine[5 + 3 * uIndex] = acDIGITS[uByte >> 4];
        szLine[6 + 3 * uIndex] = acDIGITS[uByte & 0xF];
        szLine[uTEXT_COLUMN + uIndex] = uByte >= 0x20 && uByte <= 0x7E ? static_cast<char>(uByte) : '.';
    }
    // The data may hold a percent sign, so it must not be the format itself.
    JxTraceLine(uMask, pContext, "%s", szLine);
}

} // namespace

void JxTraceLine(uint32_t uMask, const void* pContext, const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    EmitLine(uMask, pContext, pszFormat, arguments);
    va_end(arguments);
}

void JxTraceHex(uint32_t uMask, const void* pContext, const SJxTraceNode& rstNode, const void* pData, size_t uSize,
                const char* pszFormat, ...)
{
    if (!rstNode.IsOn(uMask))
    {
        return;
    }
    if (pszFormat != nullptr)
    {
        va_list arguments;
        va_start(arguments, pszFormat);
        EmitLine(uMask, pContext, pszFormat, arguments);
        va_end(arguments);
    }
    const uint8_t* puData = static_cast<const uint8_t*>(pData);
    // 20 bytes give a line of 16 and one of 4; no bytes give none. Each is a trace line with its
    // own number, so lines of other threads may fall between.
    for (size_t uOffset = 0; uOffset < uSize; uOffset += 16)
    {
        TraceHexLine(uMask, pContext, uOffset, puData + uOffset, std::min<size_t>(uSize - uOffset, 16));
    }
}

void JxTraceCallStack(uint32_t uMask, const void* pContext, const SJxTraceNode& rstNode)
{
    JxTraceCallStackCoreDump(uMask, pContext, rstNode, nullptr);
}

void JxTraceCallStackCoreDump(uint32_t uMask, const void*, const SJxTraceNode& rstNode, void* pSignalContext)
{
    // rstNode decides only whether the stack is traced; the lines themselves need "/All" on at
    // level 1, whatever uMask is.
    if (rstNode.IsOn(uMask))
    {
        VornTraceCallStackFormatAndTrace(pSignalContext);
    }
}

bool JxTraceEnableField(unsigned uField)
{
    if (uField >= uFIELDS)
    {
        return false;
    }
    // Turning the field on overwrites the host name, so a name must be set afterwards.
    // JxTraceEnableAllFields and JxTraceEnableSyslogFields come through here too.
    if (uField == eTRACE_FIELD_HOST_NAME)
    {
        JxTraceSetHostNameField("0.0.0.0");
    }
    ms_uFields |= Bit(uField);
    return true;
}

bool JxTraceDisableField(unsigned uField)
{
    if (uField >= uFIELDS)
    {
        return false;
    }
    ms_uFields &= ~Bit(uField);
    return true;
}

bool JxTraceIsFieldEnabled(unsigned uField)
{
    return uField < uFIELDS && IsOn(uField);
}

void JxTraceSetDefaultFields()
{
    ms_uFields = uDEFAULT_FIELDS;
}

void JxTraceDisableAllFields()
{
    ms_uFields = 0;
}

void JxTraceEnableAllFields()
{
    for (unsigned uField = 0; uField < uFIELDS; ++uField)
    {
        JxTraceEnableField(uField);
    }
}

// Adds to the fields that are on and turns none off. The time stays blank until a time handler is
// set.
void JxTraceEnableSyslogFields()
{
    JxTraceEnableField(eTRACE_FIELD_PRIORITY);
    JxTraceEnableField(eTRACE_FIELD_TIME);
    JxTraceEnableField(eTRACE_FIELD_HOST_NAME);
}

bool JxTraceSetHostNameField(const char* pszText)
{
    if (pszText == nullptr)
    {
        return false;
    }
    std::array<char, uHOST_NAME_SIZE> szField{};
    bool bFilled = true;
    if (g_pfnFillHostNameField != nullptr)
    {
        bFilled = g_pfnFillHostNameField(szField.data(), pszText, szField.size());
        // FormatLine reads up to a NUL, which a filler may have left out. The field is stored even
        // when the filler answers false.
        szField.back() = '\0';
    }
    else
    {
        memcpy(szField.data(), pszText, strnlen(pszText, szField.size() - 1));
    }
    const SHostName stHostName = std::bit_cast<SHostName>(szField);
    ms_auHostName[0] = stHostName.m_auWords[0];
    ms_auHostName[1] = stHostName.m_auWords[1];
    return bFilled;
}

bool JxTraceAddOutputHandler(JxTraceOutputHandler pfn)
{
    if (!JX_ASSERT(pfn != nullptr))
    {
        return false;
    }
    CMutexLock lock(ms_mutexHandlers);
    for (std::atomic<JxTraceOutputHandler>& rpfnOutput : ms_apfnOutput)
    {
        if (rpfnOutput == nullptr)
        {
            rpfnOutput = pfn;
        }
        // Holds for a slot just filled and for a handler that was there before, so adding one
        // twice changes nothing. A third handler finds no slot and gets false.
        if (rpfnOutput == pfn)
        {
            return true;
        }
    }
    return false;
}

void JxTraceRemoveOutputHandler(JxTraceOutputHandler pfn)
{
    if (!JX_ASSERT(pfn != nullptr))
    {
        return;
    }
    CMutexLock lock(ms_mutexHandlers);
    if (ms_apfnOutput[0] == pfn)
    {
        // The second moves up, as JxTraceAddOutputHandler takes the first empty slot without
        // looking behind it and would otherwise enter a handler twice.
        ms_apfnOutput[0] = ms_apfnOutput[1].load();
        ms_apfnOutput[1] = nullptr;
    }
    else if (ms_apfnOutput[1] == pfn)
    {
        ms_apfnOutput[1] = nullptr;
    }
}

void JxTraceSetOutputHandler(JxTraceOutputHandler pfn)
{
    CMutexLock lock(ms_mutexHandlers);
    ms_apfnOutput[0] = pfn;
    ms_apfnOutput[1] = nullptr;
}

JxTraceFormatHandler JxTraceSetFormatHandler(JxTraceFormatHandler pfn)
{
    return ms_pfnFormat.exchange(pfn);
}

JxTraceTextHandler JxTraceSetTimeFormatHandler(JxTraceTextHandler pfn)
{
    return ms_pfnTime.exchange(pfn);
}

JxTraceTextHandler JxTraceSetSysTimeFormatHandler(JxTraceTextHandler pfn)
{
    return ms_pfnSystemTime.exchange(pfn);
}

void JxTraceStdErrOutputHandler(uint32_t, const void*, const char* pszLine, size_t uLength)
{
    WriteLine(STDERR_FILENO, pszLine, uLength);
}

JxResult InitializeJxTrace()
{
    // Cuts off the nodes of an earlier run without touching them; they must be registered again
    // after this call.
    g_stTraceRoot.m_pstFirstChild = nullptr;
    g_stTraceRoot.m_uLevels = uJX_TRACE_ALL_LEVELS;
    g_stTraceRoot.m_bEnabled = true;

    JxTraceSetDefaultFields();
    ms_auHostName[0] = 0;
    ms_auHostName[1] = 0;
    g_pfnFillHostNameField = nullptr;
    ms_pfnFormat = FormatLine;
    ms_pfnTime = nullptr;
    ms_pfnSystemTime = nullptr;
    ms_uSequence = 0;
    JxTraceSetOutputHandler(StdOutOutputHandler);
    return resS_OK;
}

} // namespace JxTech
