#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// How a SIP message travels. One bit each, so that sets fit in a word.
enum ESipTransport : uint32_t
{
    eINVALID_TRANSPORT = 0,
    eUDP = 1,
    eTCP = 2,
    eTLS = 4
};

// Of an address that names none.
constexpr uint16_t GetDefaultSipPort(bool bTls)
{
    return bTls ? 5061 : 5060;
}
constexpr uint16_t OrDefaultSipPort(uint16_t uPort, bool bTls)
{
    return uPort != 0 ? uPort : GetDefaultSipPort(bTls);
}

class CSipTransportTools
{
public:
    static const char* ConvertTransportId(ESipTransport eTransport); // "UDP", "TCP", "TLS"; null for others.
    static ESipTransport ConvertTransportId(std::string_view name);  // Without regard to case.
    static bool IsStreaming(ESipTransport eTransport) { return eTransport == eTCP || eTransport == eTLS; }

    // The hash of transaction keys and tags: the one of several texts is the sum of theirs.
    static uint32_t Hash(std::string_view text);
};

} // namespace JxTech
