#pragma once

#include "Basic/CMutex.h"
#include "Cap/CBlob.h"
#include "Crypto/COwned.h"

#include <openssl/ssl.h>

namespace JxTech
{

// What a client keeps of a handshake to resume it on a later connection to the same peer; or nothing.
//
// It holds the secret that the connections share. Any thread may use it.
class CTlsSession
{
public:
    CTlsSession() = default;
    CTlsSession(const CTlsSession& rFrom) : m_pSession(rFrom.Duplicate()) {}
    CTlsSession& operator=(const CTlsSession& rFrom);

    // Keeps a copy of its own: when a connection ends badly the library spoils the object that it used.
    void SetOpenSslSession(const SSL_SESSION* pSslSession);
    COwned<SSL_SESSION, &SSL_SESSION_free> Duplicate() const; // Null: holds nothing.

    // resFE_INVALID_STATE without a session.
    JxResult GetId(CBlob* pblobId) const;

    // As DER, with its secret. Without a session, and after a failure, blob and session stay as they are.
    JxResult Store(CBlob& rblob) const;
    JxResult Restore(const CBlob& rblob);

private:
    CMutex m_mutex;
    COwned<SSL_SESSION, &SSL_SESSION_free> m_pSession;
};

} // namespace JxTech
