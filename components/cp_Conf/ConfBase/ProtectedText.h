#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// Enciphers a secret with a key that never leaves the unit, into text that fits an XML attribute.
bool ProtectText(CString& rstrText);

// Text that was never protected stays as it is. False for one that was changed, or is another unit's.
bool UnprotectText(CString& rstrText);

} // namespace JxTech
