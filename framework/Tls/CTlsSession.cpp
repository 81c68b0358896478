/*
 * Holds one OpenSSL session or null behind a mutex and shares no session object with its callers.
 * Sessions come in and go out as duplicates, or as bytes through Store and Restore.
 */
#include "Tls/CTlsSession.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"

#include <openssl/err.h>

namespace JxTech
{

CTlsSession& CTlsSession::operator=(const CTlsSession& rFrom)
{
    // Duplicate locks and unlocks the other object before this one is locked, so self-assignment
    // and crosswise copies do not block.
    auto pSession = rFrom.Duplicate();
    CMutexLock lock(m_mutex);
    m_pSession = std::move(pSession);
    return *this;
}

void CTlsSession::SetOpenSslSession(const SSL_SESSION* pSslSession)
{
    if (JX_ASSERT(pSslSession != nullptr))
    {
        CMutexLock lock(m_mutex);
        // If the library cannot duplicate the session it returns null, and this object then holds
        // nothing.
        m_pSession.reset(SSL_SESSION_dup(pSslSession));
    }
}

COwned<SSL_SESSION, &SSL_SESSION_free> CTlsSession::Duplicate() const
{
    CMutexLock lock(m_mutex);
    return COwned<SSL_SESSION, &SSL_SESSION_free>(m_pSession != nullptr ? SSL_SESSION_dup(m_pSession.get()) : nullptr);
}

JxResult CTlsSession::GetId(CBlob* pblobId) const
{
    CMutexLock lock(m_mutex);
    if (pblobId == nullptr || m_pSession == nullptr)
    {
        const JxResult res = pblobId == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE;
        JxTrace2(nullptr, g_stFrameworkTlsCTlsSessionOpenSsl, "CTlsSessionOpenSsl(%p)::GetId () ERROR: (%x) \"%s\"",
                 static_cast<const void*>(this), res, JxResultGetMsgStr(res));
        return res;
    }
    // The id lies inside the session, so the lock stays until the blob is made.
    unsigned uSize = 0;
    const unsigned char* puId = SSL_SESSION_get_id(m_pSession.get(), &uSize);
    *pblobId = CBlob(puId, uSize);
    return resS_OK;
}

JxResult CTlsSession::Store(CBlob& rblob) const
{
    CMutexLock lock(m_mutex);
    if (m_pSession == nullptr)
    {
        return resS_OK;
    }
    // Given a null pointer, the library allocates the buffer itself and leaves it to the caller to
    // free.
    unsigned char* puBytes = nullptr;
    const int nSize = i2d_SSL_SESSION(m_pSession.get(), &puBytes);
    if (nSize <= 0)
    {
        JxTrace2(nullptr, g_stFrameworkTlsCTlsSessionOpenSsl, "CTlsSessionOpenSsl(%p)::Store-Size is under zero.",
                 static_cast<const void*>(this));
        return resFE_FAIL;
    }
    rblob = CBlob(puBytes, static_cast<unsigned>(nSize));
    // The bytes contain the session's secret, so they are wiped before the memory goes back.
    OPENSSL_clear_free(puBytes, nSize);
    return resS_OK;
}

JxResult CTlsSession::Restore(const CBlob& rblob)
{
    // The library moves this pointer past what it has parsed, hence a local one.
    const unsigned char* puBytes = rblob.Span().data();
    SSL_SESSION* const pSession = rblob.IsEmpty() ? nullptr : d2i_SSL_SESSION(nullptr, &puBytes, rblob.GetSize());
    if (pSession == nullptr)
    {
        // OpenSSL's error queue belongs to the thread. An entry left here could make SSL_get_error
        // misjudge a later call on some connection.
        ERR_clear_error();
        JxTrace2(nullptr, g_stFrameworkTlsCTlsSessionOpenSsl,
                 "CTlsSessionOpenSsl(%p)::Restore-SSL session creation failed.", static_cast<const void*>(this));
        return resFE_FAIL;
    }
    // Parsing touches nothing of this object, so the lock is needed just for the exchange.
    CMutexLock lock(m_mutex);
    m_pSession.reset(pSession);
    return resS_OK;
}

} // namespace JxTech
