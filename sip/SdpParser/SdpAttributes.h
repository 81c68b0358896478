#pragma once

#include "SdpParser/SdpFields.h"

#include <algorithm>

namespace JxTech
{

// a=rtpmap
class CSdpFieldAttributeRtpmap : public CSdpParser
{
public:
    // Common misspellings of G729 are read as that name.
    JxResult Parse(CSdpLine line);
    bool Validate() { return m_bIsValid = m_nPayloadType != -1 && m_nClockRate != -1 && !m_strEncodingName.IsEmpty(); }
    void Reset() { *this = CSdpFieldAttributeRtpmap(); }
    void Serialize(CBlob& rblob) const;

    ERtpCompressionAlgorithm GetCompressionAlgorithm() const
    {
        return GetRtpCompressionAlgorithmIdFromStr(m_strEncodingName);
    }

    bool operator==(const CSdpFieldAttributeRtpmap&) const = default;

    int m_nPayloadType = -1;
    CString m_strEncodingName;
    int m_nClockRate = -1;
    int m_nEncodingParameters = -1; // -1: none. For audio the number of channels.
};

// a=rtcp: the port, and perhaps the address, of the control packets (RFC 3605).
class CSdpFieldAttributeRtcp : public CSdpAddressHolder
{
public:
    JxResult Parse(CSdpLine line);
    bool Validate();
    void Reset() { *this = CSdpFieldAttributeRtcp(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldAttributeRtcp&) const = default;

    int m_nPort = -1; // -1: there is no such attribute.
};

// a=group (RFC 5888)
class CSdpFieldAttributeGroup : public CSdpParser
{
public:
    JxResult Parse(CSdpLine line);
    bool Validate() { return m_bIsValid = IsToken(m_strSemantics); }
    void Reset() { *this = CSdpFieldAttributeGroup(); }
    void Serialize(CBlob& rblob) const;

    bool IsMember(std::string_view mid) const
    {
        return std::find(m_vecstrMids.begin(), m_vecstrMids.end(), mid) != m_vecstrMids.end();
    }

    bool operator==(const CSdpFieldAttributeGroup&) const = default;

    CString m_strSemantics;
    std::vector<CString> m_vecstrMids;
};

// Any attribute without a class of its own.
class CSdpFieldAttributeOther : public CSdpParser
{
public:
    JxResult Parse(const SSdpAttribute& rstAttribute);
    bool Validate() { return m_bIsValid = IsToken(m_strName); }
    void Reset() { *this = CSdpFieldAttributeOther(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldAttributeOther&) const = default;

    CString m_strName;
    CString m_strValue; // Empty: the name stands alone.
};

// a=des, a=curr, a=conf: the wanted, the present and the awaited state of a precondition (RFC 3312).
class CSdpFieldAttributePreCond : public CSdpParser
{
public:
    // ePRE_COND_DES, ePRE_COND_CURR or ePRE_COND_CONF.
    explicit CSdpFieldAttributePreCond(EAttributeType eField) : m_eField(eField) {}

    JxResult Parse(CSdpLine line);
    bool Validate();
    void Reset() { *this = CSdpFieldAttributePreCond(m_eField); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldAttributePreCond&) const = default;

    EAttributeType m_eField;
    CString m_strPreCondType;
    EPreCondStrength m_eStrength = ePRE_COND_STRENGTH_INVALID; // Only of a=des.
    EPreCondStatus m_eStatus = ePRE_COND_STATUS_INVALID;
    EPreCondDirection m_eDirection = ePRE_COND_DIRECTION_INVALID;
};

} // namespace JxTech
