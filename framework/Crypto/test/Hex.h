/*
 * Turns hex digits and plain text into blobs, and blobs back into lower-case hex, so that tests
 * can write their data as literals.
 */
#pragma once

#include "Basic/JxStringFormat.h"
#include "Cap/CBlob.h"

#include <string>
#include <string_view>

namespace JxTech
{

// Takes two digits for each byte: "01" becomes a single byte.
inline CBlob FromHex(std::string_view hex)
{
    CBlob blob(static_cast<unsigned>(hex.size() / 2));
    blob.Resize(static_cast<unsigned>(hex.size() / 2));
    JxHexStringToByteArray(hex.data(), hex.size(), blob.GetFirstIndexPtr(), blob.GetSize(), nullptr);
    return blob;
}

inline std::string ToHex(const CBlob& rblob)
{
    std::string text;
    for (const uint8_t uByte : rblob.Span())
    {
        // The high half comes first: 0xA5 gives 'a' and then '5'.
        text += "0123456789abcdef"[uByte >> 4];
        text += "0123456789abcdef"[uByte & 0xF];
    }
    return text;
}

inline CBlob FromText(std::string_view text)
{
    return CBlob(text.data(), static_cast<unsigned>(text.size()));
}

} // namespace JxTech
