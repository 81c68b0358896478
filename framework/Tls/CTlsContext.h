#pragma once

#include "Basic/CMutex.h"
#include "Cap/CString.h"
#include "Crypto/CDiffieHellman.h"
#include "Pki/CCertificateChain.h"

namespace JxTech
{

// The versions that a connection may use. The library speaks TLS 1.2 for eTLS_VERSION_TLSV1, and nothing for the
// other one.
enum ETlsVersion : uint32_t
{
    eTLS_VERSION_SSLV3 = 0,
    eTLS_VERSION_TLSV1 = 1
};

// The TLS parameters of a socket: who it is, whom it trusts, and how it encrypts.
//
// Any thread may use it. Sockets keep a copy, so a change reaches them only when they are given the context again.
class CTlsContext
{
public:
    CTlsContext();
    CTlsContext(const CTlsContext& rFrom) : m_stSettings(rFrom.GetSettings()) {}
    CTlsContext& operator=(const CTlsContext& rFrom);

    // The local certificate first, with its private key; then those that complete its chain.
    void SetCertificateChain(const CCertificateChain* pCertificateChain);
    void GetCertificateChain(CCertificateChain* pCertificateChain) const;

    // A cipher list as OpenSSL writes it, "ALL" at first. Refused when it holds characters that no such list
    // needs; whether the ciphers exist shows when a connection is made.
    JxResult SetCiphers(const CString& rstrCiphers);
    void GetCiphers(CString* pstrCiphers) const;

    // Not needed for the ciphers that use elliptic curves.
    void SetEphemeralDiffieHellman(const CDiffieHellman* pEphemeralDiffieHellman);
    void GetEphemeralDiffieHellman(CDiffieHellman* pEphemeralDiffieHellman) const;

    // Both at first.
    void SetProtocolVersions(const CVector<ETlsVersion>* pveceProtocolVersions);
    void GetProtocolVersions(CVector<ETlsVersion>* pveceProtocolVersions) const;

    // The authorities that a peer's certificate must lead to.
    void SetTrustedCertificates(const CVector<CCertificate>* pvecTrustedCertificates);
    void GetTrustedCertificates(CVector<CCertificate>* pvecTrustedCertificates) const;

    // Whether the peer must show a certificate that leads to a trusted one: yes at first.
    void SetPeerAuthentication(bool bAuthenticatePeer);
    void GetPeerAuthentication(bool* pbAuthenticatePeer) const;

    // Off at first.
    void EnableCompression(bool bEnable);
    bool IsCompressionEnabled() const;

private:
    struct SSettings
    {
        bool m_bAuthenticatePeer = true;
        CCertificateChain m_certificateChain;
        CString m_strCiphers;
        CDiffieHellman m_ephemeralDiffieHellman;
        CVector<ETlsVersion> m_veceProtocolVersions;
        CVector<CCertificate> m_vecTrustedCertificates;
        bool m_bCompression = false;
    };

    SSettings GetSettings() const;
    template <typename T>
    void Set(T SSettings::*pSetting, const T* pValue);
    template <typename T>
    void Get(T SSettings::*pSetting, T* pValue) const;

    CMutex m_mutex;
    SSettings m_stSettings;
};

} // namespace JxTech
