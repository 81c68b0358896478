#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

class CEpAdmService;
class CEpServService;
class CMiptService;
class CPotsService;
class CSipEpService;
class IPotsCallCompletionCtrl;
class ISipEpCallCompletionCtrl;
class ITelIfService;

// "CP_ApaSip" as its services see it: the place where they find each other.
//
// For the component's thread. Asking for a service that this unit does not have fails an assertion and answers null.
class CApaSipComponentBase : public CVornComponent
{
public:
    CSipEpService* GetSipEpService() const { return JX_ASSERT(m_pSipEpService != nullptr) ? m_pSipEpService : nullptr; }
    CEpServService* GetEpServService() const
    {
        return JX_ASSERT(m_pEpServService != nullptr) ? m_pEpServService : nullptr;
    }
    CPotsService* GetPotsService() const { return JX_ASSERT(m_pPotsService != nullptr) ? m_pPotsService : nullptr; }
    ITelIfService* GetTelIfService() const { return JX_ASSERT(m_pTelIfService != nullptr) ? m_pTelIfService : nullptr; }
    CEpAdmService* GetEpAdmService() const { return JX_ASSERT(m_pEpAdmService != nullptr) ? m_pEpAdmService : nullptr; }
    CMiptService* GetMiptService() const { return JX_ASSERT(m_pMiptService != nullptr) ? m_pMiptService : nullptr; }

    // Two of the same services, for who does not link them. Null, and no assertion, without them.
    IPotsCallCompletionCtrl* GetPotsCallCompletionCtrl() const { return m_pPotsCallCompletionCtrl; }
    ISipEpCallCompletionCtrl* GetSipEpCallCompletionCtrl() const { return m_pSipEpCallCompletionCtrl; }

protected:
    CApaSipComponentBase() { Initialize("CP_ApaSip", 1401, 200023212); }
    ~CApaSipComponentBase() override = default;

    void OnComponentStopped() override
    {
        m_pPotsService = nullptr;
        m_pMiptService = nullptr;
        m_pEpServService = nullptr;
        m_pEpAdmService = nullptr;
        m_pSipEpService = nullptr;
        m_pTelIfService = nullptr;
        m_pPotsCallCompletionCtrl = nullptr;
        m_pSipEpCallCompletionCtrl = nullptr;
    }

    // Set by CreateServices, each before its service is initialized.
    CPotsService* m_pPotsService = nullptr; // Only with analog lines.
    CMiptService* m_pMiptService = nullptr;
    CEpServService* m_pEpServService = nullptr;
    CEpAdmService* m_pEpAdmService = nullptr;
    CSipEpService* m_pSipEpService = nullptr;
    ITelIfService* m_pTelIfService = nullptr;
    IPotsCallCompletionCtrl* m_pPotsCallCompletionCtrl = nullptr;
    ISipEpCallCompletionCtrl* m_pSipEpCallCompletionCtrl = nullptr;
};

} // namespace JxTech
