#include "SipEp/CSipEpReports.h"

#include "ApaSip/CHardwareInfo.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Services/IAaaCtrl.h"
#include "Services/IPcmCtrl.h"
#include "SipEp/CCallCompletionMonitor.h"
#include "SipEp/CSipEpStatusTables.h"

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stOCSP_STATUS{"TlsConnectionOcspStatus", 265, eSEV_INFO};
constexpr SVornMsgInfo ms_stOCSP_UNREACHABLE{"TlsConnectionOcspResponderUnreachable", 266, eSEV_WARNING};
constexpr SVornMsgInfo ms_stOCSP_INVALID_RESPONSE{"TlsConnectionOcspInvalidResponse", 267, eSEV_WARNING};
constexpr SVornMsgInfo ms_stOCSP_INVALID_URL{"TlsConnectionOcspInvalidUrl", 268, eSEV_WARNING};
constexpr SVornMsgInfo ms_stKEEP_ALIVE_WRONG_IP_VERSION{"KeepAliveDestinationWrongIpVersion", 315, eSEV_ERROR};
constexpr SVornMsgInfo ms_stKEEP_ALIVE_EMPTY{"KeepAliveDestinationEmpty", 325, eSEV_ERROR};
constexpr SVornMsgInfo ms_stINVALID_BLIND_NOTIFY{"InvalidBlindNotifyReceived", 340, eSEV_WARNING};
constexpr SVornMsgInfo ms_stINVALID_MWI_NOTIFY{"InvalidMwiNotifyReceived", 350, eSEV_WARNING};
constexpr SVornMsgInfo ms_stCHECK_SYNC_RECEIVED{"EventHandlingCheckSyncReceived", 430, eSEV_INFO};
constexpr SVornMsgInfo ms_stREBOOT_RECEIVED{"EventHandlingRebootReceived", 440, eSEV_INFO};

// By the status, up to an unreachable responder.
constexpr uint16_t ms_auOCSP_STATUS_TEXTS[] = {50090, 50080, 50100, 50110};

enum EArguments
{
    eNONE,
    eLINE,
    eCALL_PARTIES,
    eCALL_PARTIES_LINE,
    eCALL_LINE,
    eCALL_LINE_HOST,
    eCALL_LINE_PROTOCOLS
};

struct SCallMessage
{
    SVornMsgInfo m_stMessage;
    EArguments m_eArguments;
    const CVornConfigurable* CSipEpReports::SServices::*m_ppService = &CSipEpReports::SServices::m_pSipEp;
};

constexpr auto pMIPT = &CSipEpReports::SServices::m_pMipt;

// By the event.
constexpr SCallMessage ms_astCALL_MESSAGES[] = {
    {{"NewOutgoingCall", 100, eSEV_DEBUG}, eCALL_PARTIES_LINE},
    {{"NewIncomingCall", 110, eSEV_DEBUG}, eCALL_PARTIES},
    {{"OutgoingCallEstablished", 80, eSEV_DEBUG}, eCALL_PARTIES_LINE},
    {{"IncomingCallEstablished", 70, eSEV_DEBUG}, eCALL_PARTIES_LINE},
    {{"DataCall", 20, eSEV_DEBUG}, eCALL_LINE, pMIPT},
    {{"RejectCallBusy", 130, eSEV_DEBUG}, eCALL_PARTIES},
    {{"RejectCallBadDestination", 60, eSEV_WARNING}, eCALL_PARTIES},
    {{"RejectCallNoMediaNetworkAvailable", 145, eSEV_WARNING}, eCALL_PARTIES},
    {{"CallFailDestinationUnreachable", 40, eSEV_WARNING}, eCALL_PARTIES_LINE},
    {{"CallFailAuthentication", 50, eSEV_WARNING}, eCALL_PARTIES_LINE},
    {{"CallFailNoCodec", 10, eSEV_ERROR}, eCALL_LINE, pMIPT},
    {{"CallFailMissingCodec", 30, eSEV_ERROR}, eCALL_LINE, pMIPT},
    {{"CallFailNoMediaNetworkAvailable", 55, eSEV_WARNING}, eCALL_PARTIES_LINE},
    {{"RtpUnsecureFallback", 40, eSEV_WARNING}, eCALL_LINE, pMIPT},
    {{"SecureRtpNotSupportedByPeer", 50, eSEV_ERROR}, eCALL_LINE, pMIPT},
    {{"UnsecureRtpNotSupportedByPeer", 60, eSEV_ERROR}, eCALL_LINE, pMIPT},
    {{"MikeyProtocolError", 70, eSEV_WARNING}, eCALL_LINE, pMIPT},
    {{"SdesProtocolError", 75, eSEV_WARNING}, eCALL_LINE, pMIPT},
    {{"WrongKeyManagementProtocol", 100, eSEV_WARNING}, eCALL_LINE_PROTOCOLS, pMIPT},
    {{"InvalidSessionTimerConfig", 150, eSEV_WARNING}, eNONE},
    {{"ConferenceDisabledWrongConfiguration", 85, eSEV_ERROR}, eLINE, &CSipEpReports::SServices::m_pEpServ},
    {{"UpdateMethodNotAllowedByPeer", 420, eSEV_WARNING}, eCALL_PARTIES_LINE},
    {{"CredentialsWithheld", 52, eSEV_WARNING}, eCALL_LINE_HOST},
};
static_assert(std::size(ms_astCALL_MESSAGES) == ISipCallObserver::eCREDENTIALS_WITHHELD + 1);

} // namespace

CSipEpReports::CSipEpReports(const SServices& rstServices, CSipEpStatus& rStatus,
                             CCallCompletionMonitor& rCallCompletions)
    : m_stServices(rstServices), m_rService(*rstServices.m_pSipEp), m_rStatus(rStatus),
      m_rCallCompletions(rCallCompletions)
{
    Activate(CEComPtr<IEComUnknown>::Attach(m_rService.GetIEComUnknown()).Get());
}

SGatewayCollaborators CSipEpReports::GetObservers()
{
    return {.m_pRegObserver = this,
            .m_pSipGatewayObserver = this,
            .m_pCallObserver = this,
            .m_pDialogSubscriptionObserver = this,
            .m_pBlindNotifyObserver = this,
            .m_pMwiSubscriptionObserver = this};
}

// What the status keeps

void CSipEpReports::EvListeningStateChanged(const CCallInterfaceId& rGateway, EListeningState eState)
{
    PostToThread([=, this] { m_rStatus.OnListeningState(rGateway.GetName(), eState); });
}

void CSipEpReports::EvKeepAliveStatus(const CCallInterfaceId& rGateway, const CFqdn& rServer, bool bUpdateGatewayState,
                                      bool bUnreachable)
{
    PostToThread([=, this] { m_rStatus.OnKeepAlive(rGateway.GetName(), rServer, bUpdateGatewayState, bUnreachable); });
}

void CSipEpReports::EvTlsPersistentConnectionStatus(const CCallInterfaceId& rGateway, unsigned uId,
                                                    ETlsPersistentConnectionState eState, const CFqdn&,
                                                    const CSocketAddr& rRemoteAddr, ETlsReason eReason)
{
    PostToThread([=, this] { m_rStatus.OnTlsConnection(rGateway.GetName(), uId, eState, rRemoteAddr, eReason); });
}

void CSipEpReports::EvRegistrationStatus(const CCallInterfaceId& rGateway, const CString& rstrId, ERegStatus eStatus,
                                         const CFqdn& rRegistrar, const CString& rstrUser, const CString&)
{
    PostToThread([=, this] { m_rStatus.OnRegistration(rGateway.GetName(), rstrId, eStatus, rRegistrar, rstrUser); });
}

void CSipEpReports::EvMwiSubscriptionStatus(const CCallInterfaceId& rGateway, const CString& rstrId, ESubStatus eStatus,
                                            const CFqdn& rNotifier, const CString& rstrUser, const CString&)
{
    PostToThread([=, this] { m_rStatus.OnMwiSubscription(rGateway.GetName(), rstrId, eStatus, rNotifier, rstrUser); });
}

void CSipEpReports::EvDialogSubscriptionState(const CCallInterfaceId&, uint32_t uSubscriptionId, EDialogState eState)
{
    PostToThread([=, this] { m_rCallCompletions.OnDialogState(uSubscriptionId, eState); });
}

// What the operator is told

void CSipEpReports::EvKeepAliveDestinationEmpty(const CCallInterfaceId& rGateway)
{
    m_rService.Notify(ms_stKEEP_ALIVE_EMPTY, {rGateway.GetName()});
}

void CSipEpReports::EvKeepAliveDestinationWrongIpVersion(const CCallInterfaceId& rGateway, const CFqdn& rDestination)
{
    m_rService.Notify(ms_stKEEP_ALIVE_WRONG_IP_VERSION, {rGateway.GetName(), rDestination.GetHost()});
}

void CSipEpReports::EvInvalidMwiNotify(bool bValid)
{
    if (!bValid)
    {
        m_rService.Notify(ms_stINVALID_MWI_NOTIFY);
    }
}

void CSipEpReports::EvInvalidBlindNotify(bool bValid)
{
    if (!bValid)
    {
        m_rService.Notify(ms_stINVALID_BLIND_NOTIFY);
    }
}

void CSipEpReports::EvTlsConnectionOcspStatus(const CString& rstrSubject, const CString&,
                                              const CString& rstrResponderUrl, const CString& rstrRemoteHost,
                                              EOcspStatus eStatus)
{
    PostToThread([=, this] { NotifyOcspStatus(rstrSubject, rstrResponderUrl, rstrRemoteHost, eStatus); });
}

void CSipEpReports::NotifyOcspStatus(const CString& rstrSubject, const CString& rstrUrl, const CString& rstrHost,
                                     EOcspStatus eStatus) const
{
    if (eStatus == EOcspStatus::eINVALID_URL || eStatus == EOcspStatus::eINVALID_RESPONSE)
    {
        m_rService.Notify(eStatus == EOcspStatus::eINVALID_URL ? ms_stOCSP_INVALID_URL : ms_stOCSP_INVALID_RESPONSE,
                          {rstrSubject, rstrUrl});
        return;
    }
    m_rService.Notify(ms_stOCSP_STATUS,
                      {rstrSubject, rstrUrl, GetUiText(m_rService, ms_auOCSP_STATUS_TEXTS[static_cast<int>(eStatus)])});
    if (eStatus == EOcspStatus::eUNREACHABLE)
    {
        m_rService.Notify(ms_stOCSP_UNREACHABLE, {rstrHost, rstrUrl});
    }
}

void CSipEpReports::EvCallEvent(const CCallInterfaceId&, unsigned uCallId, unsigned uLineId, const CString& rstrFirst,
                                const CString& rstrSecond, ECallEvent eEvent)
{
    PostToThread([=, this] { NotifyCallEvent(uCallId, uLineId, rstrFirst, rstrSecond, eEvent); });
}

void CSipEpReports::NotifyCallEvent(unsigned uCallId, unsigned uLineId, const CString& rstrFirst,
                                    const CString& rstrSecond, ECallEvent eEvent) const
{
    const auto& [rstMessage, eArguments, ppService] = ms_astCALL_MESSAGES[eEvent];
    const CVornConfigurable* const pService = m_stServices.*ppService;
    if (pService == nullptr)
    {
        return;
    }
    CString strLine;
    CHardwareInfo::Instance()->GetLineNameFromLineId(uLineId, strLine);
    switch (eArguments)
    {
    case eNONE:
        return pService->Notify(rstMessage);
    case eLINE:
        return pService->Notify(rstMessage, {strLine});
    case eCALL_PARTIES:
        return pService->Notify(rstMessage, {uCallId, rstrFirst, rstrSecond});
    case eCALL_PARTIES_LINE:
        return pService->Notify(rstMessage, {uCallId, rstrFirst, rstrSecond, strLine});
    case eCALL_LINE:
        return pService->Notify(rstMessage, {uCallId, strLine});
    case eCALL_LINE_HOST:
        return pService->Notify(rstMessage, {uCallId, strLine, rstrFirst});
    case eCALL_LINE_PROTOCOLS:
        return pService->Notify(rstMessage, {uCallId, strLine, rstrFirst, rstrSecond});
    }
}

// What a server asks of the unit

void CSipEpReports::EvEventHandlingReceived(const CCallInterfaceId&, bool bCheckSync)
{
    PostToThread([=, this] { bCheckSync ? RunConfiguredScripts() : Reboot(); });
}

void CSipEpReports::RunConfiguredScripts() const
{
    const auto pAaa = QueryCtrl<IAaaCtrl>("Aaa");
    const auto pConf = QueryCtrl<IConfCtrl>("Conf");
    if (JX_ASSERT(pAaa && pConf))
    {
        CString strUser;
        pAaa->GetBatchUserS(strUser);
        pConf->TransferAndRunConfiguredScriptsA(strUser);
        m_rService.Notify(ms_stCHECK_SYNC_RECEIVED);
    }
}

void CSipEpReports::Reboot() const
{
    if (const auto pPcm = QueryCtrl<IPcmCtrl>("Pcm"))
    {
        pPcm->ShutdownA();
        m_rService.Notify(ms_stREBOOT_RECEIVED);
    }
}

} // namespace JxTech
