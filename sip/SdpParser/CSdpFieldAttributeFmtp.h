#pragma once

#include "SdpParser/CSdpObjectList.h"

#include <bitset>

namespace JxTech
{

// a=fmtp: a media format and its parameters, here as plain text.
class CSdpFieldAttributeFmtp : public CSdpParser
{
public:
    enum EFmtpType
    {
        eFMTP_TELEPHONE_EVENT,
        eFMTP_REDUNDANCY,
        eFMTP_GENERIC
    };
    static constexpr unsigned uINVALID_MEDIA_FORMAT = 0xFFFFFFFF;

    CSdpFieldAttributeFmtp() = default;
    CSdpFieldAttributeFmtp(const CSdpFieldAttributeFmtp&) = default;
    CSdpFieldAttributeFmtp& operator=(const CSdpFieldAttributeFmtp&) = default;
    virtual ~CSdpFieldAttributeFmtp() = default;

    virtual EFmtpType GetFmtpType() const { return eFMTP_GENERIC; }
    virtual std::unique_ptr<CSdpFieldAttributeFmtp> Clone() const
    {
        return std::make_unique<CSdpFieldAttributeFmtp>(*this);
    }

    // The special forms make their text from what they hold, and setting one does not change them.
    virtual CString GetParameters() const { return m_strParameters; }
    void SetParameters(const CString& rstrParameters) { m_strParameters = rstrParameters; }

    JxResult Parse(CSdpLine line);
    virtual JxResult ParseParameters(std::string_view parameters);
    virtual bool Validate() { return m_bIsValid = !m_strMediaFormat.IsEmpty() && !m_strParameters.IsEmpty(); }
    // Without parameters there is no line.
    void Serialize(CBlob& rblob) const;

    // The payload type; uINVALID_MEDIA_FORMAT when the format is no number.
    unsigned GetMediaFormat() const;

    bool operator==(const CSdpFieldAttributeFmtp& rOther) const
    {
        return m_strMediaFormat == rOther.m_strMediaFormat && GetParameters() == rOther.GetParameters();
    }

    CString m_strMediaFormat;

private:
    CString m_strParameters;
};

// The events of a "telephone-event" format (RFC 4733).
class CSdpFmtpTelEvent : public CSdpFieldAttributeFmtp
{
public:
    enum ETelEventGroup
    {
        eTEL_EVENT_DTMF,
        eTEL_EVENT_FLASH,
        eTEL_EVENT_FAX_MODEM
    };

    EFmtpType GetFmtpType() const override { return eFMTP_TELEPHONE_EVENT; }
    std::unique_ptr<CSdpFieldAttributeFmtp> Clone() const override { return std::make_unique<CSdpFmtpTelEvent>(*this); }
    CString GetParameters() const override;
    JxResult ParseParameters(std::string_view parameters) override; // An empty text stands for the events 0 to 15.
    bool Validate() override { return m_bIsValid = !m_strMediaFormat.IsEmpty() && IsAnyTelephoneEventSupported(); }

    void SetTelEventSupport(ETelEventGroup eGroup, bool bSupport);
    bool IsAnyTelephoneEventSupported() const { return m_events.any(); }

    std::bitset<256> m_events;
};

// The formats of a "red" format (RFC 2198).
class CSdpFmtpRedundancy : public CSdpFieldAttributeFmtp
{
public:
    EFmtpType GetFmtpType() const override { return eFMTP_REDUNDANCY; }
    std::unique_ptr<CSdpFieldAttributeFmtp> Clone() const override
    {
        return std::make_unique<CSdpFmtpRedundancy>(*this);
    }
    CString GetParameters() const override;
    JxResult ParseParameters(std::string_view parameters) override;
    bool Validate() override { return m_bIsValid = !m_strMediaFormat.IsEmpty() && !m_vecstrFormats.empty(); }

    std::vector<CString> m_vecstrFormats;
};

} // namespace JxTech
