#pragma once

#include "CallManager/CCallProperties.h"
#include "SipParser/CSipPacketParser.h"

#include <optional>

namespace JxTech
{

class CStorage;

// Advice of charge, between call properties and the header "AOC":
//
//     AOC: type=active;charging;charging-info=currency;amount=25;multiplier=0.01;currency=EUR;
class CSipAocHeaderParser
{
public:
    static constexpr char ms_szHEADER[] = "AOC";

    // Null when the properties are incomplete or out of range.
    static std::unique_ptr<CSipHeader> GenerateHeader(const CCallProperties& rAoc, const CStorage& rStorage);
    // Success and none without the header; resFE_FAIL and none for one that cannot be accepted.
    static JxResult ParseHeader(const CSipPacketParser& rPacket, const CStorage& rStorage,
                                std::optional<CCallProperties>& rAoc);
};

} // namespace JxTech
