#pragma once

#include "Cap/CBlob.h"
#include "Cap/CMap.h"
#include "Cap/CVector.h"
#include "Events/IAutoConfigEvents.h"

#include <vector>

// Options of DHCP, from the texts in which the client hands on their bytes.
namespace JxTech
{

CVector<CString> SplitWords(const CString& rstrText);

// Option 121 (RFC 3442), "24 192 168 1 192 168 1 254": the routes up to the first that is malformed.
std::vector<CAutoConfigEventDispatcher::SClasslessStaticRoute> ExtractClasslessStaticRoutes(const CString& rstrText);

// Option 43, "01:02:aa:bb".
std::vector<uint8_t> HexStringToBytes(const CString& rstrText);
// Its sub-options, by their codes; none when any is malformed.
CMap<uint8_t, CBlob> ParseVendorOptions(std::span<const uint8_t> bytes);

} // namespace JxTech
