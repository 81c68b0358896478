#pragma once

namespace JxTech
{

// Plays the drivers of the board's Ethernet ports from now on: a port has a carrier while the cable of its link is
// plugged in, and runs at the speed that it is told, or by itself at 100 Mb/s and full duplex.
void PlayEthernetPorts();

} // namespace JxTech
