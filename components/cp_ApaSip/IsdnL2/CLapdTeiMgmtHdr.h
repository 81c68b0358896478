#pragma once

#include "IsdnL1/CIsdnDevice.h"
#include "IsdnL1/Primitives.h"

namespace JxTech
{

enum ELapdTeiMgmtMsg : uint8_t
{
    eTEI_IDENTITY_REQUEST = 1,
    eTEI_IDENTITY_ASSIGN,
    eTEI_IDENTITY_DENIED,
    eTEI_IDENTITY_CHECK_REQUEST,
    eTEI_IDENTITY_CHECK_RESPONSE,
    eTEI_IDENTITY_REMOVE,
    eTEI_IDENTITY_VERIFY
};

// A message of TEI management, which travels in a UI frame to the whole bus.
class CLapdTeiMgmtHdr
{
public:
    static const char* ConvertMgmtFrameToText(ELapdTeiMgmtMsg eType);

    // Nothing, after a trace, when the frame holds no message for the device's side.
    static std::optional<CLapdTeiMgmtHdr> Receive(const CIsdnDevice& rDevice, const CLapdDlc& rDlc);
    void Send(CIsdnDevice& rDevice, IIsdnPhMessage& rPh) const;

    ELapdTeiMgmtMsg m_eType;
    uint16_t m_uRi; // Tells the answers to several terminals apart.
    int m_nAi;      // The TEI that it is about; the group TEI means any, or all.

private:
    void Trace(const CIsdnDevice& rDevice, bool bSent, const CLapdDlc& rDlc) const;
};

} // namespace JxTech
