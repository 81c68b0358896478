#pragma once

#include "Network/IAsyncSocket.h"
#include "Tls/CTlsContext.h"
#include "Tls/CTlsSession.h"
#include "Tls/TlsResults.h"

namespace JxTech
{

// What connections may share, counted by the library.
using CTlsLibraryContext = COwned<SSL_CTX, &SSL_CTX_free>;

// One TLS conversation over a connected socket, carried by its owner on the socket's thread. It never waits.
//
// What the socket does not take at once waits here for the next Flush, so that the library never stops within a
// record and may read at any time. Whoever writes only after a Flush that is done keeps that to one record.
class CTlsConnection
{
public:
    enum EOutcome
    {
        eDONE,
        eWAITS, // For the peer, or for the socket to take more: again after its next readiness event.
        eCLOSED_BY_PEER,
        eLOST,  // The socket has failed.
        eFAILED // TakeAlert tells why.
    };

    CTlsConnection() = default;
    ~CTlsConnection();
    CTlsConnection(const CTlsConnection&) = delete;
    CTlsConnection& operator=(const CTlsConnection&) = delete;

    // With a library context it is the server's side, else the client's. The session may be null. The socket
    // outlives the connection.
    JxResult Open(SSL_CTX* pServerContext, const CTlsContext& rContext, const CTlsSession* pSession,
                  IAsyncIoSocket* pSocket);
    // For the client's first handshake (RFC 6066, 3). An address is no name.
    void SetServerName(const CString& rstrHost);
    // On an open connection, for the next renegotiation.
    JxResult SetContext(const CTlsContext& rContext);

    EOutcome Handshake();
    // Whether data waits: eDONE. Handshake messages on the way to it are served.
    EOutcome Peek();
    unsigned Read(uint8_t* puData, unsigned uSize); // After a Peek that is done.
    EOutcome Write(const uint8_t* puData, unsigned uSize, unsigned* puWritten);
    EOutcome Flush();
    void SendClosure();

    // Peek carries it out, once all that waits has been read. Nothing can be written until it is over.
    void Renegotiate();
    bool IsRenegotiating() const
    {
        return SSL_renegotiate_pending(m_pSsl.get()) != 0 || SSL_in_init(m_pSsl.get()) != 0;
    }
    bool HasUnread() const { return SSL_pending(m_pSsl.get()) != 0; }
    // Whether a handshake has ended since the last call.
    bool TakeHandshakeDone() { return std::exchange(m_bHandshakeDone, false); }

    // The last alert that either side has sent, once.
    JxResult TakeAlert(JxResult resNone)
    {
        const JxResult res = std::exchange(m_resAlert, resS_OK);
        return res != resS_OK ? res : resNone;
    }

    bool IsResumed() const { return SSL_session_reused(m_pSsl.get()) != 0; }
    JxResult GetPeerChain(CCertificateChain* pChain) const; // Empty when the peer showed none.
    const SSL_SESSION* GetSession() const { return SSL_get_session(m_pSsl.get()); }
    const SSL_CIPHER* GetCipher() const { return SSL_get_current_cipher(m_pSsl.get()); }
    SSL* GetSsl() const { return m_pSsl.get(); }

private:
    static const BIO_METHOD* GetBioMethod();
    static int BioRead(BIO* pBio, char* pcData, int nSize);
    static int BioWrite(BIO* pBio, const char* pcData, int nSize);
    static void OnMessage(int nWritten, int nVersion, int nContentType, const void* pData, size_t uSize, SSL* pSsl,
                          void* pThis);
    static void OnInfo(const SSL* pSsl, int nWhere, int nResult);

    EOutcome Judge(int nResult);
    void DisplayErrors() const;
    JxResult Refuse(const char* pszOperation, JxResult res) const;

    COwned<SSL, &SSL_free> m_pSsl;
    IAsyncIoSocket* m_pSocket = nullptr;
    CBlob m_blobUnsent; // Read up to where the socket has taken it.
    bool m_bSocketDrained = false;
    bool m_bHandshakeDone = false;
    JxResult m_resAlert = resS_OK;
};

} // namespace JxTech
