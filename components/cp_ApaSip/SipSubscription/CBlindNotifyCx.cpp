#include "SipSubscription/CBlindNotifyCx.h"

#include "SipConversions/CSipEngineHelper.h"

namespace JxTech
{

namespace
{

enum class EEvent
{
    eOTHER,
    eMESSAGE_SUMMARY,
    eCHECK_SYNC,
    eREBOOT
};

EEvent GetEvent(const CSipPacket& rNotify)
{
    constexpr std::pair<const char*, EEvent> aEVENTS[] = {
        {"simple-message-summary", EEvent::eMESSAGE_SUMMARY},
        {"message-summary", EEvent::eMESSAGE_SUMMARY},
        {"check-sync", EEvent::eCHECK_SYNC},
        {"reboot", EEvent::eREBOOT},
    };
    const CSipHeader* const pEvent = rNotify.GetHeaderList().Get(eHDR_EVENT);
    for (const auto& [pszName, eEvent] : aEVENTS)
    {
        if (pEvent != nullptr && pEvent->GetValue() == pszName)
        {
            return eEvent;
        }
    }
    return EEvent::eOTHER;
}

} // namespace

JxResult CBlindNotifyCx::InitializeCBlindNotifyCx()
{
    return RegisterECom(CLSID_CBlindNotifyCx, &CreateEComObject<CBlindNotifyCx>);
}

void CBlindNotifyCx::FinalizeCBlindNotifyCx()
{
    UnregisterECom(CLSID_CBlindNotifyCx);
}

CBlindNotifyCx::~CBlindNotifyCx()
{
    if (!m_vecpContext.empty())
    {
        ReleaseContext(0);
    }
}

JxResult CBlindNotifyCx::Initialize(CStorage* pStorage)
{
    CSipCx::Initialize(pStorage);
    unsigned uIndex = 0;
    return CreateBasicContext(uIndex, eATTACH_SERVER_LOCATION);
}

JxResult CBlindNotifyCx::HandlePacket(const CSipPacket& rRequest)
{
    if (m_vecpContext.empty())
    {
        SipGatewayTrace(*m_pStorage, eTRACE_ERROR,
                        "BlindNotify - Cannot handle the packet because no SIP context exists.");
        return resFE_SIPENGINE_NO_CALL_CONTEXT;
    }
    if (!rRequest.IsRequest(eSIP_METHOD_NOTIFY))
    {
        SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "BlindNotify - Packet is not a NOTIFY. Ignore it.");
        return resFE_SIPENGINE_NOTIFY_NOT_HANDLED;
    }
    const EEvent eEvent = GetEvent(rRequest);
    if (eEvent == EEvent::eOTHER)
    {
        return resFE_SIPENGINE_NOTIFY_NOT_HANDLED;
    }

    SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "BlindNotify - Receive NOTIFY.");
    if ((eEvent == EEvent::eCHECK_SYNC && !m_pStorage->IsEventHandlingCheckSyncSupported()) ||
        (eEvent == EEvent::eREBOOT && !m_pStorage->IsEventHandlingRebootSupported()))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "Event Handling '%s' is not supported. Ignore it.",
                            eEvent == EEvent::eREBOOT ? "reboot" : "CheckSync");
        return resFE_SIPENGINE_NOTIFY_NOT_HANDLED;
    }

    const JxResult res = m_vecpContext[0]->ReceivePacket(rRequest);
    if (JxFailed(res))
    {
        SipGatewayTrace(*m_pStorage, eTRACE_DEBUG,
                        "BlindNotify - Could not handle the packet with the context 0x%08zX.",
                        ToNumber(m_vecpContext[0].Get()));
    }
    return res;
}

void CBlindNotifyCx::EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest)
{
    const bool bValid = !RefuseExtensions(rControl, rRequest) && Answer(rControl, rRequest);
    m_pStorage->GetBlindNotifyObserver()->EvInvalidBlindNotify(bValid);
}

bool CBlindNotifyCx::Answer(ISipServerEventControl& rControl, const CSipPacket& rNotify)
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "pHeader->GetEvent()=%s",
                        rNotify.GetHeaderList().Get(eHDR_EVENT)->GetValue().CStr());
    const EEvent eEvent = GetEvent(rNotify);
    if (eEvent == EEvent::eMESSAGE_SUMMARY)
    {
        const auto stVerdict = CSipEngineHelper::InterpretMwiNotify(rNotify, *m_pStorage, std::nullopt)
                                   .value_or(CSipEngineHelper::SMwiVerdict{489, "Bad Event"});
        rControl.SendResponse(stVerdict.m_uStatusCode, stVerdict.m_pszReason, nullptr, nullptr);
        return stVerdict.IsAccepted();
    }

    rControl.SendResponse(200, "OK", nullptr, nullptr);
    m_pStorage->GetSipGatewayObserver()->EvEventHandlingReceived(m_pStorage->GetCallInterfaceId(),
                                                                 eEvent == EEvent::eCHECK_SYNC);
    return true;
}

unsigned CBlindNotifyCx::TraceContexts()
{
    return TraceOnlyContext("BlindNotify");
}

} // namespace JxTech
