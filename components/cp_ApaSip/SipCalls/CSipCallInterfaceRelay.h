#pragma once

#include "CallManager/ICallInterface.h"
#include "ECom/CEComPtr.h"
#include "ServicingThread/CallOnThread.h"
#include "SipBase/CStorage.h"

#include <map>
#include <set>

namespace JxTech
{

// Where the calls of a gateway cross between the call manager's thread and the SIP core's: every event, in either
// direction, is posted and then delivered from the core thread.
//
// It also keeps a call that the network has refused for want of a registration, has the registrations refreshed, and
// places the call once more.
//
// A type names the side that calls: CCallInterfaceId::nINT_TYPE_CM or nINT_TYPE_SIP. Its owner ends it by Release().
class CSipCallInterfaceRelay final : public CCallOnThread, private IRegistrationObserver
{
public:
    // The gateway answers IRegistrandCtrl.
    void Initialize(IEComUnknown* pGateway, IEComUnknown* pThread, CStorage* pStorage);
    // Releases the calls that it keeps. Events still pass.
    void Terminate();

    // Takes a reference of its own.
    void SetDestinationCallInterface(int nType, ICallInterface* pDestination);
    // The stub is what that side calls, from any thread; the other is where its events arrive.
    ICallInterface* GetCallInterface(int nType, bool bStub);

private:
    class CSipCallInterfaceStub final : public ICallInterface
    {
    public:
        explicit CSipCallInterfaceStub(CSipCallInterfaceRelay& rRelay) : m_rRelay(rRelay) {}

        void CallSetup(unsigned uCallId) override;
        void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) override;
        void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo) override;
        void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) override;
        void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) override;

        CEComPtr<ICallInterface> m_pDestination;

    private:
        template <typename TDeliver>
        void Post(TDeliver deliver);

        CSipCallInterfaceRelay& m_rRelay;
    };

    CSipCallInterfaceStub& GetStub(int nType);
    void ReleasionFirstStep() override;

    // Both answer whether the release has been dealt with.
    bool OnReleaseByLine(unsigned uCallId);
    bool OnReleaseBySip(unsigned uCallId, const ICallReleaseInfo* pInfo);

    std::set<CString> ChooseRegistrations(unsigned uCallId) const;
    void EvRegistrationStatus(const CCallInterfaceId& rGateway, const CString& rstrId, ERegStatus eStatus,
                              const CFqdn& rRegistrar, const CString& rstrUser,
                              const CString& rstrDisplayName) override;
    void ReInitiateCall(unsigned uCallId);
    void ReleaseHeldCall(unsigned uCallId);

    IEComUnknown* m_pGateway = nullptr;
    CStorage* m_pStorage = nullptr;
    CSipCallInterfaceStub m_stubCm{*this};
    CSipCallInterfaceStub m_stubSip{*this};
    bool m_bRefreshEndpointRegistration = false;
    bool m_bRefreshUnitRegistrations = false;
    std::map<unsigned, std::set<CString>> m_mapCallRegistrations; // What each held call still waits for.
    std::set<unsigned> m_setReInitiatedCalls;                     // They are not held a second time.
};

} // namespace JxTech
