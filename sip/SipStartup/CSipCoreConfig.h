#pragma once

#include "SipCore/ISipCoreConfig.h"

namespace JxTech
{

// Make the class behind ISipCoreConfig known, as CLSID_CSipCoreConfig.
JxResult InitializeCSipCoreConfig();
void FinalizeCSipCoreConfig();

} // namespace JxTech
