/*
 * Keeps certificates in issuing order, the end entity at index 0 and the highest issuer last, and
 * lets callers grow, read and shorten that list. A single certificate is appended at the top; a
 * vector is worked into copies by Link, and these replace the member only on success. A library
 * stack is first sorted by Order, after which Set feeds the result to the single Extend one by
 * one. The chain is guarded by the mutex of CCrypto, and Set calls Extend while holding it, so
 * that mutex has to let the same thread in again. Link, Order and Remove take no lock and rely on
 * their callers for it.
 */
#include "Pki/CCertificateChain.h"

#include "Basic/FrameworkTraceNodes.h"

namespace JxTech
{

namespace
{

bool Holds(const CVector<CCertificate>& rvecCertificates, const CCertificate& rCertificate)
{
    // The comparator answers 0 for equal, and an index below the size means a hit. Equality
    // ignores private keys, so the same certificate with another key attached still counts as
    // held.
    return rvecCertificates.Find(0, rCertificate, [](const CCertificate& rA, const CCertificate& rB) {
        return rA == rB ? 0 : 1;
    }) < rvecCertificates.GetSize();
}

// The first certificate that the issuer has issued; the size when there is none.
unsigned FindIssuedBy(const CVector<CCertificate>& rvecCertificates, const CCertificate& rIssuer)
{
    unsigned u = 0;
    // A failing IsIssuedBy counts as "not issued", so the search goes on past a certificate that
    // cannot be judged.
    while (u < rvecCertificates.GetSize() && rvecCertificates[u]->IsIssuedBy(&rIssuer) != resS_TRUE)
    {
        ++u;
    }
    return u;
}

// The first certificate that issued the given one; the size when there is none.
unsigned FindIssuerOf(const CVector<CCertificate>& rvecCertificates, const CCertificate& rCertificate)
{
    unsigned u = 0;
    // A self-issued certificate in the vector can find itself here; Order relies on that to
    // recognise a root.
    while (u < rvecCertificates.GetSize() && rCertificate.IsIssuedBy(rvecCertificates[u]) != resS_TRUE)
    {
        ++u;
    }
    return u;
}

} // namespace

JxResult CCertificateChain::Refuse(const char* pszText, JxResult res) const
{
    return RefuseCrypto(g_stFrameworkPki, this, "CCertificateChainBase", pszText, res);
}

CCertificateChain& CCertificateChain::operator=(const CCertificateChain& rFrom)
{
    // The copy constructor comes through here as well, so a copy never catches a chain halfway
    // through another thread's change.
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    m_vecCertificates = rFrom.m_vecCertificates;
    return *this;
}

bool CCertificateChain::operator==(const CCertificateChain& rOther) const
{
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    // One mutex covers both chains, so there is no second lock to take and no locking order to
    // keep between them.
    return this == &rOther || m_vecCertificates == rOther.m_vecCertificates;
}

JxResult CCertificateChain::Extend(const CCertificate* pCertificate, bool bAddSelfIssued)
{
    if (pCertificate == nullptr)
    {
        return Refuse("Extend-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    // Asked before the empty case below, so a certificate that cannot answer is turned down even
    // by an empty chain.
    const JxResult resSelfIssued = pCertificate->IsIssuedBy(pCertificate);
    if (JxFailed(resSelfIssued))
    {
        return resSelfIssued;
    }

    CMutexLock lock(CCrypto::Instance()->GetMutex());
    if (m_vecCertificates.IsEmpty())
    {
        return m_vecCertificates.Append(*pCertificate);
    }
    // This has to come before the link test: a certificate already held lower down did not issue
    // the top one and would be refused instead of accepted as a repeat.
    if (Holds(m_vecCertificates, *pCertificate))
    {
        return resS_OK;
    }
    if (m_vecCertificates.end()[-1].IsIssuedBy(pCertificate) != resS_TRUE)
    {
        return Refuse("Extend-Error.", resFE_INVALID_ARGUMENT);
    }
    // Leaving out a self-issued certificate is a success, so the result does not tell the caller
    // whether the chain grew.
    return resSelfIssued == resS_FALSE || bAddSelfIssued ? m_vecCertificates.Append(*pCertificate) : resS_OK;
}

JxResult CCertificateChain::Extend(const CVector<CCertificate>* pvecCertificates, bool bAddSelfIssued,
                                   bool bAllMustLink)
{
    if (pvecCertificates == nullptr)
    {
        return Refuse("Extend-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    // Link works on copies, so every error return below leaves the member and the caller's vector
    // unchanged.
    CVector<CCertificate> vecChain = m_vecCertificates;
    CVector<CCertificate> vecPending = *pvecCertificates;
    const JxResult res = Link(vecChain, vecPending, bAddSelfIssued);
    if (JxFailed(res))
    {
        return res;
    }
    // Only certificates that found no place are still pending; a self-issued one that was left out
    // has been taken off the list and does not count.
    if (!vecPending.IsEmpty() && (m_vecCertificates.IsEmpty() || bAllMustLink))
    {
        return Refuse("Extend-More than one certificate chain.", resFE_INVALID_ARGUMENT);
    }
    m_vecCertificates = std::move(vecChain);
    return resS_OK;
}

// Moves what links from the pending certificates to the chain, until nothing more does.
JxResult CCertificateChain::Link(CVector<CCertificate>& rvecChain, CVector<CCertificate>& rvecPending,
                                 bool bAddSelfIssued) const
{
    // Must be read before the first certificate is put in, because it decides later whether the
    // low end may grow.
    const bool bWasEmpty = rvecChain.IsEmpty();
    if (bWasEmpty && !rvecPending.IsEmpty())
    {
        // The starting point may end up anywhere in the chain, as others are placed below or above
        // it. It stays even when it is self-issued and bAddSelfIssued is false.
        rvecChain.Append(*rvecPending[0]);
    }
    // Takes each certificate out and puts it back only if no equal one remains. For pending A, B,
    // A and a chain started with A, the last A goes because of the first, B returns, and the first
    // A goes because the chain holds it. Running backwards keeps the indexes still to be visited
    // valid.
    for (unsigned u = rvecPending.GetSize(); u-- > 0;)
    {
        const CCertificate certificate = *rvecPending[u];
        rvecPending.Erase(u);
        if (!Holds(rvecPending, certificate) && !Holds(rvecChain, certificate))
        {
            rvecPending.Insert(u, 1, &certificate);
        }
    }

    // One pass is not enough, since a placed certificate can make an earlier one fit. Let B issue
    // A, C issue B and D issue C: with B in the chain and D, C, A pending, the first pass skips D,
    // puts C on top and A below, and the second puts D on top.
    for (bool bMoved = true; bMoved;)
    {
        bMoved = false;
        for (unsigned u = 0; u < rvecPending.GetSize();)
        {
            const CCertificate certificate = *rvecPending[u];
            const CCertificate& rHighest = rvecChain.end()[-1];
            const JxResult resBelow = certificate.IsIssuedBy(rvecChain[0]);
            // Nobody else has issued a root, though a renewed one of the same name and key looks as if it had.
            const JxResult resAbove =
                rHighest.IsIssuedBy(&rHighest) == resS_TRUE ? resS_FALSE : rHighest.IsIssuedBy(&certificate);
            if (JxFailed(resBelow) || JxFailed(resAbove))
            {
                return JxRGetWorstOf(resBelow, resAbove);
            }
            if (resBelow == resS_FALSE && resAbove == resS_FALSE)
            {
                ++u;
                continue;
            }
            // A chain that held certificates before the call fails here as a whole, whatever
            // bAllMustLink says, when one of the given certificates was issued by its lowest.
            if (resBelow == resS_TRUE)
            {
                if (!bWasEmpty)
                {
                    return Refuse("AddCertificateChain- Current certificate chain is not empty.",
                                  resFE_INVALID_ARGUMENT);
                }
                rvecChain.Insert(0, 1, &certificate);
            }
            else if (bAddSelfIssued || certificate.IsIssuedBy(&certificate) == resS_FALSE)
            {
                rvecChain.Append(certificate);
            }
            // Reached also for a self-issued certificate that was left out. The index stays, as
            // the next certificate moves into this place, and the list shrinks with each move, so
            // the passes come to an end.
            rvecPending.Erase(u);
            bMoved = true;
        }
    }
    return resS_OK;
}

// From the end entity to the top.
JxResult CCertificateChain::Order(const STACK_OF(X509) * pStack, CVector<CCertificate>& rvecOrdered) const
{
    const int nCount = pStack == nullptr ? 0 : sk_X509_num(pStack);
    if (nCount == 0)
    {
        return resS_OK;
    }
    CVector<CCertificate> vecPending;
    for (int n = 0; n < nCount; ++n)
    {
        vecPending.Append(CCertificate(sk_X509_value(pStack, n)));
    }

    // Looks for the top: a certificate that issued itself or whose issuer is not in the stack. If
    // each one finds another as its issuer, the certificates form a circle and there is no place
    // to start.
    for (unsigned u = vecPending.GetSize(); u-- > 0 && rvecOrdered.IsEmpty();)
    {
        const unsigned uIssuer = FindIssuerOf(vecPending, *vecPending[u]);
        if (uIssuer == u || uIssuer == vecPending.GetSize())
        {
            rvecOrdered.Append(*vecPending[u]);
            vecPending.Erase(u);
        }
    }
    if (rvecOrdered.IsEmpty())
    {
        return RefuseCrypto(g_stFrameworkPki, this, "CCertificateChainOpenSsl",
                            "OrderCertificateChain-Cannot reorder a circular certificate chain.",
                            resFE_INVALID_ARGUMENT);
    }
    while (!vecPending.IsEmpty())
    {
        const unsigned uNext = FindIssuedBy(vecPending, *rvecOrdered[0]);
        if (uNext == vecPending.GetSize())
        {
            return RefuseCrypto(g_stFrameworkPki, this, "CCertificateChainOpenSsl",
                                "OrderCertificateChain-A certificate chain cannot contain more than one root.",
                                resFE_INVALID_ARGUMENT);
        }
        // Inserted before it is erased, because the pointer refers to the element inside the
        // pending vector.
        rvecOrdered.Insert(0, 1, vecPending[uNext]);
        vecPending.Erase(uNext);
    }
    return resS_OK;
}

JxResult CCertificateChain::Set(const STACK_OF(X509) * pStack)
{
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    CVector<CCertificate> vecOrdered;
    JxResult res = Order(pStack, vecOrdered);
    if (JxSucceeded(res))
    {
        // Peers send certificates that do not belong: those are left out, and the last one decides the answer.
        for (const CCertificate& rCertificate : vecOrdered)
        {
            res = Extend(&rCertificate, true);
        }
    }
    return res;
}

JxResult CCertificateChain::Set(const STACK_OF(X509) * pStack, X509* pEndCertificate)
{
    if (pEndCertificate == nullptr)
    {
        return resS_OK;
    }
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    const CCertificate certificate(pEndCertificate);
    // The end certificate goes in first, so it becomes the lowest of an empty chain. If the stack
    // repeats it, Extend recognises it and adds nothing.
    const JxResult res = Extend(&certificate, true);
    return JxFailed(res) ? res : Set(pStack);
}

JxResult CCertificateChain::GetCertificates(CVector<CCertificate>* pvecCertificates) const
{
    if (pvecCertificates == nullptr)
    {
        return Refuse("GetCertificates-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    *pvecCertificates = m_vecCertificates;
    return resS_OK;
}

JxResult CCertificateChain::GetEndEntityCertificate(CCertificate* pCertificate) const
{
    if (pCertificate == nullptr)
    {
        return Refuse("GetEndEntityCertificate-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    if (m_vecCertificates.IsEmpty())
    {
        // The caller's certificate is not touched in this case.
        return resS_FALSE;
    }
    *pCertificate = *m_vecCertificates[0];
    return resS_OK;
}

// The caller must hold the mutex and pass an index inside the chain; neither is checked here. Only
// the two ends are ever removed, so the remaining certificates still link.
JxResult CCertificateChain::Remove(unsigned uIndex, CCertificate* pCertificate)
{
    if (pCertificate != nullptr)
    {
        *pCertificate = *m_vecCertificates[uIndex];
    }
    m_vecCertificates.Erase(uIndex);
    return resS_OK;
}

JxResult CCertificateChain::RemoveHighest(CCertificate* pCertificate)
{
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    return m_vecCertificates.IsEmpty() ? Refuse("RemoveHighest-Certificate chain is empty.", resFE_INVALID_STATE)
                                       : Remove(m_vecCertificates.GetSize() - 1, pCertificate);
}

JxResult CCertificateChain::RemoveLowest(CCertificate* pCertificate)
{
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    return m_vecCertificates.IsEmpty() ? Refuse("RemoveLowest-Certificate chain is empty.", resFE_INVALID_STATE)
                                       : Remove(0, pCertificate);
}

void CCertificateChain::EraseAll()
{
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    m_vecCertificates.EraseAll();
}

JxResult CCertificateChain::DisplayCertificateChain() const
{
    // Works on a copy, so the mutex is not held by this method while the certificates are
    // displayed.
    const CCertificateChain chain = *this;
    if (chain.m_vecCertificates.IsEmpty())
    {
        // An empty chain is reported but is no failure: the result passed on is resS_OK.
        return Refuse("DisplayCertificateChain-Certificate chain is empty.", resS_OK);
    }
    for (const CCertificate& rCertificate : chain.m_vecCertificates)
    {
        if (const JxResult res = rCertificate.DisplayCertificate(); JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

} // namespace JxTech
