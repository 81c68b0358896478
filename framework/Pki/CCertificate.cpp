/*
 * Wraps an X.509 certificate of OpenSSL, with a private key beside it if one is set, behind result
 * codes. Restore and its two variants fill m_x509, the Store methods write it out, and the getters
 * read fields from it or hand it to issuer, subject and extension objects. Most methods that need
 * the certificate copy m_x509 to a local reference, pass that to Check and then work on the copy
 * alone. Refusals decided here go through Refuse, which adds the trace node and the object.
 */
#include "Pki/CCertificate.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Cap/CMarshaler.h"
#include "Crypto/OpenSslBio.h"
#include "Pki/Asn1Time.h"
#include "Time/CTime.h"

#include <algorithm>
#include <iterator>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace JxTech
{

namespace
{

// GetSignature maps a signature to a key algorithm through these two lists. A new digest needs its
// NID added here, or its certificates are refused.
constexpr int ms_anRSA_SIGNATURES[] = {NID_rsaEncryption, NID_md5WithRSAEncryption, NID_rsa, NID_sha1WithRSAEncryption,
                                       NID_sha256WithRSAEncryption};
constexpr int ms_anDSA_SIGNATURES[] = {NID_dsaWithSHA, NID_dsa_2, NID_dsaWithSHA1_2, NID_dsaWithSHA1, NID_dsa};

} // namespace

// Returns what RefuseCrypto makes of the text and result, so that a method can refuse in a single
// return statement.
JxResult CCertificate::Refuse(const char* pszText, JxResult res) const
{
    return RefuseCrypto(g_stFrameworkPki, this, "CCertificateOpenSsl", pszText, res);
}

// Takes the caller's reference instead of looking at m_x509, so that what is checked is also what
// the caller goes on to use.
JxResult CCertificate::Check(const char* pszOperation, bool bHasArguments, const CX509Ref& rx509) const
{
    return CheckCrypto(g_stFrameworkPki, this, "CCertificateOpenSsl", pszOperation, bHasArguments,
                       static_cast<bool>(rx509));
}

// Tries PEM first and DER only if that fails, so the result of a double failure is that of
// RestoreDer. A null blob is refused by both and ends as resFE_INVALID_ARGUMENT.
JxResult CCertificate::Restore(const CBlob* pBlob)
{
    const JxResult res = RestorePem(pBlob);
    return JxSucceeded(res) ? res : RestoreDer(pBlob);
}

JxResult CCertificate::RestorePem(const CBlob* pBlob)
{
    if (pBlob == nullptr)
    {
        return Refuse("RestorePem-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const COwnedBio pBio = ReadBlob(*pBlob);
    if (pBio == nullptr)
    {
        return Refuse("RestorePem-Invalid pBio value.", resFE_FAIL);
    }
    // A certificate is not encrypted: the empty pass phrase keeps the library from asking on the terminal.
    char szPassPhrase[] = "";
    CX509Ref x509 = CX509Ref::Attach(PEM_read_bio_X509(pBio.get(), nullptr, nullptr, szPassPhrase));
    if (!x509)
    {
        return Refuse("RestorePem-Invalid X509 value.", resFE_FAIL);
    }
    // Replaced only now, so a text that cannot be read leaves the former certificate in place. A
    // private key set earlier stays as well.
    m_x509 = std::move(x509);
    return resS_OK;
}

JxResult CCertificate::RestoreDer(const CBlob* pBlob)
{
    if (pBlob == nullptr)
    {
        return Refuse("RestoreDer-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    // d2i_X509 moves the pointer it is given past what it has read, hence a variable of its own.
    const unsigned char* puDer = pBlob->GetFirstIndexPtr();
    // An empty blob is not passed to the library; it takes the same way out as unreadable bytes.
    CX509Ref x509 = CX509Ref::Attach(pBlob->IsEmpty() ? nullptr : d2i_X509(nullptr, &puDer, pBlob->GetSize()));
    if (!x509)
    {
        return Refuse("RestoreDer-Invalid X509 value.", resFE_FAIL);
    }
    m_x509 = std::move(x509);
    return resS_OK;
}

JxResult CCertificate::Store(CBlob* pBlob, EEncoding eEncoding) const
{
    switch (eEncoding)
    {
    case eENCODING_DER:
        return StoreDer(pBlob);
    case eENCODING_PEM:
        return StorePem(pBlob);
    }
    // Reached only by a value outside the enumeration, since both cases return. A null pBlob is
    // left to the methods called above.
    return Refuse("Store-Unknown encoding.", resFE_FAIL);
}

JxResult CCertificate::StorePem(CBlob* pBlob) const
{
    // A reference of its own, so that the check and the writing concern the same certificate, even
    // if m_x509 changes in between.
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("StorePem", pBlob != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    // PEM is text of a length not known beforehand, so it goes to a memory BIO first, and StoreBio
    // passes it on to the blob only if the writing succeeded.
    const COwnedBio pBio(BIO_new(BIO_s_mem()));
    if (pBio == nullptr)
    {
        return Refuse("StorePem-Invalid pBio value.", resFE_FAIL);
    }
    return PEM_write_bio_X509(pBio.get(), x509.Get()) == 1 ? StoreBio(pBio.get(), *pBlob)
                                                           : Refuse("StorePem-Invalid X509 value.", resFE_FAIL);
}

JxResult CCertificate::StoreDer(CBlob* pBlob) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("StoreDer", pBlob != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    // Without a buffer, i2d_X509 only returns the size of the encoding, or a negative number on
    // failure.
    const int nSize = i2d_X509(x509.Get(), nullptr);
    if (nSize < 0)
    {
        return Refuse("StoreDer-i2d_X509 returns a value lower than zero.", resFE_FAIL);
    }
    // The order matters: the room must exist before i2d_X509 writes to it, and the size is set
    // last to cover the bytes written. If reserving fails, nothing is written and that result is
    // returned.
    JxResult res = pBlob->ReserveCapacity(static_cast<unsigned>(nSize));
    if (JxSucceeded(res))
    {
        // i2d_X509 leaves this pointer behind the last byte, so it must not be used as the start
        // afterwards.
        unsigned char* puDer = pBlob->GetFirstIndexPtr();
        i2d_X509(x509.Get(), &puDer);
        res = pBlob->Resize(static_cast<unsigned>(nSize));
    }
    return res;
}

// The library counts versions from zero, 2 standing for version 3. The cast carries that number
// over unchanged, so EVersion has to count likewise.
JxResult CCertificate::GetVersion(EVersion* peVersion) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("GetVersion", peVersion != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    *peVersion = static_cast<EVersion>(X509_get_version(x509.Get()));
    return resS_OK;
}

JxResult CCertificate::GetSerialNumber(CBlob* pBlob) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("GetSerialNumber", pBlob != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    const ASN1_INTEGER* const pSerial = X509_get0_serialNumber(x509.Get());
    // Append adds to what is there, so the former content has to go first. The bytes of the number
    // come with the most significant first.
    pBlob->EraseAll();
    return pBlob->Append(ASN1_STRING_get0_data(pSerial), static_cast<unsigned>(ASN1_STRING_length(pSerial)));
}

// Common part of the two getters below. pfnGetTime picks the field, and pszOperation names the
// public method in the traces.
JxResult CCertificate::GetTime(const ASN1_TIME* (*pfnGetTime)(const X509*), CTime* pTime,
                               const char* pszOperation) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check(pszOperation, pTime != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    // The ASN.1 time belongs to the certificate and is not freed here. If its form is not known,
    // pTime keeps its value.
    const JxResult res = ReadAsn1Time(pfnGetTime(x509.Get()), pTime);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stFrameworkPki, "CCertificateOpenSsl(%p)::%s-Failure converting ASN1 time to CTime.",
                 static_cast<const void*>(this), pszOperation);
    }
    return res;
}

JxResult CCertificate::GetNotBeforeTime(CTime* pTime) const
{
    return GetTime(X509_get0_notBefore, pTime, "GetNotBeforeTime");
}

JxResult CCertificate::GetNotAfterTime(CTime* pTime) const
{
    return GetTime(X509_get0_notAfter, pTime, "GetNotAfterTime");
}

JxResult CCertificate::GetIssuer(CCertificateIssuer* pIssuer) const
{
    // An empty certificate is not refused here: Initialize gets m_x509 as it is, and its result is
    // passed on. GetSubject works the same way.
    return pIssuer == nullptr ? Refuse("GetIssuer-Invalid argument.", resFE_INVALID_ARGUMENT)
                              : pIssuer->Initialize(m_x509);
}

JxResult CCertificate::GetSubject(CCertificateSubject* pSubject) const
{
    return pSubject == nullptr ? Refuse("GetSubject-Invalid argument.", resFE_INVALID_ARGUMENT)
                               : pSubject->Initialize(m_x509);
}

JxResult CCertificate::GetPublicKey(CPublicKey* pKey) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("GetPublicKey", pKey != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    // The library lends this key, which stays the property of the certificate, so there is nothing
    // to free. Null means that the key in the certificate could not be decoded.
    EVP_PKEY* const pLibraryKey = X509_get0_pubkey(x509.Get());
    return pLibraryKey != nullptr ? pKey->SetKey(pLibraryKey)
                                  : Refuse("GetPublicKey-Invalid public key from X509.", resFE_FAIL);
}

// Tells the kind of key that signed, not the digest: sha256WithRSAEncryption and
// sha1WithRSAEncryption both give eALGORITHM_RSA. An algorithm in neither list, such as ECDSA, is
// refused with resFE_INVALID_STATE before either output is touched.
JxResult CCertificate::GetSignature(CPublicKey::EAlgorithm* peAlgorithm, CBlob* pSignature) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("GetSignature", peAlgorithm != nullptr && pSignature != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    const int nNid = X509_get_signature_nid(x509.Get());
    if (std::ranges::count(ms_anRSA_SIGNATURES, nNid) != 0)
    {
        *peAlgorithm = CPublicKey::eALGORITHM_RSA;
    }
    else if (std::ranges::count(ms_anDSA_SIGNATURES, nNid) != 0)
    {
        *peAlgorithm = CPublicKey::eALGORITHM_DSA;
    }
    else
    {
        return Refuse("GetSignature-Unknown algorithm.", resFE_INVALID_STATE);
    }
    const ASN1_BIT_STRING* pBits = nullptr;
    // pBits then points into the certificate, which x509 keeps for the copy below.
    X509_get0_signature(&pBits, nullptr, x509.Get());
    pSignature->EraseAll();
    return pSignature->Append(ASN1_STRING_get0_data(pBits), static_cast<unsigned>(ASN1_STRING_length(pBits)));
}

JxResult CCertificate::GetExtensionCount(unsigned* puCount) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("GetExtensionCount", puCount != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    *puCount = static_cast<unsigned>(X509_get_ext_count(x509.Get()));
    return resS_OK;
}

// Valid indexes run from 0 to the count less one: with three extensions, 3 is refused.
// GetExtensionCount also takes care of the empty certificate, whose refusal is returned as it is.
JxResult CCertificate::GetExtension(unsigned uIndex, CCertificateExtension* pExtension) const
{
    if (pExtension == nullptr)
    {
        return Refuse("GetExtension-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    unsigned uCount = 0;
    const JxResult res = GetExtensionCount(&uCount);
    if (JxFailed(res))
    {
        return res;
    }
    return uIndex < uCount ? pExtension->Initialize(m_x509, uIndex)
                           : Refuse("GetExtension-Invalid extension value.", resFE_INVALID_ARGUMENT);
}

// A missing extension is an answer, not a refusal: the result is resS_FALSE and pExtension is left
// alone. If a type occurs more than once, the first is taken.
JxResult CCertificate::GetExtensionByType(CCertificateExtension::EType eType, CCertificateExtension* pExtension) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("GetExtensionByType", pExtension != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    // eType goes to the library as a NID, so the values of EType must be NIDs. -1 starts the
    // search before the first extension.
    const int nIndex = X509_get_ext_by_NID(x509.Get(), eType, -1);
    if (nIndex < 0)
    {
        return resS_FALSE;
    }
    pExtension->Initialize(x509, static_cast<unsigned>(nIndex));
    return resS_TRUE;
}

// The key is kept beside the certificate and is not part of it: the Store methods and operator<<
// do not write it.
JxResult CCertificate::SetPrivateKey(const CPrivateKey* pKey)
{
    if (pKey == nullptr)
    {
        return Refuse("SetPrivateKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    m_privateKey = *pKey;
    return resS_OK;
}

JxResult CCertificate::GetPrivateKey(CPrivateKey* pKey) const
{
    if (pKey == nullptr)
    {
        return Refuse("GetPrivateKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    // A key that was never set, or was set empty, is a matter of state and not of the argument;
    // pKey stays as it was.
    if (m_privateKey.IsEmpty())
    {
        return Refuse("GetPrivateKey-Invalid state.", resFE_INVALID_STATE);
    }
    *pKey = m_privateKey;
    return resS_OK;
}

// Checks the signature against this one key and nothing else: neither the validity times nor the
// names are looked at.
JxResult CCertificate::VerifySignature(const CPublicKey* pKey) const
{
    const CX509Ref x509 = m_x509;
    const JxResult resChecked = Check("VerifySignature", pKey != nullptr, x509);
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    const CPublicKey key = *pKey;
    EVP_PKEY* pLibraryKey = nullptr;
    if (JxFailed(key.GetKey(&pLibraryKey)))
    {
        return Refuse("VerifySignature-Invalid public key.", resFE_FAIL);
    }
    // X509_verify returns 0 for a wrong signature and a negative number if it could not check, so
    // only 1 counts as success.
    return X509_verify(x509.Get(), pLibraryKey) == 1
               ? resS_OK
               : Refuse("VerifySignature-Error verifying certificate signature.", resFE_FAIL);
}

// Takes the public key out of the issuer's certificate and leaves the rest to the overload above.
// If that key cannot be had, the result of GetPublicKey is returned.
JxResult CCertificate::VerifySignature(const CCertificate* pIssuer) const
{
    if (pIssuer == nullptr)
    {
        return Refuse("VerifySignature-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    CPublicKey key;
    const JxResult res = pIssuer->GetPublicKey(&key);
    return JxFailed(res) ? res : VerifySignature(&key);
}

// Compares what the two certificates say about each other, such as the issuer's name, without
// checking the signature; VerifySignature does that. A mismatch gives resS_FALSE, whereas a
// missing certificate on either side is refused.
JxResult CCertificate::IsIssuedBy(const CCertificate* pIssuer) const
{
    if (pIssuer == nullptr)
    {
        return Refuse("IsIssuedBy-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const CX509Ref x509 = m_x509;
    const CX509Ref issuer = pIssuer->m_x509;
    if (!x509 || !issuer)
    {
        return Refuse("IsIssuedBy-Invalid state.", resFE_INVALID_STATE);
    }
    const bool bIssued = X509_check_issued(issuer.Get(), x509.Get()) == X509_V_OK;
    // The comparison may leave entries in the error queue of the thread, which a later call to the
    // library could take for its own.
    ERR_clear_error();
    return bIssued ? resS_TRUE : resS_FALSE;
}

// An empty certificate equals nothing, not even itself or another empty one. Private keys are not
// compared.
bool CCertificate::operator==(const CCertificate& rOther) const
{
    const CX509Ref own = m_x509;
    const CX509Ref other = rOther.m_x509;
    return own && other && X509_cmp(own.Get(), other.Get()) == 0;
}

// Reads the fields one after another and traces the failures; the values themselves are dropped. A
// failure does not stop the later steps, except that names are read only if their issuer or
// subject was had. The result comes from the subject alone.
JxResult CCertificate::DisplayCertificate() const
{
    // Hands the result back unchanged, so that a call can be traced and tested in one expression.
    const auto Note = [this](JxResult res, const char* pszFailure, const char* pszName = "") {
        if (JxFailed(res))
        {
            JxTrace2(nullptr, g_stFrameworkPki, "CCertificateBase(%p)::DisplayCertificate-%s%s.",
                     static_cast<const void*>(this), pszFailure, pszName);
        }
        return res;
    };
    const auto NoteNames = [&](const CCertificateName& rName, const char* pszFailure) {
        JxResult res = resS_OK;
        CVector<CString> vecNames;
        // Runs through every number between the two names, so the values of EName must follow each
        // other without a gap. They must also be NIDs, since OBJ_nid2ln turns them into the text
        // for the trace.
        for (int nName = CCertificateName::eCOMMON_NAME; nName <= CCertificateName::eORGANIZATIONAL_UNIT_NAME; ++nName)
        {
            res = Note(rName.GetNames(static_cast<CCertificateName::EName>(nName), &vecNames), pszFailure,
                       OBJ_nid2ln(nName));
        }
        return res;
    };

    EVersion eVersion;
    CBlob blobSerialNumber;
    CTime time(false);
    Note(GetVersion(&eVersion), "Invalid state");
    Note(GetSerialNumber(&blobSerialNumber), "Error getting certificate serial number");
    Note(GetNotAfterTime(&time), "Error getting certificate not after time");
    Note(GetNotBeforeTime(&time), "Error getting certificate notBefore time");

    CCertificateIssuer issuer;
    if (JxSucceeded(Note(GetIssuer(&issuer), "Error getting certificate issuer")))
    {
        NoteNames(issuer, "Error getting certificate issuer ");
    }
    CCertificateSubject subject;
    const JxResult res = Note(GetSubject(&subject), "Error getting certificate subject");
    return JxFailed(res) ? res : NoteNames(subject, "Error getting certificate subject ");
}

// A certificate travels as a blob with its DER encoding, and operator>> must read that same blob
// back.
CMarshaler& operator<<(CMarshaler& rMarshaler, const CCertificate& rCertificate)
{
    CBlob blob;
    JX_ASSERT(JxSucceeded(rCertificate.StoreDer(&blob)));
    return rMarshaler << blob;
}

CMarshaler& operator>>(CMarshaler& rMarshaler, CCertificate& rCertificate)
{
    CBlob blob;
    rMarshaler >> blob;
    // Read with RestoreDer and not Restore, as operator<< writes no PEM.
    JX_ASSERT(JxSucceeded(rCertificate.RestoreDer(&blob)));
    return rMarshaler;
}

} // namespace JxTech
