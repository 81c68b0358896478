/*
 * Keeps a set of TLS parameters behind one mutex and copies them in and out. The setters and
 * getters of single parameters go through the templates Set and Get, which hold the lock for that
 * one field, so another thread may change the context between two calls. Copying a context goes
 * through GetSettings instead, which takes the whole set under one lock.
 */
#include "Tls/CTlsContext.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

// Takes no lock, as no other thread can know the object yet.
CTlsContext::CTlsContext()
{
    m_stSettings.m_strCiphers = "ALL";
    m_stSettings.m_veceProtocolVersions.Append(eTLS_VERSION_SSLV3);
    m_stSettings.m_veceProtocolVersions.Append(eTLS_VERSION_TLSV1);
}

CTlsContext& CTlsContext::operator=(const CTlsContext& rFrom)
{
    // One lock at a time: two contexts may be copied crosswise.
    SSettings stSettings = rFrom.GetSettings();
    // The other lock is free again by now, so assigning a context to itself does not lock one
    // mutex twice.
    CMutexLock lock(m_mutex);
    m_stSettings = std::move(stSettings);
    return *this;
}

CTlsContext::SSettings CTlsContext::GetSettings() const
{
    CMutexLock lock(m_mutex);
    return m_stSettings;
}

// The member pointer picks the field, so one body serves fields of different types. A null pValue
// leaves the field as it was, and no result tells the caller.
template <typename T>
void CTlsContext::Set(T SSettings::*pSetting, const T* pValue)
{
    if (JX_ASSERT(pValue != nullptr))
    {
        CMutexLock lock(m_mutex);
        m_stSettings.*pSetting = *pValue;
    }
}

template <typename T>
void CTlsContext::Get(T SSettings::*pSetting, T* pValue) const
{
    if (JX_ASSERT(pValue != nullptr))
    {
        CMutexLock lock(m_mutex);
        *pValue = m_stSettings.*pSetting;
    }
}

void CTlsContext::SetCertificateChain(const CCertificateChain* p)
{
    Set(&SSettings::m_certificateChain, p);
}
void CTlsContext::GetCertificateChain(CCertificateChain* p) const
{
    Get(&SSettings::m_certificateChain, p);
}
void CTlsContext::GetCiphers(CString* p) const
{
    Get(&SSettings::m_strCiphers, p);
}
void CTlsContext::SetEphemeralDiffieHellman(const CDiffieHellman* p)
{
    Set(&SSettings::m_ephemeralDiffieHellman, p);
}
void CTlsContext::GetEphemeralDiffieHellman(CDiffieHellman* p) const
{
    Get(&SSettings::m_ephemeralDiffieHellman, p);
}
void CTlsContext::SetProtocolVersions(const CVector<ETlsVersion>* p)
{
    Set(&SSettings::m_veceProtocolVersions, p);
}
void CTlsContext::GetProtocolVersions(CVector<ETlsVersion>* p) const
{
    Get(&SSettings::m_veceProtocolVersions, p);
}
void CTlsContext::SetTrustedCertificates(const CVector<CCertificate>* p)
{
    Set(&SSettings::m_vecTrustedCertificates, p);
}
void CTlsContext::GetTrustedCertificates(CVector<CCertificate>* p) const
{
    Get(&SSettings::m_vecTrustedCertificates, p);
}
void CTlsContext::SetPeerAuthentication(bool b)
{
    Set(&SSettings::m_bAuthenticatePeer, &b);
}
void CTlsContext::GetPeerAuthentication(bool* p) const
{
    Get(&SSettings::m_bAuthenticatePeer, p);
}
void CTlsContext::EnableCompression(bool b)
{
    Set(&SSettings::m_bCompression, &b);
}

bool CTlsContext::IsCompressionEnabled() const
{
    bool bEnabled = false;
    Get(&SSettings::m_bCompression, &bEnabled);
    return bEnabled;
}

JxResult CTlsContext::SetCiphers(const CString& rstrCiphers)
{
    // "@SECLEVEL=0" would take the library's protection away.
    constexpr std::string_view ALLOWED = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789 !+,-:;";
    constexpr std::string_view STRENGTH = "@STRENGTH";

    // Hops between the characters outside ALLOWED; each must begin an "@STRENGTH". In
    // "ALL:@STRENGTH" the first is at 4, the word's 9 characters are dropped, and the empty rest
    // ends the loop. "ALL:@SECLEVEL=0" also stops at 4 but is refused, and the earlier list stays.
    for (std::string_view rest = rstrCiphers.View();;)
    {
        const size_t uOther = rest.find_first_not_of(ALLOWED);
        if (uOther == std::string_view::npos)
        {
            break;
        }
        rest.remove_prefix(uOther);
        if (!rest.starts_with(STRENGTH))
        {
            return resFE_INVALID_ARGUMENT;
        }
        rest.remove_prefix(STRENGTH.size());
    }
    Set(&SSettings::m_strCiphers, &rstrCiphers);
    return resS_OK;
}

} // namespace JxTech
