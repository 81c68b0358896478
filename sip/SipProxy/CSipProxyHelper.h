#pragma once

#include "SipCore/CSipCoreEventList.h"
#include "SipProxy/CSipProxyConfig.h"

namespace JxTech
{

// What RFC 3261 asks of every proxy, with or without state. Nothing is sent here: the updated copy of a message is for
// the manager of the service, who sends it on.
class CSipProxyHelper
{
public:
    enum EServerProxyEvent
    {
        eREQUEST_TO_FORWARD = 0,
        eREQUEST_FOR_PROXY = 1, // The Request-URI names this proxy, or is none that SIP could follow.
        eTOO_MANY_HOPS = 2      // There is no copy.
    };
    enum EClientProxyEvent
    {
        ePROVISIONAL_RESPONSE = 0,
        eSUCCESS_RESPONSE = 1,
        eFAILURE_RESPONSE = 2,
        eINVALID_RESPONSE = 3 // It does not belong to a request that went through here. There is no copy.
    };

    static EServerProxyEvent ProcessReceivedRequest(const CSipProxyConfig& rConfig, const CSipPacket& rRequest,
                                                    CNewSipPacketPtr& rUpdated);
    static EClientProxyEvent ProcessReceivedResponse(const CSipProxyConfig& rConfig, const CSipPacket& rResponse,
                                                     CNewSipPacketPtr& rUpdated);

    // The same for a service with transactions, as an event of its request context.
    struct SEvent
    {
        unsigned m_uEvent; // EServerProxyEvent or EClientProxyEvent.
        CNewSipPacketPtr m_updated;
    };
    static void ProcessServerTransactionPacket(const CSipProxyConfig& rConfig, const CSipPacket& rRequest,
                                               ISipReqCtxCoreSvc* pSvc, CSipCoreEventList& rEvents);
    // A final response that cannot go back becomes a 502 for the received request, if there is one: the caller waits.
    static void ProcessClientTransactionPacket(const CSipProxyConfig& rConfig, const CSipPacket& rResponse,
                                               const CSipPacket* pReceivedRequest, ISipReqCtxCoreSvc* pSvc,
                                               CSipCoreEventList& rEvents);
    static SEvent TakeEvent(void* pOpaqueEvent); // Once for each event.

    // Keeps the proxy in the way of the dialog that the request makes. The parameters may be null.
    static JxResult AddRecordRoute(const CSipProxyConfig& rConfig, CSipPacket& rRequest, const CNameAddr& rNameAddr,
                                   const CGenParamList* pParams);
    // With the address from which the request will leave. It is filled in then:
    static JxResult AddLocalRecordRoute(const CSipProxyConfig& rConfig, CSipPacket& rRequest,
                                        const CNameAddr& rNameAddr, const CGenParamList* pParams);
    static JxResult ProcessLocalRecordRoutes(unsigned uEntityId, CSipPacket& rRequest);
};

} // namespace JxTech
