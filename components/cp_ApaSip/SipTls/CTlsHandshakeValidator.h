#pragma once

#include "Basic/CMutex.h"
#include "SipBase/ISipEngineProvision.h"
#include "SipBase/SipObservers.h"

#include <atomic>
#include <map>
#include <vector>

namespace JxTech
{

// Judges a TLS peer whose chain the handshake has accepted: whether a certificate was revoked, and whether it names the
// host that was wanted.
//
// There is one while the stack runs, owned by the engine. Any thread may call it.
class CTlsHandshakeValidator
{
public:
    explicit CTlsHandshakeValidator(const ISipEngineProvision& rProvision);
    ~CTlsHandshakeValidator();

    // For the stack, on its resolver thread: it waits for OCSP responders. A failure refuses the connection.
    static JxResult TlsHandshakeValidatorCallback(bool bClient, bool bPeerAuthentication,
                                                  const CCertificateChain& rPeerChain, const CString& rstrHost,
                                                  const CSocketAddr& rPeerAddr);

    // It hears what the responders say.
    void SetGatewayObserver(ISipGatewayObserver* pObserver) { m_pSipGatewayObserver = pObserver; }
    // The servers and addresses that the DNS has given for a host.
    void TlsDnsResolvedS(const CString& rstrHost, std::vector<CString> vecstrNames);

private:
    JxResult Validate(bool bClient, const CCertificateChain& rPeerChain, const CString& rstrHost) const;
    JxResult CheckRevocation(CCertificateChain chain, const CString& rstrHost) const;
    JxResult AskResponder(const CCertificate& rSubject, const CCertificate& rIssuer,
                          const CVector<CCertificate>& rvecTrusted, const CString& rstrHost) const;
    JxResult CheckHost(const CCertificate& rCertificate, const CString& rstrHost, bool bDnsNamesCount) const;
    std::vector<CString> GetDnsNames(const CString& rstrHost) const;

    static inline std::atomic<CTlsHandshakeValidator*> ms_pInstance{nullptr};

    const ISipEngineProvision& m_rProvision;
    std::atomic<ISipGatewayObserver*> m_pSipGatewayObserver{nullptr};
    CMutex m_mutex; // Guards the map.
    std::map<CString, std::vector<CString>> m_mapDnsSrvNames;
};

} // namespace JxTech
