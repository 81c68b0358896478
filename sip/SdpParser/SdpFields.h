/*
 * Holds lines of an SDP description as objects, one class for each kind. Network, address, media
 * and transport types are stored as text and looked up at each call of a getter, so a name that
 * the tables do not know survives reading and writing. The usual course is to call Parse() or fill
 * the fields, then Validate(), which stores its result in m_bIsValid, then Serialize(), which
 * asserts it. The origin and connection lines share the address fields of a common base.
 */
#pragma once

#include "SdpParser/CSdpLine.h"

namespace JxTech
{

// What the lines that name a network address have in common.
class CSdpAddressHolder : public CSdpParser
{
public:
    // Only the text is stored, so a change of the string changes this answer too.
    ENetworkType GetNetworkType() const { return GetNetworkTypeIdFromStr(m_strNetworkType); }
    void SetNetworkType(ENetworkType eNetworkType);
    EAddressType GetAddressType() const { return GetAddressTypeIdFromStr(m_strAddressType); }
    void SetAddressType(EAddressType eAddressType);

    bool operator==(const CSdpAddressHolder&) const = default;

    CString m_strNetworkType;
    CString m_strAddressType;
    CString m_strAddress;

protected:
    // The line comes by reference, so that the caller goes on with the address behind the two
    // types.
    bool ParseTypes(CSdpLine& rLine);
    // Says only that no part is empty, not that the types are known or the address is well formed.
    bool IsAddressComplete() const
    {
        return !m_strNetworkType.IsEmpty() && !m_strAddressType.IsEmpty() && !m_strAddress.IsEmpty();
    }
};

// v=
class CSdpFieldProtocolVersion : public CSdpParser
{
public:
    JxResult Parse(CSdpLine line);
    // Asks only whether a version was set; that it is 0 is checked by Parse().
    bool Validate() { return m_bIsValid = m_nVersion != -1; }
    // A fresh object is assigned, so a new field needs no more than its initializer to be reset as
    // well.
    void Reset() { *this = CSdpFieldProtocolVersion(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldProtocolVersion&) const = default;

    int m_nVersion = -1;
};

// o=
class CSdpFieldOrigin : public CSdpAddressHolder
{
public:
    JxResult Parse(CSdpLine line);
    bool Validate();
    void Reset() { *this = CSdpFieldOrigin(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldOrigin&) const = default;

    CString m_strUserName;
    CString m_strSessionId;      // Digits, of any count.
    CString m_strSessionVersion; // Likewise.
};

// A line that is one text.
template <char cTYPE, bool bMAY_BE_EMPTY>
class CSdpTextField : public CSdpParser
{
public:
    JxResult Parse(CSdpLine line)
    {
        Reset();
        m_strText.Assign(line.GetText());
        // An empty "s=" passes and an empty "p=" fails, by the second template argument.
        return line.IsAtEnd() && (bMAY_BE_EMPTY || !m_strText.IsEmpty()) ? resS_OK : resFE_INVALID_ARGUMENT;
    }
    bool Validate() { return m_bIsValid = bMAY_BE_EMPTY || !m_strText.IsEmpty(); }
    void Reset() { *this = CSdpTextField(); }
    void Serialize(CBlob& rblob) const
    {
        JX_ASSERT(m_bIsValid);
        // Builds the start of the line at compile time: 's' gives "s=".
        constexpr char acSTART[] = {cTYPE, '=', '\0'};
        Write(rblob, acSTART, m_strText, "\r\n");
    }

    bool operator==(const CSdpTextField&) const = default;

    CString m_strText;
};

using CSdpFieldSessionName = CSdpTextField<'s', true>;
using CSdpFieldPhone = CSdpTextField<'p', false>;

// c=
class CSdpFieldConnectionData : public CSdpAddressHolder
{
public:
    JxResult Parse(CSdpLine line);
    bool Validate();
    void Reset() { *this = CSdpFieldConnectionData(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldConnectionData&) const = default;

    int16_t m_nTtl = -1; // -1: none.
    // Written only when it is not 1 and there is a TTL in front of it.
    int16_t m_nNbAddresses = 1;
};

// t=, with the r= and z= lines behind it.
class CSdpFieldTime : public CSdpParser
{
public:
    // The cursor stands in front of the "t=".
    JxResult Parse(const char*& rpc);
    // Digits are a demand of Parse() only.
    bool Validate() { return m_bIsValid = !m_strStart.IsEmpty() && !m_strStop.IsEmpty(); }
    void Reset() { *this = CSdpFieldTime(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldTime&) const = default;

    CString m_strStart; // Digits, of any count.
    CString m_strStop;  // Likewise.
    // The text behind each "r=", in the order of the lines.
    std::vector<CString> m_vecstrRepeats;
    // Empty: there was no "z=" line.
    CString m_strTimeZones;
};

// m=
class CSdpFieldMediaAnnouncement : public CSdpParser
{
public:
    // The payload number of a format; false when it is none.
    static bool ParseMediaFormat(std::string_view format, unsigned& ruFormat);

    JxResult Parse(CSdpLine line);
    // Port 0 passes, since a refused media keeps its line, and so does an empty list of formats.
    bool Validate() { return m_bIsValid = IsToken(m_strMediaType) && m_nPort != -1 && !m_strTransport.IsEmpty(); }
    void Reset() { *this = CSdpFieldMediaAnnouncement(); }
    void Serialize(CBlob& rblob) const;

    EMediaType GetMediaType() const { return GetMediaTypeIdFromStr(m_strMediaType); }
    // Indexes the table directly, so the value must be one that has an entry there.
    void SetMediaType(EMediaType eMediaType) { m_strMediaType = ms_apszMediaTypeMap[eMediaType]; }
    // "UDPTL" is read as eUDPTL.
    ETransportProto GetTransport() const { return GetTransportProtoIdFromStr(m_strTransport); }
    void SetTransport(ETransportProto eTransport) { m_strTransport = ms_apszTransportProtocolMap[eTransport]; }

    bool operator==(const CSdpFieldMediaAnnouncement&) const = default;

    CString m_strMediaType;
    int m_nPort = -1; // -1: not set. 0: the media is refused or not in use.
    // Written behind the port only when it is not 1.
    int16_t m_nNbPorts = 1;
    CString m_strTransport;
    // Kept as text, because a format may be a name; ParseMediaFormat() picks out the numbers.
    std::vector<CString> m_vecstrFormats;
};

} // namespace JxTech
