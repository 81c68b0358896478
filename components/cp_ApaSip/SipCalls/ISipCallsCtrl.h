#pragma once

#include "ECom/IEComUnknown.h"

namespace JxTech
{

class CCallDiscriminatorEvent;
class CSipPacket;
class CStorage;

// What the call table tells its gateway.
class ISipCallsMgr
{
public:
    // Once: after Terminate, when the last call has ended.
    virtual void EvTerminated() = 0;

protected:
    ~ISipCallsMgr() = default;
};

// The calls of one gateway. The object also answers ICallInterface and ISipContextSnapshot.
//
// Everything runs on the SIP core thread.
class ISipCallsCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipCallsCtrl"};
    static constexpr SEComGuid ms_clsid{"CSipCalls"};

    // The manager and the storage outlive the table and its calls.
    virtual void Initialize(ISipCallsMgr* pCallsMgr, IEComUnknown* pThread, CStorage* pStorage) = 0;
    // Until then there is room for no call.
    virtual void Start() = 0;

    // Takes an initial INVITE as a new call. Nothing has been sent when it answers resFE_SIPENGINE_NOT_HANDLED
    // (any other packet) or resFE_SIPENGINE_NO_CALL_CONTEXT (no room).
    virtual JxResult HandleSipPacket(const CSipPacket& rPacket) = 0;

    // Ends every call and takes no more.
    virtual void Terminate() = 0;

    // While it is false, calls towards SIP are refused.
    virtual void SetListeningOpen(bool bOpen) = 0;
    // While it is false, those that have another destination are.
    virtual void SetServerReachable(bool bReachable) = 0;

    // False when the call is not one of this table.
    virtual bool CallDiscriminatorEvent(uint32_t uCallId, const CCallDiscriminatorEvent& rEvent) = 0;

protected:
    ~ISipCallsCtrl() = default;
};

JxResult InitializeCSipCalls();
void FinalizeCSipCalls();

} // namespace JxTech
