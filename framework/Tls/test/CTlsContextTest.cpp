/*
 * Checks which cipher strings a context accepts, and that after a refused one it still holds
 * "ALL", the value it began with.
 */
#include "Tls/CTlsContext.h"

#include <gtest/gtest.h>

using namespace JxTech;

TEST(CTlsContext, TakesOnlyWhatACipherListNeeds)
{
    struct SCase
    {
        const char* pszCiphers;
        JxResult res;
    };
    // "@STRENGTH" passes, while its shortened form and "@SECLEVEL=0" do not; "TLS_AES" contains an
    // underscore, which no accepted case has.
    constexpr SCase astCASES[] = {
        {"HIGH+kRSA+SHA1:MEDIUM:!aNULL @STRENGTH", resS_OK},
        {"", resS_OK},
        {"ALL:@SECLEVEL=0", resFE_INVALID_ARGUMENT},
        {"ALL:@STR", resFE_INVALID_ARGUMENT},
        {"TLS_AES", resFE_INVALID_ARGUMENT},
    };
    for (const SCase& rstCase : astCASES)
    {
        CTlsContext context;
        CString strCiphers;
        EXPECT_EQ(rstCase.res, context.SetCiphers(rstCase.pszCiphers)) << rstCase.pszCiphers;
        context.GetCiphers(&strCiphers);
        EXPECT_STREQ(rstCase.res == resS_OK ? rstCase.pszCiphers : "ALL", strCiphers.CStr());
    }
}
