#pragma once

#include "SipParser/CSipMessageBody.h"

#include <initializer_list>

// The bodies of the INFO requests that carry keys, the hook flash and the call-waiting tone.
namespace JxTech
{

// All are of the media type "application".
inline constexpr char szSUBTYPE_NORTEL_DIGITS[] = "vnd.nortelnetworks.digits";
inline constexpr char szSUBTYPE_DTMF_RELAY[] = "dtmf-relay";
inline constexpr char szSUBTYPE_BROADSOFT[] = "broadsoft";

std::unique_ptr<CSipMessageBody> CreateApplicationBody(const char* pszSubtype, std::string_view content);

std::unique_ptr<CSipMessageBody> BuildNortelDigitsBody(char cDigit);
std::unique_ptr<CSipMessageBody> BuildDtmfRelayBody(char cDigit, unsigned uDurationMs);
std::unique_ptr<CSipMessageBody> BuildHookFlashBody();

// Empty when the body has no digits, or something else among them.
CString ReadNortelDigits(std::string_view body);
CString ReadDtmfRelayDigits(std::string_view body);
bool IsHookFlashBody(std::string_view body);

// A softswitch asks for the call-waiting tone, with who is calling, or for its end.
class CCallWaitingTonePacket
{
public:
    enum ECommand
    {
        eNONE,
        ePLAY,
        eSTOP
    };

    explicit CCallWaitingTonePacket(std::string_view body);

    // The pattern is an extended regular expression for the whole number. An empty or faulty one matches nothing.
    bool IsNumberPrivate(std::string_view pattern) const;

    ECommand m_eCommand = eNONE;
    CString m_strTone;
    CString m_strName;
    CString m_strNumber;
};

} // namespace JxTech
