/*
 * Reads and writes a URI with an optional display name. Parse first lets ParseDisplayName take the
 * name, then leaves the URI to CUriFactory and handles the angle brackets itself. The object owns
 * its URI, and without one Serialize writes nothing, not even the display name.
 */
#include "SipParser/CNameAddr.h"

namespace JxTech
{

CSipUri* CNameAddr::GetSipUri() const
{
    // The type must be checked first, for the static_cast below checks nothing.
    const bool bSip = m_pUri && (m_pUri->GetUriType() == IUri::eSIP || m_pUri->GetUriType() == IUri::eSIPS);
    return bSip ? static_cast<CSipUri*>(m_pUri.get()) : nullptr;
}

void CNameAddr::SetUri(std::unique_ptr<IUri> pUri, const CString& rstrDisplayName)
{
    m_tokDisplayName = rstrDisplayName;
    m_pUri = std::move(pUri);
}

void CNameAddr::SetSipUri(const CString& rstrHost, uint16_t uPort, const CString& rstrUser,
                          CSipUri::ESecurityFlag eSecurity, const CString& rstrDisplayName)
{
    auto pUri = std::make_unique<CSipUri>();
    pUri->Set(rstrHost, uPort, rstrUser, eSecurity);
    SetUri(std::move(pUri), rstrDisplayName);
}

void CNameAddr::Reset()
{
    m_tokDisplayName.EraseAll();
    m_pUri.reset();
}

// Nothing is taken when no "<" follows: the text is a URI then.
JxResult CNameAddr::ParseDisplayName(const char*& rpc)
{
    const char* pc = rpc;
    const char* pcEnd = rpc;
    if (*pc == '"')
    {
        pcEnd = CStringHelper::FindQuotedStringEnd(pc);
        if (pcEnd == nullptr)
        {
            return resFE_UNEXPECTED;
        }
        pc = pcEnd;
        CStringHelper::SkipLWS(pc);
    }
    else
    {
        // An unquoted name may have several words. In "Alice Smith <sip:a@b>" pcEnd stops behind
        // "Smith" while pc goes on to the "<", so the white space between them is not kept.
        while (CToken::IsMember(*pc, CToken::eCS_SIP_HEADER))
        {
            pcEnd = CToken::SkipMembers(pc, CToken::eCS_SIP_HEADER);
            pc = pcEnd;
            CStringHelper::SkipLWS(pc);
        }
    }
    // In "sip:bob@host" the word "sip" is followed by ":", so the cursor stays and the whole text
    // is read as a URI.
    if (pcEnd == rpc || *pc != '<')
    {
        return resS_OK;
    }
    const JxResult res = m_tokDisplayName.Assign({rpc, static_cast<size_t>(pcEnd - rpc)});
    rpc = pc;
    return res;
}

JxResult CNameAddr::Parse(const char*& rpc, EAngleBracket eAngleBracket)
{
    Reset();
    JxResult res = *rpc == '<' ? resS_OK : ParseDisplayName(rpc);
    if (JxFailed(res))
    {
        return res;
    }
    if (*rpc != '<')
    {
        if (eAngleBracket == eANGLE_BRACKET_REQUIRED)
        {
            return resFE_UNEXPECTED;
        }
        // Without brackets a ";" behind the URI starts the parameters of the header, hence no
        // special characters in the URI.
        res = CUriFactory::ParseUri(IUri::eDISALLOW_SPECIAL_CHARACTERS, rpc, m_pUri);
        return JxFailed(res) ? res : CStringHelper::SkipLWS(rpc);
    }

    ++rpc;
    res = CUriFactory::ParseUri(IUri::eALLOW_SPECIAL_CHARACTERS, rpc, m_pUri);
    if (JxFailed(res))
    {
        return res;
    }
    if (*rpc != '>')
    {
        m_pUri.reset();
        return resFE_UNEXPECTED;
    }
    ++rpc;
    return CStringHelper::SkipLWS(rpc);
}

void CNameAddr::Serialize(CBlob& rblob) const
{
    if (!m_pUri)
    {
        return;
    }
    if (!m_tokDisplayName.IsEmpty())
    {
        m_tokDisplayName.Serialize(rblob);
        rblob.Append(" ");
    }
    rblob.Append("<");
    m_pUri->Serialize(rblob);
    rblob.Append(">");
}

} // namespace JxTech
