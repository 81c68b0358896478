#include "SipTransport/CSipParserSvc.h"

#include <optional>

namespace JxTech
{

namespace
{

// What a branch holds of the request that it belongs to: the ports, the transport and the local address.
struct SRouting
{
    static constexpr unsigned uADDRESS_OFFSET = 5;

    CSocketAddr m_localAddr;
    uint16_t m_uPeerPort;
    ESipTransport m_eTransport;
};

template <typename... TArguments>
std::nullopt_t Refuse(const char* pszFormat, TArguments... arguments)
{
    // The formats are the literals below.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-security"
    JxTrace2(nullptr, g_stSipStackSipTransportCSipParserSvc, pszFormat, arguments...);
#pragma GCC diagnostic pop
    return std::nullopt;
}

std::optional<CString> GetHiddenText(const CSipPacket& rPacket, const CSipHeader* pVia)
{
    const void* const pvPacket = &rPacket;
    if (pVia == nullptr)
    {
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-missing Via header in packet %p", pvPacket);
    }
    const CGenParamList* pParams = pVia->InternalGetParamList();
    if (pParams == nullptr)
    {
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-missing parameters in to Via of packet %p",
                      pvPacket);
    }
    const CGenericParam* pBranch = (*pParams)["branch"];
    if (pBranch == nullptr)
    {
        return Refuse(
            "CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-no branch found in top Via header of packet %p",
            pvPacket);
    }
    if (!pBranch->ViaBranchStartsWithMagicCookie())
    {
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-branch in top Via header of packet %p does "
                      "not start with 'z9hG4bK'",
                      pvPacket);
    }
    const std::string_view hidden = pBranch->GetValue().View().substr(CGenericParam::ms_szMAGIC_COOKIE.size());
    return CString(hidden.substr(0, hidden.find('.')));
}

std::optional<SRouting> ReadRouting(std::span<const uint8_t> bytes)
{
    if (bytes.size() < 2)
    {
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-unable to obtain local port in branch");
    }
    if (bytes.size() < 4)
    {
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-unable to obtain remote port in branch");
    }
    if (bytes.size() < SRouting::uADDRESS_OFFSET)
    {
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-unable to obtain transport id in branch");
    }
    const auto eTransport = static_cast<ESipTransport>(bytes[4]);
    if (CSipTransportTools::ConvertTransportId(eTransport) == nullptr)
    {
        CString strTransport;
        strTransport.Format(0, "%u", bytes[4]);
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-invalid transport description in \"%s\"",
                      strTransport.CStr());
    }
    const std::span<const uint8_t> address = bytes.subspan(SRouting::uADDRESS_OFFSET);
    if (address.size() != sizeof(in_addr) && address.size() != sizeof(in6_addr))
    {
        return Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-missing local IP data in branch");
    }
    const CSocketAddr::EAddressFamily eFamily =
        address.size() == sizeof(in_addr) ? CSocketAddr::eINET : CSocketAddr::eINET6;
    const auto readPort = [&](unsigned uAt) { return static_cast<uint16_t>(bytes[uAt] << 8 | bytes[uAt + 1]); };
    return SRouting{CSocketAddr(address.data(), static_cast<unsigned>(address.size()), eFamily, readPort(0)),
                    readPort(2), eTransport};
}

} // namespace

void CSipParserSvc::GenerateViaKey(const CString& rstrServerKey, const CSipPacket& rPacket, const uint8_t* puData,
                                   unsigned uLength, CBlob& rblobOut)
{
    rblobOut.EraseAll();
    const std::string_view callId = rPacket.GetFirstWord(eHDR_CALL_ID);
    CString strKey = rstrServerKey;
    if (callId.empty() || strKey.IsEmpty())
    {
        return;
    }
    // Keys of equal length would repeat together.
    if (strKey.GetSize() == callId.size() && callId.size() < uLength)
    {
        strKey += rPacket.GetFirstWord(eHDR_CSEQ);
    }
    rblobOut.ReserveCapacity(uLength);
    for (unsigned u = 0; u < uLength; ++u)
    {
        const auto uByte = static_cast<uint8_t>(puData[u] ^ callId[u % callId.size()] ^ strKey[u % strKey.GetSize()]);
        rblobOut.Append(&uByte, 1);
    }
}

JxResult CSipParserSvc::UpdatePacketInfoFromViaBranch(const CString& rstrServerKey, CSipPacket& rPacket,
                                                      bool bSkipWhenCheckEnabled)
{
    if (bSkipWhenCheckEnabled && ms_bUaResponseMultipleViasCheck)
    {
        return resS_OK;
    }
    const CSipHeader* pVia = rPacket.GetHeaderList().Get(eHDR_VIA, nullptr, 2);
    const std::optional<CString> strHidden = GetHiddenText(rPacket, pVia);
    if (!strHidden)
    {
        return resFE_FAIL;
    }
    CBlob blobHidden;
    if (JxFailed(CStringHelper::ConvertFromHexAscii(*strHidden, blobHidden)))
    {
        Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-cannot convert \"%s\" from hex to ascii",
               strHidden->CStr());
        return resFE_FAIL;
    }
    CBlob blobPlain;
    GenerateViaKey(rstrServerKey, rPacket, blobHidden.GetFirstIndexPtr(), blobHidden.GetSize(), blobPlain);
    const std::optional<SRouting> stRouting = ReadRouting(blobPlain.Span());
    if (!stRouting)
    {
        return resFE_FAIL;
    }
    const CSipHeader* pSecondVia = pVia->InternalGetNextHeader();
    if (pSecondVia == nullptr)
    {
        Refuse("CSipParserSvc(static)::UpdatePacketInfoFromViaBranch-missing second Via in response to forward");
        return resFE_FAIL;
    }
    const CToken* ptokReceived = pSecondVia->GetParam("received");
    CString strPeer = ptokReceived != nullptr ? *ptokReceived : pSecondVia->GetSentBy().GetHost();
    CHostPort::Ipv6ReferenceToIpv6Address(strPeer);

    rPacket.SetLocalAddr(stRouting->m_localAddr);
    rPacket.SetPeerAddr(CSocketAddr(strPeer.CStr(), stRouting->m_uPeerPort));
    rPacket.SetTransport(stRouting->m_eTransport);
    return resS_OK;
}

} // namespace JxTech
