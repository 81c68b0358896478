#pragma once

#include "IsdnBase/CIsdnInterfaceInfo.h"
#include "IsdnBase/Q931.h"

#include <array>

namespace JxTech
{

// The elements that one message may carry under one protocol.
struct SIsdnIeRules
{
    static constexpr uint16_t uMANDATORY = 0x100;
    static constexpr uint16_t uEXPECTED = 0x200; // Mandatory, but the message is processed without it.

    bool Allows(uint8_t uId) const;

    EIsdnMsgType m_eType;
    std::array<uint16_t, 19> m_auIes; // Identifiers, with one of the two marks or none; the rest is 0.
};

// A message that the protocol does not have may carry none.
const SIsdnIeRules& FindIeRules(ESwitchType eSwitchType, EIsdnMsgType eType, EIsdnProtocolDiscriminator ePd);

} // namespace JxTech
