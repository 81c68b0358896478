#pragma once

#include "Pki/CCertificate.h"

#include <openssl/x509.h>

namespace JxTech
{

// Certificates that link by issuance: the end entity first, each next one the issuer of the one before.
//
// No certificate is in it twice. Any thread may use one chain; a failed operation leaves it as it was.
class CCertificateChain
{
public:
    CCertificateChain() = default;
    CCertificateChain(const CCertificateChain& rFrom) { *this = rFrom; }
    CCertificateChain(CCertificateChain&&) noexcept = default;
    CCertificateChain& operator=(const CCertificateChain& rFrom);

    // Adds an issuer at the high end; an empty chain takes any certificate. A self-issued one is left out
    // unless bAddSelfIssued.
    JxResult Extend(const CCertificate* pCertificate, bool bAddSelfIssued);
    // Adds those that link, in whatever order they are given. Only a chain that was empty grows at its low end,
    // and then, or with bAllMustLink, a certificate that does not link makes it fail.
    JxResult Extend(const CVector<CCertificate>* pvecCertificates, bool bAddSelfIssued, bool bAllMustLink);

    // Orders the library's certificates and extends the chain with them. The stack stays the caller's.
    JxResult Set(const STACK_OF(X509) * pStack);
    // The same after extending it with the end certificate, which a server's view of the peer's stack lacks.
    // Without one nothing happens.
    JxResult Set(const STACK_OF(X509) * pStack, X509* pEndCertificate);

    JxResult GetCertificates(CVector<CCertificate>* pvecCertificates) const;
    JxResult GetEndEntityCertificate(CCertificate* pCertificate) const; // resS_FALSE when the chain is empty.

    // pCertificate, when given, receives the removed one.
    JxResult RemoveHighest(CCertificate* pCertificate);
    JxResult RemoveLowest(CCertificate* pCertificate);
    void EraseAll();

    bool operator==(const CCertificateChain& rOther) const;

    // Displays one after the other, up to the first failure.
    JxResult DisplayCertificateChain() const;

private:
    JxResult Refuse(const char* pszText, JxResult res) const;
    JxResult Link(CVector<CCertificate>& rvecChain, CVector<CCertificate>& rvecPending, bool bAddSelfIssued) const;
    JxResult Order(const STACK_OF(X509) * pStack, CVector<CCertificate>& rvecOrdered) const;
    JxResult Remove(unsigned uIndex, CCertificate* pCertificate);

    CVector<CCertificate> m_vecCertificates;
};

} // namespace JxTech
