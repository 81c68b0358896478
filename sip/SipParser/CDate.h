#pragma once

#include "SipParser/CToken.h"

namespace JxTech
{

// The value of the Date header: "Sat, 13 Nov 2010 23:29:00 GMT".
class CDate
{
public:
    uint8_t m_uSecond = 0;
    uint8_t m_uMinute = 0;
    uint8_t m_uHour = 0;
    uint8_t m_uDay = 0;
    uint8_t m_uMonth = 0;     // 0: January.
    uint8_t m_uDayOfWeek = 0; // 0: Sunday.
    uint16_t m_uYear = 0;

    void Reset() { *this = CDate(); }
    // Strict about form, not about ranges; a failure leaves a reset date.
    JxResult Parse(const char*& rpc);
    // Writes nothing when month or day of the week are none.
    void Serialize(CBlob& rblob) const;

    bool operator==(const CDate&) const = default;

private:
    JxResult ParseFields(const char*& rpc);
};

} // namespace JxTech
