#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

// What the services for the extensions of SIP have in common.

// That a CSeq or RSeq begins with. 0: there is none.
uint64_t GetSipNumber(const CHeaderList& rHeaders, ESipHeaderType eType);

// Whether a Supported or Require header names the extension.
bool HasSipOptionTag(const CHeaderList& rHeaders, ESipHeaderType eType, const char* pszTag);
// Adds it when it is not there yet.
void AddSipOptionTag(CHeaderList& rHeaders, ESipHeaderType eType, const char* pszTag);

} // namespace JxTech
