#pragma once

#include "Services/IAaaCtrl.h"

namespace JxTech
{

// The key of a password for one SNMP engine (RFC 3414, 2.6). Empty when the password is too short for one.
CBlob GenerateSnmpV3Key(IAaaCtrl::ESnmpV3Protocol eProtocol, const CString& rstrPassword, const CBlob& rblobEngineId);

// In the message, the 12 bytes of the digest are zero.
bool IsSnmpV3DigestValid(IAaaCtrl::ESnmpV3Protocol eProtocol, const CBlob& rblobKey, const CBlob& rblobMessage,
                         const CBlob& rblobDigest);

} // namespace JxTech
