#pragma once

#include "Cap/ByteCursor.h"
#include "IsdnIe/IsdnIeValues.h"

#include <memory>
#include <optional>

namespace JxTech
{

// The identifier octet, in codeset 0.
enum EIsdnIeId : uint8_t
{
    eISDN_IE_CHANGE_STATUS = 0x01,
    eISDN_IE_BEARER_CAPABILITY = 0x04,
    eISDN_IE_CAUSE = 0x08,
    eISDN_IE_CALL_STATE = 0x14,
    eISDN_IE_CHANNEL_IDENTIFICATION = 0x18,
    eISDN_IE_FACILITY = 0x1C,
    eISDN_IE_PROGRESS_INDICATOR = 0x1E,
    eISDN_IE_NOTIFICATION_INDICATOR = 0x27,
    eISDN_IE_DISPLAY = 0x28,
    eISDN_IE_KEYPAD_FACILITY = 0x2C,
    eISDN_IE_SIGNAL = 0x34,
    eISDN_IE_CONNECTED_NUMBER = 0x4C,
    eISDN_IE_CALLING_PARTY_NUMBER = 0x6C,
    eISDN_IE_CALLED_PARTY_NUMBER = 0x70,
    eISDN_IE_RESTART_INDICATOR = 0x79,
    eISDN_IE_USER_USER = 0x7E,
    eISDN_IE_SENDING_COMPLETE = 0xA1,
    eISDN_IE_REPEAT_INDICATOR = 0xD0
};

// One information element of a Q.931 message. Octets are numbered as there: the content begins with octet 3.
class CIsdnIe
{
public:
    static constexpr size_t uMAX_CONTENT = 255;

    virtual ~CIsdnIe() = default;

    virtual EIsdnIeId GetIeId() const = 0;
    virtual std::unique_ptr<CIsdnIe> Clone() const = 0;

    // Reads the content. False, after a trace, when it is refused: what was read until then stays.
    virtual bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) = 0;

    // Appends the whole element and answers its size. One that cannot be encoded, or does not fit, is left out: 0.
    size_t Transmit(CSpanWriter& rFrame, const CIsdnInterfaceInfo& rInfo) const;

    virtual void Dump(const char* pszPrefix) const = 0;

protected:
    static constexpr uint8_t uLAST = 0x80; // The extension bit: no octet of the same group follows.

    // The content; of a single-octet element, that octet. False when it cannot be done.
    virtual bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const = 0;

    // For Parse: each traces why it answers false.
    static bool HasSize(const char* pszIe, const CByteReader& rContent, size_t uSize);
    static bool IsLast(const char* pszIe, const char* pszOctet, uint8_t uOctet);
    // The low seven bits of an octet 3 that must be there, and the last of its group.
    static std::optional<uint8_t> ReadSoleOctet(const char* pszIe, CByteReader& rContent);

    static CString ReadText(CByteReader& rContent, size_t uMaxSize);
    static void WriteText(CSpanWriter& rContent, std::string_view text);
    static void WriteOctet(CSpanWriter& rContent, int nOctet) { rContent.Write(static_cast<uint8_t>(nOctet)); }
};

// What each class of element has by its identifier alone.
template <class IE, EIsdnIeId eID, class BASE = CIsdnIe>
class CIsdnIeOf : public BASE
{
public:
    static constexpr EIsdnIeId ms_eIE_ID = eID;

    EIsdnIeId GetIeId() const final { return eID; }
    std::unique_ptr<CIsdnIe> Clone() const final { return std::make_unique<IE>(static_cast<const IE&>(*this)); }
};

} // namespace JxTech
