#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

// What the services for the extensions of SIP have in common.

// Whether a Supported or Require header names the extension.
bool HasSipOptionTag(const CHeaderList& rHeaders, ESipHeaderType eType, const char* pszTag);
// Adds it when it is not there yet.
void AddSipOptionTag(CHeaderList& rHeaders, ESipHeaderType eType, const char* pszTag);

} // namespace JxTech
