#pragma once

#include "Cap/ByteCursor.h"
#include "IsdnBase/Q931.h"

namespace JxTech
{

// The beginning of every Q.931 message, up to its type.
class CIsdnHeader
{
public:
    static constexpr int nMAX_CALL_REF_LEN = 2;

    // Reads up to the message type. False, after a trace, for a message that is to be ignored.
    bool Parse(CByteReader& rMessage);
    void GenerateHeader(EIsdnMsgType eType, CSpanWriter& rMessage) const;

    int m_nCallRef = 0;
    int m_nCallRefLength = 0;    // 0 is the dummy call reference.
    bool m_bCallRefFlag = false; // The message goes to the side that chose the call reference.
    EIsdnProtocolDiscriminator m_ePd = eISDN_PD_Q931;

private:
    bool ParseFields(CByteReader& rMessage);
};

} // namespace JxTech
