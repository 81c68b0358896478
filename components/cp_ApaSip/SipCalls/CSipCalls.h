#pragma once

#include "SipCalls/CCallCx.h"
#include "SipCalls/ISipCallsCtrl.h"

#include <map>

namespace JxTech
{

// The calls of one gateway by their call ids: it makes one for each INVITE and for each setup of the call manager, and
// hands them the call manager's events. See ISipCallsCtrl.
class CSipCalls final : public CSipModule<ISipCallsCtrl, ICallInterface, ISipContextSnapshot>, private ICallCxMgr
{
public:
    // A channel may have a call, one that waits, one on hold and one that a transfer makes.
    static constexpr unsigned uCALLS_PER_CHANNEL = 4;

    using CSipModule::CSipModule;

    void Initialize(ISipCallsMgr* pCallsMgr, IEComUnknown* pThread, CStorage* pStorage) override;
    void Start() override;
    JxResult HandleSipPacket(const CSipPacket& rPacket) override;
    void Terminate() override;
    void SetListeningOpen(bool bOpen) override { m_bListeningOpen = bOpen; }
    void SetServerReachable(bool bReachable) override { m_bServerReachable = bReachable; }
    bool CallDiscriminatorEvent(uint32_t uCallId, const CCallDiscriminatorEvent& rEvent) override;

    void CallSetup(unsigned uCallId) override;
    void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) override;
    void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo) override;
    void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) override;
    void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) override;

    unsigned TraceContexts() override;

private:
    // What the call manager's table said of a call.
    struct SCall
    {
        // That of the one side, or else of the other.
        static unsigned GetEither(const CCallProperties& rFirst, const CCallProperties& rSecond, unsigned uType);
        unsigned GetOfCaller(unsigned uType) const { return GetEither(m_source, m_destination, uType); }
        unsigned GetOfCalled(unsigned uType) const { return GetEither(m_destination, m_source, uType); }

        CCallProperties m_source;
        CCallProperties m_destination;
        int m_nSourceType = CCallInterfaceId::nINT_TYPE_NONE;
        bool m_bRingGroup = false;
        unsigned m_uLineOfGroup = 0; // Of its first member that has one.
    };

    ~CSipCalls() override;

    void RemoveCallCx(unsigned uCallId) override;
    bool SwapCallCx(unsigned uCallIdA, unsigned uCallIdB) override;
    CEComPtr<CCallCx> FindCallCx(unsigned uCallId) const override;
    CEComPtr<CCallCx> FindCallCx(ISipContext& rDialog) const override;
    CEComPtr<CCallCx> FindOtherEnd(const CCallCx& rCall) const override;

    CEComPtr<CCallCx> CreateCallCx(unsigned uCallId, const CString& rstrSource = {});
    std::optional<SCall> ReadCall(unsigned uCallId) const;
    CEComPtr<CCallCx> FindForEvent(unsigned uCallId, const char* pszEvent, SCall& rstCall) const;
    bool HasOtherWay(unsigned uCallId) const;
    void PlaceCall(unsigned uCallId, const SCall& rstCall);
    void RefuseCall(unsigned uCallId, unsigned uCause) const;
    void Disconnect(CCallCx& rCall, const CCallMessageInfoDisconnect& rDisconnect, bool bEarlyDisconnect) const;
    void ReportWhenEmpty();
    void AbandonCalls();

    static inline std::vector<const CSipCalls*> ms_vecpTables; // Of all gateways, which share the core thread.

    ISipCallsMgr* m_pCallsMgr = nullptr; // Null once it has heard of the end.
    CStorage* m_pStorage = nullptr;
    bool m_bTerminating = false;
    bool m_bListeningOpen = false;
    bool m_bServerReachable = true;
    size_t m_uMaxCalls = 0;
    std::map<unsigned, CEComPtr<CCallCx>> m_mapCallCx;
    std::map<unsigned, CString> m_mapUntaken; // The INVITEs that no line has taken yet, with the address of each.
    CCoreTimer m_lastAnswers{[this] { AbandonCalls(); }};
};

} // namespace JxTech
