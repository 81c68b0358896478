/*
 * Keeps what a user attaches to a socket, namely manager, opaque value and description, and ties
 * the socket's lifetime to the factory's list. Getters and setters run through OnThread, so they
 * do not change these values in the middle of an event on that thread. Events pass the opaque
 * value that is current when they are sent.
 */
#include "Network/CManagedAsyncSocket.h"

#include "Network/CAsyncSocketFactory.h"

namespace JxTech
{

CManagedAsyncSocket::CManagedAsyncSocket(IEComUnknown* pOuterIEComUnknown, const char* pszClass,
                                         const SJxTraceNode& rstNode, std::span<const char* const> type)
    : CEComDelegatingUnknown(pOuterIEComUnknown), m_description(type), m_pszClass(pszClass), m_rstNode(rstNode)
{
}

JxResult CManagedAsyncSocket::Refuse(const char* pszOperation, JxResult res) const
{
    JxTrace2(nullptr, m_rstNode, "%s(%p)::%s-ERROR: (%x) \"%s\"", m_pszClass, static_cast<const void*>(this),
             pszOperation, res, JxResultGetMsgStr(res));
    return res;
}

// When one reference is left, the socket is taken off the factory's list if it is there, and 0 is
// answered in that case. No member may be touched after the base call; the static function gets
// the pointer merely to compare it.
unsigned CManagedAsyncSocket::NonDelegatingReleaseIfRef()
{
    const unsigned uReferences = CEComDelegatingUnknown::NonDelegatingReleaseIfRef();
    // The last one may be that of the factory's list. The socket may be gone here: its address is enough.
    if (uReferences == 1 && CAsyncSocketFactory::RemoveSocketFromFactoryList(this) == resS_TRUE)
    {
        return 0;
    }
    return uReferences;
}

void CManagedAsyncSocket::UninitializeInstance(bool* pbDeleteThis)
{
    // The base class runs first, and its answer is then overwritten with false: the caller must
    // not delete the socket, whose end is left to Release().
    CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    *pbDeleteThis = false;
    Release();
}

JxResult CManagedAsyncSocket::GetOpaque(void** ppOpaque)
{
    return OnThread([&] {
        if (ppOpaque == nullptr)
        {
            return Refuse("GetOpaque", resFE_INVALID_ARGUMENT);
        }
        *ppOpaque = m_pOpaque;
        return resS_OK;
    });
}

JxResult CManagedAsyncSocket::SetAsyncSocketMgr(IAsyncSocketMgr* pMgr)
{
    return OnThread([&] {
        // A null manager is allowed and silences the events that go to it.
        m_pSocketMgr = pMgr;
        return resS_OK;
    });
}

JxResult CManagedAsyncSocket::SetOpaque(void* pOpaque)
{
    return OnThread([&] {
        m_pOpaque = pOpaque;
        return resS_OK;
    });
}

const char* const* CManagedAsyncSocket::GetSocketType(unsigned* puSize)
{
    // The return type is spelled out because nullptr and the description's pointer would otherwise
    // give the lambda two different types. The array is not copied here, so the caller must not
    // free it.
    return OnThread([&]() -> const char* const* {
        if (puSize == nullptr)
        {
            JxTrace2(nullptr, m_rstNode, "%s(%p)::GetSocketType-ERROR: puSize is NULL.", m_pszClass,
                     static_cast<void*>(this));
            return nullptr;
        }
        *puSize = m_description.GetSize();
        return m_description.Get();
    });
}

JxResult CManagedAsyncSocket::SetSocketType(const char* const* ppszType, unsigned uSize)
{
    return OnThread([&] {
        // A success code is passed on unchanged, and a failure is traced first.
        const JxResult res = m_description.Set(ppszType, uSize);
        return JxSucceeded(res) ? res : Refuse("SetSocketType", res);
    });
}

} // namespace JxTech
