#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"
#include "Crypto/COpenSslRef.h"

namespace JxTech
{

// The issuer's or subject's name in a certificate; CCertificate fills it. It keeps the certificate alive.
class CCertificateName
{
public:
    // The library's numbers of the attributes; it takes any other one too.
    enum EName : int
    {
        eCOMMON_NAME = 13,
        eCOUNTRY_NAME = 14,
        eLOCALITY_NAME = 15,
        eSTATE_OR_PROVINCE_NAME = 16,
        eORGANIZATION_NAME = 17,
        eORGANIZATIONAL_UNIT_NAME = 18
    };

    JxResult Initialize(const CX509Ref& rx509);

    // The first value of the attribute, at most 255 bytes of it. When there is none, the string stays.
    //
    // Values that hold a NUL byte are passed over: what compares names as C text would see another name.
    JxResult GetName(EName eName, CString* pstrName, bool* pbFound) const;
    // All values, in their order.
    JxResult GetNames(EName eName, CVector<CString>* pvecNames) const;

    // Compares the first values of the six named attributes only.
    bool operator==(const CCertificateName& rOther) const;

protected:
    struct SKind; // What tells issuer and subject apart.
    explicit CCertificateName(const SKind& rstKind) : m_pstKind(&rstKind) {}
    static const SKind ms_stISSUER;
    static const SKind ms_stSUBJECT;

private:
    JxResult Refuse(const char* pszText, JxResult res) const;

    const SKind* m_pstKind;
    CX509Ref m_x509;
};

class CCertificateIssuer : public CCertificateName
{
public:
    CCertificateIssuer() : CCertificateName(ms_stISSUER) {}
};

class CCertificateSubject : public CCertificateName
{
public:
    CCertificateSubject() : CCertificateName(ms_stSUBJECT) {}
};

} // namespace JxTech
