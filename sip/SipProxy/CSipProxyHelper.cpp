/*
 * Rewrites requests and responses on their way through a proxy. What it must know again later
 * travels in the messages: the Via branch carries the way back for the response, and the user part
 * of a Record-Route marks later requests, both made with the proxy key. The received packet stays
 * as it is; the changes go into a copy, which is handed out with an event that tells what to do
 * with it. The transaction methods queue this pair as an SEvent, and TakeEvent gets it out again.
 * Record-Routes may be added without a host, which ProcessLocalRecordRoutes fills in once
 * transport and peer are set.
 */
#include "SipProxy/CSipProxyHelper.h"

#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/SipCoreResults.h"
#include "SipCore/SipStackObjects.h"
#include "SipCoreSvc/SipDigest.h"
#include "SipTransport/CSipParserSvc.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Written when a request has no Max-Forwards or one that is not a number.
constexpr uint32_t uDEFAULT_MAX_FORWARDS = 70;
constexpr uint16_t uBAD_GATEWAY = 502;

// By which the proxy knows its own Record-Route again when it comes back as a Route.
CString MakeRecordRouteUser(const CSipProxyConfig& rConfig, const CSipPacket& rRequest)
{
    // The Call-ID stays the same throughout a dialog, so later requests lead to the same user part
    // without anything being stored. AddRecordRoute and ProcessReceivedRequest must both use this
    // method; after a change of key the routes of running dialogs are no longer recognized.
    CString strSecret = rConfig.m_strProxyKey;
    strSecret += rRequest.GetFirstWord(eHDR_CALL_ID);
    CString strUser;
    JxCalculateMd5Checksum(reinterpret_cast<const uint8_t*>(strSecret.CStr()), strSecret.GetSize(), strUser);
    return strUser;
}

bool IsLocal(const CSipProxyConfig& rConfig, const CHostPort& rHostPort)
{
    return std::ranges::find(rConfig.m_vecLocalAddresses, rHostPort) != rConfig.m_vecLocalAddresses.end();
}

// False: the request has been through too many proxies.
bool CountHop(const CSipPacket& rRequest, CNewSipPacketPtr& rUpdated)
{
    const CSipHeader* const pReceived = rRequest.GetHeaderList().Get(eHDR_MAX_FORWARDS, nullptr, 1);
    uint32_t uHops = uDEFAULT_MAX_FORWARDS;
    // A received 1 goes out as 0 and a received 0 ends here, before a copy is made.
    if (pReceived != nullptr && JxSucceeded(pReceived->GetValue().GetUint32(uHops)))
    {
        if (uHops == 0)
        {
            return false;
        }
        --uHops;
    }
    else
    {
        // Set again, so that nothing depends on what a failed GetUint32 left behind. This value
        // goes out without being counted down.
        uHops = uDEFAULT_MAX_FORWARDS;
    }
    rUpdated = CNewSipPacketPtr::Make(rRequest);
    auto pMaxForwards = std::make_unique<CSipHeader>(eHDR_MAX_FORWARDS);
    pMaxForwards->GetValue() = uHops;
    rUpdated->GetHeaderList().ReplaceHeaderTypeWith(std::move(pMaxForwards));
    return true;
}

// A strict router has put the proxy's own Record-Route into the Request-URI, and the real one behind the last Route.
void UndoStrictRouting(CSipPacket& rRequest, const CString& rstrRecordRouteUser)
{
    const CSipUri* const pUri = rRequest.GetRequestLine()->InternalGetSipUri();
    const CSipHeader* const pRoute = rRequest.GetHeaderList().Get(eHDR_ROUTE);
    // The proxy's own user part in the Request-URI is the sign of a strict router. Without a Route
    // there is no target to restore, and the request stays as it is.
    if (pUri == nullptr || pRoute == nullptr || !(pUri->GetUser() == rstrRecordRouteUser))
    {
        return;
    }
    // With three Route values uLast is 2. RemoveHeader counts from the first value, but
    // InternalGetNextHeader from the one behind it, hence the 1 less.
    const unsigned uLast = pRoute->GetNbNextHeaders();
    const CSipHeader* const pLast = uLast == 0 ? pRoute : pRoute->InternalGetNextHeader(uLast - 1);
    if (const IUri* const pTarget = pLast->GetNameAddr().GetUri(); pTarget != nullptr)
    {
        // The target is copied before its Route is removed, because pTarget points into that
        // header.
        rRequest.GetRequestLine()->SetRequestUri(pTarget->GenerateCopy());
        rRequest.GetHeaderList().RemoveHeader(eHDR_ROUTE, uLast);
    }
}

// RFC 3261, 16.4: takes "maddr" away when it led the request to where it has arrived.
void RemoveReachedMaddr(const CSipProxyConfig& rConfig, const CSipPacket& rReceived, CSipUri& rUri)
{
    const CToken* const ptokMaddr = rUri.GetParam("maddr");
    if (ptokMaddr == nullptr || !IsLocal(rConfig, CHostPort(*ptokMaddr, rUri.GetHostPort().GetPort())))
    {
        return;
    }
    // Without a transport parameter a SIPS URI means TLS and another one UDP.
    const CToken* const ptokTransport = rUri.GetParam("transport");
    const ESipTransport eTransport = ptokTransport != nullptr
                                         ? CSipTransportTools::ConvertTransportId(ptokTransport->View())
                                     : rUri.IsSecure() ? eTLS
                                                       : eUDP;
    // A URI that asks for TCP also fits a request that came over TLS, which runs on TCP.
    const bool bSameTransport =
        eTransport == rReceived.GetTransport() || (eTransport == eTCP && rReceived.GetTransport() == eTLS);
    // A URI without a port is compared by the default port. With a local maddr, no port and no
    // transport, a SIP URI fits a request that came over UDP to port 5060, and then loses its
    // maddr.
    const uint16_t uPort = OrDefaultSipPort(rUri.GetHostPort().GetPort(), eTransport == eTLS);
    if (bSameTransport && uPort == rReceived.GetLocalAddr().GetPort())
    {
        rUri.GetParamList()->Remove("maddr");
        rUri.GetHostPort().SetPort(CHostPort::ms_uUSE_SIP_DEFAULT_DONT_OUTPUT_PORT);
    }
}

void RemoveOwnRoute(const CSipProxyConfig& rConfig, CSipPacket& rRequest, const CString& rstrRecordRouteUser)
{
    const CSipHeader* const pRoute = rRequest.GetHeaderList().Get(eHDR_ROUTE, nullptr, 1);
    const CSipUri* const pUri = pRoute != nullptr ? pRoute->GetNameAddr().GetSipUri() : nullptr;
    // Just the topmost Route is looked at, by user part or by address. A second one of this proxy
    // further down stays.
    if (pUri != nullptr && (pUri->GetUser() == rstrRecordRouteUser || IsLocal(rConfig, pUri->GetHostPort())))
    {
        rRequest.GetHeaderList().RemoveHeader(eHDR_ROUTE, 0);
    }
}

// The branch tells where the request came from: its response goes there, although nothing is kept here.
void AddVia(const CSipProxyConfig& rConfig, const CSipPacket& rReceived, CSipPacket& rRequest)
{
    const uint16_t uLocalPort = rReceived.GetLocalAddr().GetPort();
    const uint16_t uPeerPort = rReceived.GetPeerAddr().GetPort();
    // Both ports go in high byte first, 5060 as 0x13 and 0xC4, then the transport and the local
    // address. The response is led back by these bytes, so their order must fit what
    // UpdatePacketInfoFromViaBranch reads.
    std::vector<uint8_t> vecuRouting = {static_cast<uint8_t>(uLocalPort >> 8), static_cast<uint8_t>(uLocalPort),
                                        static_cast<uint8_t>(uPeerPort >> 8), static_cast<uint8_t>(uPeerPort),
                                        static_cast<uint8_t>(rReceived.GetTransport())};
    const std::span<const uint8_t> address = rReceived.GetLocalAddr().GetBytes();
    vecuRouting.insert(vecuRouting.end(), address.begin(), address.end());
    CBlob blobHidden;
    // This comes before the new Via is inserted, so the topmost Via of rRequest is still that of
    // the previous hop.
    CSipParserSvc::GenerateViaKey(rConfig.m_strProxyKey, rRequest, vecuRouting.data(),
                                  static_cast<unsigned>(vecuRouting.size()), blobHidden);
    CString strHidden;
    CStringHelper::ConvertToHexAscii(blobHidden, strHidden);

    if (CSipHeader* const pReceivedVia = rRequest.GetHeaderList().Get(eHDR_VIA, nullptr, 1); pReceivedVia != nullptr)
    {
        pReceivedVia->RemoveRawHeader(); // It has learnt where it came from.
    }
    auto pVia = std::make_unique<CSipHeader>(eHDR_VIA);
    pVia->GetValue() = "SIP";
    pVia->GetSecondValue() = "2.0";
    pVia->GetThirdValue() = "UDP";
    if (!rConfig.m_vecLocalAddresses.IsEmpty())
    {
        pVia->GetSentBy() = *rConfig.m_vecLocalAddresses[0];
    }
    // RFC 3261 demands this beginning of a branch. The hidden bytes follow as hex digits, which
    // may stand in a parameter without quotes.
    pVia->SetParam("branch", "z9hG4bK" + strHidden);
    rRequest.GetHeaderList().Insert(std::move(pVia), CHeaderList::eINSERT_TOP);
}

void RemoveOwnCredentials(const CSipProxyConfig& rConfig, CSipPacket& rRequest)
{
    // The parameter keeps its quotes, so the configured realm gets them too before the two are
    // compared.
    const CString strRealm = '"' + rConfig.m_strRealm + '"';
    // Runs along with the chain of values, because RemoveHeader wants a position and not a
    // pointer.
    unsigned uIndex = 0;
    const CSipHeader* pCredentials =
        rConfig.m_strRealm.IsEmpty() ? nullptr : rRequest.GetHeaderList().Get(eHDR_PROXY_AUTHORIZATION);
    for (; pCredentials != nullptr; pCredentials = pCredentials->InternalGetNextHeader(), ++uIndex)
    {
        if (const CToken* const ptokRealm = pCredentials->GetParam("realm");
            ptokRealm != nullptr && ptokRealm->View() == strRealm.View())
        {
            rRequest.GetHeaderList().RemoveHeader(eHDR_PROXY_AUTHORIZATION, uIndex);
            // The loop must not go on, as pCredentials pointed to the value just removed.
            // Credentials for other realms stay for the proxies behind this one.
            return;
        }
    }
}

} // namespace

// On eTOO_MANY_HOPS rUpdated is left untouched; otherwise it holds the changed copy, also when the
// request is for the proxy itself.
CSipProxyHelper::EServerProxyEvent CSipProxyHelper::ProcessReceivedRequest(const CSipProxyConfig& rConfig,
                                                                           const CSipPacket& rRequest,
                                                                           CNewSipPacketPtr& rUpdated)
{
    if (!CountHop(rRequest, rUpdated))
    {
        return eTOO_MANY_HOPS;
    }
    const CString strRecordRouteUser = MakeRecordRouteUser(rConfig, rRequest);
    // This must come before pUri is fetched, since it may replace the Request-URI. It also comes
    // before RemoveOwnRoute, which looks at the Routes that are left.
    UndoStrictRouting(*rUpdated, strRecordRouteUser);
    CSipUri* const pUri = rUpdated->GetRequestLine()->InternalGetSipUri();
    if (pUri != nullptr)
    {
        RemoveReachedMaddr(rConfig, rRequest, *pUri);
    }
    RemoveOwnRoute(rConfig, *rUpdated, strRecordRouteUser);
    AddVia(rConfig, rRequest, *rUpdated);
    RemoveOwnCredentials(rConfig, *rUpdated);
    // A maddr that is still there leads elsewhere, even when the host is local. A Request-URI that
    // is not SIP or SIPS is left to the proxy itself.
    return pUri != nullptr && (pUri->GetParam("maddr") != nullptr || !IsLocal(rConfig, pUri->GetHostPort()))
               ? eREQUEST_TO_FORWARD
               : eREQUEST_FOR_PROXY;
}

CSipProxyHelper::EClientProxyEvent CSipProxyHelper::ProcessReceivedResponse(const CSipProxyConfig& rConfig,
                                                                            const CSipPacket& rResponse,
                                                                            CNewSipPacketPtr& rUpdated)
{
    rUpdated = CNewSipPacketPtr::Make(rResponse);
    // Two values are needed: the proxy's own and the one of the hop that gets the response. With a
    // single Via there is nobody to send it on to.
    const CSipHeader* const pVia = rUpdated->GetHeaderList().Get(eHDR_VIA, nullptr, 2);
    if (pVia == nullptr || pVia->GetNbNextHeaders() == 0 ||
        JxFailed(CSipParserSvc::UpdatePacketInfoFromViaBranch(rConfig.m_strProxyKey, *rUpdated, true)))
    {
        rUpdated.Reset();
        return eINVALID_RESPONSE;
    }
    rUpdated->GetHeaderList().RemoveHeader(eHDR_VIA, 0);
    switch (rResponse.GetStatusLine()->GetClass())
    {
    case eSIP_STATUS_CLASS_PROVISIONAL:
        return ePROVISIONAL_RESPONSE;
    case eSIP_STATUS_CLASS_SUCCESS:
        return eSUCCESS_RESPONSE;
    // Redirections count as failures here, like the classes 4xx to 6xx.
    default:
        return eFAILURE_RESPONSE;
    }
}

// Events

void CSipProxyHelper::ProcessServerTransactionPacket(const CSipProxyConfig& rConfig, const CSipPacket& rRequest,
                                                     ISipReqCtxCoreSvc* pSvc, CSipCoreEventList& rEvents)
{
    auto pstEvent = std::make_unique<SEvent>();
    pstEvent->m_uEvent = ProcessReceivedRequest(rConfig, rRequest, pstEvent->m_updated);
    // Once the list has taken the event, the list owns it and release gives it up here. When
    // AddEvent fails, pstEvent still owns the event and deletes it.
    if (JxSucceeded(rEvents.AddEvent(pstEvent.get(), pSvc, false)))
    {
        pstEvent.release();
    }
}

void CSipProxyHelper::ProcessClientTransactionPacket(const CSipProxyConfig& rConfig, const CSipPacket& rResponse,
                                                     const CSipPacket* pReceivedRequest, ISipReqCtxCoreSvc* pSvc,
                                                     CSipCoreEventList& rEvents)
{
    auto pstEvent = std::make_unique<SEvent>();
    pstEvent->m_uEvent = ProcessReceivedResponse(rConfig, rResponse, pstEvent->m_updated);
    // A final response that cannot be passed on becomes a 502 made from the received request, so
    // that the caller gets an answer. A provisional one, or one without a request at hand, stays
    // eINVALID_RESPONSE and carries no packet.
    if (pstEvent->m_uEvent == eINVALID_RESPONSE && pReceivedRequest != nullptr && rResponse.IsFinalResponse())
    {
        pstEvent->m_uEvent = eFAILURE_RESPONSE;
        pstEvent->m_updated =
            CNewSipPacketPtr::Make(*pReceivedRequest, uBAD_GATEWAY, "Bad Gateway", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    }
    if (JxSucceeded(rEvents.AddEvent(pstEvent.get(), pSvc, false)))
    {
        pstEvent.release();
    }
}

CSipProxyHelper::SEvent CSipProxyHelper::TakeEvent(void* pOpaqueEvent)
{
    // Takes over what AddEvent was given, moves the content out and deletes the rest. It must be
    // called once for an event, and with no other kind of pointer.
    const std::unique_ptr<SEvent> pstEvent(static_cast<SEvent*>(pOpaqueEvent));
    return std::move(*pstEvent);
}

// Record-Route

JxResult CSipProxyHelper::AddRecordRoute(const CSipProxyConfig& rConfig, CSipPacket& rRequest,
                                         const CNameAddr& rNameAddr, const CGenParamList* pParams)
{
    if (!rRequest.IsRequest())
    {
        JxTrace2(nullptr, g_stSipNode<CSipProxyHelper>,
                 "CSipProxyHelper(static)::AddRecordRoute-cannot add Record-Route to non request %p", &rRequest);
        return resFE_INVALID_ARGUMENT;
    }
    if (rNameAddr.GetSipUri() == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipProxyHelper>,
                 "CSipProxyHelper(static)::AddRecordRoute-cannot add URI %p to Record-Route because it is neither a "
                 "SIP nor a SIPS URI",
                 rNameAddr.GetUri());
        return resFE_INVALID_ARGUMENT;
    }
    // The user part is calculated from the Call-ID. Without one the proxy could not tell its own
    // route when the request comes back.
    if (rRequest.GetHeaderList().Get(eHDR_CALL_ID, nullptr, 1) == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipProxyHelper>,
                 "CSipProxyHelper(static)::AddRecordRoute-no Call-ID in request %p", &rRequest);
        return resFE_FAIL;
    }
    auto pRecordRoute = std::make_unique<CSipHeader>(eHDR_RECORD_ROUTE);
    pRecordRoute->GetNameAddr() = rNameAddr;
    CSipUri& rUri = *pRecordRoute->GetNameAddr().GetSipUri();
    // Replaces a user that the caller has set. The "lr" behind it tells other proxies to leave the
    // Request-URI alone and to route by the Route header.
    rUri.GetUser() = MakeRecordRouteUser(rConfig, rRequest);
    rUri.GetParam("lr", CSipUri::eCREATE_IF_NOT_FOUND);
    if (pParams != nullptr)
    {
        // These are parameters of the header and not of the URI. They are copied, so the caller
        // keeps its own list.
        pRecordRoute->SetParamList(std::make_unique<CGenParamList>(*pParams));
    }
    // On top, because the proxy passed last must stand first in the list.
    if (JxFailed(rRequest.GetHeaderList().Insert(std::move(pRecordRoute), CHeaderList::eINSERT_TOP)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipProxyHelper>,
                 "CSipProxyHelper(static)::AddRecordRoute-unable to add the Record-Route header to the packet %p",
                 &rRequest);
        return resFE_FAIL;
    }
    return resS_OK;
}

JxResult CSipProxyHelper::AddLocalRecordRoute(const CSipProxyConfig& rConfig, CSipPacket& rRequest,
                                              const CNameAddr& rNameAddr, const CGenParamList* pParams)
{
    CNameAddr local = rNameAddr;
    if (CSipUri* const pUri = local.GetSipUri(); pUri != nullptr)
    {
        // The empty host is the mark by which ProcessLocalRecordRoutes finds the entry. The
        // caller's address is not changed, and a URI that is neither SIP nor SIPS is refused by
        // AddRecordRoute.
        pUri->GetHostPort().Reset();
    }
    return AddRecordRoute(rConfig, rRequest, local, pParams);
}

JxResult CSipProxyHelper::ProcessLocalRecordRoutes(unsigned uEntityId, CSipPacket& rRequest)
{
    JxResult res = resS_OK;
    for (CSipHeader* pRoute = rRequest.GetHeaderList().Get(eHDR_RECORD_ROUTE); pRoute != nullptr;
         pRoute = pRoute->InternalGetNextHeader())
    {
        CSipUri* const pUri = pRoute->GetNameAddr().GetSipUri();
        if (pUri == nullptr)
        {
            continue;
        }
        // New entries go on top, so the first one with a host ends the part still to be filled.
        // What follows belongs to earlier hops or is already done.
        if (!pUri->GetHostPort().GetHost().IsEmpty())
        {
            break;
        }
        // Peer and transport of the request decide which local address is written into the URI, so
        // both must be set before this call.
        CSocketAddr localAddr = rRequest.GetLocalAddr();
        const JxResult resAddress =
            g_pSipNetworkInterfaceList == nullptr
                ? resFE_INVALID_STATE
                : g_pSipNetworkInterfaceList->GetLocalAddress(rRequest.GetPeerAddr(), rRequest.GetTransport(),
                                                              uEntityId, localAddr, &pUri->GetHostPort(), nullptr);
        // Keeps the worst result, so that a later success does not cover an earlier failure. The
        // loop goes on and fills in the other entries all the same.
        res = JxRGetWorstOf(resAddress, res);
    }
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipProxyHelper>,
                 "CSipProxyHelper(static)::ProcessLocalRecordRoutes-cannot correctly process Record-Routes(%x)", res);
        // The caller gets one code for every failure; the precise one is in the trace.
        return resFE_FAIL;
    }
    return res;
}

} // namespace JxTech
