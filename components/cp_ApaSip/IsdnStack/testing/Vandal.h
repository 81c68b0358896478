/*
 * Stresses layer 3 with damaged messages, random service requests, passing time and a plug that
 * comes and goes. It first collects sound messages, some fixed and some recorded from calls in
 * both directions, then feeds altered copies to randomly chosen lines. At the end it restores the
 * plug, waits ten minutes and restarts the calls that are in states other than the three it passes
 * over. What remains is left for the caller to check, and the seed determines the random sequence.
 */
#pragma once

#include "IsdnStack/testing/CPlayedUnit.h"

#include <random>

namespace JxTech
{

// Records calls between the lines 0 and 1, and hands their messages to both again, damaged.
// Meanwhile the service makes requests at random, and time passes.
inline void Vandalize(CPlayedUnit& rUnit, size_t uFrames, unsigned uSeed)
{
    std::vector<std::vector<uint8_t>> vecMessages;
    // Each starts with 08 01 and a single reference octet, so the reference is at index 2, where
    // the loop below overwrites it.
    for (const char* pszHex :
         {"08 01 01 62 1c 21 91 a1 1e 02 01 09 02 01 0e 30 16 0a 01 01 30 03 80 01 35 02 01 01 40 00 a1 02 81 00 a2 03 "
          "0a 01 00",
          "08 01 81 45 08 02 80 90 1c 17 91 a1 14 02 01 04 02 01 24 30 0c 30 07 a1 05 30 03 02 01 0c 02 01 07",
          "08 01 01 05 04 03 80 90 a3 1c 0c 91 a1 09 02 01 05 02 01 1e 0a 01 02", "08 01 81 7d 08 02 80 9e 14 01 07",
          "08 01 81 0d", "08 01 01 24", "08 01 01 31", "08 01 01 26"})
    {
        vecMessages.push_back(FromHex(pszHex));
    }
    for (const int nCaller : {0, 1})
    {
        rUnit.Connect(nCaller, 1 - nCaller);
        rUnit.Clear(nCaller, 1 - nCaller);
    }
    for (const CIsdnWire::SFrame& rstFrame : rUnit.TakeFrames())
    {
        // Keeps only call control messages: TEI management has another SAPI, and supervisory
        // frames carry no information.
        if (const CLapdDlc dlc(rstFrame.m_vecOctets); dlc.GetSapi() == 0 && !dlc.GetInformation().empty())
        {
            vecMessages.emplace_back(dlc.GetInformation().begin(), dlc.GetInformation().end());
        }
    }

    std::mt19937 random(uSeed);
    for (size_t uFrame = 0; uFrame < uFrames; ++uFrame)
    {
        // They go straight to layer 3: LAPD would stop nearly all.
        const int nLine = static_cast<int>(random() % 2);
        std::vector<uint8_t> vecOctets = vecMessages[random() % vecMessages.size()];
        // Sets the reference to 1, 2 or 3 and the top bit at random, for example 1 << 7 | 3 =
        // 0x83. This must precede the damage, which may leave fewer than three octets.
        vecOctets[2] = static_cast<uint8_t>(random() % 2 << 7 | (random() % 3 + 1));
        const size_t uAt = random() % vecOctets.size();
        // Cases 3 to 5 are absent on purpose of the odds: half the messages go on undamaged.
        switch (random() % 6)
        {
        case 0:
            vecOctets[uAt] = static_cast<uint8_t>(random());
            break;
        case 1:
            // With uAt 0 nothing is left, and layer 3 gets an empty message.
            vecOctets.resize(uAt);
            break;
        case 2:
            // A copy is needed because a vector cannot be given a range of itself to insert. With
            // six octets and uAt 4, the last two are repeated and eight result.
            const std::vector<uint8_t> vecTail(vecOctets.begin() + uAt, vecOctets.end());
            vecOctets.insert(vecOctets.end(), vecTail.begin(), vecTail.end());
        }
        const bool bBus = rUnit.m_vecLines[nLine].IsMultipoint();
        const int nTei = random() % 16 == 0 ? nGROUP_TEI : bBus ? 64 + static_cast<int>(random() % 3) : 0;
        // CLapdDlc expects a whole frame, so address and control octets go in front: TEI 64 gives
        // 00 81 03.
        vecOctets.insert(vecOctets.begin(), {0, static_cast<uint8_t>(nTei << 1 | 1), 3});
        rUnit.m_stack.SendDlMessage({nLine, eDL_DATA_INDICATION, nTei, CLapdDlc(vecOctets)});

        // References come from the same 1 to 3 as in the messages, so that requests often meet
        // calls the messages have made.
        const CIsdnCCbCall call{nLine, static_cast<int>(random() % 3 + 1), EIsdnCallDirection(random() % 2), false,
                                bBus ? 64 : 0};
        // The + 1 includes the suspend request; the choice depends on the order of the enumerators
        // between the two.
        const auto eRequest =
            EIsdnPrimitive(eISDN_ALERTING_REQUEST + random() % (eISDN_SUSPEND_REQUEST - eISDN_ALERTING_REQUEST + 1));
        rUnit.m_stack.DispatchCCbMsg(rUnit.MakeRequest(call, eRequest));
        if (uFrame % 8 == 0)
        {
            rUnit.Wait(1 + random() % 2000);
        }
        if (uFrame % 512 == 0)
        {
            rUnit.m_board->Do(random() % 4 == 0 ? "Bri2 unplug" : "Bri2 plug");
        }
    }
    // The last random action may have left the plug out.
    rUnit.m_board->Do("Bri2 plug");
    rUnit.Wait(600000);

    // The service gives up what it has been told of. All other calls must have ended by themselves.
    for (const int nLine : {0, 1})
    {
        for (size_t uIndex = 0; const CIsdnCall* pCall = rUnit.m_stack.GetIfFromIfNum(nLine)->GetIsdnCall(uIndex);)
        {
            const uint8_t uState = GetCallStateValue(pCall->m_eState);
            if (uState == eCALL_STATE_NULL || uState == eCALL_STATE_RELEASE_REQ || uState == eCALL_STATE_CALL_ABORT)
            {
                ++uIndex;
            }
            else
            {
                // The index stays, as the next call moves into the freed place. The loop ends only
                // if the request removes the call or brings it to one of the three states above.
                rUnit.m_stack.DispatchCCbMsg({pCall->GetCCbCall(), eISDN_Q931_RESTART_REQUEST});
            }
        }
    }
}

} // namespace JxTech
