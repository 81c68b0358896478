#pragma once

#include "Cap/CBlob.h"
#include "Cap/CString.h"
#include "Cap/CVector.h"
#include "Crypto/COpenSslRef.h"

using X509_EXTENSION = struct X509_extension_st; // The library has no light header that names it.

namespace JxTech
{

// One extension of a certificate, read on demand. It keeps the certificate alive.
//
// The classes below read the content of one type each; CCertificate fills them. Questions are answered with
// resS_TRUE or resS_FALSE.
class CCertificateExtension
{
public:
    // The library's numbers of the extensions.
    enum EType : int
    {
        eTYPE_UNKNOWN = 0,
        eTYPE_NETSCAPE_CERTIFICATE_TYPE = 71,
        eTYPE_SUBJECT_KEY_IDENTIFIER = 82,
        eTYPE_KEY_USAGE = 83,
        eTYPE_SUBJECT_ALTERNATE_NAME = 85,
        eTYPE_ISSUER_ALTERNATE_NAME = 86,
        eTYPE_BASIC_CONSTRAINTS = 87,
        eTYPE_CERTIFICATE_POLICIES = 89,
        eTYPE_AUTHORITY_KEY_IDENTIFIER = 90,
        eTYPE_EXTENDED_KEY_USAGE = 126,
        eTYPE_AUTHORITY_INFORMATION_ACCESS = 177
    };

    enum ENameType : uint32_t
    {
        eNAME_TYPE_DNS = 0,
        eNAME_TYPE_IP_ADDRESS = 1,
        eNAME_TYPE_RFC822 = 2,
        eNAME_TYPE_URI = 3,
        eNAME_TYPE_OTHER = 4
    };

    JxResult Initialize(const CX509Ref& rx509, unsigned uIndex);

    JxResult IsCritical() const;
    JxResult GetType(EType* peType) const;

    // Reads this extension as one of the classes below; refused when it is of another type.
    template <typename TExtension>
    JxResult GetAs(TExtension* pExtension) const
    {
        const JxResult res = CheckType(TExtension::eTYPE);
        return JxFailed(res) ? res : pExtension->Initialize(m_x509, m_uIndex);
    }

    // Types, critical flags, and the content of constraints, usages and alternative names.
    bool operator==(const CCertificateExtension& rOther) const;

protected:
    JxResult CheckType(EType eType) const;
    // The extension itself; null when there is none.
    X509_EXTENSION* Find() const;

    CX509Ref m_x509;
    unsigned m_uIndex = 0;
};

class CBasicConstraints : public CCertificateExtension
{
public:
    static constexpr EType eTYPE = eTYPE_BASIC_CONSTRAINTS;

    JxResult IsACertificateAuthority() const;
    // resS_FALSE and 0 when there is no constraint.
    JxResult GetPathLengthConstraint(unsigned* puPathLength) const;

    bool operator==(const CBasicConstraints& rOther) const;
};

class CKeyUsage : public CCertificateExtension
{
public:
    static constexpr EType eTYPE = eTYPE_KEY_USAGE;

    enum EFlag : unsigned
    {
        eENCIPHER_ONLY = 0x0001,
        eCRL_SIGNING = 0x0002,
        eKEY_CERTIFICATE_SIGNING = 0x0004,
        eKEY_AGREEMENT = 0x0008,
        eDATA_ENCIPHERMENT = 0x0010,
        eKEY_ENCIPHERMENT = 0x0020,
        eNON_REPUDIATION = 0x0040,
        eDIGITAL_SIGNATURE = 0x0080,
        eDECIPHER_ONLY = 0x8000
    };

    JxResult GetFlag(unsigned uFlags) const; // Whether all of them are set.

    bool operator==(const CKeyUsage& rOther) const;
};

class CExtendedKeyUsage : public CCertificateExtension
{
public:
    static constexpr EType eTYPE = eTYPE_EXTENDED_KEY_USAGE;

    enum EFlag : unsigned
    {
        eSERVER_AUTHENTICATION = 0x01,
        eCLIENT_AUTHENTICATION = 0x02,
        eEMAIL_PROTECTION = 0x04,
        eCODE_SIGNING = 0x08,
        eOCSP_SIGNING = 0x20,
        eTIME_STAMPING = 0x40
    };

    JxResult GetFlag(unsigned uFlag) const; // One purpose.

    bool operator==(const CExtendedKeyUsage& rOther) const;
};

class CNetscapeCertificateType : public CCertificateExtension
{
public:
    static constexpr EType eTYPE = eTYPE_NETSCAPE_CERTIFICATE_TYPE;

    enum EFlag : unsigned
    {
        eOBJECT_SIGNING_CA = 0x01,
        eSMIME_CA = 0x02,
        eSSL_CA = 0x04,
        eOBJECT_SIGNING = 0x10,
        eSMIME = 0x20,
        eSSL_SERVER = 0x40,
        eSSL_CLIENT = 0x80
    };

    JxResult GetFlag(unsigned uFlags) const; // Whether all of them are set.

    bool operator==(const CNetscapeCertificateType& rOther) const;
};

// The names in a subject's or issuer's alternative name extension, as text.
class CAlternateName : public CCertificateExtension
{
public:
    JxResult GetNameCount(unsigned* puCount) const;
    JxResult GetNameType(unsigned uIndex, ENameType* peType) const;

    // Refused when the name is of another type.
    JxResult GetDnsName(unsigned uIndex, CString* pstrName) const
    {
        return GetNameValue(uIndex, eNAME_TYPE_DNS, pstrName);
    }
    JxResult GetIpAddress(unsigned uIndex, CString* pstrName) const
    {
        return GetNameValue(uIndex, eNAME_TYPE_IP_ADDRESS, pstrName);
    }
    JxResult GetRfc822Name(unsigned uIndex, CString* pstrName) const
    {
        return GetNameValue(uIndex, eNAME_TYPE_RFC822, pstrName);
    }
    JxResult GetUniformResourceIdentifier(unsigned uIndex, CString* pstrName) const
    {
        return GetNameValue(uIndex, eNAME_TYPE_URI, pstrName);
    }

    bool operator==(const CAlternateName& rOther) const;

private:
    struct SName
    {
        ENameType m_eType;
        CString m_strValue;
    };

    JxResult GetNames(CVector<SName>& rvecNames) const;
    JxResult GetNameValue(unsigned uIndex, ENameType eType, CString* pstrName) const;
};

class CSubjectAlternateName : public CAlternateName
{
public:
    static constexpr EType eTYPE = eTYPE_SUBJECT_ALTERNATE_NAME;
};

class CIssuerAlternateName : public CAlternateName
{
public:
    static constexpr EType eTYPE = eTYPE_ISSUER_ALTERNATE_NAME;
};

class CAuthorityInformationAccess : public CCertificateExtension
{
public:
    static constexpr EType eTYPE = eTYPE_AUTHORITY_INFORMATION_ACCESS;

    // Appends the URL of the OCSP responder; resS_FALSE when none is named.
    JxResult GetOcspAccessLocationUri(CString* pstrUri) const;
};

class CAuthorityKeyIdentifier : public CCertificateExtension
{
public:
    static constexpr EType eTYPE = eTYPE_AUTHORITY_KEY_IDENTIFIER;

    // Empty when the certificate does not give them.
    JxResult GetKeyIdentifier(CBlob* pKeyId) const;
    JxResult GetCertificateSerialNumber(CBlob* pSerial) const;

    JxResult GetCertificateIssuerCount(unsigned* puCount) const;
    JxResult GetIssuerType(unsigned uIndex, ENameType* peType) const;
    // The name's bytes as they are: 4 or 16 for an IP address. Refused when the name is of another type.
    JxResult GetCertificateIssuer(unsigned uIndex, ENameType eType, CString* pstrName) const;

    bool operator==(const CAuthorityKeyIdentifier& rOther) const;
};

class CSubjectKeyIdentifier : public CCertificateExtension
{
public:
    static constexpr EType eTYPE = eTYPE_SUBJECT_KEY_IDENTIFIER;

    JxResult GetSubjectKeyIdentifier(CBlob* pKeyId) const;

    bool operator==(const CSubjectKeyIdentifier& rOther) const;
};

} // namespace JxTech
