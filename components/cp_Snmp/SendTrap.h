#pragma once

#include "Network/CSocketAddr.h"
#include "NlmCore/INlmCoreCtrl.h"

namespace JxTech
{

// Sends a record as a trap of SNMPv1, stamped with its time since boot. False when it could not leave.
bool SendTrap(const SNlmSnmpMsg& rstRecord, uint64_t uTimeMs, const CSocketAddr& rReceiver,
              const CString& rstrCommunity);

} // namespace JxTech
