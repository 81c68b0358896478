/*
 * Covers attributes with a single value by three templates, for a flag, a number and a word. The
 * attribute type is a template argument and selects the name that is written behind "a=". Parse()
 * gets the text behind the colon, Validate() decides whether the value may be written, and
 * Serialize() asserts that decision. Two classes derive from the templates to parse the media tag
 * more strictly and the packet time more leniently.
 */
#pragma once

#include "SdpParser/CSdpLine.h"

namespace JxTech
{

// An attribute that is on or off: "a=name" alone, or with ":0" or ":1".
template <CSdpParser::EAttributeType eTYPE>
class CSdpBoolAttribute : public CSdpParser
{
public:
    // The name stood alone.
    void SetFlag() { m_bValue = m_bBooleanEncoding = true; }

    JxResult Parse(CSdpLine line)
    {
        Reset();
        const std::string_view token = line.GetToken();
        // "0" and "1" are the value itself, and the form is remembered so that it is written back
        // the same way. "2" is a number too, but fails.
        if (int nValue = 0; ParseNumber(token, nValue))
        {
            m_bBooleanEncoding = false;
            m_bValue = nValue == 1;
            return nValue <= 1 && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
        }
        // A word that is no number counts as the bare name: "yes" is read as true and written back
        // without the word. An empty text fails.
        SetFlag();
        return !token.empty() && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
    }
    // False in the form of the bare name has no line to stand for it, so it is not valid for
    // writing.
    bool Validate() { return m_bIsValid = m_bValue || !m_bBooleanEncoding; }
    void Reset() { *this = CSdpBoolAttribute(); }
    void Serialize(CBlob& rblob) const
    {
        JX_ASSERT(m_bIsValid);
        if (!m_bBooleanEncoding)
        {
            Write(rblob, "a=", ms_apszAttributeTypeMap[eTYPE], m_bValue ? ":1\r\n" : ":0\r\n");
        }
        else if (m_bValue)
        {
            Write(rblob, "a=", ms_apszAttributeTypeMap[eTYPE], "\r\n");
        }
    }

    bool operator==(const CSdpBoolAttribute&) const = default;

    bool m_bValue = false;
    bool m_bBooleanEncoding = true; // The name alone stands for true, no line for false.
};

// An attribute that is a number.
template <CSdpParser::EAttributeType eTYPE, int nABSENT>
class CSdpIntAttribute : public CSdpParser
{
public:
    JxResult Parse(CSdpLine line)
    {
        Reset();
        // A text that spells out nABSENT still parses; it is Validate() that turns it down, for
        // example a maximum bit rate of 0.
        return ParseNumber(line.GetToken(), m_nValue) && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
    }
    bool Validate() { return m_bIsValid = m_nValue != nABSENT; }
    void Reset() { *this = CSdpIntAttribute(); }
    void Serialize(CBlob& rblob) const
    {
        JX_ASSERT(m_bIsValid);
        Write(rblob, "a=", ms_apszAttributeTypeMap[eTYPE], ":", m_nValue, "\r\n");
    }

    bool operator==(const CSdpIntAttribute&) const = default;

    int m_nValue = nABSENT;
};

// The check for attributes where any word will do; the template needs a function to point to.
inline bool IsNotEmpty(std::string_view text)
{
    return !text.empty();
}

// An attribute that is one word, of the kind that the check accepts.
template <CSdpParser::EAttributeType eTYPE, bool (*pfnCHECK)(std::string_view)>
class CSdpTextAttribute : public CSdpParser
{
public:
    JxResult Parse(CSdpLine line)
    {
        Reset();
        m_strValue.Assign(line.GetToken());
        // The check is not asked here, so a word of the wrong kind parses and is refused only by
        // Validate().
        return !m_strValue.IsEmpty() && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
    }
    bool Validate() { return m_bIsValid = pfnCHECK(m_strValue); }
    void Reset() { *this = CSdpTextAttribute(); }
    void Serialize(CBlob& rblob) const
    {
        JX_ASSERT(m_bIsValid);
        Write(rblob, "a=", ms_apszAttributeTypeMap[eTYPE], ":", m_strValue, "\r\n");
    }

    bool operator==(const CSdpTextAttribute&) const = default;

    CString m_strValue;
};

using CSdpFieldAttributeFillBitRemoval = CSdpBoolAttribute<CSdpParser::eT38_FILL_BIT_REMOVAL>;
using CSdpFieldAttributeTranscodingMMR = CSdpBoolAttribute<CSdpParser::eT38_TRANSCODING_MMR>;
using CSdpFieldAttributeTranscodingJBIG = CSdpBoolAttribute<CSdpParser::eT38_TRANSCODING_JBIG>;

using CSdpFieldAttributeMaxBitRate = CSdpIntAttribute<CSdpParser::eT38_MAX_BIT_RATE, 0>;
using CSdpFieldAttributeMaxDatagram = CSdpIntAttribute<CSdpParser::eT38_MAX_DATAGRAM, -1>;
using CSdpFieldAttributeT38FacsimileMaxBuffer = CSdpIntAttribute<CSdpParser::eT38_MAX_BUFFER, -1>;
using CSdpFieldAttributeVersion = CSdpIntAttribute<CSdpParser::eT38_VERSION, -1>;

using CSdpFieldAttributeT38ErrorControl = CSdpTextAttribute<CSdpParser::eT38_ERROR_CONTROL, IsNotEmpty>;
using CSdpFieldAttributeT38FacsimileRateMgmnt =
    CSdpTextAttribute<CSdpParser::eT38_RATE_MANAGEMENT, CSdpParser::IsAlphaNumeric>;
// No level holds it: there it is an attribute like any other.
using CSdpFieldAttributeTranscoding = CSdpTextAttribute<CSdpParser::eTRANSCODING, CSdpParser::IsAlphaNumeric>;

// The tag by which a=group names a media description.
class CSdpFieldAttributeMid : public CSdpTextAttribute<CSdpParser::eMID, CSdpParser::IsToken>
{
public:
    JxResult Parse(CSdpLine line)
    {
        const JxResult res = CSdpTextAttribute::Parse(line);
        // A bad tag already fails the parsing, in step with a=group, which accepts nothing but
        // tokens. On success the validity flag is set as well.
        return JxSucceeded(res) && !Validate() ? resFE_INVALID_ARGUMENT : res;
    }
};

// The packet time in milliseconds.
class CSdpFieldAttributePtime : public CSdpIntAttribute<CSdpParser::ePTIME, 0>
{
public:
    static constexpr int nDEFAULT_MS = 20;

    // Anything but a whole number stands for the default.
    JxResult Parse(CSdpLine line)
    {
        // Looks at a copy, so that the text is still there for the parsing below.
        const bool bText = !CSdpLine(line).GetText().empty();
        const JxResult res = CSdpIntAttribute::Parse(line);
        // "30" gives 30, "abc" gives 20, and an empty text stays an error. "0" is a whole number,
        // so it parses and is left for Validate() to refuse.
        if (JxFailed(res) && bText)
        {
            m_nValue = nDEFAULT_MS;
            return resS_OK;
        }
        return res;
    }
};

} // namespace JxTech
