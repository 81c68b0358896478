/*
 * Builds, at compile time, the table that leads from a package's ID to its syslog name and filter
 * number. The rows are written sparsely by ID and spread into an array that is indexed by ID, so a
 * lookup by ID needs no search, while a lookup by filter number has to walk the whole array. IDs
 * without a row keep the defaults.
 */
#pragma once

#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

// What syslog calls a package, and the number that selects it in the operator's filter; several may share one.
struct SDiagnosticPackage
{
    // The defaults serve every ID without a row, such as 30: it traces as "unknown" and answers to
    // filter number 0, together with Assert, TavikFW, SRTP and Mikey.
    const char* m_pszName = "unknown";
    int m_nFilterNumber = 0;
};

inline constexpr auto g_astDIAGNOSTIC_PACKAGES = [] {
    struct SRow
    {
        // Must equal the package's value in EJxPackageId. IDs 85 to 97 have rows here but no
        // enumerator there.
        uint32_t m_uId;
        SDiagnosticPackage m_stPackage;
    };
    constexpr SRow astROWS[] = {
        {1, {"Assert", 0}},
        {2, {"TavikFW", 0}},
        {3, {"RTP", 510}},
        {4, {"SRTP", 0}},
        {5, {"RTCP", 515}},
        {22, {"Mikey", 0}},
        {47, {"CallManager", 110}},
        {48, {"CallTable", 120}},
        {49, {"CallRouter", 130}},
        {50, {"CallRouteTable", 140}},
        {51, {"CallMappingTable", 160}},
        {52, {"CallHuntTable", 150}},
        {53, {"CallSigPropsTable", 170}},
        {54, {"CallSipRedirectTable", 175}},
        {55, {"Cdr", 180}},
        {56, {"SipEngine", 410}},
        {57, {"SipSignaling", 430}},
        {58, {"SipStack", 440}},
        {59, {"MiptProv", 620}},
        {60, {"CommandDigitInt", 210}},
        {61, {"IsdnProv", 620}},
        {62, {"IsdnInterface", 220}},
        {63, {"IsdnStackL1State", 225}},
        {64, {"IsdnStackL2Raw", 230}},
        {65, {"IsdnStackL2Msg", 240}},
        {66, {"IsdnStackL2State", 250}},
        {67, {"IsdnStackL3Msg", 260}},
        {68, {"IsdnStackL3State", 270}},
        {69, {"LineEngine", 320}},
        {70, {"EndPoint", 320}},
        {71, {"PotsEndPoint", 340}},
        {72, {"PstnEndPoint", 350}},
        {73, {"IsdnEndPoint", 330}},
        {74, {"T38", 530}},
        {75, {"TelIfProv", 620}},
        {76, {"Dsp", 360}},
        {77, {"SdpTools", 560}},
        {78, {"Initialization", 660}},
        {79, {"Network", 665}},
        {80, {"FileTransfer", 666}},
        {81, {"Admin", 670}},
        {82, {"Unit", 680}},
        {83, {"FxsInterface", 710}},
        {84, {"FxoInterface", 720}},
        {85, {"CasProv", 620}},
        {86, {"CasInterface", 810}},
        {87, {"CasCallCtrlCx", 820}},
        {88, {"CasCallCtrlCxStates", 825}},
        {89, {"CasCallCtrlCxAllEv", 830}},
        {90, {"CasCallCtrlMpx", 840}},
        {91, {"CasCallCtrlMpxAllStackEv", 850}},
        {92, {"CasCallCtrlMpxAllCallManagerEv", 860}},
        {93, {"CasCallCtrlMpxAllLineEngineEv", 870}},
        {94, {"CasStackIfMsg", 880}},
        {95, {"CasStackSigMsg", 890}},
        {96, {"CasStackSigState", 900}},
        {97, {"CasStackDigitMsg", 910}},
        {98, {"IpSync", 280}},
        {99, {"TR069", 625}},
    };
    std::array<SDiagnosticPackage, ePACKAGE_COUNT> astPackages;
    for (const SRow& rstRow : astROWS)
    {
        // The ID is the index. One of ePACKAGE_COUNT or more does not compile, as this runs in a
        // constant expression; of two rows with the same ID the later one would replace the other
        // without a word.
        astPackages[rstRow.m_uId] = rstRow.m_stPackage;
    }
    return astPackages;
}();

} // namespace JxTech
