/*
 * Holds, parses, writes and compares SIP and SIPS URIs. Parse works from left to right behind the
 * scheme: user and password on trial, then host and port, then parameters and headers if the
 * caller allows them. Password, parameters and headers are separate objects that exist only when
 * needed, so null means absent throughout. The functions for URI headers are static and work on
 * any list handed to them.
 */
#include "SipParser/CSipUri.h"

#include "SipParser/CHeaderList.h"

namespace JxTech
{

CSipUri::CSipUri() = default;
CSipUri::CSipUri(CSipUri&&) noexcept = default;
CSipUri::~CSipUri() = default;
CSipUri& CSipUri::operator=(CSipUri&&) noexcept = default;

CSipUri::CSipUri(const CSipUri& rFrom)
    : IUri(rFrom), m_hostPort(rFrom.m_hostPort), m_tokUser(rFrom.m_tokUser),
      m_ptokPassword(rFrom.m_ptokPassword ? std::make_unique<CToken>(*rFrom.m_ptokPassword) : nullptr),
      m_pParamList(rFrom.m_pParamList ? std::make_unique<CGenParamList>(*rFrom.m_pParamList) : nullptr),
      m_pHeaderList(rFrom.m_pHeaderList ? std::make_unique<CHeaderList>(*rFrom.m_pHeaderList) : nullptr),
      m_bSecure(rFrom.m_bSecure)
{
}

CSipUri& CSipUri::operator=(const CSipUri& rFrom)
{
    // Copies into a temporary first and then moves, so an exception while copying leaves this URI
    // as it was, and assigning it to itself works.
    return *this = CSipUri(rFrom);
}

void CSipUri::Set(const CString& rstrHost, uint16_t uPort, const CString& rstrUser, ESecurityFlag eSecurity)
{
    // The texts may be those of this URI.
    const CHostPort hostPort(rstrHost, uPort);
    // Reset below empties m_tokUser, which rstrUser may refer to. Password, parameters and headers
    // are dropped by it as well.
    const CString strUser = rstrUser;
    Reset();
    m_hostPort = hostPort;
    m_tokUser = strUser;
    m_bSecure = eSecurity == eSECURE;
}

void CSipUri::Reset()
{
    m_hostPort.Reset();
    m_tokUser.EraseAll();
    m_ptokPassword.reset();
    m_pParamList.reset();
    m_pHeaderList.reset();
    m_bSecure = false;
}

void CSipUri::SetPassword(const char* pszPassword)
{
    m_ptokPassword =
        pszPassword == nullptr ? nullptr : std::make_unique<CToken>(CToken::eCS_SIPURI_PASSWORD, pszPassword);
}

void CSipUri::SetParamList(std::unique_ptr<CGenParamList> pParamList)
{
    m_pParamList = std::move(pParamList);
}
void CSipUri::SetHeaderList(std::unique_ptr<CHeaderList> pHeaderList)
{
    m_pHeaderList = std::move(pHeaderList);
}

const CToken* CSipUri::GetParam(std::string_view name) const
{
    const CGenericParam* pParam = m_pParamList ? (*m_pParamList)[name] : nullptr;
    return pParam == nullptr ? nullptr : &pParam->GetValue();
}

CToken* CSipUri::GetParam(std::string_view name, EParameterCreationBehavior eCreate)
{
    if (CGenericParam* pParam = m_pParamList ? (*m_pParamList)[name] : nullptr; pParam != nullptr)
    {
        return &pParam->GetValue();
    }
    if (eCreate == eDONT_CREATE)
    {
        return nullptr;
    }
    if (!m_pParamList)
    {
        m_pParamList = std::make_unique<CGenParamList>();
    }
    // The new parameter has an empty value, which the caller fills through the returned pointer.
    // That pointer leads into the list and ends with it.
    return &m_pParamList->Append(CGenericParam::eCS_SIPURI_PARAM, CString(name), CString()).GetValue();
}

void CSipUri::SetParam(std::string_view name, const CString& rstrValue)
{
    *GetParam(name, eCREATE_IF_NOT_FOUND) = rstrValue;
}

ESipTransport CSipUri::GetParamTransport() const
{
    // The scheme outranks the parameter: "sips:a@b;transport=tcp" gives eTLS.
    if (m_bSecure)
    {
        return eTLS;
    }
    const CToken* ptokTransport = GetParam("transport");
    return ptokTransport == nullptr ? eINVALID_TRANSPORT
                                    : CSipTransportTools::ConvertTransportId(ptokTransport->View());
}

void CSipUri::ParseUserInfo(const char*& rpc)
{
    // Reads with a cursor of its own, because "example.com:5060" looks like user and password
    // until no "@" follows. In that case both are dropped and rpc has not moved, so the host is
    // parsed from the same place.
    const char* pc = rpc;
    if (m_tokUser.Parse(pc) == resS_SIPPARSER_DATA_FOLLOWS)
    {
        if (*pc == ':')
        {
            ++pc;
            m_ptokPassword = std::make_unique<CToken>(CToken::eCS_SIPURI_PASSWORD);
            m_ptokPassword->Parse(pc);
        }
        if (*pc == '@')
        {
            rpc = pc + 1;
            return;
        }
    }
    // The text is a host after all.
    m_tokUser.EraseAll();
    m_ptokPassword.reset();
}

JxResult CSipUri::Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc)
{
    // This clears m_bSecure too, and the scheme is not read here. SetSecure must therefore come
    // after Parse to have an effect.
    Reset();
    ParseUserInfo(rpc);
    // A text that ends right behind the "@" is accepted without a host.
    if (*rpc == '\0' && !m_tokUser.IsEmpty())
    {
        return resS_OK;
    }
    JxResult res = m_hostPort.Parse(CStringHelper::eDISALLOW_LWS, rpc);
    // Without special characters, parsing stops behind host and port. In "a@b;expires=60" the
    // parameter then belongs to the header around the URI, and rpc is left at the semicolon.
    if (JxFailed(res) || res == resS_OK || eSpecial == eDISALLOW_SPECIAL_CHARACTERS)
    {
        return res;
    }
    if (*rpc == ';')
    {
        m_pParamList = std::make_unique<CGenParamList>();
        res = m_pParamList->Parse(CGenericParam::eCS_SIPURI_PARAM, rpc, CGenParamList::eSTART_WITH_SEPARATOR, ';');
        if (JxFailed(res))
        {
            return res;
        }
    }
    if (*rpc == '?')
    {
        ++rpc;
        return ParseUriHeaders(rpc, m_pHeaderList);
    }
    return res;
}

JxResult CSipUri::ParseUriHeaders(const char*& rpc, std::unique_ptr<CHeaderList>& rpHeaderList)
{
    // Bounds the number of headers one URI can bring in; a list that goes on beyond it is refused.
    for (unsigned uCount = 0; uCount < uMAX_HEADER_LINES; ++uCount)
    {
        CToken tokName(CToken::eCS_SIPURI_HEADER);
        CToken tokValue(CToken::eCS_SIPURI_HEADER);
        if (JxFailed(tokName.Parse(rpc)) || *rpc != '=')
        {
            return resFE_UNEXPECTED;
        }
        ++rpc;
        // The result is not looked at, so "subject=" with nothing behind it gives a header with an
        // empty value.
        tokValue.Parse(rpc);

        // A list that the caller passes in is added to, and headers inserted before a failure stay
        // in it.
        if (!rpHeaderList)
        {
            rpHeaderList = std::make_unique<CHeaderList>();
        }
        rpHeaderList->Insert(std::make_unique<CSipHeader>(tokName, CRawHeader(tokValue)));
        if (*rpc != '&')
        {
            return *rpc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
        }
        // Another pair must follow the separator: "a=1&" fails in the next round for want of "=".
        ++rpc;
    }
    return resFE_UNEXPECTED;
}

void CSipUri::SerializeUriHeaders(const CHeaderList* pHeaderList, CBlob& rblob)
{
    if (pHeaderList != nullptr && !pHeaderList->IsEmpty())
    {
        rblob.Append("?");
        pHeaderList->Serialize(eSIP, rblob);
    }
}

bool CSipUri::AreUriHeadersEqual(const CHeaderList* pA, const CHeaderList* pB)
{
    // A null list and an empty one count as the same, just as neither of them is written.
    const bool bHasA = pA != nullptr && !pA->IsEmpty();
    const bool bHasB = pB != nullptr && !pB->IsEmpty();
    return bHasA == bHasB && (!bHasA || *pA == *pB);
}

void CSipUri::Serialize(CBlob& rblob) const
{
    rblob.Append(m_bSecure ? "sips:" : "sip:");
    // Without a user the password is not written either, since it has no place of its own in the
    // text.
    if (!m_tokUser.IsEmpty())
    {
        m_tokUser.Serialize(rblob);
        if (m_ptokPassword)
        {
            rblob.Append(":");
            m_ptokPassword->Serialize(rblob);
        }
        rblob.Append("@");
    }
    m_hostPort.Serialize(rblob);
    if (m_pParamList && !m_pParamList->IsEmpty())
    {
        rblob.Append(";");
        m_pParamList->Serialize(rblob, ';');
    }
    SerializeUriHeaders(m_pHeaderList.get(), rblob);
}

bool CSipUri::operator==(const IUri& rOther) const
{
    if (this == &rOther)
    {
        return true;
    }
    // The type differs between sip and sips, so behind this check both URIs have the same
    // m_bSecure and thus one default port serves for both.
    if (rOther.GetUriType() != GetUriType())
    {
        return false;
    }
    const auto& rUri = static_cast<const CSipUri&>(rOther);
    if (!(m_hostPort == rUri.m_hostPort))
    {
        const uint16_t uDefaultPort = GetDefaultSipPort(m_bSecure);
        const uint16_t uPort = m_hostPort.GetPort();
        const uint16_t uOtherPort = rUri.m_hostPort.GetPort();
        const bool bSameByDefault =
            (uPort == 0 && uOtherPort == uDefaultPort) || (uPort == uDefaultPort && uOtherPort == 0);
        // With ms_bMissingPortBehavior set, "sip:a@h" equals "sip:a@h:5060", provided the hosts
        // match. Two different explicit ports are unequal in either case.
        if (!ms_bMissingPortBehavior || !bSameByDefault || !(m_hostPort.GetHost() == rUri.m_hostPort.GetHost()))
        {
            return false;
        }
    }
    // Both passwords must be present or both absent before they are compared, so neither pointer
    // is null when followed.
    if (!(m_tokUser == rUri.m_tokUser) || (m_ptokPassword == nullptr) != (rUri.m_ptokPassword == nullptr) ||
        (m_ptokPassword && !(*m_ptokPassword == *rUri.m_ptokPassword)))
    {
        return false;
    }
    // Stands in for a missing parameter list, so that null and empty compare alike.
    const CGenParamList none;
    return (m_pParamList ? *m_pParamList : none) == (rUri.m_pParamList ? *rUri.m_pParamList : none) &&
           AreUriHeadersEqual(m_pHeaderList.get(), rUri.m_pHeaderList.get());
}

} // namespace JxTech
