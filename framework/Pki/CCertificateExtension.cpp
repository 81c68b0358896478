/*
 * Reads X.509 certificate extensions through OpenSSL and compares them for equality. An extension
 * object holds a reference to its certificate and an index, not decoded content, so a query looks
 * the extension up with Find(), decodes it, takes its answer and releases the decoded structure
 * again. Initialize() therefore has to succeed before the queries can. Yes-or-no questions are
 * answered with resS_TRUE or resS_FALSE, which are both successes, while errors come back as
 * failure codes, mostly traced through Refuse(). The equality operators are built on the same
 * queries and trace most of the differences they find.
 */
#include "Pki/CCertificateExtension.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/COwned.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

namespace JxTech
{

namespace
{

// More alternative names than any honest certificate holds; reading each one decodes them all.
constexpr int nMAX_ALTERNATE_NAMES = 1000;

using COwnedConstraints = COwned<BASIC_CONSTRAINTS, BASIC_CONSTRAINTS_free>;
using COwnedBits = COwned<ASN1_BIT_STRING, ASN1_BIT_STRING_free>;
using COwnedOctets = COwned<ASN1_OCTET_STRING, ASN1_OCTET_STRING_free>;
using COwnedUsages = COwned<EXTENDED_KEY_USAGE, EXTENDED_KEY_USAGE_free>;
using COwnedAccess = COwned<AUTHORITY_INFO_ACCESS, AUTHORITY_INFO_ACCESS_free>;
using COwnedKeyId = COwned<AUTHORITY_KEYID, AUTHORITY_KEYID_free>;

// Ties the trace to this framework's PKI node and hands back a result that callers return as their
// own. The equality operators also call it with resS_FALSE, just to trace a difference, and ignore
// what it returns.
JxResult Refuse(const CCertificateExtension* pThis, const char* pszClass, const char* pszText, JxResult res)
{
    return RefuseCrypto(g_stFrameworkPki, pThis, pszClass, pszText, res);
}

// The result is compared directly with CCertificateExtension::EType, so the values of that
// enumeration must be OpenSSL's NIDs. The object belongs to the extension and must not be freed
// here.
int GetNid(X509_EXTENSION* pExtension)
{
    return OBJ_obj2nid(X509_EXTENSION_get_object(pExtension));
}

// The decoded content; null when the extension is of another type, or broken.
template <typename TOwned>
TOwned Decode(X509_EXTENSION* pExtension, CCertificateExtension::EType eType)
{
    // The type has to be settled before decoding: X509V3_EXT_d2i() returns an untyped pointer to
    // whatever structure fits the extension, and the cast below would misread any other kind. Null
    // is accepted, so callers can pass the result of Find() unchecked.
    const bool bIsOfType = pExtension != nullptr && GetNid(pExtension) == eType;
    TOwned pContent(bIsOfType ? static_cast<typename TOwned::pointer>(X509V3_EXT_d2i(pExtension)) : nullptr);
    if (pContent == nullptr)
    {
        // A failed decode leaves entries in OpenSSL's error queue for the thread, where a later,
        // unrelated call could take them for its own. Entries that were already queued are dropped
        // too.
        ERR_clear_error();
    }
    return pContent;
}

// A "no" is a success as well, so JxSucceeded() does not tell the two answers apart; callers have
// to compare with resS_TRUE or resS_FALSE.
JxResult Answer(bool b)
{
    return b ? resS_TRUE : resS_FALSE;
}

JxResult Assign(CBlob* pBlob, const ASN1_STRING* pString)
{
    // The blob is emptied first, so an optional field that is absent gives an empty blob and
    // resS_OK rather than leaving the previous content in place. The caller cannot tell an absent
    // field from one of zero length.
    pBlob->EraseAll();
    return pString == nullptr
               ? resS_OK
               : pBlob->Append(ASN1_STRING_get0_data(pString), static_cast<unsigned>(ASN1_STRING_length(pString)));
}

// What the bit kinds compare, in their order, and the traces of a difference.
struct SFlag
{
    unsigned m_uFlag;
    const char* m_pszDifference;
};

// Asks both objects for one flag at a time and stops at the first difference, so the order of the
// table decides which one is traced. Only flags in the table count. Each GetFlag() decodes the
// extension again: nine equal key usage flags cost 18 decodes.
template <typename TExtension, size_t uFLAGS>
bool HasSameFlags(const TExtension& rOwn, const TExtension& rOther, const char* pszClass,
                  const SFlag (&rastFlags)[uFLAGS])
{
    for (const SFlag& rstFlag : rastFlags)
    {
        const JxResult resOwn = rOwn.GetFlag(rstFlag.m_uFlag);
        const JxResult resOther = rOther.GetFlag(rstFlag.m_uFlag);
        // A failure on either side makes the objects unequal, even if both fail alike. Past this
        // test only resS_TRUE and resS_FALSE remain, which is what lets the results themselves be
        // compared.
        if (JxFailed(resOwn) || JxFailed(resOther))
        {
            return false;
        }
        if (resOwn != resOther)
        {
            Refuse(&rOwn, pszClass, rstFlag.m_pszDifference, resS_FALSE);
            return false;
        }
    }
    return true;
}

struct SNameType
{
    int m_nGeneralName;
    CCertificateExtension::ENameType m_eType;
};

constexpr SNameType ms_astNAME_TYPES[] = {
    {GEN_DNS, CCertificateExtension::eNAME_TYPE_DNS},
    {GEN_IPADD, CCertificateExtension::eNAME_TYPE_IP_ADDRESS},
    {GEN_EMAIL, CCertificateExtension::eNAME_TYPE_RFC822},
    {GEN_URI, CCertificateExtension::eNAME_TYPE_URI},
};

CCertificateExtension::ENameType GetNameTypeOf(const GENERAL_NAME* pName)
{
    for (const SNameType& rstType : ms_astNAME_TYPES)
    {
        if (rstType.m_nGeneralName == pName->type)
        {
            return rstType.m_eType;
        }
    }
    return CCertificateExtension::eNAME_TYPE_OTHER;
}

// The types as the library writes them in front of a name.
CCertificateExtension::ENameType GetNameTypeOf(std::string_view name)
{
    // The match is exact and case-sensitive. For an IP address the library's printed list says "IP
    // Address"; "IP" is the spelling of its configuration syntax. Other labels, such as "DirName",
    // end up as eNAME_TYPE_OTHER.
    return name == "DNS"                          ? CCertificateExtension::eNAME_TYPE_DNS
           : name == "IP" || name == "IP Address" ? CCertificateExtension::eNAME_TYPE_IP_ADDRESS
           : name == "email"                      ? CCertificateExtension::eNAME_TYPE_RFC822
           : name == "URI"                        ? CCertificateExtension::eNAME_TYPE_URI
                                                  : CCertificateExtension::eNAME_TYPE_OTHER;
}

} // namespace

// CCertificateExtension

JxResult CCertificateExtension::Initialize(const CX509Ref& rx509, unsigned uIndex)
{
    // An empty reference is refused before anything is stored, so a failed call leaves the object
    // as it was. The index is not checked here; one beyond the last extension shows up later as a
    // null result of Find().
    if (!rx509)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_x509 = rx509;
    m_uIndex = uIndex;
    return resS_OK;
}

// The extension stays the property of the certificate: do not free it, and do not use it after
// m_x509 lets go. Null means either that there is no certificate or that the index is out of
// range, including one so large that the cast turns it negative. Callers that need to tell the
// cases apart test m_x509.
X509_EXTENSION* CCertificateExtension::Find() const
{
    return m_x509 ? X509_get_ext(m_x509.Get(), static_cast<int>(m_uIndex)) : nullptr;
}

JxResult CCertificateExtension::IsCritical() const
{
    X509_EXTENSION* const pExtension = Find();
    if (pExtension == nullptr)
    {
        return m_x509 ? Refuse(this, "CCertificateExtensionOpenSsl", "IsCritical-Invalid X509 extension.", resFE_FAIL)
                      : Refuse(this, "CCertificateExtensionOpenSsl", "IsCritical-Invalid state.", resFE_INVALID_STATE);
    }
    return Answer(X509_EXTENSION_get_critical(pExtension) != 0);
}

// An extension of an unlisted type is not an error: the result is resS_OK with eTYPE_UNKNOWN. On
// failure *peType is left untouched.
JxResult CCertificateExtension::GetType(EType* peType) const
{
    if (peType == nullptr)
    {
        return Refuse(this, "CCertificateExtensionOpenSsl", "GetType-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    X509_EXTENSION* const pExtension = Find();
    if (pExtension == nullptr)
    {
        return m_x509 ? Refuse(this, "CCertificateExtensionOpenSsl", "GetType-Invalid X509 extension.", resFE_FAIL)
                      : Refuse(this, "CCertificateExtensionOpenSsl", "GetType-Invalid state.", resFE_INVALID_STATE);
    }
    *peType = eTYPE_UNKNOWN;
    const int nNid = GetNid(pExtension);
    // The enumerators double as NIDs, so comparing is all the mapping needed. A new enumerator
    // must be added to this list as well, or its extensions will still be reported as
    // eTYPE_UNKNOWN.
    for (const EType eType :
         {eTYPE_NETSCAPE_CERTIFICATE_TYPE, eTYPE_SUBJECT_KEY_IDENTIFIER, eTYPE_KEY_USAGE, eTYPE_SUBJECT_ALTERNATE_NAME,
          eTYPE_ISSUER_ALTERNATE_NAME, eTYPE_BASIC_CONSTRAINTS, eTYPE_CERTIFICATE_POLICIES,
          eTYPE_AUTHORITY_KEY_IDENTIFIER, eTYPE_EXTENDED_KEY_USAGE, eTYPE_AUTHORITY_INFORMATION_ACCESS})
    {
        if (nNid == eType)
        {
            *peType = eType;
        }
    }
    return resS_OK;
}

// Returns the result of GetType() both when that failed, which is already traced there, and when
// the type matches. Only a readable extension of another type is refused here.
JxResult CCertificateExtension::CheckType(EType eType) const
{
    EType eOwn = eTYPE_UNKNOWN;
    const JxResult res = GetType(&eOwn);
    return JxFailed(res) || eOwn == eType
               ? res
               : Refuse(this, "CCertificateExtensionOpenSsl", "GetAs-Wrong extension type.", resFE_FAIL);
}

// Compares the types first, then the content of the kinds that have a branch below, and the
// critical flags last. The order matters: the content checks read both sides as the kind found in
// eOwn, which makes sense only once the types are known to be equal.
bool CCertificateExtension::operator==(const CCertificateExtension& rOther) const
{
    const auto differ = [this](const char* pszText) {
        Refuse(this, "CCertificateExtensionOpenSsl", pszText, resS_FALSE);
        return false;
    };
    // The argument serves to pick the kind and is filled with this extension's content. The
    // comparison is then the kind's own operator==, which may trace the exact difference before
    // differ() adds the general one. Content that cannot be read counts as different.
    const auto hasSameContent = [&]<typename TExtension>(TExtension own) {
        TExtension other;
        return JxSucceeded(GetAs(&own)) && JxSucceeded(rOther.GetAs(&other)) && own == other;
    };

    EType eOwn = eTYPE_UNKNOWN;
    EType eOther = eTYPE_UNKNOWN;
    if (JxFailed(GetType(&eOwn)) || JxFailed(rOther.GetType(&eOther)))
    {
        return false;
    }
    if (eOwn != eOther)
    {
        return differ("operator==-Certificate types are different.");
    }
    if (eOwn == eTYPE_BASIC_CONSTRAINTS && !hasSameContent(CBasicConstraints()))
    {
        return differ("operator==-Certificate Basic Constraints are different.");
    }
    if (eOwn == eTYPE_EXTENDED_KEY_USAGE && !hasSameContent(CExtendedKeyUsage()))
    {
        return differ("operator==-Certificate extended key usages are different.");
    }
    if (eOwn == eTYPE_KEY_USAGE && !hasSameContent(CKeyUsage()))
    {
        return differ("operator==-Certificate key usages are different.");
    }
    if (eOwn == eTYPE_ISSUER_ALTERNATE_NAME && !hasSameContent(CIssuerAlternateName()))
    {
        return differ("operator==-Certificate issuer alternative names are different.");
    }
    if (eOwn == eTYPE_NETSCAPE_CERTIFICATE_TYPE && !hasSameContent(CNetscapeCertificateType()))
    {
        return differ("operator==-Netscape certificate types are different.");
    }
    if (eOwn == eTYPE_SUBJECT_ALTERNATE_NAME && !hasSameContent(CSubjectAlternateName()))
    {
        return differ("operator==-Subject alternative names are different.");
    }
    // Comparing the raw results is enough, because GetType() succeeded on both sides above, so
    // both extensions exist and neither call can fail here.
    return IsCritical() == rOther.IsCritical() || differ("operator==-Certificate critical flags are different.");
}

// CBasicConstraints

JxResult CBasicConstraints::IsACertificateAuthority() const
{
    // Tested separately because Find() gives null for an empty object too. Without it, an object
    // that was never initialized would report a broken extension (resFE_FAIL) instead of
    // resFE_INVALID_STATE.
    if (!m_x509)
    {
        return Refuse(this, "CBasicConstraintsOpenSsl", "IsACertificateAuthority-Invalid state.", resFE_INVALID_STATE);
    }
    const COwnedConstraints pConstraints = Decode<COwnedConstraints>(Find(), eTYPE);
    return pConstraints != nullptr ? Answer(pConstraints->ca != 0)
                                   : Refuse(this, "CBasicConstraintsOpenSsl",
                                            "IsACertificateAuthority-Invalid basic constraints extension.", resFE_FAIL);
}

// resS_TRUE means that a limit is present, resS_FALSE that there is none; *puPathLength is then 0.
// The result must be looked at, since 0 is also a real limit, one that allows no further
// intermediate certificate below this one.
JxResult CBasicConstraints::GetPathLengthConstraint(unsigned* puPathLength) const
{
    if (puPathLength == nullptr)
    {
        return Refuse(this, "CBasicConstraintsOpenSsl", "GetPathLengthConstraint-Invalid argument.",
                      resFE_INVALID_ARGUMENT);
    }
    if (!m_x509)
    {
        return Refuse(this, "CBasicConstraintsOpenSsl", "GetPathLengthConstraint-Invalid state.", resFE_INVALID_STATE);
    }
    const COwnedConstraints pConstraints = Decode<COwnedConstraints>(Find(), eTYPE);
    int64_t nLength = 0;
    // The order of the tests guards the pointers: the structure first, then the optional length,
    // then its value. A length that is negative or does not fit in 32 bits is refused rather than
    // cut off; 4294967296 would otherwise become 0, the strictest limit. When no length is
    // present, nLength keeps its 0.
    if (pConstraints == nullptr ||
        (pConstraints->pathlen != nullptr &&
         (ASN1_INTEGER_get_int64(&nLength, pConstraints->pathlen) != 1 || nLength < 0 || nLength > UINT32_MAX)))
    {
        return Refuse(this, "CBasicConstraintsOpenSsl", "GetPathLengthConstraint-Invalid basic constraints extension.",
                      resFE_FAIL);
    }
    *puPathLength = static_cast<unsigned>(nLength);
    return Answer(pConstraints->pathlen != nullptr);
}

bool CBasicConstraints::operator==(const CBasicConstraints& rOther) const
{
    const JxResult resOwnCa = IsACertificateAuthority();
    const JxResult resOtherCa = rOther.IsACertificateAuthority();
    unsigned uOwn = 0;
    unsigned uOther = 0;
    const JxResult resOwn = GetPathLengthConstraint(&uOwn);
    const JxResult resOther = rOther.GetPathLengthConstraint(&uOther);
    if (JxFailed(resOwnCa) || JxFailed(resOtherCa) || JxFailed(resOwn) || JxFailed(resOther))
    {
        return false;
    }
    if (resOwnCa != resOtherCa)
    {
        Refuse(this, "CBasicConstraintsOpenSsl", "operator==-Certificate authorities are different.", resS_FALSE);
        return false;
    }
    // The results are compared along with the values because an absent limit also yields 0. A
    // limit of 0 (resS_TRUE, 0) and no limit (resS_FALSE, 0) differ only in the result.
    if (resOwn != resOther || uOwn != uOther)
    {
        Refuse(this, "CBasicConstraintsOpenSsl", "operator==-Path length constraints are different.", resS_FALSE);
        return false;
    }
    return true;
}

// The bit kinds

JxResult CKeyUsage::GetFlag(unsigned uFlags) const
{
    if (!m_x509)
    {
        return Refuse(this, "CKeyUsageOpenSsl", "GetFlag-Invalid state.", resFE_INVALID_STATE);
    }
    const COwnedBits pBits = Decode<COwnedBits>(Find(), eTYPE);
    if (pBits == nullptr)
    {
        return resFE_FAIL;
    }
    const uint8_t* const puBytes = ASN1_STRING_get0_data(pBits.get());
    const int nLength = ASN1_STRING_length(pBits.get());
    // The first byte fills the low eight bits and the second the next eight; a missing byte counts
    // as zero, since the encoding drops trailing zero bits. Bytes 0x06 0x80 give 0x8006: asking
    // for 0x0006 yields resS_TRUE, asking for 0x0005 leaves only 0x0004 and yields resS_FALSE.
    const unsigned uSet = (nLength > 0 ? puBytes[0] : 0u) | (nLength > 1 ? puBytes[1] << 8 : 0u);
    return Answer((uSet & uFlags) == uFlags);
}

bool CKeyUsage::operator==(const CKeyUsage& rOther) const
{
    static constexpr SFlag astFLAGS[] = {
        {eKEY_CERTIFICATE_SIGNING, "operator==-Key usage certificate signing settings are different."},
        {eCRL_SIGNING, "operator==-Key usage CRL sign settings are different."},
        {eDATA_ENCIPHERMENT, "operator==-Key usage data encipherment settings are different."},
        {eDECIPHER_ONLY, "operator==-Key usage decipher only settings are different."},
        {eDIGITAL_SIGNATURE, "operator==-Key usage digital signature settings are different."},
        {eENCIPHER_ONLY, "operator==-Key usage encipher only settings are different."},
        {eKEY_AGREEMENT, "operator==-Key usage key agreement settings are different."},
        {eKEY_ENCIPHERMENT, "operator==-Key usage key encipherment settings are different."},
        {eNON_REPUDIATION, "operator==-Key usage non repudiation settings are different."},
    };
    return HasSameFlags(*this, rOther, "CKeyUsageOpenSsl", astFLAGS);
}

// Expects a single flag. Unlike the bit kinds, the extension is a list of object identifiers, so
// the flag is matched for equality with a table row and not used as a mask. A purpose in the
// certificate that has no row is passed over.
JxResult CExtendedKeyUsage::GetFlag(unsigned uFlag) const
{
    static constexpr struct
    {
        int m_nNid;
        unsigned m_uFlag;
    } astPURPOSES[] = {
        {NID_server_auth, eSERVER_AUTHENTICATION},
        {NID_client_auth, eCLIENT_AUTHENTICATION},
        {NID_email_protect, eEMAIL_PROTECTION},
        {NID_code_sign, eCODE_SIGNING},
        {NID_OCSP_sign, eOCSP_SIGNING},
        {NID_time_stamp, eTIME_STAMPING},
    };

    if (!m_x509)
    {
        return Refuse(this, "CExtendedKeyUsageOpenSsl", "GetFlag-Invalid state.", resFE_INVALID_STATE);
    }
    const COwnedUsages pUsages = Decode<COwnedUsages>(Find(), eTYPE);
    if (pUsages == nullptr)
    {
        return resFE_FAIL;
    }
    for (int n = 0; n < sk_ASN1_OBJECT_num(pUsages.get()); ++n)
    {
        const int nNid = OBJ_obj2nid(sk_ASN1_OBJECT_value(pUsages.get(), n));
        for (const auto& rstPurpose : astPURPOSES)
        {
            if (rstPurpose.m_nNid == nNid && rstPurpose.m_uFlag == uFlag)
            {
                return resS_TRUE;
            }
        }
    }
    return resS_FALSE;
}

bool CExtendedKeyUsage::operator==(const CExtendedKeyUsage& rOther) const
{
    static constexpr SFlag astFLAGS[] = {
        {eCLIENT_AUTHENTICATION, "operator==-Extended key usage client authentication settings are different."},
        {eCODE_SIGNING, "operator==-Extended key usage code sign settings are different."},
        {eOCSP_SIGNING, "operator==-Extended key usage OCSP sign settings are different."},
        {eSERVER_AUTHENTICATION, "operator==-Extended key usage server authentication settings are different."},
        {eEMAIL_PROTECTION, "operator==-Extended key usage SMIME settings are different."},
        {eTIME_STAMPING, "operator==-Extended key usage time stamping settings are different."},
    };
    return HasSameFlags(*this, rOther, "CExtendedKeyUsageOpenSsl", astFLAGS);
}

// Only the first byte of the bit string is read, so a flag above 0xFF gives resS_FALSE, as does an
// empty string, whose length is tested before the byte is touched. Several flags may be combined,
// and all must then be set.
JxResult CNetscapeCertificateType::GetFlag(unsigned uFlags) const
{
    if (!m_x509)
    {
        return Refuse(this, "CNetscapeCertificateType", "GetFlag-Invalid state.", resFE_INVALID_STATE);
    }
    const COwnedBits pBits = Decode<COwnedBits>(Find(), eTYPE);
    if (pBits == nullptr)
    {
        return resFE_FAIL;
    }
    return Answer(ASN1_STRING_length(pBits.get()) > 0 && (ASN1_STRING_get0_data(pBits.get())[0] & uFlags) == uFlags);
}

bool CNetscapeCertificateType::operator==(const CNetscapeCertificateType& rOther) const
{
    static constexpr SFlag astFLAGS[] = {
        {eSSL_CLIENT, "operator==-Netscape certificate type client authentication settings are different."},
        {eOBJECT_SIGNING, "operator==-Netscape certificate type object signature settings are different."},
        {eOBJECT_SIGNING_CA,
         "operator==-Netscape certificate type object signature certificate authority settings are different."},
        {eSSL_SERVER, "operator==-Netscape certificate type server authentication are different."},
        {eSMIME, "operator==-Netscape certificate type SMIME settings are different."},
        {eSMIME_CA, "operator==-Netscape certificate type SMIME certificate authority settings are different."},
        {eSSL_CA, "operator==-Netscape certificate type SSL certificate authority settings are different."},
    };
    return HasSameFlags(*this, rOther, "CNetscapeCertificateType", astFLAGS);
}

// CAlternateName

JxResult CAlternateName::GetNames(CVector<SName>& rvecNames) const
{
    if (!m_x509)
    {
        return Refuse(this, "CAlternateNameOpenSsl", "GetStackOfName-Invalid state.", resFE_INVALID_STATE);
    }
    X509_EXTENSION* const pExtension = Find();
    if (pExtension == nullptr)
    {
        return Refuse(this, "CAlternateNameOpenSsl", "GetStackOfName-Invalid X509 extension.", resFE_FAIL);
    }
    const int nNid = GetNid(pExtension);
    const X509V3_EXT_METHOD* const pMethod = X509V3_EXT_get(pExtension);
    // The type must be one of the two alternative name kinds, since the decoded content is cast to
    // GENERAL_NAMES below. The handler's i2v function, which turns the names into printable label
    // and value pairs, is optional in the library and so is tested before use.
    if ((nNid != eTYPE_SUBJECT_ALTERNATE_NAME && nNid != eTYPE_ISSUER_ALTERNATE_NAME) || pMethod == nullptr ||
        pMethod->i2v == nullptr)
    {
        return Refuse(this, "CAlternateNameOpenSsl", "GetStackOfName-Invalid X509v3 extension.", resFE_FAIL);
    }

    // The library refuses a name with a NUL byte, and then they are all refused.
    GENERAL_NAMES* const pNames = static_cast<GENERAL_NAMES*>(X509V3_EXT_d2i(pExtension));
    // 1000 names are still read, 1001 are refused. The count is taken before the conversion to
    // text, so an oversized list does not get that far.
    const bool bUsable = pNames != nullptr && sk_GENERAL_NAME_num(pNames) <= nMAX_ALTERNATE_NAMES;
    STACK_OF(CONF_VALUE)* const pValues = bUsable ? pMethod->i2v(pMethod, pNames, nullptr) : nullptr;
    // The printed list holds its own copies of the strings, so the decoded names can go at once.
    // This also covers the oversized list and a failed decode, as freeing null does nothing.
    GENERAL_NAMES_free(pNames);
    if (pValues == nullptr)
    {
        return Refuse(this, "CAlternateNameOpenSsl", "GetStackOfName-Error with i2v().", resFE_FAIL);
    }
    JxResult res = rvecNames.ReserveCapacity(static_cast<unsigned>(sk_CONF_VALUE_num(pValues)));
    // A failed reservation or append ends the loop through its condition rather than with a
    // return, so that the list is still released below. The labels and values point into that list
    // and must be used before it goes.
    for (int n = 0; n < sk_CONF_VALUE_num(pValues) && JxSucceeded(res); ++n)
    {
        const CONF_VALUE* const pValue = sk_CONF_VALUE_value(pValues, n);
        res = rvecNames.Append({GetNameTypeOf(std::string_view(pValue->name)), CString(pValue->value)});
    }
    sk_CONF_VALUE_pop_free(pValues, X509V3_conf_free);
    return res;
}

JxResult CAlternateName::GetNameCount(unsigned* puCount) const
{
    if (puCount == nullptr)
    {
        return Refuse(this, "CAlternateNameOpenSsl", "GetNameCount-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    CVector<SName> vecNames;
    const JxResult res = GetNames(vecNames);
    if (JxSucceeded(res))
    {
        *puCount = vecNames.GetSize();
    }
    return res;
}

// The whole list is decoded on each call, as in GetNameCount() and GetNameValue(). Walking a list
// of 1000 names by index therefore decodes 1,000,000 names, which is what the limit on the count
// keeps in bounds.
JxResult CAlternateName::GetNameType(unsigned uIndex, ENameType* peType) const
{
    CVector<SName> vecNames;
    const JxResult res = GetNames(vecNames);
    if (JxFailed(res))
    {
        return res;
    }
    // The vector hands out a pointer, and the null test below is what catches an index past the
    // end.
    const SName* const pstName = vecNames[uIndex];
    if (peType == nullptr || pstName == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    *peType = pstName->m_eType;
    return resS_OK;
}

// The caller states the type it expects, usually the one learned from GetNameType(). Another type
// is refused, not converted. *pstrName is written only once all checks have passed.
JxResult CAlternateName::GetNameValue(unsigned uIndex, ENameType eType, CString* pstrName) const
{
    static constexpr const char* apszMISMATCHES[] = {
        // In the order of ENameType.
        "GetNameValue-DNS configuration name is not matching.",
        "GetNameValue-IP and IP address configuration name are not matching.",
        "GetNameValue-Email configuration name is not matching.",
        "GetNameValue-URI configuration name is not matching.",
    };

    if (pstrName == nullptr)
    {
        return Refuse(this, "CAlternateNameOpenSsl", "GetNameValue-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    CVector<SName> vecNames;
    const JxResult res = GetNames(vecNames);
    if (JxFailed(res))
    {
        return res;
    }
    const SName* const pstName = vecNames[uIndex];
    if (pstName == nullptr)
    {
        return Refuse(this, "CAlternateNameOpenSsl",
                      "GetNameValue-Index of the issuer to retrieve is outside the list of issuers.",
                      resFE_INVALID_ARGUMENT);
    }
    if (pstName->m_eType != eType)
    {
        return Refuse(this, "CAlternateNameOpenSsl", apszMISMATCHES[eType], resFE_INVALID_ARGUMENT);
    }
    *pstrName = pstName->m_strValue;
    return resS_OK;
}

// Compares position by position, so the same names in another order are unequal. The first
// difference ends the loop and is the only one traced.
bool CAlternateName::operator==(const CAlternateName& rOther) const
{
    static constexpr const char* apszDIFFERENCES[] = {
        // In the order of ENameType.
        "operator==-DNS are different.",
        "operator==-IP addresses are different.",
        "operator==-RFC 822 names are different.",
        "operator==-Uniform resource identifier are different.",
    };

    CVector<SName> vecOwn;
    CVector<SName> vecOther;
    if (JxFailed(GetNames(vecOwn)) || JxFailed(rOther.GetNames(vecOther)))
    {
        return false;
    }
    const char* pszDifference =
        vecOwn.GetSize() == vecOther.GetSize() ? nullptr : "operator==-Name counts are different.";
    for (unsigned u = 0; u < vecOwn.GetSize() && pszDifference == nullptr; ++u)
    {
        // Both dereferences rely on the size check above: with unequal counts the loop does not
        // start, so the index is valid in both vectors.
        const SName& rstOwn = *vecOwn[u];
        const SName& rstOther = *vecOther[u];
        if (rstOwn.m_eType != rstOther.m_eType)
        {
            pszDifference = "operator==-Name types are different.";
        }
        else if (rstOwn.m_eType != eNAME_TYPE_OTHER && !(rstOwn.m_strValue == rstOther.m_strValue))
        {
            pszDifference = apszDIFFERENCES[rstOwn.m_eType];
        }
    }
    if (pszDifference != nullptr)
    {
        Refuse(this, "CAlternateNameOpenSsl", pszDifference, resS_FALSE);
    }
    return pszDifference == nullptr;
}

// CAuthorityInformationAccess

JxResult CAuthorityInformationAccess::GetOcspAccessLocationUri(CString* pstrUri) const
{
    const auto refuse = [this](const char* pszText, JxResult res) {
        return Refuse(this, "CAuthorityInformationAccessOpenSsl", pszText, res);
    };
    if (pstrUri == nullptr)
    {
        return refuse("GetOcspAccessLocationUri-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (!m_x509)
    {
        return refuse("GetOcspAccessLocationUri-Invalid state.", resFE_INVALID_STATE);
    }
    const COwnedAccess pAccess = Decode<COwnedAccess>(Find(), eTYPE);
    if (pAccess == nullptr)
    {
        return refuse("GetOcspAccessLocationUri-Invalid authority information access extension.", resFE_FAIL);
    }
    for (int n = 0; n < sk_ACCESS_DESCRIPTION_num(pAccess.get()); ++n)
    {
        const ACCESS_DESCRIPTION* const pDescription = sk_ACCESS_DESCRIPTION_value(pAccess.get(), n);
        if (OBJ_obj2nid(pDescription->method) != NID_ad_OCSP)
        {
            continue;
        }
        if (pDescription->location->type != GEN_URI)
        {
            return refuse("GetOcspAccessLocationUri-Invalid authority information access extension location type.",
                          resFE_FAIL);
        }
        const ASN1_STRING* const pUri = pDescription->location->d.uniformResourceIdentifier;
        // The length is passed along because an ASN.1 string need not end in a NUL byte. The URI
        // is appended, so text already in the string stays in front of it.
        const JxResult res = pstrUri->Append({reinterpret_cast<const char*>(ASN1_STRING_get0_data(pUri)),
                                              static_cast<size_t>(ASN1_STRING_length(pUri))});
        return JxFailed(res) ? res : resS_TRUE;
    }
    return resS_FALSE;
}

// CAuthorityKeyIdentifier

JxResult CAuthorityKeyIdentifier::GetKeyIdentifier(CBlob* pKeyId) const
{
    const COwnedKeyId pId = Decode<COwnedKeyId>(Find(), eTYPE);
    const JxResult res = CheckCrypto(g_stFrameworkPki, this, "CAuthorityKeyIdentifierOpenSsl", "GetKeyIdentifier",
                                     pKeyId != nullptr, pId != nullptr);
    return JxFailed(res) ? res : Assign(pKeyId, pId->keyid);
}

// The blob gets the magnitude of the number, high byte first, without the padding byte that DER
// puts before a set top bit: a serial number encoded as 00 80 arrives as the single byte 80.
// Compare it with serial numbers in that same form.
JxResult CAuthorityKeyIdentifier::GetCertificateSerialNumber(CBlob* pSerial) const
{
    const COwnedKeyId pId = Decode<COwnedKeyId>(Find(), eTYPE);
    const JxResult res = CheckCrypto(g_stFrameworkPki, this, "CAuthorityKeyIdentifierOpenSsl",
                                     "GetCertificateSerialNumber", pSerial != nullptr, pId != nullptr);
    return JxFailed(res) ? res : Assign(pSerial, pId->serial);
}

JxResult CAuthorityKeyIdentifier::GetCertificateIssuerCount(unsigned* puCount) const
{
    const COwnedKeyId pId = Decode<COwnedKeyId>(Find(), eTYPE);
    const JxResult res = CheckCrypto(g_stFrameworkPki, this, "CAuthorityKeyIdentifierOpenSsl",
                                     "GetCertificateIssuerCount", puCount != nullptr, pId != nullptr);
    if (JxSucceeded(res))
    {
        *puCount = pId->issuer == nullptr ? 0 : static_cast<unsigned>(sk_GENERAL_NAME_num(pId->issuer));
    }
    return res;
}

JxResult CAuthorityKeyIdentifier::GetIssuerType(unsigned uIndex, ENameType* peType) const
{
    const auto refuse = [this](const char* pszText, JxResult res) {
        return Refuse(this, "CAuthorityKeyIdentifierOpenSsl", pszText, res);
    };
    const COwnedKeyId pId = Decode<COwnedKeyId>(Find(), eTYPE);
    const JxResult res = CheckCrypto(g_stFrameworkPki, this, "CAuthorityKeyIdentifierOpenSsl", "GetIssuerType",
                                     peType != nullptr, pId != nullptr);
    if (JxFailed(res))
    {
        return res;
    }
    // The library returns null for a null list as well as for an index outside it, so the single
    // test below covers an extension without issuers too.
    const GENERAL_NAME* const pName = sk_GENERAL_NAME_value(pId->issuer, static_cast<int>(uIndex));
    if (pName == nullptr)
    {
        return refuse("GetIssuerType-Index of the issuer to retrieve is outside the list of issuers.",
                      resFE_INVALID_ARGUMENT);
    }
    *peType = GetNameTypeOf(pName);
    return resS_OK;
}

JxResult CAuthorityKeyIdentifier::GetCertificateIssuer(unsigned uIndex, ENameType eType, CString* pstrName) const
{
    const auto refuse = [this](const char* pszText, JxResult res) {
        return Refuse(this, "CAuthorityKeyIdentifierOpenSsl", pszText, res);
    };
    const COwnedKeyId pId = Decode<COwnedKeyId>(Find(), eTYPE);
    const JxResult res = CheckCrypto(g_stFrameworkPki, this, "CAuthorityKeyIdentifierOpenSsl", "GetCertificateIssuer",
                                     pstrName != nullptr, pId != nullptr);
    if (JxFailed(res))
    {
        return res;
    }
    // Emptied before the index and type are checked, so those failures leave an empty string and
    // not the previous name.
    pstrName->EraseAll();
    const GENERAL_NAME* const pName = sk_GENERAL_NAME_value(pId->issuer, static_cast<int>(uIndex));
    if (pName == nullptr)
    {
        return refuse("GetCertificateIssuer-Index of the issuer to retrieve is outside the list of issuers.",
                      resFE_INVALID_ARGUMENT);
    }
    const ENameType eOwn = GetNameTypeOf(pName);
    // Must come before the string is read, and holds even if the caller asked for
    // eNAME_TYPE_OTHER: such a name may be a structure, such as a directory name, which the string
    // access below would misread.
    if (eOwn == eNAME_TYPE_OTHER)
    {
        return refuse("GetCertificateIssuer-Invalid issuer type.", resFE_FAIL);
    }
    if (eOwn != eType)
    {
        return resFE_FAIL;
    }
    const ASN1_STRING* const pText = pName->d.ia5; // All four types are strings, and share their place.
    // The stored bytes are taken as they are. An IPv4 address therefore arrives as four raw bytes,
    // whereas CAlternateName::GetNameValue() gives its printed form.
    return pstrName->Assign(
        {reinterpret_cast<const char*>(ASN1_STRING_get0_data(pText)), static_cast<size_t>(ASN1_STRING_length(pText))});
}

// Compares the key identifier, the serial number and the issuers, without tracing a difference. If
// either side cannot be decoded the result is false, so a broken extension does not even equal
// itself.
bool CAuthorityKeyIdentifier::operator==(const CAuthorityKeyIdentifier& rOther) const
{
    const COwnedKeyId pOwn = Decode<COwnedKeyId>(Find(), eTYPE);
    const COwnedKeyId pOther = Decode<COwnedKeyId>(rOther.Find(), eTYPE);
    if (pOwn == nullptr || pOther == nullptr)
    {
        return false;
    }
    const auto isSame = [](const ASN1_STRING* pA, const ASN1_STRING* pB) {
        // With at least one null the pointers themselves are compared, which is true only if both
        // are absent. This keeps null away from ASN1_STRING_cmp().
        return pA == nullptr || pB == nullptr ? pA == pB : ASN1_STRING_cmp(pA, pB) == 0;
    };
    // An absent list counts as 0 names, here and for the other side, so it equals an empty one and
    // the loop below never touches a null list.
    const int nNames = pOwn->issuer == nullptr ? 0 : sk_GENERAL_NAME_num(pOwn->issuer);
    if (!isSame(pOwn->keyid, pOther->keyid) || !isSame(pOwn->serial, pOther->serial) ||
        nNames != (pOther->issuer == nullptr ? 0 : sk_GENERAL_NAME_num(pOther->issuer)))
    {
        return false;
    }
    // Issuers are compared in their order of appearance; the same names in another order are
    // unequal.
    for (int n = 0; n < nNames; ++n)
    {
        if (GENERAL_NAME_cmp(sk_GENERAL_NAME_value(pOwn->issuer, n), sk_GENERAL_NAME_value(pOther->issuer, n)) != 0)
        {
            return false;
        }
    }
    return true;
}

// CSubjectKeyIdentifier

JxResult CSubjectKeyIdentifier::GetSubjectKeyIdentifier(CBlob* pKeyId) const
{
    // Checked before decoding because Assign() writes to the blob without a test of its own.
    if (pKeyId == nullptr)
    {
        return Refuse(this, "CSubjectKeyIdentifierOpenSsl", "GetSubjectKeyIdentifier-Invalid parameter.",
                      resFE_INVALID_ARGUMENT);
    }
    const COwnedOctets pId = Decode<COwnedOctets>(Find(), eTYPE);
    // Whatever keeps the identifier from being decoded, be it an empty object, another type or
    // broken content, is reported as resFE_INVALID_STATE; the other kinds use resFE_FAIL for the
    // last two.
    return pId != nullptr ? Assign(pKeyId, pId.get())
                          : Refuse(this, "CSubjectKeyIdentifierOpenSsl", "GetSubjectKeyIdentifier-Invalid state.",
                                   resFE_INVALID_STATE);
}

bool CSubjectKeyIdentifier::operator==(const CSubjectKeyIdentifier& rOther) const
{
    const COwnedOctets pOwn = Decode<COwnedOctets>(Find(), eTYPE);
    const COwnedOctets pOther = Decode<COwnedOctets>(rOther.Find(), eTYPE);
    // Both sides must decode before they are compared, so two unreadable identifiers are unequal.
    // Differences are not traced here.
    return pOwn != nullptr && pOther != nullptr && ASN1_STRING_cmp(pOwn.get(), pOther.get()) == 0;
}

} // namespace JxTech
