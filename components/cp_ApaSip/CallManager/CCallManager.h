#pragma once

#include "CallManager/CAutoRouting.h"
#include "Csb/CVornWatchdog.h"
#include "ServicingThread/CallOnThread.h"

#include <functional>

namespace JxTech
{

// The hub of every call, on its thread "CallManager": finds a new call its destination, hunts on when that one fails,
// and relays the events between the two sides.
//
// There is one as long as somebody holds it: see CLSID_CCallManager. It holds the source peer of a call from the
// set-up to the release. The router and the permission are called with the call table locked, the interfaces and the
// observer without. What happens to calls stands in CCallManagerCalls.cpp.
class CCallManager final : private CCallOnThread,
                           public ICallManager,
                           public ICallInterface,
                           public CEComDelegatingUnknown
{
public:
    static JxResult InitializeCCallManager();
    static void FinalizeCCallManager(); // Everybody has let go of it by then.

    JX_ECOM_UNKNOWN

    void RegisterCallInterface(const CCallInterfaceId& rId, ICallInterface* pCallInterface) override;
    void UnregisterCallInterface(const CCallInterfaceId& rId) override;
    void RegisterCallRouter(ICallRouter* pRouter) override;
    void UnregisterCallRouter(ICallRouter* pRouter) override;
    void RegisterCallPermission(ICallPermission* pPermission) override;
    void UnregisterCallPermission(ICallPermission* pPermission) override;
    JxResult AddCallObserver(ICallObserver* pObserver) override;
    JxResult RemoveCallObserver(ICallObserver* pObserver) override;

    CCallTable* GetCallTable() override { return &m_callTable; }
    std::vector<CCallInterfaceId> GetInterfaceIds() override;
    unsigned GetNumberOfInterfaces() override;
    void GetInterfaceInfo(const CCallInterfaceId& rId, CString& rstrE164, CString& rstrUsername,
                          CString& rstrName) override;

    void SetInterfaceInfo(const CCallInterfaceId& rEpId, const CString& rstrE164, const CString& rstrUsername,
                          const CString& rstrName) override;
    void SetAutoRouteData(const CCallInterfaceId& rEpId, bool bAutoRoutable,
                          std::vector<CCallInterfaceId> vecGatewayIds, const CCallInterfaceId& rDstId) override;
    void SetAutoRoutingEnable(bool bEnable) override;
    void SetAutoRoutingCriteriaType(int nCriteriaType) override;
    void SetAutoRoutingConfig(SAutoRoutingConfig stConfig) override;
    void RefreshInterfacesInfo() override;

    void CallSetup(unsigned uCallId) override;
    void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) override;
    void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo) override;
    void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) override;
    void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) override;

private:
    // Every other timer is the hunt time-out of the destination with that call id.
    static constexpr unsigned uTIMER_WATCHDOG = CCall::uINVALID_ID;

    // One side of a call, and who is told what happens to it; null when nobody is.
    struct SSide
    {
        unsigned m_uCallId = CCall::uINVALID_ID;
        ICallInterface* m_pInterface = nullptr;
        unsigned m_uHuntTimeoutMs = 0;
    };
    using CSides = std::vector<SSide>;

    static JxResult Create(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject);

    explicit CCallManager(IEComUnknown* pOuterIEComUnknown);
    ~CCallManager() override;

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    unsigned NonDelegatingReleaseIfRef() override;
    void UninitializeInstance(bool* pbDeleteThis) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    // Any thread. Nothing runs once the end has begun; the registrations then fail.
    template <typename TCall>
    void Post(TCall call)
    {
        if (JX_ASSERT(!IsReleasing()))
        {
            PostToThread(std::move(call));
        }
    }
    // They make the change on the thread, and answer whether it could be made.
    bool Register(const std::function<bool()>& change);
    bool Unregister(const std::function<bool()>& change);

    void CallSetupA(unsigned uCallId);
    void CallProgressA(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo);
    void CallConnectA(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo);
    void CallMessageA(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo);
    void OnHuntTimeout(unsigned uCallId);
    void ProcessRelease(unsigned uCallId, unsigned uCause, bool bTimeout, std::unique_ptr<ICallReleaseInfo> pInfo);

    // The caller holds the lock of the call table. Numbers are causes: uCAUSE_NONE when the call can go on.
    unsigned FindDestination(CCall& rCall);
    unsigned AdmitRingGroup(CCall& rCall);
    unsigned Admit(CCall& rCall, unsigned uDstIndex);
    void TellMissing(const CCall& rCall, unsigned uDstIndex) const;
    bool Hunt(CCall& rCall, unsigned uCause); // False: no other destination takes the call.
    bool ForwardToPhone(CCall& rCall, std::unique_ptr<ICallReleaseInfo>& rpInfo);
    // Afterwards the destinations stay as they are: the call goes with the last reference on the current one, and would
    // stay for ever if that one were taken out.
    static bool IsUp(const CCall& rCall) { return rCall.IsUp(); }
    static bool IsCallerWaiting(const CCall& rCall) { return IsUp(rCall) && !rCall.m_bHungUp; }
    SSide GetSide(const CCallPeer* pPeer) const;
    CSides GetCalledSides(const CCall& rCall) const; // The current destination, with the rest of its ring group.

    SSide FindSide(unsigned uCallId);
    SSide FindOtherSide(unsigned uCallId);
    void SendCallSetup(const SSide& rstSide);
    void SendCallRelease(const SSide& rstSide, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo = nullptr);
    void Refuse(const char* pszEvent, unsigned uCallId, unsigned uCause,
                std::unique_ptr<ICallReleaseInfo> pInfo = nullptr);
    void StopHuntTimer(unsigned uCallId);
    void Observe(void (ICallObserver::*pfnEvent)(unsigned), unsigned uCallId);

    static inline CMutex ms_mutex; // For the instance, and the count that decides its end.
    static inline CCallManager* ms_pInstance = nullptr;

    const CCallInterfaceId m_ownId{"CM", CCallInterfaceId::nINT_TYPE_CM};
    CCallTable m_callTable;
    ICallRouter* m_pCallRouter = nullptr;
    ICallPermission* m_pPermission = nullptr;
    ICallObserver* m_pObserver = nullptr;
    CAutoRouting m_autoRouting{m_pCallRouter};
    CVornWatchdog::STimerInfo* m_pWatchdogHandle = nullptr;

    CMutex m_mutexInterfaces; // For changes of the map, and for who reads it from another thread.
    std::map<CCallInterfaceId, ICallInterface*> m_mapInterface;
};

} // namespace JxTech
