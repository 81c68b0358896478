/*
 * Turns the text and bytes of DHCP options into words, routes and vendor options. Numbers written
 * as text become bytes first, and a byte reader then walks through them. The two parsers differ on
 * bad input: the route parser keeps what it read before the error, the vendor parser returns
 * nothing at all.
 */
#include "Bni/DhcpOptions.h"

#include "Cap/ByteCursor.h"
#include "Config/Validators.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <cstdlib>

namespace JxTech
{

namespace
{

constexpr unsigned uIPV4_SIZE = 4;

std::vector<uint8_t> ToBytes(const CString& rstrText, char cSeparator, int nBase)
{
    CVector<CString> vecNumbers;
    ExtractVectorFromString(rstrText, cSeparator, vecNumbers);
    std::vector<uint8_t> vecBytes;
    for (const CString& rstrNumber : vecNumbers)
    {
        // Only the low eight bits are kept, so "300" becomes 44, and text without digits becomes
        // 0.
        vecBytes.push_back(static_cast<uint8_t>(std::strtoul(rstrNumber.CStr(), nullptr, nBase)));
    }
    return vecBytes;
}

// The bytes that are left out are zeros.
CSocketAddr ToAddress(std::span<const uint8_t> bytes)
{
    uint8_t auAddress[uIPV4_SIZE] = {};
    std::ranges::copy(bytes, auAddress);
    return CSocketAddr(auAddress, uIPV4_SIZE, CSocketAddr::eINET);
}

} // namespace

CVector<CString> SplitWords(const CString& rstrText)
{
    CVector<CString> vecWords;
    ExtractVectorFromString(rstrText, ' ', vecWords);
    return vecWords;
}

std::vector<CAutoConfigEventDispatcher::SClasslessStaticRoute> ExtractClasslessStaticRoutes(const CString& rstrText)
{
    const std::vector<uint8_t> vecBytes = ToBytes(rstrText, ' ', 10);
    std::vector<CAutoConfigEventDispatcher::SClasslessStaticRoute> vecRoutes;
    for (CByteReader reader(vecBytes); reader.GetRemaining() != 0;)
    {
        const uint8_t uWidth = reader.Read();
        // Beyond 32 bits the destination would not fit into the four bytes of ToAddress.
        if (uWidth > 8 * uIPV4_SIZE)
        {
            VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_WARNING,
                                "CBniService::ExtractClasslessStaticRoutes: Subnet mask length (%d) is too large\n",
                                uWidth);
            break;
        }
        // Only the bytes the width covers are present: width 24 takes 3, width 25 takes 4, and
        // width 0, a default route, takes none.
        const CSocketAddr destination = ToAddress(reader.ReadBytes((uWidth + 7) / 8));
        const CSocketAddr router = ToAddress(reader.ReadBytes(uIPV4_SIZE));
        // Checked once after all reads of an entry, so a truncated route is never added.
        if (reader.HasFailed())
        {
            VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_WARNING,
                                "CBniService::ExtractClasslessStaticRoutes: Exceed buffer length in option 121\n");
            break;
        }
        vecRoutes.push_back({destination, router, uWidth});
    }
    return vecRoutes;
}

std::vector<uint8_t> HexStringToBytes(const CString& rstrText)
{
    return ToBytes(rstrText, ':', 16);
}

CMap<uint8_t, CBlob> ParseVendorOptions(std::span<const uint8_t> bytes)
{
    constexpr uint8_t uEND = 255; // Has no length.
    CMap<uint8_t, CBlob> mapOptions;
    for (CByteReader reader(bytes); reader.GetRemaining() != 0;)
    {
        const uint8_t uCode = reader.Read();
        // As the last byte 255 closes the list; anywhere else it is read as an ordinary code
        // followed by a length.
        if (uCode == uEND && reader.GetRemaining() == 0)
        {
            break;
        }
        // The inner read takes the length, the outer one that many bytes: 1 2 170 187 255 gives
        // option 1 with two bytes, then the end.
        const std::span<const uint8_t> value = reader.ReadBytes(reader.Read());
        if (reader.HasFailed() || (value.empty() && reader.GetRemaining() != 0)) // An empty one may close the list.
        {
            return {};
        }
        if (!value.empty())
        {
            mapOptions.Insert(uCode, CBlob(value.data(), static_cast<unsigned>(value.size())));
        }
    }
    return mapOptions;
}

} // namespace JxTech
