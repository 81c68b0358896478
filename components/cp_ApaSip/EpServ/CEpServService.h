/*
 * Declares the service that hands out the provision of telephony services and owns the list of
 * call completions. It acts as manager towards the SIP monitor and as owner towards the list, both
 * by private inheritance, so that only its own code can pass itself on in these roles.
 */
#pragma once

#include "EpServ/CCallCompletionList.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "Interfaces/ICallServicesProvision.h"
#include "Services/CVornService.h"

namespace JxTech
{

class CEpServProvisionSupplier;

// "EpServ": the telephony services that the lines offer their users, and the running of call completion.
class CEpServService final : public CVornService, private ISipEpCallCompletionMgr, private CCallCompletionList::IOwner
{
public:
    static constexpr char szTEXT_KEY[] = "EpServ";
    static constexpr uint16_t uNUM_KEY = 1700;

    CEpServService();
    JxResult Initialize(CApaSipComponentBase* pComponent);

    // These two last from the start to the stop; null otherwise.
    IEpServProvision* GetEpServProvision() override;
    ICallServicesProvision* GetCallServicesProvision();

    // Unlike the two pointers above, this reference is good for the whole life of the service.
    IEpServCallCompletionCtrl& GetCallCompletionCtrl() { return m_callCompletions; }

private:
    static constexpr unsigned uTIMER_CALL_COMPLETION = 0;

    // Defined in the source file, where CEpServProvisionSupplier is complete, as the unique_ptr
    // needs.
    ~CEpServService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void OnRelatedServiceStart(uint16_t uService) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void EvCallCompletionStatusA(unsigned uId, ECallCompletionEvent eEvent) override;

    ISipEpCallCompletionCtrl* GetMonitor() override;
    IPotsCallCompletionCtrl* GetTelephones() override;
    void Announce(const SVornMsgInfo& rstMessage, const char* pszLine, const CString& rstrTarget) override;
    void RequestTick() override;

    // Null until Initialize.
    CApaSipComponentBase* m_pComponent = nullptr;
    CCallCompletionList m_callCompletions{*this};
    // Declared after the list it is given by reference, so it is destroyed first.
    std::unique_ptr<CEpServProvisionSupplier> m_pSupplier;
};

} // namespace JxTech
