/*
 * Turns script lines into stimuli for a CIsdnState and compares the text of what comes back with
 * the text after "=>". An input goes in as a primitive of the service, a frame of the peer, an
 * event of the link, or time that passes. Whatever the state machine sends, to the service or to
 * the line, arrives in the two overridden Send methods, which write it to the log that Do() then
 * takes. m_handle ties the steps together, as it holds the reference and direction that both
 * requests and received frames use.
 */
#include "CCallScript.h"
#include "Cap/Text.h"
#include "IsdnQ931/testing/Describe.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// Takes off what follows the mark, and answers it.
std::string_view CutOff(std::string_view& rText, std::string_view mark)
{
    const size_t uAt = rText.find(mark);
    // Without the mark the text stays whole and the answer is empty, so a line with no "#" has no
    // cause.
    const std::string_view tail = uAt == rText.npos ? "" : rText.substr(uAt + mark.size());
    rText = Trim(rText.substr(0, uAt));
    return Trim(tail);
}

int ToNumber(std::string_view text)
{
    // With no digit the position is npos, on which substr() would throw; capped to the size it
    // gives an empty text and so 0.
    return std::atoi(std::string(text.substr(std::min(text.find_first_of("0123456789"), text.size()))).c_str());
}

} // namespace

CCallScript& CCallScript::Play(std::string_view script)
{
    std::istringstream lines{std::string(script)};
    for (std::string strLine; std::getline(lines, strLine);)
    {
        std::string_view input = strLine;
        const std::string_view expected = CutOff(input, "=>");
        if (!input.empty())
        {
            EXPECT_EQ(Do(input), expected) << "after " << input;
        }
    }
    return *this;
}

std::string CCallScript::Do(std::string_view input)
{
    // The octets stand last, so they come off first; only then does "#17 | 1e 02 80 88" leave a
    // plain 17.
    std::vector<uint8_t> vecElements = FromHex(CutOff(input, "|"));
    if (const std::string_view cause = CutOff(input, "#"); !cause.empty())
    {
        // The cause goes before the other elements; 16 is sent as 0x90, with the top bit set.
        vecElements.insert(vecElements.begin(),
                           {eISDN_IE_CAUSE, 2, 0x80, static_cast<uint8_t>(0x80 | ToNumber(cause))});
    }

    if (input.starts_with("wait"))
    {
        return Wait(ToNumber(input));
    }
    if (input == "calls")
    {
        size_t uCalls = 0;
        for (; m_rIf.GetIsdnCall(uCalls) != nullptr; ++uCalls)
        {
        }
        return std::to_string(uCalls);
    }
    if (input.starts_with("link"))
    {
        const ELapdDlPrimitive eUp = input.starts_with("link up") ? eDL_ESTABLISH_INDICATION : eDL_ESTABLISH_CONFIRM;
        m_state.DispatchDlMsg({0, input.starts_with("link down") ? eDL_RELEASE_INDICATION : eUp, ToNumber(input)});
    }
    else if (input == "line down")
    {
        m_state.DispatchDlMsg({0, eDL_PHYSICAL_LINK_DOWN, 0});
    }
    else if (input.starts_with("<"))
    {
        // "<64 Connect" splits into the prefix "<64", which holds the TEI and flag, and the name.
        const std::string_view name = CutOff(input, " ");
        Receive(input, name, std::move(vecElements));
    }
    else
    {
        Request(input, vecElements);
    }
    return TakeLog();
}

void CCallScript::Receive(std::string_view prefix, std::string_view name, std::vector<uint8_t> vecElements)
{
    uint8_t uType = 0;
    while (uType < 0x7F && name != ConvertMsgType2Text(EIsdnMsgType{uType}))
    {
        ++uType;
    }
    const bool bFlagSet = prefix.starts_with("<!");
    if ((uType == eISDN_MSG_SETUP || uType == eISDN_MSG_RESUME) && !bFlagSet)
    {
        m_handle.m_eDirection = eISDN_INBOUND;
    }
    // The flag marks messages to the side that chose the reference, so the peer sets it on calls
    // that began here.
    const bool bFlag = bFlagSet || m_handle.m_eDirection == eISDN_OUTBOUND;
    std::vector<uint8_t> vecFrame = {0, static_cast<uint8_t>(ToNumber(prefix) << 1 | 1), 0, 0, 8, 2, 0, 0, uType};
    vecFrame[6] = static_cast<uint8_t>(m_handle.m_nCallRef >> 8);
    vecFrame[7] = static_cast<uint8_t>(m_handle.m_nCallRef);
    if (m_rIf.GetCallRefLength() == 1)
    {
        vecFrame.erase(vecFrame.begin() + 6);
        vecFrame[5] = 1;
    }
    // Set after the erasing above, so that it lands in the first octet of the reference at either
    // length.
    vecFrame[6] |= bFlag ? 0x80 : 0;
    vecFrame.insert(vecFrame.end(), vecElements.begin(), vecElements.end());
    m_state.DispatchDlMsg({0, eDL_DATA_INDICATION, ToNumber(prefix), CLapdDlc(vecFrame)});
}

void CCallScript::Request(std::string_view name, const std::vector<uint8_t>& rvecElements)
{
    CIsdnCCbMessage request{m_handle, eISDN_FACILITY_REQUEST};
    while (name != CIsdnCCbMessage::ConvertPrimitiveToText(request.m_ePrimitive))
    {
        // The search runs downwards from the Facility Request and fails here, before it leaves the
        // range of primitives.
        ASSERT_NE(request.m_ePrimitive, eISDN_ABORT_INDICATION) << name;
        request.m_ePrimitive = static_cast<EIsdnPrimitive>(request.m_ePrimitive - 1);
    }
    if (request.m_ePrimitive == eISDN_SETUP_REQUEST || request.m_ePrimitive == eISDN_RESUME_REQUEST)
    {
        request.m_call.m_eDirection = m_handle.m_eDirection = eISDN_OUTBOUND;
    }

    // PROGRESS admits all that the scripts need.
    CIsdnInterfaceInfo info = MakeLine(false, false);
    info.m_bFacilityServices = true;
    CIsdnIes refused;
    CIsdnIeParser(info, "", request.m_ies, refused).HandleIes(eISDN_MSG_PROGRESS, eISDN_PD_Q931, rvecElements);
    for (CIsdnIeFacility* pFacility : request.m_ies.GetIes<CIsdnIeFacility>())
    {
        pFacility->m_eTag = static_cast<EIsdnFacilityTag>(pFacility->m_eTag + 1);
    }
    m_state.DispatchCCbMsg(std::move(request));
}

void CCallScript::SendCCbMessage(CIsdnCCbMessage message)
{
    if (message.m_ePrimitive == eISDN_SETUP_INDICATION || message.m_ePrimitive == eISDN_RESUME_INDICATION)
    {
        // Later requests must name the call as the state machine has announced it.
        m_handle = message.m_call;
    }
    Log(Describe(message));
}

void CCallScript::SendDlMessage(CLapdDlMessage message)
{
    std::string strText = message.m_nTei == 0 ? "> " : ">" + std::to_string(message.m_nTei) + " ";
    if (message.m_ePrimitive == eDL_ESTABLISH_REQUEST)
    {
        return Log(strText + "link");
    }
    const bool bUnitData = message.m_ePrimitive == eDL_UNIT_DATA_REQUEST;
    EXPECT_EQ(bUnitData, message.m_nTei == nGROUP_TEI);
    // Skips two address octets, one control octet or two, the protocol discriminator and the
    // length octet, then the reference itself.
    std::span<const uint8_t> rest = message.m_dlc.GetOctets().subspan((bUnitData ? 5 : 6) + m_rIf.GetCallRefLength());
    strText += ConvertMsgType2Text(EIsdnMsgType{rest[0]});
    // Only leading causes become "#" text; octets past the second are diagnostics, as in "#102 [33
    // 30 33]".
    for (rest = rest.subspan(1); !rest.empty() && rest[0] == eISDN_IE_CAUSE; rest = rest.subspan(2 + rest[1]))
    {
        strText += " #" + std::to_string(rest[3] & 0x7F) +
                   (rest[1] > 2 ? " [" + ToHex(rest.subspan(4, rest[1] - 2)) + "]" : "");
    }
    Log(rest.empty() ? strText : strText + " | " + ToHex(rest));
}

} // namespace JxTech
