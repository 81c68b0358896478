#pragma once

#include "Network/CFqdn.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

// What a gateway and its modules tell the SIP endpoint service, on the threads of the stack. None of it waits.

class CCallInterfaceId;

class ISipGatewayObserver
{
public:
    enum class EListeningState
    {
        eIDLE, // Also: the network has no address.
        eOPENING_UDP,
        eOPENING_TCP,
        eOPENING_TLS,
        eOPEN,
        eCLOSING_UDP,
        eCLOSING_TCP,
        eCLOSING_TLS,
        eSTOPPED,
        eSOCKET_ERR,
        eWAITING_FOR_TIME // Certificates cannot be judged before the time is known.
    };
    enum class ETlsPersistentConnectionState
    {
        eDOWN,
        eWAITING_SHUTDOWN,
        eWAITING_UP,
        eUP
    };
    // Why a connection is down.
    enum class ETlsReason
    {
        eNO_ERROR,
        eREFUSED,
        eNOT_TRUSTED, // The server's certificate, as are the next three.
        eEXPIRED,
        eNOT_YET_VALID,
        eFOR_ANOTHER_NAME,
        eHOST_CERTIFICATE_REFUSED, // Ours, by the server.
        eSOCKET_ERROR,
        eUNSPECIFIED
    };
    enum class EOcspStatus
    {
        eGOOD,
        eUNKNOWN,
        eREVOKED,
        eUNREACHABLE,
        eINVALID_URL,
        eINVALID_RESPONSE
    };

    virtual void EvListeningStateChanged(const CCallInterfaceId& rGateway, EListeningState eState) = 0;
    // bUpdateGatewayState: the gateway is of no use without this server.
    virtual void EvKeepAliveStatus(const CCallInterfaceId& rGateway, const CFqdn& rServer, bool bUpdateGatewayState,
                                   bool bUnreachable) = 0;
    virtual void EvTlsPersistentConnectionStatus(const CCallInterfaceId& rGateway, unsigned uId,
                                                 ETlsPersistentConnectionState eState, const CFqdn& rRemoteHost,
                                                 const CSocketAddr& rRemoteAddr, ETlsReason eReason) = 0;
    virtual void EvTlsConnectionOcspStatus(const CString& rstrSubject, const CString& rstrSerialNumber,
                                           const CString& rstrResponderUrl, const CString& rstrRemoteHost,
                                           EOcspStatus eStatus) = 0;
    // A NOTIFY asks for the configuration scripts to be run, or else for a reboot.
    virtual void EvEventHandlingReceived(const CCallInterfaceId& rGateway, bool bCheckSync) = 0;
    virtual void EvKeepAliveDestinationEmpty(const CCallInterfaceId& rGateway) = 0;
    virtual void EvKeepAliveDestinationWrongIpVersion(const CCallInterfaceId& rGateway, const CFqdn& rDestination) = 0;

protected:
    ~ISipGatewayObserver() = default;
};

class IRegistrationObserver
{
public:
    enum ERegStatus
    {
        eREGSTATUS_CREATED,
        eREGSTATUS_DELETED,
        eREGSTATUS_UNREGISTERED,
        eREGSTATUS_UNREGISTERING,
        eREGSTATUS_REGISTERING,
        eREGSTATUS_REFRESHING,
        eREGSTATUS_REGISTERED,
        eREGSTATUS_UNREACHABLE,
        eREGSTATUS_AUTH_FAILED,
        eREGSTATUS_REJECTED,
        eREGSTATUS_CONFIG_ERROR,
        eREGSTATUS_SEND_FAILED,
        eREGSTATUS_INVALID_RESPONSE
    };

    virtual void EvRegistrationStatus(const CCallInterfaceId& rGateway, const CString& rstrId, ERegStatus eStatus,
                                      const CFqdn& rRegistrar, const CString& rstrUser,
                                      const CString& rstrDisplayName) = 0;

protected:
    ~IRegistrationObserver() = default;
};

class IMwiSubscriptionObserver
{
public:
    enum ESubStatus
    {
        eMWISUB_CREATED,
        eMWISUB_DELETED,
        eMWISUB_UNSUBSCRIBED,
        eMWISUB_UNSUBSCRIBING,
        eMWISUB_SUBSCRIBING,
        eMWISUB_REFRESHING,
        eMWISUB_SUBSCRIBED,
        eMWISUB_FAIL_UNREACHABLE,
        eMWISUB_FAIL_AUTHENTICATION,
        eMWISUB_FAIL_REJECTED,
        eMWISUB_FAIL_BAD_CONFIG,
        eMWISUB_FAIL_NOT_SENT,
        eMWISUB_FAIL_INVALID_RESPONSE
    };

    virtual void EvMwiSubscriptionStatus(const CCallInterfaceId& rGateway, const CString& rstrId, ESubStatus eStatus,
                                         const CFqdn& rNotifier, const CString& rstrUser,
                                         const CString& rstrDisplayName) = 0;
    // For every NOTIFY; the operator hears of those that are not valid.
    virtual void EvInvalidMwiNotify(bool bValid) = 0;

protected:
    ~IMwiSubscriptionObserver() = default;
};

class IBlindNotifyObserver
{
public:
    // For every NOTIFY without a subscription; the operator hears of those that are not valid.
    virtual void EvInvalidBlindNotify(bool bValid) = 0;

protected:
    ~IBlindNotifyObserver() = default;
};

class IDialogSubscriptionObserver
{
public:
    // What the watched party does.
    enum EDialogState
    {
        eDLGSUB_IDLE,
        eDLGSUB_UNANSWERED,
        eDLGSUB_CONFIRMED,
        eDLGSUB_UNKNOWN
    };

    virtual void EvDialogSubscriptionState(const CCallInterfaceId& rGateway, uint32_t uSubscriptionId,
                                           EDialogState eState) = 0;

protected:
    ~IDialogSubscriptionObserver() = default;
};

class ISipCallObserver
{
public:
    enum ECallEvent
    {
        eNEW_OUTGOING_CALL,
        eNEW_INCOMING_CALL,
        eOUTGOING_CALL_ESTABLISHED,
        eINCOMING_CALL_ESTABLISHED,
        eDATA_CALL,
        eREJECT_CALL_BUSY,
        eREJECT_CALL_BAD_DESTINATION,
        eREJECT_CALL_NO_MEDIA_NETWORK_AVAILABLE,
        eCALL_FAIL_DESTINATION_UNREACHABLE,
        eCALL_FAIL_AUTHENTICATION,
        eCALL_FAIL_NO_CODEC,
        eCALL_FAIL_MISSING_CODEC,
        eCALL_FAIL_NO_MEDIA_NETWORK_AVAILABLE,
        eRTP_UNSECURE_FALLBACK,
        eSECURE_RTP_NOT_SUPPORTED_BY_PEER,
        eUNSECURE_RTP_NOT_SUPPORTED_BY_PEER,
        eMIKEY_PROTOCOL_ERROR,
        eSDES_PROTOCOL_ERROR,
        eWRONG_KEY_MANAGEMENT_PROTOCOL,
        eINVALID_SESSION_TIMER_CONFIG,
        eCONFERENCE_DISABLED_WRONG_CONFIGURATION,
        eUPDATE_METHOD_NOT_ALLOWED_BY_PEER,
        eCREDENTIALS_WITHHELD
    };

    // The texts are the two parties; for a wrong key management, the line's protocol and the peer's; for withheld
    // credentials, the host on whose account they are.
    virtual void EvCallEvent(const CCallInterfaceId& rGateway, unsigned uCallId, unsigned uLineId,
                             const CString& rstrFirst, const CString& rstrSecond, ECallEvent eEvent) = 0;

protected:
    ~ISipCallObserver() = default;
};

} // namespace JxTech
