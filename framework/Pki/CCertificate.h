#pragma once

#include "Crypto/CPrivateKey.h"
#include "Crypto/CPublicKey.h"
#include "Pki/CCertificateExtension.h"
#include "Pki/CCertificateName.h"

namespace JxTech
{

class CMarshaler;
class CTime;

inline constexpr JxResult resFE_TAVIKFW_OCSP_INVALIDURL{0x8000841E};
inline constexpr JxResult resFE_TAVIKFW_OCSP_UNKNOWNRESPONDER{0x8000841F};
inline constexpr JxResult resFE_TAVIKFW_OCSP_INVALIDRESPONSE{0x80008420};
inline constexpr JxResult resFE_TAVIKFW_OCSP_NOVALIDSTATUS{0x80008421};
inline constexpr JxResult resFE_TAVIKFW_OCSP_REVOKED{0x80008422};
inline constexpr JxResult resFE_TAVIKFW_OCSP_STATUSUNKNOWN{0x80008423};
inline constexpr JxResult resFE_TAVIKFW_OCSP_UNREACHABLE{0x80008424};

// An X.509 certificate, or none, and perhaps the private key that belongs to it.
//
// Copies share the certificate, which never changes. Any thread may read one while another one replaces it.
// Questions are answered with resS_TRUE or resS_FALSE.
class CCertificate
{
public:
    enum EEncoding : uint32_t
    {
        eENCODING_DER = 0,
        eENCODING_PEM = 1
    };

    enum EVersion : long // As encoded: 2 stands for version 3.
    {
        eVERSION_1 = 0,
        eVERSION_2 = 1,
        eVERSION_3 = 2
    };

    CCertificate() = default;
    explicit CCertificate(X509* pX509) : m_x509(CX509Ref::Share(pX509)) {}

    bool IsEmpty() const { return !m_x509; }
    // The library's certificate, without a reference: it lives as long as this object holds it. Null: none.
    X509* GetX509() const { return m_x509.Get(); }

    // Restore tries PEM first, then DER. A failure leaves the certificate as it was.
    JxResult Restore(const CBlob* pBlob);
    JxResult RestorePem(const CBlob* pBlob);
    JxResult RestoreDer(const CBlob* pBlob);
    // These replace the blob's content.
    JxResult Store(CBlob* pBlob, EEncoding eEncoding) const;
    JxResult StorePem(CBlob* pBlob) const;
    JxResult StoreDer(CBlob* pBlob) const;

    JxResult GetVersion(EVersion* peVersion) const;
    JxResult GetSerialNumber(CBlob* pBlob) const;
    JxResult GetNotBeforeTime(CTime* pTime) const; // In UTC.
    JxResult GetNotAfterTime(CTime* pTime) const;
    JxResult GetIssuer(CCertificateIssuer* pIssuer) const;
    JxResult GetSubject(CCertificateSubject* pSubject) const;
    JxResult GetPublicKey(CPublicKey* pKey) const;
    // Knows MD5, SHA-1 and SHA-256 with RSA, and DSA with SHA-1; refuses every other algorithm.
    JxResult GetSignature(CPublicKey::EAlgorithm* peAlgorithm, CBlob* pSignature) const;

    JxResult GetExtensionCount(unsigned* puCount) const;
    JxResult GetExtension(unsigned uIndex, CCertificateExtension* pExtension) const;
    // resS_FALSE when there is none of the type. The typed ones below answer the same.
    JxResult GetExtensionByType(CCertificateExtension::EType eType, CCertificateExtension* pExtension) const;

    JxResult GetBasicConstraintsExtension(CBasicConstraints* p) const { return GetTyped(p); }
    JxResult GetExtendedKeyUsageExtension(CExtendedKeyUsage* p) const { return GetTyped(p); }
    JxResult GetKeyUsageExtension(CKeyUsage* p) const { return GetTyped(p); }
    JxResult GetSubjectAlternateNameExtension(CSubjectAlternateName* p) const { return GetTyped(p); }
    JxResult GetIssuerAlternateNameExtension(CIssuerAlternateName* p) const { return GetTyped(p); }
    JxResult GetAuthorityInformationAccess(CAuthorityInformationAccess* p) const { return GetTyped(p); }
    JxResult GetNetscapeCertificateTypeExtension(CNetscapeCertificateType* p) const { return GetTyped(p); }
    JxResult GetAuthorityKeyIdentifierExtension(CAuthorityKeyIdentifier* p) const { return GetTyped(p); }
    JxResult GetSubjectKeyIdentifierExtension(CSubjectKeyIdentifier* p) const { return GetTyped(p); }

    // Whether the key belongs to the certificate is not checked.
    JxResult SetPrivateKey(const CPrivateKey* pKey);
    JxResult GetPrivateKey(CPrivateKey* pKey) const; // resFE_INVALID_STATE when there is none.

    JxResult VerifySignature(const CPublicKey* pKey) const;
    JxResult VerifySignature(const CCertificate* pIssuer) const;
    // By names, key identifiers and the issuer's key usage; the signature is not checked.
    JxResult IsIssuedBy(const CCertificate* pIssuer) const;

    // Asks an OCSP responder whether the certificate was revoked: resS_OK when it is good.
    //
    // The URL is that of *pstrResponderUrl or, when that is null or empty, the certificate's own; the string
    // receives the URL used. The answer must be vouched for by one of rvecTrusted. Blocks for up to
    // uTimeoutS seconds to connect and as many to be answered, without holding any lock.
    JxResult VerifyRevocationWithOcsp(const CCertificate* pIssuer, const CVector<CCertificate>& rvecTrusted,
                                      CString* pstrResponderUrl, unsigned uTimeoutS) const;

    // The same certificate, whatever private keys are attached.
    bool operator==(const CCertificate& rOther) const;

    // Reads all that people look at in a certificate, and traces only what cannot be read. Answers for the subject.
    JxResult DisplayCertificate() const;

private:
    template <typename TExtension>
    JxResult GetTyped(TExtension* pExtension) const
    {
        return GetExtensionByType(TExtension::eTYPE, pExtension);
    }
    JxResult GetTime(const ASN1_TIME* (*pfnGetTime)(const X509*), CTime* pTime, const char* pszOperation) const;
    JxResult Refuse(const char* pszText, JxResult res) const;
    JxResult Check(const char* pszOperation, bool bHasArguments, const CX509Ref& rx509) const;

    CX509Ref m_x509;
    CPrivateKey m_privateKey;
};

// A certificate travels as DER, without its private key.
CMarshaler& operator<<(CMarshaler& rMarshaler, const CCertificate& rCertificate);
CMarshaler& operator>>(CMarshaler& rMarshaler, CCertificate& rCertificate);

} // namespace JxTech
