/*
 * Checks that the call discriminator, once switched to fax relay, ignores late answer tones and
 * V.21 timeouts while the call is in fax mode.
 */
#include "EndPoints/CCallDiscriminator.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CCallDiscriminator, AToneThatIsReportedAfterTheSwitchToT38ChangesNothing)
{
    using enum CCallDiscriminator::EDisEventToAnalyse;
    CConnectionOptions options;
    options.m_bIgnoreCedSwitchover = options.m_bIgnoreV21Switchover = false;
    for (const auto eTone : {eCED, eCED_NO_PHASE_REVERSAL, eCED_PHASE_REVERSAL, eV21_TIMEOUT})
    {
        CCallDiscriminator discriminator(1);
        discriminator.SetFaxRelay();
        const auto hear = [&](bool bInFaxMode) {
            return discriminator.Analyse(eTone, CCallDiscriminator::eFROM_TELEPHONY,
                                         {.m_rOptions = options, .m_bInFaxMode = bInFaxMode});
        };
        EXPECT_FALSE(hear(true)) << eTone;
        // The same tone counts outside fax mode, which shows that the mode alone made the
        // difference above.
        EXPECT_TRUE(hear(false)) << eTone;
    }
}

} // namespace JxTech
