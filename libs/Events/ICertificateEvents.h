#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by C8021XClientMgr, CCwmpService, CSipEpService.
class ICertificateEvents : public IVornEvents
{
public:
    enum ECertificateType : uint32_t
    {
        eHOST_CERTIFICATE = 0, // With its private key.
        eOTHER_CERTIFICATE = 1
    };

    // Stored, or used for other purposes than before.
    virtual void EvCertificateChangedA(const CString& rstrName, ECertificateType eType) {}
    virtual void EvCertificateDeletedA(const CString& rstrName, ECertificateType eType) {}
};

class CCertificateEventDispatcher final : public CVornEventDispatcher<ICertificateEvents>
{
public:
    void EvCertificateChangedA(const CString& rstrName, ECertificateType eType) override
    {
        Raise(&ICertificateEvents::EvCertificateChangedA, rstrName, eType);
    }
    void EvCertificateDeletedA(const CString& rstrName, ECertificateType eType) override
    {
        Raise(&ICertificateEvents::EvCertificateDeletedA, rstrName, eType);
    }
};

} // namespace JxTech
