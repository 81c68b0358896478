#pragma once

#include "Basic/Result.h"

#include <utility>

// Tells that something is not as the code relies on, and goes on: an assertion never stops the process.
// What follows must be safe in either case; JX_ASSERT answers the condition, so a guard reads
//     if (!JX_ASSERT(pPacket != nullptr)) { return resFE_INVALID_ARGUMENT; }
#define JX_ASSERT(expression)                                                                                          \
    ((expression) ? true : (::JxTech::JxAssertFailed(#expression, 0, nullptr, __FILE_NAME__, __LINE__), false))

// The same with a message.
#define JX_ASSERT_MSG(expression, message)                                                                             \
    ((expression) ? true : (::JxTech::JxAssertFailed(#expression, 0, (message), __FILE_NAME__, __LINE__), false))

// The same for a failed system call: the line shows the error number in place of the expression.
#define JX_ASSERT_ERRNO(expression, error)                                                                             \
    ((expression) ? true : (::JxTech::JxAssertFailed(#expression, (error), nullptr, __FILE_NAME__, __LINE__), false))

namespace JxTech
{

struct SAssertFailHandler
{
    void (*m_pfn)(void* pOpaque, const char* pszExpression, int nError, const char* pszMessage, const char* pszFile,
                  unsigned uLine);
    void* m_pOpaque;
};

struct SAssertTraceHandler
{
    void (*m_pfn)(void* pOpaque, const char* pszExpression, int nError, const char* pszMessage, const char* pszFile,
                  unsigned uLine);
    void* m_pOpaque;
};

struct SAssertCallStackTraceHandler
{
    void (*m_pfn)(void* pOpaque);
    void* m_pOpaque;
};

struct SAssertFinalBehaviorHandler
{
    void (*m_pfn)(void* pOpaque);
    void* m_pOpaque;
};

// Each answers the former handler. A null handler silences its step; a null fail handler all assertions.
// Set them before other threads run.
SAssertFailHandler JxAssertSetFailHandler(const SAssertFailHandler* pstHandler);
SAssertTraceHandler JxAssertSetTraceHandler(const SAssertTraceHandler* pstHandler);
SAssertCallStackTraceHandler JxAssertSetCallStackTraceHandler(const SAssertCallStackTraceHandler* pstHandler);
SAssertFinalBehaviorHandler JxAssertSetFinalBehaviorHandler(const SAssertFinalBehaviorHandler* pstHandler);

// Runs the handlers for a failed check; the macros above call it.
[[gnu::cold]] void JxAssertFailed(const char* pszExpression, int nError, const char* pszMessage, const char* pszFile,
                                  unsigned uLine);

JxResult InitializeJxAssert();
void FinalizeJxAssert();

} // namespace JxTech
