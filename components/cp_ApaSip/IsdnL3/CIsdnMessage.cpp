/*
 * Reads received Q.931 messages out of LAPD frames and builds the frames of those to send.
 * ParseDlc keeps the frame, reads the header and the type, and notes how many octets are left.
 * ParseIes then relies on that count and on the kept frame, so it has to come second. GenerateDlc
 * is static and goes the other way, from header, type and elements to a frame.
 */
#include "IsdnL3/CIsdnMessage.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

bool CIsdnMessage::ParseDlc(CLapdDlc dlc)
{
    m_dlc = std::move(dlc);
    CByteReader message(m_dlc.GetInformation());
    if (!m_header.Parse(message))
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnMessage::ParseDlc - Parsing DLC header failed - Aborting");
        return false;
    }
    m_eType = EIsdnMsgType{message.Read()};
    if (message.HasFailed())
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnMessage::ParseDlc - Parsing Msg type failed - Aborting");
        return false;
    }
    m_nTei = m_dlc.GetTei();
    m_uIeAreaSize = message.GetRemaining();
    return true;
}

SIsdnIeFindings CIsdnMessage::ParseIes()
{
    const std::string strPrefix = std::to_string(m_rInfo.m_nIfNum) + " <";
    CIsdnIeParser parser(m_rInfo, strPrefix.c_str(), m_ies, m_erroneousIes);
    // The elements are the tail of the frame, so the count of unread octets finds them whatever
    // the length of the headers before them.
    return parser.HandleIes(m_eType, m_header.m_ePd, m_dlc.GetOctets().last(m_uIeAreaSize));
}

CLapdDlc CIsdnMessage::GenerateDlc(const CIsdnInterfaceInfo& rInfo, int nTei, bool bUnacknowledged,
                                   const CIsdnHeader& rHeader, EIsdnMsgType eType, const CIsdnIes& rIes)
{
    constexpr uint8_t auROOM[CLapdDlc::uNUMBERED_HEADER] = {};
    constexpr size_t uN201 = 260; // A peer answers a longer information field by setting up the link anew.
    const size_t uHeader = bUnacknowledged ? CLapdDlc::uUNNUMBERED_HEADER : CLapdDlc::uNUMBERED_HEADER;
    uint8_t auFrame[CLapdDlc::uNUMBERED_HEADER + uN201];
    // The buffer fits the longer header. The writer is cut to the header in use, so that the
    // information field has the same limit of 260 octets with either.
    CSpanWriter frame({auFrame, uHeader + uN201});
    frame.WriteBytes({auROOM, uHeader});
    rHeader.GenerateHeader(eType, frame);

    const std::string strPrefix = std::to_string(rInfo.m_nIfNum) + " >";
    // The flag is set in what this side sends when the other side began the call, hence inbound.
    const char* pszDirection = ConvertDirection2Text(rHeader.m_bCallRefFlag ? eISDN_INBOUND : eISDN_OUTBOUND);
    for (const std::unique_ptr<CIsdnIe>& rpIe : rIes)
    {
        const SIsdnIeType* pstType = CIsdnIeParser::GetIeType(rpIe->GetIeId(), rInfo);
        if (pstType == nullptr)
        {
            IsdnL3MsgTrace(eTRACE_DEBUG, "%s Call %d-%s Ignoring Facility IE, Facility Services are not enable",
                           strPrefix.c_str(), rHeader.m_nCallRef, pszDirection);
        }
        else if (rpIe->Transmit(frame, rInfo) == 0)
        {
            IsdnL3MsgTrace(eTRACE_ERROR, "%s Call %d-%s Leaving out IE (%s), it cannot be encoded", strPrefix.c_str(),
                           rHeader.m_nCallRef, pszDirection, pstType->m_pszName);
        }
        else
        {
            rpIe->Dump(strPrefix.c_str());
        }
    }

    CLapdDlc dlc(frame.GetWritten());
    dlc.SetTei(nTei);
    return dlc;
}

} // namespace JxTech
