#pragma once

#include "Crypto/CCrypto.h"

#include <openssl/types.h>
#include <utility>

namespace JxTech
{

void AddOpenSslRef(EVP_PKEY* p);
void AddOpenSslRef(X509* p);
void ReleaseOpenSslRef(EVP_PKEY* p);
void ReleaseOpenSslRef(X509* p);

// One counted reference on an object of the crypto library that nobody changes any more; null is allowed.
//
// One thread may copy it while another assigns it: who works on a shared one takes a copy first.
template <typename T>
class COpenSslRef
{
public:
    COpenSslRef() = default;
    COpenSslRef(const COpenSslRef& rFrom)
    {
        CMutexLock lock(CCrypto::Instance()->GetMutex());
        m_p = AddTo(rFrom.m_p);
    }
    COpenSslRef(COpenSslRef&& rFrom) noexcept : m_p(std::exchange(rFrom.m_p, nullptr)) {}
    ~COpenSslRef()
    {
        if (m_p != nullptr)
        {
            ReleaseOpenSslRef(m_p);
        }
    }
    COpenSslRef& operator=(COpenSslRef from) noexcept
    {
        CMutexLock lock(CCrypto::Instance()->GetMutex());
        std::swap(m_p, from.m_p);
        return *this;
    }

    // Takes over a reference that the caller holds.
    static COpenSslRef Attach(T* p)
    {
        COpenSslRef owned;
        owned.m_p = p;
        return owned;
    }
    // Adds a reference of its own.
    static COpenSslRef Share(T* p) { return Attach(AddTo(p)); }

    T* Get() const { return m_p; }
    explicit operator bool() const { return m_p != nullptr; }

private:
    static T* AddTo(T* p)
    {
        if (p != nullptr)
        {
            AddOpenSslRef(p);
        }
        return p;
    }

    T* m_p = nullptr;
};

using CKeyRef = COpenSslRef<EVP_PKEY>;
using CX509Ref = COpenSslRef<X509>;

} // namespace JxTech
