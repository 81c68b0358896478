/*
 * Takes a request line apart into method, request URI and SIP version, and puts it together again.
 * Parse empties the object, has ParseFields move one cursor over the three parts in turn, and
 * empties the object again on failure; the cursor is not put back. The version is checked but not
 * stored, so Serialize writes a fixed one.
 */
#include "SipParser/CRequestLine.h"

#include <cstring>

namespace JxTech
{

namespace
{

// "SIP/" further on in the line: somebody wrote a request whose address cannot be read.
bool EndsLikeARequestLine(const char* pcUri)
{
    for (const char* pc = pcUri; *pc != '\0' && !CStringHelper::IsLineTerminator(pc); ++pc)
    {
        // The distance check keeps pc - 3 from reaching in front of pcUri.
        if (*pc == '/' && pc - pcUri >= 3 && IsEqualNoCase({pc - 3, 3}, "SIP"))
        {
            return true;
        }
    }
    return false;
}

} // namespace

JxResult JxParseSipVersion(const char*& rpc)
{
    // The usual writing of it needs no tokens.
    if (std::strncmp(rpc, "SIP/2.0", 7) == 0 && !CToken::IsMember(rpc[7], CToken::eCS_SIP_HEADER))
    {
        rpc += 7;
        return CStringHelper::SkipLWS(rpc);
    }
    // "SIP/2.01" comes here too, since a further token character behind "2.0" rules out the
    // shortcut. Its token "2.01" then gives the version error.
    CToken tok(CToken::eCS_SIP_HEADER);
    if (JxFailed(tok.Parse(rpc)) || !(tok == "SIP"))
    {
        return resFE_UNEXPECTED;
    }
    if (JxFailed(CStringHelper::SkipToData(rpc, '/')))
    {
        return resFE_SIPPARSER_VERSION_NOT_SUPPORTED;
    }
    const JxResult res = tok.Parse(rpc);
    return JxFailed(res) || !(tok == "2.0") ? resFE_SIPPARSER_VERSION_NOT_SUPPORTED : res;
}

CRequestLine& CRequestLine::operator=(const CRequestLine& rFrom)
{
    if (this != &rFrom)
    {
        m_tokMethod = rFrom.m_tokMethod;
        m_eMethod = rFrom.m_eMethod;
        m_pRequestUri = rFrom.m_pRequestUri ? rFrom.m_pRequestUri->GenerateCopy() : nullptr;
    }
    return *this;
}

CSipUri* CRequestLine::InternalGetSipUri() const
{
    const bool bSip =
        m_pRequestUri && (m_pRequestUri->GetUriType() == IUri::eSIP || m_pRequestUri->GetUriType() == IUri::eSIPS);
    return bSip ? static_cast<CSipUri*>(m_pRequestUri.get()) : nullptr;
}

void CRequestLine::Reset()
{
    m_tokMethod.EraseAll();
    m_eMethod = eSIP_METHOD_UNKNOWN;
    m_pRequestUri.reset();
}

JxResult CRequestLine::Parse(const char*& rpc)
{
    Reset();
    const JxResult res = ParseFields(rpc);
    if (JxFailed(res))
    {
        Reset();
    }
    return res;
}

JxResult CRequestLine::ParseFields(const char*& rpc)
{
    // A method with nothing behind it is no request line, so plain success is not enough here.
    if (m_tokMethod.Parse(rpc) != resS_SIPPARSER_DATA_FOLLOWS)
    {
        return resFE_UNEXPECTED;
    }
    m_eMethod = JxConvertSipMethod(m_tokMethod.View());
    const char* pcUri = rpc;
    JxResult res =
        *rpc == '<' ? resFE_UNEXPECTED : CUriFactory::ParseUri(IUri::eALLOW_SPECIAL_CHARACTERS, rpc, m_pRequestUri);
    if (JxFailed(res))
    {
        // "INVITE <sip:a@b> SIP/2.0" thus gives the invalid request line error, while a line
        // without "SIP/" keeps the error of the URI.
        return EndsLikeARequestLine(pcUri) ? resFE_SIPPARSER_INVALID_REQUEST_LINE : res;
    }
    CStringHelper::SkipLWS(rpc);
    res = JxParseSipVersion(rpc);
    if (JxFailed(res))
    {
        return res;
    }
    if (!CStringHelper::IsLineTerminator(rpc))
    {
        return resFE_UNEXPECTED;
    }
    rpc += 2;
    return *rpc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

void CRequestLine::Serialize(CBlob& rblob) const
{
    if (m_tokMethod.IsEmpty() || !m_pRequestUri)
    {
        return;
    }
    const unsigned uStart = rblob.GetSize();
    m_tokMethod.Serialize(rblob);
    rblob.Append(" ");
    m_pRequestUri->Serialize(rblob);
    // Called before the tail is added, so that the CRLF ending the line lies outside the range.
    CStringHelper::BlankLineEnds(rblob, uStart);
    rblob.Append(" SIP/2.0\r\n");
}

} // namespace JxTech
