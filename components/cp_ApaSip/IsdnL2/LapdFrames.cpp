#include "IsdnL2/LapdFrames.h"

#include "Cap/ByteCursor.h"
#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

namespace
{

using enum CLapdDlc::EKind;

struct SUFrame
{
    ELapdUMsg m_eType;
    ELapdRole m_eRole; // In which it is sent.
    size_t m_uMaxLength;
    const char* m_pszSent;
    const char* m_pszReceived;
};

constexpr SUFrame astU_FRAMES[] = {
    {eLAPD_UI, eLAPD_COMMAND, nMAX_DLC_SIZE, "UI unnumbered information", "UI unnumbered information"},
    {eLAPD_DM, eLAPD_RESPONSE, 3, "DM disconnected mode", "DM disconnected mode"},
    {eLAPD_DISC, eLAPD_COMMAND, 3, "DISC disconnnect", "DISC disconnect"},
    {eLAPD_UA, eLAPD_RESPONSE, 3, "UA unnumbered acknowledgement", "UA unnumbered acknowledgement"},
    {eLAPD_SABME, eLAPD_COMMAND, 3, "SABME set asynchronous balanced mode extented",
     "SABME set asynchronous balanced mod extented"},
    {eLAPD_FRMR, eLAPD_RESPONSE, 8, "FRMR frame reject", "FRMR frame reject"},
    {eLAPD_XID, eLAPD_COMMAND, 263, "XID exchange identification", "XID Exchange Identification"},
};

constexpr SUFrame stINVALID_U_FRAME{{}, eLAPD_COMMAND, 0, "Invalid U-Frame type", "Invalid U-Frame type"};

const SUFrame& FindUFrame(ELapdUMsg eType)
{
    const SUFrame* pstFrame = std::ranges::find(astU_FRAMES, eType, &SUFrame::m_eType);
    return pstFrame == std::end(astU_FRAMES) ? stINVALID_U_FRAME : *pstFrame;
}

void WriteAddress(const CIsdnDevice& rDevice, int nSapi, int nTei, ELapdRole eRole, CLapdDlc& rDlc)
{
    const bool bCr = (eRole == eLAPD_RESPONSE) != rDevice.m_info.IsNetworkSide();
    rDlc.SetTei(nTei);
    rDlc.Set(0, static_cast<uint8_t>(nSapi << 2 | bCr << 1));
}

void WriteNumberedHeader(const CLapdInterface& rLink, ELapdRole eRole, int nControl, bool bPollFinal, CLapdDlc& rDlc)
{
    rDlc.Set(3, static_cast<uint8_t>(rLink.m_nVr << 1 | bPollFinal));
    rDlc.Set(2, static_cast<uint8_t>(nControl));
    WriteAddress(rLink.m_rDevice, nSAPI_CALL_CONTROL, rLink.m_nTei, eRole, rDlc);
}

const char* GetKindText(const CLapdDlc& rDlc)
{
    return rDlc.GetKind() == eINFORMATION   ? "Informational"
           : rDlc.GetKind() == eSUPERVISORY ? "Supervisory"
                                            : "Unnumbered";
}

} // namespace

void CLapdIHdr::Write(const CLapdInterface& rLink, int nNs, bool bPoll, CLapdDlc& rDlc)
{
    WriteNumberedHeader(rLink, eLAPD_COMMAND, nNs << 1, bPoll, rDlc);
}

CLapdDlc CLapdSHdr::MakeFrame(const CLapdInterface& rLink, ELapdRole eRole, ELapdSMsg eType, bool bPollFinal)
{
    CLapdDlc dlc;
    WriteNumberedHeader(rLink, eRole, eType << 2 | 1, bPollFinal, dlc);
    return dlc;
}

const char* CLapdSHdr::ConvertSFrameToText(ELapdSMsg eType)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eLAPD_RR, "RR Receiver Ready"},
        {eLAPD_RNR, "RNR Receiver Not Ready"},
        {eLAPD_REJ, "REJ Reject"},
    };
    return FindIsdnText(astTEXTS, eType, "Invalid S-Frame type");
}

CLapdDlc CLapdUHdr::MakeFrame(const CIsdnDevice& rDevice, int nSapi, int nTei, ELapdUMsg eType, bool bPollFinal,
                              std::span<const uint8_t> information)
{
    constexpr size_t uROOM = nMAX_DLC_SIZE - CLapdDlc::uUNNUMBERED_HEADER;
    if (information.size() > uROOM)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%d) U-Frame data bytes too big (%zu), trunking", rDevice.GetIfNum(),
                         information.size());
        information = information.first(uROOM);
    }
    uint8_t auFrame[nMAX_DLC_SIZE];
    CSpanWriter frame(auFrame);
    frame.Write<uint16_t>(0); // Room for the address.
    frame.Write(static_cast<uint8_t>((eType >> 2) << 5 | bPollFinal << 4 | (eType & 0x03) << 2 | 0x03));
    frame.WriteBytes(information);
    CLapdDlc dlc(frame.GetWritten());
    WriteAddress(rDevice, nSapi, nTei, FindUFrame(eType).m_eRole, dlc);
    return dlc;
}

const char* CLapdUHdr::ConvertUFrameToText(ELapdUMsg eType)
{
    return FindUFrame(eType).m_pszSent;
}

ELapdRole GetReceivedRole(const CIsdnDevice& rDevice, const CLapdDlc& rDlc)
{
    return rDlc.GetCr() == rDevice.m_info.IsNetworkSide() ? eLAPD_RESPONSE : eLAPD_COMMAND;
}

bool InspectFrame(int nIfNum, const CLapdDlc& rDlc)
{
    if (rDlc.GetKind() == eSUPERVISORY && rDlc.GetLength() > CLapdDlc::uNUMBERED_HEADER)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%d) Incorrect SFrame length", nIfNum);
        return false;
    }
    if (rDlc.GetKind() != eUNNUMBERED)
    {
        return true;
    }
    const CLapdUHdr header(rDlc);
    const SUFrame& rstFrame = FindUFrame(header.m_eType);
    if (&rstFrame == &stINVALID_U_FRAME)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%d) Invalid Control Field specified M3(%d) M2(%d)", nIfNum, header.GetM3(),
                         header.GetM2());
        return false;
    }
    if (rDlc.GetLength() > rstFrame.m_uMaxLength)
    {
        IsdnL2StateTrace(eTRACE_ERROR, "%d) Incorrect UFrame length", nIfNum);
        return false;
    }
    return true;
}

void TraceSentFrame(int nIfNum, const CLapdDlc& rDlc)
{
    IsdnL2MsgTrace(eTRACE_DEBUG, "%d) > [%s frame]", nIfNum, GetKindText(rDlc));
    TraceFields(ePACKAGE_ISDN_STACK_L2_MSG, nIfNum, true, rDlc);
    IsdnL2RawTrace(eTRACE_DEBUG, "%d) > [ %s%s]", nIfNum, DumpOctets(rDlc.GetOctets()).c_str(),
                   rDlc.GetInformation().empty() ? "" : " ");
}

void TraceReceivedOctets(int nIfNum, const CLapdDlc& rDlc)
{
    IsdnL2RawTrace(eTRACE_DEBUG, "%d) < [ %s ]", nIfNum, DumpOctets(rDlc.GetOctets()).c_str());
    IsdnL2MsgTrace(eTRACE_DEBUG, "%d) < [%s frame]", nIfNum, GetKindText(rDlc));
}

void TraceFields(EJxPackageId ePackage, int nIfNum, bool bSent, const CLapdDlc& rDlc)
{
    if (!IsVornDiagnosticTraceOn(ePackage, eTRACE_DEBUG))
    {
        return;
    }
    const char cWay = bSent ? '>' : '<';
    VornDiagnosticTraceLine(ePackage, eTRACE_DEBUG, "%d) %c SAPI: %02d C/R: %01d EA: %01d TEI: %03d EA: %01d", nIfNum,
                            cWay, rDlc.GetSapi(), rDlc.GetCr(), rDlc[0] & 1, rDlc.GetTei(), rDlc[1] & 1);
    if (rDlc.GetKind() == eINFORMATION)
    {
        const CLapdIHdr header(rDlc);
        VornDiagnosticTraceLine(ePackage, eTRACE_DEBUG, "%d) %c N(R): %03d N(S): %03d P/F: %01d%s", nIfNum, cWay,
                                header.m_nNr, header.m_nNs, header.m_bPoll, bSent ? " [ Informational ]" : "");
    }
    else if (rDlc.GetKind() == eSUPERVISORY)
    {
        const CLapdSHdr header(rDlc);
        const char* pszMargin = bSent ? " " : "";
        VornDiagnosticTraceLine(ePackage, eTRACE_DEBUG, "%d) %c N(R): %03d SS: %01d P/F: %01d [%s%s%s]", nIfNum, cWay,
                                header.m_nNr, header.m_eType, header.m_bPollFinal, pszMargin,
                                CLapdSHdr::ConvertSFrameToText(header.m_eType), pszMargin);
    }
    else
    {
        const CLapdUHdr header(rDlc);
        VornDiagnosticTraceLine(ePackage, eTRACE_DEBUG, "%d) %c M3: %01d P/F: %01d M2: %01d [ %s ]", nIfNum, cWay,
                                header.GetM3(), header.m_bPollFinal, header.GetM2(),
                                bSent ? CLapdUHdr::ConvertUFrameToText(header.m_eType)
                                      : FindUFrame(header.m_eType).m_pszReceived);
    }
}

} // namespace JxTech
