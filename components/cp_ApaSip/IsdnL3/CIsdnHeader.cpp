/*
 * Converts the beginning of a message between octets and fields. Parse stops in front of the
 * message type, whereas GenerateHeader writes the type too.
 */
#include "IsdnL3/CIsdnHeader.h"

#include "Basic/JxAssert.h"
#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

bool CIsdnHeader::Parse(CByteReader& rMessage)
{
    if (!ParseFields(rMessage))
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnHeader::Parse - CallRef = 0x%x CallRefLen = %d", m_nCallRef,
                       m_nCallRefLength);
        return false;
    }
    return true;
}

bool CIsdnHeader::ParseFields(CByteReader& rMessage)
{
    if (rMessage.GetRemaining() < 2)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnHeader::Parse - Message too small (%zu bytes), ignoring",
                       rMessage.GetRemaining());
        return false;
    }
    const EIsdnProtocolDiscriminator ePd{rMessage.Read()};
    if (ePd != eISDN_PD_Q931 && ePd != eISDN_PD_MAINTENANCE && ePd != eISDN_PD_MAINTENANCE_NI2)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnHeader::Parse - Protocol discriminator %d not supported, ignoring", ePd);
        return false;
    }
    m_ePd = ePd;

    const int nLength = rMessage.Read();
    // The length is in the lower four bits; the upper four must be 0.
    if (nLength >> 4 != 0)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnHeader::Parse - Call reference size (%d) invalid, ignoring.", nLength >> 4);
        return false;
    }
    if (nLength > nMAX_CALL_REF_LEN)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnHeader::Parse - Call reference length (%d bytes) is too big, ignoring",
                       nLength);
        return false;
    }
    m_nCallRefLength = nLength;

    const uint8_t uFirst = nLength > 0 ? rMessage.Read() : 0;
    m_bCallRefFlag = (uFirst & 0x80) != 0;
    // The top bit of the first octet is the flag, not part of the number: 0x81 0x05 gives the flag
    // and 1 * 256 + 5 = 261.
    m_nCallRef = nLength > 1 ? (uFirst & 0x7F) << 8 | rMessage.Read() : uFirst & 0x7F;
    return true;
}

void CIsdnHeader::GenerateHeader(EIsdnMsgType eType, CSpanWriter& rMessage) const
{
    if (!JX_ASSERT(m_nCallRefLength <= nMAX_CALL_REF_LEN))
    {
        return;
    }
    rMessage.Write<uint8_t>(m_ePd);
    rMessage.Write(static_cast<uint8_t>(m_nCallRefLength));
    int nFlag = m_bCallRefFlag ? 0x80 : 0;
    for (int nOctet = m_nCallRefLength - 1; nOctet >= 0; --nOctet, nFlag = 0)
    {
        // High octet first, with the flag only there: 261 with the flag becomes 0x81 0x05. The
        // number must leave the top bit free, and a length of 0 writes nothing.
        rMessage.Write(static_cast<uint8_t>(m_nCallRef >> 8 * nOctet | nFlag));
    }
    rMessage.Write<uint8_t>(eType);
}

} // namespace JxTech
