#include "SipCoreSvc/CSipDestinationSelectionSvc.h"

namespace JxTech
{

namespace
{

const CSipHeader* GetTopVia(const CSipPacket& rPacket)
{
    return rPacket.GetHeaderList().Get(eHDR_VIA, nullptr, 1);
}

// Where a response goes that could not be sent over the way its request came.
CSipUri MakeSentByUri(const CSipHeader& rVia)
{
    const bool bTls = CSipTransportTools::ConvertTransportId(rVia.GetThirdValue().View()) == eTLS;
    CSipUri uri;
    uri.Set(rVia.GetSentBy().GetHost(), rVia.GetSentBy().GetPort(), CString(),
            bTls ? CSipUri::eSECURE : CSipUri::eNOT_SECURE);
    uri.SetParam("transport", CString(bTls ? "TCP" : rVia.GetThirdValue().CStr()));
    return uri;
}

// A name leaves the address as it is: only numbers can be sent to here.
void SetHost(CSocketAddr& rAddr, const CToken& rtokHost)
{
    CString strHost = rtokHost;
    if (CHostPort::IsIpv6Reference(strHost))
    {
        CHostPort::Ipv6ReferenceToIpv6Address(strHost);
    }
    rAddr.SetAddress(strHost.CStr());
}

} // namespace

ISipReqCtxConnectionSvc* CSipDestinationSelectionSvc::GetReqCtxConnectionSvc(const CSipPacket&, ESipDirection)
{
    return new CSipReqCtxDestinationSelectionSvc(m_destination, m_bTargetOfPeer, m_uConnectionId);
}

JxResult CSipReqCtxDestinationSelectionSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    rPacket.SetPersistentConnectionId(m_uConnectionId);
    const bool bInDialog = rPacket.IsNextHopOfPeer() || rPacket.GetTag(eHDR_TO);
    rPacket.SetNextHopOfPeer(rPacket.IsResponse() || (!m_destination && (m_bTargetOfPeer || bInDialog)));
    if (rPacket.IsResponse())
    {
        if (const CSipHeader* pVia = GetTopVia(rPacket); m_bSendFailed && pVia != nullptr)
        {
            rPacket.GetNextHopUri() = MakeSentByUri(*pVia);
        }
        SetPacketPeerAddress(rPacket);
    }
    else if (!m_bSendFailed) // A request that is sent again has its next hop, and a strict route was applied.
    {
        if (CSipUri destination = RouteRequest(rPacket); !destination.GetHostPort().GetHost().IsEmpty())
        {
            rPacket.GetNextHopUri() = std::move(destination);
        }
    }
    return resS_OK;
}

// The URI that the request goes to, after RFC 3261, 16.12.
CSipUri CSipReqCtxDestinationSelectionSvc::RouteRequest(CSipPacket& rRequest) const
{
    if (m_destination)
    {
        return *m_destination;
    }
    CRequestLine& rLine = *rRequest.GetRequestLine();
    const CSipUri* pRequestUri = rLine.InternalGetSipUri();
    const CSipHeader* pRoute = rRequest.GetHeaderList().Get(eHDR_ROUTE, nullptr, 1);
    const CSipUri* pRouteUri = pRoute != nullptr ? pRoute->GetNameAddr().GetSipUri() : nullptr;
    if (pRouteUri == nullptr)
    {
        return pRequestUri != nullptr ? *pRequestUri : CSipUri();
    }

    CSipUri destination = *pRouteUri;
    if (destination.GetParam("lr") != nullptr)
    {
        destination.SetSecure(destination.IsSecure() || (pRequestUri != nullptr && pRequestUri->IsSecure()));
    }
    else if (rLine.GetRequestUri() != nullptr)
    {
        // A strict router reads its own address in the Request-URI, and the real one in the last Route.
        auto pLastRoute = std::make_unique<CSipHeader>(eHDR_ROUTE);
        pLastRoute->GetNameAddr() = *rLine.GetRequestUri();
        rRequest.GetHeaderList().Insert(std::move(pLastRoute));
        rRequest.GetHeaderList().RemoveHeader(eHDR_ROUTE, 0);
        rLine.SetRequestUri(destination.GenerateCopy());
    }
    return destination;
}

void CSipReqCtxDestinationSelectionSvc::SetPacketPeerAddress(CSipPacket& rPacket)
{
    const CSipHeader* pVia = GetTopVia(rPacket);
    if (rPacket.GetTransport() != eUDP || pVia == nullptr)
    {
        return;
    }

    CSocketAddr peerAddr = rPacket.GetPeerAddr();
    uint16_t uPort = pVia->GetSentBy().GetPort();
    if (const CToken* ptokMaddr = pVia->GetParam("maddr"); ptokMaddr != nullptr)
    {
        SetHost(peerAddr, *ptokMaddr);
    }
    else
    {
        if (const CToken* ptokReceived = pVia->GetParam("received"); ptokReceived != nullptr)
        {
            SetHost(peerAddr, *ptokReceived);
        }
        if (const CToken* ptokRport = pVia->GetParam("rport"); ptokRport != nullptr)
        {
            ptokRport->GetUint16(uPort); // Without a value: 0.
        }
    }
    peerAddr.SetPort(OrDefaultSipPort(uPort, false));
    rPacket.SetPeerAddr(peerAddr);
}

JxResult CSipReqCtxDestinationSelectionSvc::OnSendFailure(ISipRequestContext&, const CSipPacket&, JxResult,
                                                          ERetryState& reRetryState)
{
    if (reRetryState == eRETRYING_ELSEWHERE)
    {
        return resS_OK;
    }
    // The first failure is for the services that know other targets.
    if (!std::exchange(m_bSendFailed, true))
    {
        return resS_OK;
    }
    return reRetryState == eNOT_RETRYING ? resSW_SIPCORE_MUST_RETRY : resFE_FAIL;
}

} // namespace JxTech
