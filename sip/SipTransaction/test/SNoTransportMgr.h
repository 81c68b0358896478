/*
 * Gives each listed transport method an empty or failing body, so that a test double overrides
 * just the ones it watches. STransactionBed, for one, replaces SendA and ReinjectPacketA and
 * leaves the rest.
 */
#pragma once

#include "SipTransport/ISipTransportMgr.h"

namespace JxTech
{

// A transport that does nothing, for those who need one part of it.
struct SNoTransportMgr : ISipTransportMgr
{
    JxResult Initialize() override { return resS_OK; }
    void AddObserverA(ISipTransportObserver*, unsigned) override {}
    void RemoveObserverA(ISipTransportObserver*) override {}
    void ConnectA(const CSocketAddr&, const CSocketAddr&, ESipTransport, const CString&, ISipTransportUser*, void*,
                  unsigned) override
    {
    }
    void DisconnectA(const CSocketAddr&, const CSocketAddr&, ESipTransport, ISipTransportUser*, void*,
                     unsigned) override
    {
    }
    // The address to fill in is left untouched, so the call must fail rather than let the caller
    // use it.
    JxResult GetLocalPortS(CSocketAddr&, const CSocketAddr&, ESipTransport, unsigned) override { return resFE_FAIL; }
    JxResult ListenA(ESipTransport, const CSocketAddr&, ISipTransportUser*, void*) override { return resFE_FAIL; }
    void StopListeningA(ESipTransport, const CSocketAddr&, ISipTransportUser*, void*) override {}
    // The user gets no EvCommandResult from here; a test whose code waits for the result of a send
    // must override this.
    void SendA(const CSipPacket&, ISipTransportUser*, void*) override {}
    void ShutdownA(ISipTransportUser*, void*) override {}
    void ReinjectPacketA(const CSipPacket&) override {}
    void AddListenAddressA(const CString&, uint16_t, const CVector<CString>*) override {}
    void RemoveListenAddressA(const CString&, uint16_t, const CVector<CString>*) override {}
};

} // namespace JxTech
