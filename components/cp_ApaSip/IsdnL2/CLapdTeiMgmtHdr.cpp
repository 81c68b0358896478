#include "IsdnL2/CLapdTeiMgmtHdr.h"

#include "Cap/ByteCursor.h"
#include "IsdnBase/IsdnTrace.h"
#include "IsdnL2/LapdFrames.h"

namespace JxTech
{

namespace
{

constexpr uint8_t uMANAGEMENT_ENTITY = 0x0F;

bool IsForNetwork(ELapdTeiMgmtMsg eType)
{
    return eType == eTEI_IDENTITY_REQUEST || eType == eTEI_IDENTITY_CHECK_RESPONSE || eType == eTEI_IDENTITY_VERIFY;
}

} // namespace

const char* CLapdTeiMgmtHdr::ConvertMgmtFrameToText(ELapdTeiMgmtMsg eType)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eTEI_IDENTITY_REQUEST, "Identity request"},
        {eTEI_IDENTITY_ASSIGN, "Identity assign"},
        {eTEI_IDENTITY_DENIED, "Identity denied"},
        {eTEI_IDENTITY_CHECK_REQUEST, "Identity check request"},
        {eTEI_IDENTITY_CHECK_RESPONSE, "Identity check response"},
        {eTEI_IDENTITY_REMOVE, "Identity remove"},
        {eTEI_IDENTITY_VERIFY, "Identity verify"},
    };
    return FindIsdnText(astTEXTS, eType, "Invalid Management Frame type");
}

std::optional<CLapdTeiMgmtHdr> CLapdTeiMgmtHdr::Receive(const CIsdnDevice& rDevice, const CLapdDlc& rDlc)
{
    const bool bNetwork = rDevice.m_info.IsNetworkSide();
    const char* pszWho = bNetwork ? "CLapdNtTeiMgmtState::HandleFrame" : "CLapdTeTeiMgmtState::HandleFrame";
    const int nIfNum = rDevice.GetIfNum();

    CByteReader information(rDlc.GetInformation());
    const uint8_t uEntity = information.Read();
    const uint16_t uRi = information.Read<uint16_t>();
    const ELapdTeiMgmtMsg eType{information.Read()};
    const CLapdTeiMgmtHdr message{eType, uRi, information.Read() >> 1};

    if (rDlc.GetKind() != CLapdDlc::EKind::eUNNUMBERED)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%s - If(%d) Not a U-frame !", pszWho, nIfNum);
    }
    else if (CLapdUHdr(rDlc).m_eType != eLAPD_UI)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%s - If (%d) Not a unnumbered information frame!", pszWho, nIfNum);
    }
    else if (uEntity != uMANAGEMENT_ENTITY)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%s - If (%d) Invalid entity value!", pszWho, nIfNum);
    }
    else if (eType < eTEI_IDENTITY_REQUEST || eType > eTEI_IDENTITY_VERIFY || IsForNetwork(eType) != bNetwork)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%s - If (%d) TEI Management %s not handled in mode %s!", pszWho, nIfNum,
                         ConvertMgmtFrameToText(eType), bNetwork ? "NT" : "TE");
    }
    else
    {
        message.Trace(rDevice, false, rDlc);
        return message;
    }
    return std::nullopt;
}

void CLapdTeiMgmtHdr::Send(CIsdnDevice& rDevice, IIsdnPhMessage& rPh) const
{
    const auto [uRiHigh, uRiLow] = ToBigEndian(m_uRi);
    const uint8_t auInformation[] = {uMANAGEMENT_ENTITY, uRiHigh, uRiLow, m_eType,
                                     static_cast<uint8_t>(m_nAi << 1 | 1)};
    CLapdDlc dlc = CLapdUHdr::MakeFrame(rDevice, nSAPI_MANAGEMENT, nGROUP_TEI, eLAPD_UI, false, auInformation);
    Trace(rDevice, true, dlc);
    rPh.SendPhMessage({&rDevice, ePH_DATA_REQUEST, std::move(dlc)});
}

void CLapdTeiMgmtHdr::Trace(const CIsdnDevice& rDevice, bool bSent, const CLapdDlc& rDlc) const
{
    const int nIfNum = rDevice.GetIfNum();
    const char cWay = bSent ? '>' : '<';
    IsdnL2StateTrace(eTRACE_DEBUG, "%d) %c [Unnumbered frame]", nIfNum, cWay);
    IsdnL2StateTrace(eTRACE_DEBUG, "%d) %c [ %s ]", nIfNum, cWay, DumpOctets(rDlc.GetOctets()).c_str());
    TraceFields(ePACKAGE_ISDN_STACK_L2_STATE, nIfNum, bSent, rDlc);
    IsdnL2StateTrace(eTRACE_DEBUG, "%d) %c EntId: %02x %s: %04x Ai: %03d [ %s ]", nIfNum, cWay, uMANAGEMENT_ENTITY,
                     bSent && !rDevice.m_info.IsNetworkSide() ? "RefId" : "Ri", m_uRi, m_nAi,
                     ConvertMgmtFrameToText(m_eType));
}

} // namespace JxTech
