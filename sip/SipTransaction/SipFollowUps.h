#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

// A request that goes where another one went, under the same branch: its CANCEL, or the ACK of its refusal. Null when
// the request lacks what it takes; headers and body may be null.
CNewSipPacketPtr MakeFollowUp(const CSipPacket& rRequest, const char* pszMethod,
                              std::unique_ptr<CHeaderList> pExtraHeaders = nullptr,
                              std::unique_ptr<CSipMessageBody> pBody = nullptr);

// A response to a request of our own that nobody has answered.
CNewSipPacketPtr MakeLocalResponse(const CSipPacket& rRequest, uint16_t uStatusCode);

} // namespace JxTech
