/*
 * Reads, writes, searches and compares the parameters of headers and URIs. CGenParamList::Parse
 * walks over the separators and lets a new CGenericParam read each name and value; the result of
 * that step tells whether the loop goes on. The character set given to a parameter governs how its
 * value is read, and later by which rules two lists are compared. A list owns its parameters, so
 * copies of it are deep.
 */
#include "SipParser/CGenericParam.h"

#include "Basic/JxAssert.h"

#include <algorithm>

namespace JxTech
{

// The enumerators are defined by those of CToken, so the casts keep their meaning. Name and value
// share one set.
CGenericParam::CGenericParam(ECharSet eCharSet)
    : m_tokName(static_cast<CToken::ECharSet>(eCharSet)), m_tokValue(static_cast<CToken::ECharSet>(eCharSet))
{
}

CGenericParam::CGenericParam(ECharSet eCharSet, const CString& rstrName, const CString& rstrValue)
    : m_tokName(static_cast<CToken::ECharSet>(eCharSet), rstrName),
      m_tokValue(static_cast<CToken::ECharSet>(eCharSet), rstrValue)
{
}

void CGenericParam::Reset()
{
    m_tokName.EraseAll();
    m_tokValue.EraseAll();
}

JxResult CGenericParam::Parse(const char*& rpc)
{
    m_tokValue.EraseAll();
    JxResult res = m_tokName.Parse(rpc);
    if (JxFailed(res))
    {
        Reset();
        return resFE_UNEXPECTED;
    }
    // Either the text ended with the name, or something other than a value follows, as in
    // "lr;ttl=1". The value stays empty, and rpc is at the character that follows.
    if (res == resS_OK || *rpc != '=')
    {
        return res;
    }

    ++rpc;
    // From here on a copy moves, and rpc follows only when the value has been accepted.
    const char* pc = rpc;
    // Only header parameters may have blanks behind the equals sign or a quoted string as value;
    // in a URI a quotation mark is left to the token parser.
    if (m_tokName.GetCharSet() == CToken::eCS_SIPHEADER_PARAM)
    {
        CStringHelper::SkipLWS(pc);
        if (*pc == '"')
        {
            const char* pcEnd = CStringHelper::FindQuotedStringEnd(pc);
            if (pcEnd == nullptr)
            {
                Reset();
                return resFE_INVALID_ARGUMENT;
            }
            // Assigned and not parsed, because a quoted string may hold characters that no token
            // may.
            m_tokValue.Assign({pc, static_cast<size_t>(pcEnd - pc)});
            rpc = pcEnd;
            return CStringHelper::SkipLWS(rpc);
        }
    }
    res = m_tokValue.Parse(pc);
    if (JxFailed(res))
    {
        Reset();
        return resFE_UNEXPECTED;
    }
    rpc = pc;
    return res;
}

void CGenericParam::Serialize(CBlob& rblob) const
{
    // Without a name the value is not written either.
    if (m_tokName.IsEmpty())
    {
        return;
    }
    m_tokName.Serialize(rblob);
    // An empty value gets no equals sign, so it comes out like a parameter that never had one.
    if (!m_tokValue.IsEmpty())
    {
        rblob.Append("=");
        m_tokValue.Serialize(rblob);
    }
}

bool CGenericParam::ViaBranchStartsWithMagicCookie() const
{
    const std::string_view value = m_tokValue.View();
    // The cookie alone is not enough: "z9hG4bK" gives false, "z9hG4bK1" gives true. Case does not
    // matter.
    return value.size() > ms_szMAGIC_COOKIE.size() &&
           IsEqualNoCase(value.substr(0, ms_szMAGIC_COOKIE.size()), ms_szMAGIC_COOKIE);
}

CGenParamList& CGenParamList::operator=(const CGenParamList& rFrom)
{
    // Clearing the list would destroy the source if both were the same.
    if (this != &rFrom)
    {
        m_vecParams.clear();
        m_vecParams.reserve(std::max(uUSUAL_COUNT, rFrom.m_vecParams.size()));
        for (const auto& pParam : rFrom.m_vecParams)
        {
            m_vecParams.push_back(std::make_unique<CGenericParam>(*pParam));
        }
    }
    return *this;
}

JxResult CGenParamList::Parse(CGenericParam::ECharSet eCharSet, const char*& rpc, EStartWithSeparator eStart,
                              char cSeparator)
{
    m_vecParams.clear();
    m_vecParams.reserve(uUSUAL_COUNT);
    // This start value makes the loop run for the first parameter as if one had just ended.
    JxResult res = resS_SIPPARSER_DATA_FOLLOWS;
    while (res == resS_SIPPARSER_DATA_FOLLOWS)
    {
        // Text behind a parameter that is not a separator ends the list with success, and the
        // caller goes on from there, for example at a '>'. Before the first parameter it is an
        // error only if a separator was demanded.
        if (*rpc != cSeparator)
        {
            if (!m_vecParams.empty())
            {
                return resS_SIPPARSER_DATA_FOLLOWS;
            }
            if (eStart == eSTART_WITH_SEPARATOR)
            {
                return resFE_UNEXPECTED;
            }
        }
        // Repeated separators count as one: ";a=1;;b" gives the parameters a and b.
        while (*rpc == cSeparator)
        {
            ++rpc;
            if (eCharSet == CGenericParam::eCS_SIP_HEADER)
            {
                CStringHelper::SkipLWS(rpc);
            }
            // A separator at the very end is forgiven after a parameter, as in "a;", but ";" alone
            // fails.
            if (*rpc == '\0')
            {
                return m_vecParams.empty() ? resFE_UNEXPECTED : resS_OK;
            }
        }
        // Tested before the next one is made, so exactly uMAX_PARAMETERS are still accepted.
        if (m_vecParams.size() >= uMAX_PARAMETERS)
        {
            return resFE_UNEXPECTED;
        }
        auto pParam = std::make_unique<CGenericParam>(eCharSet);
        res = pParam->Parse(rpc);
        // A failed parameter is not added, and its result ends the loop.
        if (JxSucceeded(res))
        {
            m_vecParams.push_back(std::move(pParam));
        }
    }
    return m_vecParams.empty() ? resFE_UNEXPECTED : res;
}

void CGenParamList::Serialize(CBlob& rblob, char cSeparator) const
{
    // Separators stand only between parameters; one in front of the first is up to the caller.
    for (size_t u = 0; u < m_vecParams.size(); ++u)
    {
        if (u != 0)
        {
            rblob.Append(std::string_view(&cSeparator, 1));
        }
        m_vecParams[u]->Serialize(rblob);
    }
}

unsigned CGenParamList::FindIndex(std::string_view name) const
{
    const auto it = std::find_if(m_vecParams.begin(), m_vecParams.end(),
                                 [name](const auto& pParam) { return IsEqualNoCase(pParam->GetName().View(), name); });
    // Without a match this is the size of the list, which InternalGetAt turns into null.
    return static_cast<unsigned>(it - m_vecParams.begin());
}

CGenericParam& CGenParamList::Append(std::unique_ptr<CGenericParam> pParam)
{
    // The pointer must not be null, since look-ups read the name of each element. The reference
    // lasts until that parameter is replaced or removed.
    return *m_vecParams.emplace_back(std::move(pParam));
}

CGenericParam& CGenParamList::Append(CGenericParam::ECharSet eCharSet, const CString& rstrName,
                                     const CString& rstrValue)
{
    return Append(std::make_unique<CGenericParam>(eCharSet, rstrName, rstrValue));
}

void CGenParamList::Set(std::unique_ptr<CGenericParam> pParam)
{
    if (!JX_ASSERT(pParam != nullptr))
    {
        return;
    }
    const unsigned uIndex = FindIndex(pParam->GetName().View());
    if (uIndex < m_vecParams.size())
    {
        // The old parameter is destroyed here, so pointers to it end. Later ones of the same name
        // stay in the list.
        m_vecParams[uIndex] = std::move(pParam);
        return;
    }
    m_vecParams.push_back(std::move(pParam));
}

bool CGenParamList::Remove(std::string_view name)
{
    return std::erase_if(m_vecParams,
                         [name](const auto& pParam) { return IsEqualNoCase(pParam->GetName().View(), name); }) != 0;
}

bool CGenParamList::RemoveAt(unsigned uIndex)
{
    if (uIndex >= m_vecParams.size())
    {
        return false;
    }
    m_vecParams.erase(m_vecParams.begin() + uIndex);
    return true;
}

// Every parameter of this URI has its equal in the other one, or may be missing there.
bool CGenParamList::MatchesUriParams(const CGenParamList& rOther) const
{
    // A URI that has one of these never equals one that lacks it. Other SIP URI parameters are
    // ignored when only one side has them.
    constexpr std::string_view aszMUST_BE_IN_BOTH[] = {"user", "ttl", "method", "maddr", "transport"};

    for (const auto& pParam : m_vecParams)
    {
        // For a tel URI each parameter must be present on both sides.
        const bool bTel = pParam->GetName().GetCharSet() == CToken::eCS_TELURI_PARAM;
        const CGenericParam* pOther = rOther[pParam->GetName().View()];
        if (pOther == nullptr)
        {
            if (bTel || std::any_of(std::begin(aszMUST_BE_IN_BOTH), std::end(aszMUST_BE_IN_BOTH),
                                    [&pParam](std::string_view name) { return pParam->GetName() == name; }))
            {
                return false;
            }
            continue;
        }
        if (pParam->GetValue() == pOther->GetValue())
        {
            continue;
        }
        // Two global phone contexts are compared by their digits, so "+1-514" equals "+1514". Any
        // other difference of values is final.
        if (!bTel || !(pParam->GetName() == "phone-context") || pParam->GetValue()[0] != '+' ||
            pOther->GetValue()[0] != '+')
        {
            return false;
        }
        // Copies, since the separators must stay in the parameters themselves.
        CString strContext = pParam->GetValue();
        CString strOtherContext = pOther->GetValue();
        CStringHelper::RemoveVisualSeparators(strContext);
        CStringHelper::RemoveVisualSeparators(strOtherContext);
        if (!(strContext == strOtherContext))
        {
            return false;
        }
    }
    return true;
}

bool CGenParamList::operator==(const CGenParamList& rOther) const
{
    if (this == &rOther || (IsEmpty() && rOther.IsEmpty()))
    {
        return true;
    }
    // The first parameter stands for the whole list. At least one list has one, since two empty
    // lists were dealt with above.
    const CToken::ECharSet eCharSet = (IsEmpty() ? rOther : *this).m_vecParams[0]->GetName().GetCharSet();
    if (!IsEmpty() && !rOther.IsEmpty() && rOther.m_vecParams[0]->GetName().GetCharSet() != eCharSet)
    {
        return false;
    }
    if (eCharSet == CToken::eCS_SIPURI_PARAM || eCharSet == CToken::eCS_TELURI_PARAM)
    {
        // Each call checks only the parameters of its own side. An empty list matches one with
        // "maddr" in the first direction, and only the second one finds the difference.
        return MatchesUriParams(rOther) && rOther.MatchesUriParams(*this);
    }
    return GetSize() == rOther.GetSize() &&
           std::all_of(m_vecParams.begin(), m_vecParams.end(), [&rOther](const auto& pParam) {
               const CGenericParam* pOther = rOther[pParam->GetName().View()];
               return pOther != nullptr && *pParam == *pOther;
           });
}

} // namespace JxTech
