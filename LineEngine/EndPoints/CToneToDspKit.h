#pragma once

#include "DimApi/DimRequests.h"
#include "LineControl/CToneProfile.h"

namespace JxTech
{

// Plays tones on one DSP channel. A tone replaces the one before.
class CToneToDspKit
{
public:
    // That of a tone whose end the DSP reports.
    static constexpr uint16_t uTRANSACTION_REPORTED = 2;

    CToneToDspKit(const DIM_CHAN2_REQ_IF* pRequests, uint16_t uTcid) : m_pRequests(pRequests), m_uTcid(uTcid) {}

    // The gain on the way to the line, which a tone's levels make up for.
    void SetOutputLossPlan(double dDb) { m_dOutputLossPlanDb = dDb; }

    void PlayTone(const CToneProfile::SProfile& rstTone, bool bTowardsTelephony, bool bTowardsPacket) const;
    void StopTone() const;

private:
    unsigned GetNumber() const { return m_uTcid + 1u; }

    const DIM_CHAN2_REQ_IF* const m_pRequests;
    const uint16_t m_uTcid;
    double m_dOutputLossPlanDb = 0;
};

} // namespace JxTech
