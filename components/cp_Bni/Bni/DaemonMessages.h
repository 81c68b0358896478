#pragma once

namespace JxTech
{

class CDaemonMessage;
struct SBniConnInfo;

// Turns what an interface's DHCP client or PPP daemon says into notifications, events of its machine and values of
// automatic configuration. A message that lacks values is dropped.
void OnDaemonFifoMessage(SBniConnInfo& rConn, CDaemonMessage& rMessage);

// To be called now and then: does for a daemon that was killed what its last message would have done.
void CheckDaemons(SBniConnInfo& rConn);

} // namespace JxTech
