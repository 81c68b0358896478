#include "SipParser/CMailboxUri.h"

#include "SipParser/CHeaderList.h"
#include "SipParser/CSipUri.h"

#include <cstring>

namespace JxTech
{

CMailboxUri::CMailboxUri(bool bAngleBrackets) : m_bAngleBrackets(bAngleBrackets) {}
CMailboxUri::~CMailboxUri() = default;

CMailboxUri::CMailboxUri(const CMailboxUri& rFrom)
    : IUri(rFrom), m_strDisplayName(rFrom.m_strDisplayName), m_strLocalPart(rFrom.m_strLocalPart),
      m_domain(rFrom.m_domain),
      m_pHeaderList(rFrom.m_pHeaderList ? std::make_unique<CHeaderList>(*rFrom.m_pHeaderList) : nullptr),
      m_bAngleBrackets(rFrom.m_bAngleBrackets)
{
}

CMailboxUri& CMailboxUri::operator=(const CMailboxUri& rFrom)
{
    if (this != &rFrom)
    {
        m_strDisplayName = rFrom.m_strDisplayName;
        m_strLocalPart = rFrom.m_strLocalPart;
        m_domain = rFrom.m_domain;
        m_pHeaderList = rFrom.m_pHeaderList ? std::make_unique<CHeaderList>(*rFrom.m_pHeaderList) : nullptr;
        m_bAngleBrackets = rFrom.m_bAngleBrackets;
    }
    return *this;
}

void CMailboxUri::Set(const CString& rstrHost, const CString& rstrLocalPart, const CString& rstrDisplayName)
{
    m_pHeaderList.reset();
    m_domain = CHostPort(rstrHost, 0);
    m_strLocalPart = rstrLocalPart;
    m_strDisplayName = rstrDisplayName;
}

void CMailboxUri::Reset()
{
    Set(CString(), CString(), CString());
}

JxResult CMailboxUri::ParseDisplayName(const char*& rpc)
{
    CStringHelper::SkipLWS(rpc);
    const char* pcEnd = rpc + std::strcspn(rpc, "@<");
    if (*pcEnd != '<' || pcEnd == rpc)
    {
        return resS_OK;
    }
    const std::string_view name = Trim({rpc, static_cast<size_t>(pcEnd - rpc)});
    if (!CStringHelper::IsStringQdTextOrQuotedPair(name) || JxFailed(m_strDisplayName.Assign(name)))
    {
        return resFE_UNEXPECTED;
    }
    rpc = pcEnd;
    return resS_OK;
}

JxResult CMailboxUri::ParseAddress(const char*& rpc)
{
    CStringHelper::SkipLWS(rpc);
    const char* pcAt = rpc + std::strcspn(rpc, "@?");
    if (*pcAt != '@')
    {
        return resS_OK;
    }
    const std::string_view localPart = Trim({rpc, static_cast<size_t>(pcAt - rpc)});
    if (!CStringHelper::IsStringQdTextOrQuotedPair(localPart) || JxFailed(m_strLocalPart.Assign(localPart)))
    {
        return resFE_UNEXPECTED;
    }
    rpc = pcAt + 1;
    CStringHelper::SkipLWS(rpc);
    // A domain that is no host leaves it empty. An IPv4 address may stand in brackets here.
    if (JxFailed(m_domain.Parse(CStringHelper::eALLOW_LWS, rpc)) && *rpc == '[')
    {
        ++rpc;
        m_domain.Parse(CStringHelper::eALLOW_LWS, rpc);
        CStringHelper::SkipToData(rpc, ']');
    }
    return resS_OK;
}

JxResult CMailboxUri::Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc)
{
    Reset();
    if (JxFailed(ParseDisplayName(rpc)))
    {
        return resFE_UNEXPECTED;
    }
    const bool bBracket = *rpc == '<';
    rpc += bBracket ? 1 : 0;
    if (JxFailed(ParseAddress(rpc)) || (bBracket && JxFailed(CStringHelper::SkipToData(rpc, '>'))))
    {
        return resFE_UNEXPECTED;
    }
    if (eSpecial == eALLOW_SPECIAL_CHARACTERS && *rpc == '?')
    {
        ++rpc;
        return CSipUri::ParseUriHeaders(rpc, m_pHeaderList);
    }
    return *rpc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

void CMailboxUri::Serialize(CBlob& rblob) const
{
    const bool bBrackets = m_bAngleBrackets && !m_strDisplayName.IsEmpty();
    if (bBrackets)
    {
        rblob.Append(m_strDisplayName.View());
        rblob.Append("<");
    }
    if (!m_strLocalPart.IsEmpty())
    {
        rblob.Append(m_strLocalPart.View());
        rblob.Append("@");
    }
    if (!m_domain.GetHost().IsEmpty())
    {
        m_domain.Serialize(rblob);
    }
    if (bBrackets)
    {
        rblob.Append(">");
    }
    CSipUri::SerializeUriHeaders(m_pHeaderList.get(), rblob);
}

bool CMailboxUri::operator==(const IUri& rOther) const
{
    if (rOther.GetUriType() != eMAILBOX)
    {
        return false;
    }
    const auto& rUri = static_cast<const CMailboxUri&>(rOther);
    return m_domain == rUri.m_domain && m_strLocalPart == rUri.m_strLocalPart &&
           m_strDisplayName == rUri.m_strDisplayName &&
           CSipUri::AreUriHeadersEqual(m_pHeaderList.get(), rUri.m_pHeaderList.get());
}

} // namespace JxTech
