#include "Basic/JxAssert.h"

#include "Basic/FrameworkTraceNodes.h"

#include <utility>

namespace JxTech
{

namespace
{

// A null function silences its step. Before and after the module's life all are null.
SAssertFailHandler ms_stFail{};
SAssertTraceHandler ms_stTrace{};
SAssertCallStackTraceHandler ms_stCallStackTrace{};
SAssertFinalBehaviorHandler ms_stFinalBehavior{};

void FailByDefault(void*, const char* pszExpression, int nError, const char* pszMessage, const char* pszFile,
                   unsigned uLine)
{
    if (ms_stTrace.m_pfn != nullptr)
    {
        ms_stTrace.m_pfn(ms_stTrace.m_pOpaque, pszExpression, nError, pszMessage, pszFile, uLine);
    }
    if (ms_stCallStackTrace.m_pfn != nullptr)
    {
        ms_stCallStackTrace.m_pfn(ms_stCallStackTrace.m_pOpaque);
    }
    if (ms_stFinalBehavior.m_pfn != nullptr)
    {
        ms_stFinalBehavior.m_pfn(ms_stFinalBehavior.m_pOpaque);
    }
}

void TraceByDefault(void*, const char* pszExpression, int nError, const char* pszMessage, const char* pszFile,
                    unsigned uLine)
{
    const char* pszShownMessage = pszMessage != nullptr ? pszMessage : "";
    const char* pszShownFile = pszFile != nullptr ? pszFile : "unknown file";
    if (nError != 0)
    {
        JxTrace(uJX_TRACE_ALL_LEVELS, nullptr, g_stAssert, "Assertion Failed (errno == %d) %s [%u]%s", nError,
                pszShownMessage, uLine, pszShownFile);
    }
    else
    {
        JxTrace(uJX_TRACE_ALL_LEVELS, nullptr, g_stAssert, "Assertion Failed (%s) %s [%u]%s",
                pszExpression != nullptr ? pszExpression : "?", pszShownMessage, uLine, pszShownFile);
    }
}

void TraceCallStackByDefault(void*)
{
    JxTraceCallStack(uJX_TRACE_ALL_LEVELS, nullptr, g_stAssert);
}

template <typename THandler>
THandler Install(THandler& rstCurrent, const THandler* pstNew)
{
    const bool bSilence = pstNew == nullptr || pstNew->m_pfn == nullptr;
    return std::exchange(rstCurrent, bSilence ? THandler{} : *pstNew);
}

} // namespace

SAssertFailHandler JxAssertSetFailHandler(const SAssertFailHandler* pstHandler)
{
    return Install(ms_stFail, pstHandler);
}

SAssertTraceHandler JxAssertSetTraceHandler(const SAssertTraceHandler* pstHandler)
{
    return Install(ms_stTrace, pstHandler);
}

SAssertCallStackTraceHandler JxAssertSetCallStackTraceHandler(const SAssertCallStackTraceHandler* pstHandler)
{
    return Install(ms_stCallStackTrace, pstHandler);
}

SAssertFinalBehaviorHandler JxAssertSetFinalBehaviorHandler(const SAssertFinalBehaviorHandler* pstHandler)
{
    return Install(ms_stFinalBehavior, pstHandler);
}

void JxAssertFailed(const char* pszExpression, int nError, const char* pszMessage, const char* pszFile, unsigned uLine)
{
    if (ms_stFail.m_pfn != nullptr)
    {
        ms_stFail.m_pfn(ms_stFail.m_pOpaque, pszExpression, nError, pszMessage, pszFile, uLine);
    }
}

JxResult InitializeJxAssert()
{
    ms_stFail = {FailByDefault, nullptr};
    ms_stTrace = {TraceByDefault, nullptr};
    ms_stCallStackTrace = {TraceCallStackByDefault, nullptr};
    ms_stFinalBehavior = {};
    return resS_OK;
}

void FinalizeJxAssert()
{
    ms_stFail = {};
    ms_stTrace = {};
    ms_stCallStackTrace = {};
    ms_stFinalBehavior = {};
}

} // namespace JxTech
