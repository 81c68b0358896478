/*
 * Converts transports to names and back, with the names kept in one switch that both directions
 * use, and hashes text.
 */
#include "SipParser/CSipTransportTools.h"

#include "SipParser/CStringHelper.h"

namespace JxTech
{

const char* CSipTransportTools::ConvertTransportId(ESipTransport eTransport)
{
    switch (eTransport)
    {
    case eUDP:
        return "UDP";
    case eTCP:
        return "TCP";
    case eTLS:
        return "TLS";
    default:
        return nullptr;
    }
}

ESipTransport CSipTransportTools::ConvertTransportId(std::string_view name)
{
    for (const ESipTransport eTransport : {eUDP, eTCP, eTLS})
    {
        if (IsEqualNoCase(name, ConvertTransportId(eTransport)))
        {
            return eTransport;
        }
    }
    return eINVALID_TRANSPORT;
}

uint32_t CSipTransportTools::Hash(std::string_view text)
{
    uint32_t uHash = 0;
    for (const char c : text)
    {
        // "ab" gives 97 * 5 + 98 = 583, and overflow wraps. The cast makes bytes from 0x80
        // negative whether or not the platform's char is signed.
        uHash = uHash * 5 + static_cast<uint32_t>(static_cast<signed char>(c));
    }
    return uHash;
}

} // namespace JxTech
