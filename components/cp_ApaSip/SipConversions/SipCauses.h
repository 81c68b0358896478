#pragma once

#include "SipParser/CSipPacketParser.h"

#include <optional>

namespace JxTech
{

class CStorage;

// Between the causes of Q.850 and the status codes of SIP. The operator's tables come first.
uint16_t MapCauseToSipStatus(const CStorage& rStorage, unsigned uCause);
unsigned MapSipStatusToCause(const CStorage& rStorage, uint16_t uStatus);

// The Reason header (RFC 3326): at most one cause for each protocol.
class CSipReasonHeaderParser
{
public:
    // Causes that are out of range are left out; of several, the last counts.
    static CSipReasonHeaderParser Parse(const CSipPacketParser& rPacket);
    // Null without a cause.
    std::unique_ptr<CSipHeader> CreateHeaders() const;

    std::optional<unsigned> m_uQ850Cause;
    std::optional<unsigned> m_uSipCause;
};

} // namespace JxTech
