/*
 * Reads the attributes of a certificate's issuer or subject name and compares two such names. One
 * set of methods serves both: a constant table per kind supplies the library call that fetches the
 * name and the texts for the traces. Initialize must hand over a certificate first, or the reading
 * methods fail with an invalid state. GetName and GetNames walk the name's entries through
 * FindNext, and the comparison is built on GetName.
 */
#include "Pki/CCertificateName.h"

#include "Basic/FrameworkTraceNodes.h"

#include <openssl/x509.h>

namespace JxTech
{

struct CCertificateName::SKind
{
    const char* m_pszClass;
    X509_NAME* (*m_pfnGetName)(const X509*);
    const char* m_pszNoName;
    const char* m_apszDIFFERENCES[6]; // In the order of EName.
};

constexpr CCertificateName::SKind CCertificateName::ms_stISSUER = {
    "CCertificateIssuerOpenSsl",
    X509_get_issuer_name,
    "GetName-Invalid X509 issuer name.",
    {"operator==-Certificate issuer names are different.", "operator==-Certificate issuer country names are different.",
     "operator==-Certificate issuer locality names are different.",
     "operator==-Certificate issuer province names are different.",
     "operator==-Certificate issuer organisation names are different.",
     "operator==-Certificate issuer organisational unit names are different."}};

constexpr CCertificateName::SKind CCertificateName::ms_stSUBJECT = {
    "CCertificateSubjectOpenSsl",
    X509_get_subject_name,
    "GetName-Invalid X509 subject name.",
    {"operator==-Certificate subject names are different.",
     "operator==-Certificate subject country names are different.",
     "operator==-Certificate subject locality names are different.",
     "operator==-Certificate subject province names are different.",
     "operator==-Certificate subject organization names are different.",
     "operator==-Certificate subject organizational unit names are different."}};

namespace
{

constexpr unsigned uMAX_FIRST_NAME = 255;

// The attribute's next value without a NUL byte; moves rnPosition behind it, or to -1 after the last.
std::string_view FindNext(const X509_NAME* pName, int nNid, int& rnPosition)
{
    // The library searches behind the given position, so -1 starts at the first entry and a found
    // position resumes after it. With entries 0 and 2 matching, successive calls give 0, 2 and
    // then -1. The library itself has -2 for an unknown attribute, which becomes -1 after the
    // loop.
    while ((rnPosition = X509_NAME_get_index_by_NID(pName, nNid, rnPosition)) >= 0)
    {
        const ASN1_STRING* const pData = X509_NAME_ENTRY_get_data(X509_NAME_get_entry(pName, rnPosition));
        // The view points into the certificate's own data, so it holds only as long as the
        // certificate does.
        const std::string_view value(reinterpret_cast<const char*>(ASN1_STRING_get0_data(pData)),
                                     static_cast<size_t>(ASN1_STRING_length(pData)));
        if (value.find('\0') == std::string_view::npos)
        {
            return value;
        }
    }
    rnPosition = -1;
    return {};
}

} // namespace

JxResult CCertificateName::Refuse(const char* pszText, JxResult res) const
{
    return RefuseCrypto(g_stFrameworkPki, this, m_pstKind->m_pszClass, pszText, res);
}

JxResult CCertificateName::Initialize(const CX509Ref& rx509)
{
    if (!rx509)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_x509 = rx509;
    return resS_OK;
}

JxResult CCertificateName::GetName(EName eName, CString* pstrName, bool* pbFound) const
{
    if (pstrName == nullptr || pbFound == nullptr)
    {
        return Refuse("GetName-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    if (!m_x509)
    {
        return Refuse("GetName-Invalid state.", resFE_INVALID_STATE);
    }
    const X509_NAME* const pName = m_pstKind->m_pfnGetName(m_x509.Get());
    if (pName == nullptr)
    {
        return Refuse(m_pstKind->m_pszNoName, resFE_FAIL);
    }
    int nPosition = -1;
    const std::string_view value = FindNext(pName, eName, nPosition);
    *pbFound = nPosition >= 0;
    // The position and not the text tells whether something was found, since a value may be empty.
    // A value of 300 bytes is cut to its first 255.
    return *pbFound ? pstrName->Assign(value.substr(0, uMAX_FIRST_NAME)) : resS_OK;
}

JxResult CCertificateName::GetNames(EName eName, CVector<CString>* pvecNames) const
{
    if (pvecNames == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!m_x509)
    {
        return resFE_INVALID_STATE;
    }
    const X509_NAME* const pName = m_pstKind->m_pfnGetName(m_x509.Get());
    if (pName == nullptr)
    {
        return resFE_FAIL;
    }
    pvecNames->EraseAll();
    int nPosition = -1;
    for (std::string_view value = FindNext(pName, eName, nPosition); nPosition >= 0;
         value = FindNext(pName, eName, nPosition))
    {
        // Unlike GetName this does not cut long values. When an append fails, the values before it
        // stay in the vector.
        const JxResult res = pvecNames->Append(CString(value));
        if (JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

bool CCertificateName::operator==(const CCertificateName& rOther) const
{
    // The attribute numbers run without a gap from 13 to 18, so the distance from the first one, 0
    // to 5, picks the text in the kind's table.
    for (int nName = eCOMMON_NAME; nName <= eORGANIZATIONAL_UNIT_NAME; ++nName)
    {
        CString strOwn;
        CString strOther;
        bool bOwn = false;
        bool bOther = false;
        // A name without a certificate fails here, so it equals nothing, not even itself.
        if (JxFailed(GetName(static_cast<EName>(nName), &strOwn, &bOwn)) ||
            JxFailed(rOther.GetName(static_cast<EName>(nName), &strOther, &bOther)))
        {
            return false;
        }
        // An attribute that both lack counts as equal; one that is missing on one side differs
        // from one that is there but empty.
        if (bOwn != bOther || !(strOwn == strOther))
        {
            Refuse(m_pstKind->m_apszDIFFERENCES[nName - eCOMMON_NAME], resS_FALSE);
            return false;
        }
    }
    return true;
}

} // namespace JxTech
