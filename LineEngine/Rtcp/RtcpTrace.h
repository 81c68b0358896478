#pragma once

#include "Basic/JxTrace.h"

namespace JxTech
{

inline SJxTraceNode g_stRtcpStack;

// Traces "Class(%p)::" and the text, and answers the result. Without an object it is "Class(static)::".
inline JxResult RefuseRtcp(JxResult res, const char* pszClass, const void* pObject, const char* pszText)
{
    if (pObject == nullptr)
    {
        JxTrace2(nullptr, g_stRtcpStack, "%s(static)::%s", pszClass, pszText);
    }
    else
    {
        JxTrace2(nullptr, g_stRtcpStack, "%s(%p)::%s", pszClass, pObject, pszText);
    }
    return res;
}

} // namespace JxTech
