/*
 * Checks the supplementary services that travel in facility elements of ordinary call messages:
 * advice of charge and call rerouteing, from the network's side and the user's. The scripts
 * compare whole elements in octets, including the invoke id that ties an answer to its request, so
 * the ids must be predictable. In these elements a1 is a request, a2 a result and a3 an error. The
 * tag in an indication shows what the service is told about the element.
 */
#include "CCallScript.h"
#include "IsdnIe/CIsdnIeFacility.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using enum CIsdnInterfaceInfo::EAocESupport;

const std::string g_strSetup = "< Setup | 04 03 80 90 a3 ";
const std::string g_strChargingRequest = "1c 0c 91 a1 09 02 01 05 02 01 1e 0a 01 02";
const std::string g_strNoCharge = "1c 0b 91 a1 08 02 01 01 02 01 23 05 00";

// The counter of invoke ids outlives a single line, so ids would depend on the tests that ran
// before. Build the line right before the script that expects 02 01 01.
CIsdnInterfaceInfo MakeFacilityLine(bool bNetwork, CIsdnInterfaceInfo::EAocESupport eAoc = eAOC_NO,
                                    ESwitchType eSwitchType = eSWITCH_DSS1_BRI)
{
    CIsdnInterfaceInfo info = MakeLine(bNetwork, false, eSwitchType);
    info.m_bFacilityServices = true;
    info.m_eAocESupport = eAoc;
    info.m_eCallRerouting = CIsdnInterfaceInfo::eREROUTING_RELAY;

    // So that the next invoke has the id 1.
    while (CIsdnIeFacility::GetNextInvokeId() != 0x7FFF)
    {
    }
    return info;
}

// The counter is one hex digit that completes the octet "0", so '5' gives 05 and the lengths in
// the element stay right.
std::string Rerouteing(char cCounter)
{
    return std::string("1c 21 91 a1 1e 02 01 09 02 01 0e 30 16 0a 01 01 30 03 80 01 35 02 01 0") + cCounter +
           " 40 00 a1 02 81 00 a2 03 0a 01 00";
}

} // namespace

// The answer waits for the next message to the user and repeats the request's id 5. The line with
// the service then adds the charge when it clears; the other answers with an error, a different
// one for the later request.
TEST(CIsdnAocState, NetworkAnswersTheRequestWithItsFirstMessage)
{
    CCallScript(MakeFacilityLine(true, eAOC_EXPLICIT))
        .Play(g_strSetup + g_strChargingRequest + "=> Setup Indication tag 4")
        .Play("Proceeding Request => > Call Proceeding | 1c 0d 91 a2 0a 02 01 05 30 05 02 01 1e 05 00")
        .Play("Alerting Request => > Alerting")
        .Play("Disconnect Request #16 => > Disconnect #16 | " + g_strNoCharge);
    CCallScript(MakeFacilityLine(true))
        .Play(g_strSetup + g_strChargingRequest + "=> Setup Indication tag 1")
        .Play("Proceeding Request => > Call Proceeding | 1c 09 91 a3 06 02 01 05 02 01 03")
        .Play("< Facility |" + g_strChargingRequest + "=> Facility Indication tag 1")
        .Play("Alerting Request => > Alerting | 1c 09 91 a3 06 02 01 05 02 01 07")
        .Play("Disconnect Request #16 => > Disconnect #16");
}

// No request is needed here. The service brings its own charge element, so the network side must
// not add a second.
TEST(CIsdnAocState, NetworkChargesUnaskedAndOnlyOnce)
{
    const std::string strFree = "1c 0d 91 a1 0a 02 01 07 02 01 23 30 02 81 00";
    CCallScript(MakeFacilityLine(true, eAOC_AUTOMATIC))
        .Play(g_strSetup + "=> Setup Indication tag 4")
        .Play("Proceeding Request => > Call Proceeding")
        .Play("Disconnect Request #16 |" + strFree + "=> > Disconnect #16 | " + strFree);
}

TEST(CIsdnAocState, UserIsToldTheChargesThatItWants)
{
    // The third answer has the id 2 where the request had 1, so it is not taken as the answer.
    // Only the error stops the charges from being reported as such. The first entry names the
    // tuple, which gives the list its type.
    for (const auto& [pszAnswer, pszTag, pszChargeTag] : {std::tuple("1c 06 91 a2 03 02 01 01", "6", "12"),
                                                          {"1c 09 91 a3 06 02 01 01 02 01 03", "7", "1"},
                                                          {"1c 06 91 a2 03 02 01 02", "0", "12"}})
    {
        CCallScript(MakeFacilityLine(false, eAOC_EXPLICIT))
            .Play("Setup Request => > Setup | 1c 0c 91 a1 09 02 01 01 02 01 1e 0a 01 02")
            .Play(std::string("< Alerting |") + pszAnswer + "=> Alerting Indication tag " + pszTag)
            .Play("< Disconnect #16 |" + g_strNoCharge + "=> Disconnect Indication #16 tag " + pszChargeTag);
    }
    // Neither setting asks for charges in the Setup.
    for (const auto& [eAoc, pszTag] : {std::pair(eAOC_NO, "1"), {eAOC_TRANSPARENT, "12"}})
    {
        CCallScript(MakeFacilityLine(false, eAoc))
            .Play("Setup Request => > Setup")
            .Play("< Release Complete |" + g_strNoCharge + "=> Reject Indication tag " + pszTag);
    }
}

// A count of 6 is refused at once with an error, while 5 is passed on, and its result is held back
// until the Disconnect.
TEST(CIsdnDiversionState, NetworkAcceptsARerouteingWhenItClears)
{
    CCallScript(MakeFacilityLine(true))
        .Play("Setup Request => > Setup\n< Alerting => Alerting Indication")
        .Play("< Facility |" + Rerouteing('6') +
              "=> > Facility | 1c 09 91 a3 06 02 01 09 02 01 18; Facility Indication tag 1")
        .Play("< Facility |" + Rerouteing('5') + "=> Facility Indication tag 26")
        .Play("Disconnect Request #31 => > Disconnect #31 | 1c 06 91 a2 03 02 01 09");
}

// The count of 5 that passes above is refused here, because the Setup has already announced a
// fifth diversion.
TEST(CIsdnDiversionState, NetworkCountsTheDiversionThatTheUserHasNot)
{
    const std::string strFifthLeg = "1c 11 91 a1 0e 02 01 02 02 01 0f 30 06 02 01 05 0a 01 01";
    CCallScript(MakeFacilityLine(true))
        .Play("Setup Request |" + strFifthLeg + "=> > Setup | " + strFifthLeg)
        .Play("< Facility |" + Rerouteing('5') +
              "=> > Facility | 1c 09 91 a3 06 02 01 09 02 01 18; Facility Indication tag 1");
}

TEST(CIsdnDiversionState, NetworkRefusesARerouteingThatItsProtocolLacks)
{
    CCallScript(MakeFacilityLine(true, eAOC_NO, eSWITCH_NI2))
        .Play("Setup Request => > Setup")
        .Play("< Facility |" + Rerouteing('1') +
              "=> > Facility | 1c 09 91 a3 06 02 01 09 02 01 03; Facility Indication tag 1");
}

TEST(CIsdnDiversionState, UserHearsHowItsRerouteingEnds)
{
    // A result, an error, 10000 ms of silence or the loss of the link each end the request. The
    // long wait at the end shows that no second outcome follows.
    for (const char* pszScript : {
             "< Disconnect #31 | 1c 06 91 a2 03 02 01 09     => Disconnect Indication #31 tag 28",
             "< Facility | 1c 09 91 a3 06 02 01 09 02 01 03  => Facility Indication tag 29",
             "wait 10000                                     => Facility Indication tag 29",
             "link down                                      => Release Indication #38; Data Link Down",
         })
    {
        CCallScript(MakeFacilityLine(false))
            .Play(g_strSetup + "=> Setup Indication")
            .Play("Facility Request |" + Rerouteing('1') + "=> > Facility | " + Rerouteing('1'))
            .Play(pszScript)
            .Play("wait 60000 =>");
    }
}

} // namespace JxTech
