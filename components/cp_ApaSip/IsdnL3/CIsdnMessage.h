#pragma once

#include "IsdnBase/CLapdDlc.h"
#include "IsdnIe/CIsdnIeParser.h"
#include "IsdnL3/CIsdnHeader.h"

namespace JxTech
{

// One Q.931 message and the frame that carries it.
class CIsdnMessage
{
public:
    explicit CIsdnMessage(const CIsdnInterfaceInfo& rInfo) : m_rInfo(rInfo) {}

    // A received message is read in two steps, so that its call can be found and named in between. The first reads
    // up to the type; false, after a trace, when the frame holds no message.
    bool ParseDlc(CLapdDlc dlc);
    SIsdnIeFindings ParseIes();

    // Of a received message: as this side sees the call.
    EIsdnCallDirection GetDirection() const { return m_header.m_bCallRefFlag ? eISDN_OUTBOUND : eISDN_INBOUND; }
    bool IsBroadcast() const { return m_nTei == nGROUP_TEI; }
    const char* GetTypeText() const { return ConvertMsgType2Text(m_eType, m_header.m_ePd); }

    // The frame of a message to send, with room for the header of a UI frame or of an I frame. It traces the elements,
    // and leaves out those that cannot be sent.
    static CLapdDlc GenerateDlc(const CIsdnInterfaceInfo& rInfo, int nTei, bool bUnacknowledged,
                                const CIsdnHeader& rHeader, EIsdnMsgType eType, const CIsdnIes& rIes);

    int m_nTei = 0;
    CIsdnHeader m_header;
    EIsdnMsgType m_eType{};
    CIsdnIes m_ies;
    CIsdnIes m_erroneousIes;

private:
    const CIsdnInterfaceInfo& m_rInfo;
    CLapdDlc m_dlc;
    size_t m_uIeAreaSize = 0;
};

} // namespace JxTech
