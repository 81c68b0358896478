#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// Hears from the 802.1X clients, each of which calls it on a thread of its own.
class I8021XClientMgr
{
public:
    enum EResult : uint32_t
    {
        eRESULT_NONE = 0,
        eRESULT_SUCCESS = 1,
        eRESULT_FAILURE = 2,
        eRESULT_NOT_POSSIBLE = 3
    };
    enum EReason : uint32_t
    {
        eEAPTLS_NONE = 0,
        eEAPTLS_CERTIFICATE_ERROR = 1,
        eEAPTLS_SERVER_UNREACHABLE = 2,
        eEAPTLS_NO_AUTHENTICATOR = 3
    };

    virtual void EvClientStarted(const CString& rstrLink) = 0;
    virtual void EvClientStopped(const CString& rstrLink) = 0;
    virtual void EvClientRestartNeeded(const CString& rstrLink) = 0; // It has failed to start, or has died.
    virtual void EvAuthenticationResult(const CString& rstrLink, EResult eResult, EReason eReason) = 0;

protected:
    ~I8021XClientMgr() = default;
};

// Authenticates the unit to the switch of one link, by EAP-TLS. Once it is deleted its manager hears nothing more.
class I8021XClientCtrl
{
public:
    virtual ~I8021XClientCtrl() = default;

    // The client's file holds its private key too. A client that has stopped may be started again.
    virtual void StartA(I8021XClientMgr* pMgr, const CString& rstrLink, const CString& rstrIdentity,
                        const CString& rstrAuthoritiesPath, const CString& rstrCertificatePath) = 0;
    virtual void StopA() = 0;
};

} // namespace JxTech
