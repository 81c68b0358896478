/*
 * Declares the service that owns the analog lines, their relays and their common thread.
 * StartServiceA builds these and StopLines clears them, with the line thread as the sign that they
 * exist. The lines, "EpAdm" and the MWI control call back through the interfaces the class
 * implements, and those for the lines and "EpAdm" are inherited privately. Two members live by
 * other rules: the status map survives a stop, and the supplier lasts from OnServiceStarting to
 * OnServiceStopped.
 */
#pragma once

#include "ApaSip/CHardwareInfo.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "Interfaces/EndpointAdministration.h"
#include "Interfaces/FxsBypass.h"
#include "Interfaces/IFxoInterface.h"
#include "Interfaces/IFxsInterface.h"
#include "Interfaces/IMwiCtrl.h"
#include "Services/CVornService.h"

#include <map>

namespace JxTech
{

class CPotsCallServices;
class CPotsProvisionSupplier;

// "Pots": gives each analog line its call control, all on the thread "FxsInterface", and stands between them and the
// other services. What a line reports, and what is meant for one, is posted to this service's thread and passed on.
class CPotsService final : public CVornService,
                           public IPotsCallCompletionCtrl,
                           public IMwiObserver,
                           private IFxsInterfaceMgr,
                           private IFxoInterfaceMgr,
                           private IEpAdmObserver,
                           private IEpAdmController
{
public:
    static constexpr char szTEXT_KEY[] = "Pots";
    static constexpr uint16_t uNUM_KEY = 1800;

    // As the line has last reported; the link also before a restart of the service.
    struct SLineStatus
    {
        // Also the answer for a line that has not reported, and set again at each stop.
        ELineState m_eState = eLINE_DOWN;
        ELineStatus m_eLink = eLINK_UNKNOWN; // Of a network line.
    };

    CPotsService();
    JxResult Initialize(CApaSipComponentBase* pComponent);

    // Returns a copy and takes no lock, so it belongs on the service's thread, where the posted
    // reports write the map.
    SLineStatus GetLineStatus(const CString& rstrLine) const;

    void ExecuteCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                                const CCallProperties& rDestination) override;
    void PollCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                             const CCallProperties& rDestination) override;
    void CancelCallCompletionA(unsigned uId, const CCallInterfaceId& rSource) override;

    // Posts its work, so the caller need not be on the service's thread.
    void EvMwiStateChanged(const CString& rstrEndpoint, IMwiCtrl::EState eState,
                           IMwiCtrl::EActivation eActivation) override;

private:
    // Runs once, between the end of the lines and FinishStop, when a relay still waits for a free
    // line.
    static constexpr unsigned uTIMER_LINES_RELEASED = 0;

    template <typename TInterface>
    using CByName = std::map<CString, CEComPtr<TInterface>>;

    // Private, so outside code cannot delete the service or put it on the stack.
    ~CPotsService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void ServiceNotificationA(const CCallInterfaceId& rId, ENotification eNotification, unsigned uFirst,
                              unsigned uSecond, const CCallProperties* pDestination) override;
    void PowerProtectionEventA(const CCallInterfaceId& rId, ENotification eNotification, int nValue) override;
    void ActivateForwardA(const CCallInterfaceId& rId, IEpServProvision::EForwardType eType,
                          const CCallProperties& rTarget) override;
    void DeactivateForwardA(const CCallInterfaceId& rId, IEpServProvision::EForwardType eType) override;
    void AddCallCompletionA(const SCallToComplete& rstCall, ECallCompletionKind eKind) override;
    void CallCompletionResultA(const CCallInterfaceId& rId, unsigned uCallCompletionId,
                               ECallCompletionEnd eResult) override;
    void RemoveCallCompletionsA(const CCallInterfaceId& rId, ECallCompletionEnd eResult) override;
    void PollCallCompletionResultA(const CCallInterfaceId& rId, unsigned uCallCompletionId,
                                   EPollCallCompletionResult eResult) override;
    void SetLineStateA(const CCallInterfaceId& rId, ELineState eState) override;
    void SetLinkStatusA(const CCallInterfaceId& rId, ELineStatus eStatus) override;

    void EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool bForce) override;
    void ActivateEndpoint(const CString& rstrEndpoint, bool bActivate) override;

    // The thread is the first thing made at a start, and StopLines resets it after the lines, the
    // relays and the player, so its pointer serves as the flag.
    bool IsRunning() const { return m_pLineThread != nullptr; }
    void StartTelephone(const CHardwareInfo::SLine& rstLine);
    void StartNetworkLine(const CHardwareInfo::SLine& rstLine);
    SAnalogLine Describe(const CHardwareInfo::SLine& rstLine, int nType);
    // The map keeps the reference; the result is borrowed, and null when the relay could not be
    // created.
    IFxsBypassConfig* GetOrCreateBypassConfig(const CString& rstrDevice);
    void ActivateLine(const CString& rstrLine, IAnalogInterface& rInterface);
    template <typename TInterface>
    void TerminateLines(CByName<TInterface>& rmapLines);
    void StopLines();
    void FinishStop();

    CEComPtr<IEComUnknown> GetLineThread() const;
    IFxsInterface* FindTelephone(const CString& rstrLine) const; // Null when there is none.
    // Looks among the network lines, then the telephones; null when neither has the name.
    IAnalogInterface* FindLine(const CString& rstrLine) const;
    void AnnounceA(const CCallInterfaceId& rId, ENotification eNotification, const CString& rstrFirst,
                   unsigned uSecond);
    template <typename TCall>
    void PostToEpServ(TCall call);

    // Set by Initialize, which has to come before a start.
    CApaSipComponentBase* m_pComponent = nullptr;
    std::unique_ptr<CPotsProvisionSupplier> m_pSupplier;
    // Names stay in it over a stop, where just the state is reset.
    std::map<CString, SLineStatus> m_mapStatus;

    // From the start to the stop.
    std::unique_ptr<CVornThread> m_pLineThread;
    std::unique_ptr<CPotsCallServices> m_pCallServices;
    // Holds one reference, which StopLines releases.
    CHexAndDigitPlayer* m_pPlayer = nullptr;
    CByName<IFxsBypassConfig> m_mapRelays; // By device: a telephone and a network line share one.
    CByName<IFxsInterface> m_mapTelephones;
    CByName<IFxoInterface> m_mapNetworkLines;
};

} // namespace JxTech
