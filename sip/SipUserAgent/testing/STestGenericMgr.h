/*
 * Lets a test send and receive requests through the generic service of a context and check the
 * outcome as text. Attach comes first, as it fetches the service and makes this object its
 * manager; Send needs that service. Events go through Told into the log of the bed and then to the
 * hook of the test.
 */
#pragma once

#include "SipUserAgent/ISipGenericSvc.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

// Sends requests of any method, and writes down what comes back as "EVENT:CODE ".
struct STestGenericMgr : ISipGenericMgr
{
    explicit STestGenericMgr(SUserAgentBed& rBed) : rBed(rBed) {}

    void Attach(ISipContext* pContext)
    {
        svc = rBed.Get<ISipGenericSvc>(pContext);
        EXPECT_EQ(resS_OK, svc->SetManager(this));
    }
    void Detach()
    {
        svc.Reset();
        serverControl.Reset();
    }
    // Runs the bed before it returns, so that what the request sets off there is already in the
    // log. The transaction is not kept.
    JxResult Send(const char* pszMethod, std::unique_ptr<CHeaderList> pHeaders = nullptr,
                  std::unique_ptr<CSipMessageBody> pBody = nullptr)
    {
        CEComPtr<ISipClientTransaction> transaction;
        const JxResult res = svc->SendRequest(pszMethod, nullptr, std::move(pHeaders), std::move(pBody), transaction);
        rBed.Run();
        return res;
    }

    void EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest) override
    {
        // Kept beyond the event, so that the test can answer the request later.
        serverControl = CEComPtr<ISipServerEventControl>::Share(&rControl);
        Told(std::string("request:") + rRequest.GetRequestLine()->GetMethodToken().CStr() + ' ');
    }
    void EvProgress(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override
    {
        Told("progress:", rControl, rResponse);
    }
    void EvSuccess(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override
    {
        Told("success:", rControl, rResponse);
    }
    void EvFailure(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override
    {
        Told("failure:", rControl, rResponse);
    }

    SUserAgentBed& rBed;
    CEComPtr<ISipGenericSvc> svc;
    CEComPtr<ISipServerEventControl> serverControl; // Of the last request.
    std::function<void(const std::string& event)> onEvent;

private:
    void Told(const std::string& event)
    {
        // The log comes before the hook, so that whatever the hook causes stands after its cause.
        rBed.log << event;
        if (onEvent)
        {
            onEvent(event);
        }
    }
    // Writes for instance "failure:486 ". The client events are cleared last, when the hook has
    // already run.
    void Told(const char* pszEvent, ISipClientEventControl& rControl, const CSipPacket& rResponse)
    {
        Told(pszEvent + std::to_string(rResponse.GetStatusLine()->GetCode()) + ' ');
        rControl.ClearClientEvents();
    }
};

} // namespace JxTech
