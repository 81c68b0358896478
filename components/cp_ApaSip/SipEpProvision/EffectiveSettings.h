#pragma once

#include "SipBase/ISipGatewayProvision.h"

namespace JxTech
{

class CSipEpObjects;

// What the objects mean to the SIP side. The caller holds their mutex.

// bUnitUsable: some endpoint can take a call.
SSipSettings ReadSipSettings(const CSipEpObjects& rObjects, bool bUnitUsable);
// The gateway has its rows in all tables.
SGatewayConfig ReadGatewayConfig(const CSipEpObjects& rObjects, const CString& rstrGateway);

// The servers to which a gateway holds a TLS connection, each once. They have neither number nor local port yet.
std::vector<ISipGatewayProvision::STlsPersistentConnectionInfo> PlanTlsConnections(const SGatewayConfig& rstConfig);

} // namespace JxTech
