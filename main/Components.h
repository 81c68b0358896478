#pragma once

namespace JxTech
{

class CPcmCore;

// Makes all components of the gateway but the service control manager's, in the order of their start.
void RegisterComponents(CPcmCore& rCore);

} // namespace JxTech
