#include "SipCoreSvc/CSipViaManagementSvc.h"

#include "Crypto/CUuidGeneratorTavikFw.h"
#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/ISipContext.h"
#include "SipCore/SipStackObjects.h"
#include "SipCoreSvc/CSipPersistentConnectionList.h"

namespace JxTech
{

namespace
{

constexpr unsigned uBRANCH_IDENTIFIER_LENGTH = 17;

void AddBranch(CSipHeader& rVia)
{
    CString strIdentifier;
    CUuidGeneratorTavikFw::Generate(CHash::eHASH_MD5, CString(), uBRANCH_IDENTIFIER_LENGTH, strIdentifier);
    CToken& rtokBranch = *rVia.GetParam("branch", CSipHeader::eCREATE_IF_NOT_FOUND);
    rtokBranch += rtokBranch.IsEmpty() ? "z9hG4bK" : ".";
    rtokBranch += strIdentifier;
}

} // namespace

JxResult CSipViaManagementSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    if (!rPacket.GetPeerAddr().IsValidAddress() || rPacket.GetPeerAddr().GetPort() == 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipViaManagementSvc>, "CSipViaManagementSvc(%p)::UpdatePacket-%s", this,
                 JxResultGetMsgStr(resFE_SIPCORE_PACKET_UPDATE_FAILED));
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }

    CHeaderList& rHeaders = rPacket.GetHeaderList();
    CSipHeader* pVia = rHeaders.Get(eHDR_VIA, nullptr, 1);
    if (rPacket.IsResponse())
    {
        if (pVia != nullptr)
        {
            WriteTransport(*pVia, rPacket);
        }
        return resS_OK;
    }

    if (pVia == nullptr)
    {
        auto pNewVia = std::make_unique<CSipHeader>(eHDR_VIA);
        pNewVia->GetValue() = "SIP";
        pNewVia->GetSecondValue() = "2.0";
        rHeaders.Insert(std::move(pNewVia));
        pVia = rHeaders.Get(eHDR_VIA);
    }
    pVia->RemoveRawHeader();
    if (!m_bKeepBranch)
    {
        AddBranch(*pVia);
    }
    if (ms_bAddRport)
    {
        pVia->SetParam("rport", CString());
    }
    WriteTransport(*pVia, rPacket);
    return ChooseLocalAddress(*pVia, rPacket);
}

void CSipViaManagementSvc::WriteTransport(CSipHeader& rVia, const CSipPacket& rPacket)
{
    const char* const pszTransport = CSipTransportTools::ConvertTransportId(rPacket.GetTransport());
    const std::string_view transport = pszTransport != nullptr ? pszTransport : "TLS";
    if (rVia.GetThirdValue().View() != transport)
    {
        rVia.GetThirdValue() = CString(transport);
        rVia.RemoveRawHeader();
    }
}

JxResult CSipViaManagementSvc::ChooseLocalAddress(CSipHeader& rVia, CSipPacket& rPacket)
{
    const CEComPtr<ISipContext> context = GetFromContext<ISipContext>();
    const unsigned uEntityId = context ? static_cast<unsigned>(reinterpret_cast<uintptr_t>(context->GetOpaque())) : 0;
    rPacket.SetOpener(uEntityId);
    CSocketAddr localAddr;
    bool bForced = false;
    rVia.GetSentBy().Reset();
    const JxResult res =
        g_pSipNetworkInterfaceList == nullptr
            ? resFE_INVALID_STATE
            : g_pSipNetworkInterfaceList->GetLocalAddress(rPacket.GetPeerAddr(), rPacket.GetTransport(), uEntityId,
                                                          localAddr, &rVia.GetSentBy(), &bForced);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipViaManagementSvc>,
                 "CSipViaManagementSvc(%p)::UpdatePacket- No local address found for destination: \"%s\".", this,
                 rPacket.GetPeerAddr().GetAddress(true).CStr());
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }

    // A persistent connection brings its own local address.
    const JxResult resVia = g_pSipPersistentConnectionList == nullptr
                                ? resFE_FAIL
                                : g_pSipPersistentConnectionList->UpdateVia(rPacket, !bForced);
    if (res == resSW_SIPCORE_NO_LISTENING_INFO && JxFailed(resVia))
    {
        JxTrace2(nullptr, g_stSipNode<CSipViaManagementSvc>,
                 "CSipViaManagementSvc(%p)::UpdatePacket- No persistent connection found to send packet and not "
                 "listening on local network "
                 "interface: \"%s\".",
                 this, localAddr.GetAddress(true).CStr());
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    if (resVia == resFE_FAIL)
    {
        rPacket.SetLocalAddr(localAddr);
    }
    return resS_OK;
}

} // namespace JxTech
