/*
 * Puts each DNS question to the C library's res_query on the thread it is posted to and hands the
 * parsed answer to the resolver. ProcessQuery blocks there without the lock; m_mutex covers only
 * the check of m_pResolver and the call through it, so AbandonA can detach the resolver while a
 * query still waits.
 */
#include "Resolver/CResolverCore.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Resolver/CAsyncResolver.h"

#include <algorithm>
#include <netdb.h>
#include <resolv.h>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_RESPONSE_SIZE = 512;

CDnsPacket Query(const CDnsPacket::SQuestion& rQuestion)
{
    CDnsPacket response;
    // Zeroed because a negative response is parsed at full buffer size, so the bytes behind it
    // must be defined.
    uint8_t auResponse[uMAX_RESPONSE_SIZE] = {};
    // It answers the whole size of a response that was cut.
    int nSize = std::min<int>(
        res_query(rQuestion.strName.CStr(), rQuestion.uClass, rQuestion.uType, auResponse, sizeof auResponse),
        sizeof auResponse);
    if (nSize < 0 && (h_errno == HOST_NOT_FOUND || h_errno == NO_DATA))
    {
        // The server's negative response stands in the buffer; only its size is not told.
        nSize = sizeof auResponse;
    }
    if (nSize > 0 && JxFailed(response.Parse({auResponse, static_cast<size_t>(nSize)})))
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CUnixResolver(%p)::Parse-parsing failed.", &response);
    }
    return response;
}

} // namespace

JxResult CResolverCore::QueryA(const CDnsPacket::SQuestion& rQuestion)
{
    return PostToThread([this, stQuestion = rQuestion] { ProcessQuery(stQuestion); });
}

void CResolverCore::AbandonA()
{
    {
        // An answer being delivered holds this lock, so the resolver is not left in mid-call.
        CMutexLock lock(m_mutex);
        m_pResolver = nullptr;
    }
    FinalizeAndReleaseA();
}

void CResolverCore::ProcessQuery(const CDnsPacket::SQuestion& rQuestion)
{
    CDnsPacket response = Query(rQuestion);
    CMutexLock lock(m_mutex);
    if (m_pResolver != nullptr)
    {
        m_pResolver->EvResponseReceivedA(rQuestion, std::move(response));
    }
}

} // namespace JxTech
