/*
 * Keeps a table of payload type numbers for each direction, indexed by encoding, and the QoS marks
 * of every encoding. An encoding finds its number by index, while a number finds its encoding by a
 * search through the table. SetDynamicPayloadType therefore refuses a number that another encoding
 * holds in the same direction, or the search would answer the wrong one. The constructor lays down
 * the fixed numbers, which also serve as the reference when an encoding wants its own back.
 */
#include "RtpEngine/CRtpEncodingConfig.h"

#include "Basic/JxAssert.h"

#include <algorithm>

namespace JxTech
{

CRtpEncodingConfig::CRtpEncodingConfig()
{
    for (PayloadTypes& rauTypes : m_aauPayloadTypes)
    {
        // Encodings without a fixed number must be marked as having none before the known ones are
        // filled in.
        rauTypes.fill(uRTP_NO_PAYLOAD_TYPE);
        rauTypes[eENCODING_NAME_COMFORT_NOISE] = uRTP_PAYLOAD_TYPE_COMFORT_NOISE;
        rauTypes[eENCODING_NAME_PCMU] = uRTP_PAYLOAD_TYPE_PCMU;
        rauTypes[eENCODING_NAME_PCMA] = uRTP_PAYLOAD_TYPE_PCMA;
        rauTypes[eENCODING_NAME_G723] = 4;
        rauTypes[eENCODING_NAME_G729] = 18;
    }
}

JxResult CRtpEncodingConfig::SetMark(uint8_t SMarks::*puMark, EEncodingName eEncodingName, uint8_t uValue)
{
    JX_ASSERT(eEncodingName >= eENCODING_NAME_MIN_CODEC && eEncodingName <= eENCODING_NAME_MAX);
    // eENCODING_NAME_MAX is no index but matches every slot, so one call can mark all encodings.
    for (unsigned u = 0; u < m_astMarks.size(); ++u)
    {
        if (eEncodingName == u || eEncodingName == eENCODING_NAME_MAX)
        {
            m_astMarks[u].*puMark = uValue;
        }
    }
    return resS_OK;
}

JxResult CRtpEncodingConfig::SetDSFieldValue(EEncodingName eEncodingName, uint8_t uValue)
{
    return SetMark(&SMarks::m_uDSField, eEncodingName, uValue);
}

JxResult CRtpEncodingConfig::SetTrafficClass(EEncodingName eEncodingName, uint8_t uValue)
{
    return SetMark(&SMarks::m_uTrafficClass, eEncodingName, uValue);
}

JxResult CRtpEncodingConfig::SetUserPriority(EEncodingName eEncodingName, uint8_t uValue)
{
    return SetMark(&SMarks::m_uUserPriority, eEncodingName, uValue);
}

CRtpEncodingConfig::SMarks CRtpEncodingConfig::GetMarks(EEncodingName eEncodingName) const
{
    // eENCODING_NAME_MAX is fine for the setters but not here, where it would index past the end;
    // default marks are answered instead.
    return JX_ASSERT(eEncodingName < eENCODING_NAME_MAX) ? m_astMarks[eEncodingName] : SMarks{};
}

JxResult CRtpEncodingConfig::EnableComfortNoiseTransport(bool bEnable)
{
    for (PayloadTypes& rauTypes : m_aauPayloadTypes)
    {
        rauTypes[eENCODING_NAME_COMFORT_NOISE] = bEnable ? uRTP_PAYLOAD_TYPE_COMFORT_NOISE : uRTP_NO_PAYLOAD_TYPE;
    }
    return resS_OK;
}

JxResult CRtpEncodingConfig::SetDynamicPayloadType(EEncodingName eEncodingName, uint8_t uPayloadType,
                                                   EEncodingMode eMode)
{
    // An encoding that has carried a clear mode gets its fixed number back.
    const bool bDynamic = uPayloadType >= 96 && uPayloadType <= 127;
    // A freshly built configuration tells the fixed number. G.729 may thus go back to 18, but 4 is
    // refused for it.
    if (!JX_ASSERT(eEncodingName < eENCODING_NAME_MAX_CODEC) || eMode > eENCODING_MODE_SENDRECV ||
        (!bDynamic && uPayloadType != uRTP_NO_PAYLOAD_TYPE &&
         uPayloadType != CRtpEncodingConfig().GetPayloadType(eEncodingName, eENCODING_MODE_SEND)))
    {
        return resFE_FAIL;
    }

    // Work goes on in a copy, so a clash in the second direction leaves the first unchanged too.
    auto aauTypes = m_aauPayloadTypes;
    for (const EEncodingMode eDirection : {eENCODING_MODE_SEND, eENCODING_MODE_RECV})
    {
        if (eMode == eDirection || eMode == eENCODING_MODE_SENDRECV)
        {
            // Having no payload type is owned by nobody, so several encodings may be without one.
            // The send number of telephone events counts as theirs for receiving as well.
            const EEncodingName eOwner = GetEncodingName(uPayloadType, eDirection);
            if (eOwner != eENCODING_NAME_MAX && eOwner != eEncodingName)
            {
                return resFE_FAIL;
            }
            aauTypes[eDirection][eEncodingName] = uPayloadType;
        }
    }
    // Setting the same number again clears the flag.
    m_bPayloadTypesChanged = std::exchange(m_aauPayloadTypes, aauTypes) != aauTypes;
    return resS_OK;
}

uint8_t CRtpEncodingConfig::GetPayloadType(EEncodingName eEncodingName, EEncodingMode eMode) const
{
    return JX_ASSERT(eEncodingName < eENCODING_NAME_MAX_CODEC) && JX_ASSERT(eMode < eENCODING_MODE_SENDRECV)
               ? m_aauPayloadTypes[eMode][eEncodingName]
               : uRTP_NO_PAYLOAD_TYPE;
}

EEncodingName CRtpEncodingConfig::GetEncodingName(uint8_t uPayloadType, EEncodingMode eMode) const
{
    if (!JX_ASSERT(eMode < eENCODING_MODE_SENDRECV) || uPayloadType == uRTP_NO_PAYLOAD_TYPE)
    {
        return eENCODING_NAME_MAX;
    }
    const PayloadTypes& rauTypes = m_aauPayloadTypes[eMode];
    // A miss ends at the array's end, whose distance from the start is eENCODING_NAME_MAX, the
    // answer for none.
    const auto it = std::ranges::find(rauTypes, uPayloadType);
    // A peer that has a number of its own for events may send them under it too.
    return it == rauTypes.end() &&
                   uPayloadType == m_aauPayloadTypes[eENCODING_MODE_SEND][eENCODING_NAME_TELEPHONE_EVENT]
               ? eENCODING_NAME_TELEPHONE_EVENT
               : static_cast<EEncodingName>(it - rauTypes.begin());
}

bool CRtpEncodingConfig::GetPayloadTypesChanged(bool bReset)
{
    // Answers the old flag; the new one survives only if it was set and no reset is asked for.
    return std::exchange(m_bPayloadTypesChanged, m_bPayloadTypesChanged && !bReset);
}

} // namespace JxTech
