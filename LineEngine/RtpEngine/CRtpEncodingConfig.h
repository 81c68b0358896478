#pragma once

#include "Basic/Result.h"
#include "MediaTransport/Encodings.h"

#include <array>

namespace JxTech
{

// The payload types of each encoding in both directions, and the QoS marks of its packets.
class CRtpEncodingConfig
{
public:
    struct SMarks
    {
        uint8_t m_uDSField = 0;
        uint8_t m_uTrafficClass = 0;
        uint8_t m_uUserPriority = uNO_USER_PRIORITY;
    };

    CRtpEncodingConfig();

    // eENCODING_NAME_MAX sets the mark of every encoding.
    JxResult SetDSFieldValue(EEncodingName eEncodingName, uint8_t uValue);
    JxResult SetTrafficClass(EEncodingName eEncodingName, uint8_t uValue);
    JxResult SetUserPriority(EEncodingName eEncodingName, uint8_t uValue);
    SMarks GetMarks(EEncodingName eEncodingName) const;

    JxResult EnableComfortNoiseTransport(bool bEnable);
    // A number from 96 to 127 that no other encoding has, or uRTP_NO_PAYLOAD_TYPE.
    JxResult SetDynamicPayloadType(EEncodingName eEncodingName, uint8_t uPayloadType, EEncodingMode eMode);
    uint8_t GetPayloadType(EEncodingName eEncodingName, EEncodingMode eMode) const;
    // eENCODING_NAME_MAX when none has it.
    EEncodingName GetEncodingName(uint8_t uPayloadType, EEncodingMode eMode) const;
    // Whether the last successful SetDynamicPayloadType changed anything.
    bool GetPayloadTypesChanged(bool bReset);

private:
    using PayloadTypes = std::array<uint8_t, eENCODING_NAME_MAX>;

    JxResult SetMark(uint8_t SMarks::*puMark, EEncodingName eEncodingName, uint8_t uValue);

    std::array<SMarks, eENCODING_NAME_MAX> m_astMarks;
    std::array<PayloadTypes, 2> m_aauPayloadTypes; // By eENCODING_MODE_SEND and eENCODING_MODE_RECV.
    bool m_bPayloadTypesChanged = false;
};

} // namespace JxTech
