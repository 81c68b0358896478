#pragma once

#include "Basic/Result.h"

#include <atomic>
#include <cstdarg>
#include <cstddef>

namespace JxTech
{

// One module, class or facility in the tree of trace nodes below "/". Always a static object.
//
// A trace call says nothing, and evaluates none of its arguments, unless its node is on at its level.
struct SJxTraceNode
{
    std::atomic<bool> m_bEnabled{false};
    std::atomic<uint32_t> m_uLevels{0}; // Bit N: level N.
    SJxTraceNode* m_pstNextSibling = nullptr;
    SJxTraceNode* m_pstFirstChild = nullptr;
    const char* m_pszName = nullptr;

    bool IsOn(uint32_t uMask) const
    {
        return (m_uLevels.load(std::memory_order_relaxed) & uMask) != 0 && m_bEnabled.load(std::memory_order_relaxed);
    }
};

extern SJxTraceNode g_stTraceRoot;

inline constexpr uint32_t uJX_TRACE_ALL_LEVELS = 0xFFFFFFFFu;

// JxTraceN(context, node, format, ...): one line at level N. Errors are level 2 and read
// "Class(%p)::Method-text". Where a base speaks for several classes, their names are strings of their own.
// The context is handed to the handlers unchanged; it is null nearly everywhere.
#define JxTrace(mask, context, node, ...)                                                                              \
    ((node).IsOn(mask) ? ::JxTech::JxTraceLine((mask), (context), __VA_ARGS__) : static_cast<void>(0))
#define JxTrace0(context, node, ...) JxTrace(0x001u, context, node, __VA_ARGS__)
#define JxTrace1(context, node, ...) JxTrace(0x002u, context, node, __VA_ARGS__)
#define JxTrace2(context, node, ...) JxTrace(0x004u, context, node, __VA_ARGS__)
#define JxTrace3(context, node, ...) JxTrace(0x008u, context, node, __VA_ARGS__)
#define JxTrace4(context, node, ...) JxTrace(0x010u, context, node, __VA_ARGS__)
#define JxTrace5(context, node, ...) JxTrace(0x020u, context, node, __VA_ARGS__)
#define JxTrace6(context, node, ...) JxTrace(0x040u, context, node, __VA_ARGS__)
#define JxTrace7(context, node, ...) JxTrace(0x080u, context, node, __VA_ARGS__)
#define JxTrace8(context, node, ...) JxTrace(0x100u, context, node, __VA_ARGS__)
#define JxTrace9(context, node, ...) JxTrace(0x200u, context, node, __VA_ARGS__)

// Emits a line without asking a node; use the macros above.
[[gnu::cold, gnu::format(printf, 3, 4)]] void JxTraceLine(uint32_t uMask, const void* pContext, const char* pszFormat,
                                                          ...);

// The formatted header line (when there is a format), then the data, 16 bytes a line.
[[gnu::format(printf, 6, 7)]] void JxTraceHex(uint32_t uMask, const void* pContext, const SJxTraceNode& rstNode,
                                              const void* pData, size_t uSize, const char* pszFormat, ...);

// The calling thread's stack, or that of a fault's signal context, when the node is on. Its lines go to "/All".
void JxTraceCallStack(uint32_t uMask, const void* pContext, const SJxTraceNode& rstNode);
void JxTraceCallStackCoreDump(uint32_t uMask, const void* pContext, const SJxTraceNode& rstNode, void* pSignalContext);

// Nodes are registered and taken away while few threads run; the name must outlive the registration.
bool JxTraceRegisterNode(SJxTraceNode* pstParent, SJxTraceNode* pstNode, const char* pszName);
bool JxTraceUnregisterNode(SJxTraceNode* pstParent, SJxTraceNode* pstNode);

// Paths are "/" and the names down to the node ("/Framework/Network"). False when there is no such node.
bool JxTraceEnableNode(const char* pszPath, bool bRecursive);
bool JxTraceDisableNode(const char* pszPath, bool bRecursive);
bool JxTraceEnableNodeLevel(const char* pszPath, uint32_t uMask, bool bRecursive);
bool JxTraceDisableNodeLevel(const char* pszPath, uint32_t uMask, bool bRecursive);
bool JxTraceEnableNodeMaxLevels(const char* pszPath, uint32_t uLevel, bool bRecursive);
void JxTraceEnableMaxLevels(uint32_t uLevel);
void JxTraceEnableLevel(uint32_t uMask);
void JxTraceDisableLevel(uint32_t uMask);
uint32_t JxTraceGetNodeLevels(const char* pszPath);
uint32_t JxTraceGetLevels();
void JxTraceDumpNodes();

// The optional fields of a line.
enum EJxTraceField : unsigned
{
    eTRACE_FIELD_PRIORITY = 0,
    eTRACE_FIELD_TIME = 1,
    eTRACE_FIELD_HOST_NAME = 2,
    eTRACE_FIELD_LEVEL = 3,
    eTRACE_FIELD_EMPTY = 4,
    eTRACE_FIELD_PROCESS = 5,
    eTRACE_FIELD_THREAD = 6,
    eTRACE_FIELD_SYSTEM_TIME = 7,
    eTRACE_FIELD_SEQUENCE = 8
};
bool JxTraceEnableField(unsigned uField);
bool JxTraceDisableField(unsigned uField);
bool JxTraceIsFieldEnabled(unsigned uField);
void JxTraceSetDefaultFields();
void JxTraceDisableAllFields();
void JxTraceEnableAllFields();
void JxTraceEnableSyslogFields();
bool JxTraceSetHostNameField(const char* pszText);

// Output handlers run on the tracing thread, several threads at once; the length counts the NUL.
using JxTraceOutputHandler = void (*)(uint32_t uMask, const void* pContext, const char* pszLine, size_t uLength);
using JxTraceFormatHandler = size_t (*)(uint32_t uMask, const void* pContext, char* pszBuffer, const char* pszFormat,
                                        va_list* pArguments, uint32_t uSequence);
using JxTraceTextHandler = size_t (*)(char* pszBuffer, size_t uRoom);
using JxTraceHostNameFiller = bool (*)(char* pszField, const char* pszText, size_t uFieldSize);

bool JxTraceAddOutputHandler(JxTraceOutputHandler pfn);
void JxTraceRemoveOutputHandler(JxTraceOutputHandler pfn);
void JxTraceSetOutputHandler(JxTraceOutputHandler pfn);
JxTraceFormatHandler JxTraceSetFormatHandler(JxTraceFormatHandler pfn);
JxTraceTextHandler JxTraceSetTimeFormatHandler(JxTraceTextHandler pfn);
JxTraceTextHandler JxTraceSetSysTimeFormatHandler(JxTraceTextHandler pfn);
void JxTraceStdErrOutputHandler(uint32_t uMask, const void* pContext, const char* pszLine, size_t uLength);
extern JxTraceHostNameFiller g_pfnFillHostNameField;

JxResult InitializeJxTrace();

} // namespace JxTech
