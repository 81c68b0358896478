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
