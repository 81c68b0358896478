/*
 * Turns the texts of the routing configuration into interface ids, causes and names, and such
 * values back into text. The parsers reset the caller's output first and report failure by their
 * result. Both kinds of list are cut by SplitAtCommas, but SplitList drops every empty element,
 * while ParseCauses lets only a last one pass. The JoinList overloads share Join and differ in how
 * they write an element.
 */
#include "CRout/RoutingText.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "Mix/MixResults.h"

#include <string>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_CAUSE = 127;

// The limit is tested after each digit, so the number is at most 127 before the next one and
// cannot grow past 1279 or overflow. Leading zeros are allowed, 034 is 34, but 0 is out of range
// and the empty text a syntax error.
JxResult ParseCause(std::string_view text, unsigned& ruCause)
{
    ruCause = 0;
    for (const char c : text)
    {
        if (c < '0' || c > '9')
        {
            return resFE_MIX_SYNTAX;
        }
        ruCause = 10 * ruCause + (c - '0');
        if (ruCause > uMAX_CAUSE)
        {
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
    }
    return text.empty() ? resFE_MIX_SYNTAX : ruCause == 0 ? resFE_MIX_VALUE_OUT_OF_RANGE : resS_OK;
}

template <typename TElement, typename TWrite>
CString Join(const std::vector<TElement>& rvecElements, const TWrite& write)
{
    CString strList;
    for (const TElement& rElement : rvecElements)
    {
        strList += strList.IsEmpty() ? "" : ", ";
        strList += write(rElement);
    }
    return strList;
}

} // namespace

bool ParseInterfaceId(std::string_view text, CCallInterfaceId& rId)
{
    rId.Reset();
    // The first hyphen parts type and name, so isdn-a-b is the type isdn with the name a-b.
    const size_t uHyphen = text.find('-');
    if (uHyphen == text.npos)
    {
        return text.empty();
    }
    // The types are tried by number, so one outside this range is refused.
    for (int nType = CCallInterfaceId::nINT_TYPE_ROUTE; nType <= CCallInterfaceId::nINT_TYPE_SIPREDIRECT; ++nType)
    {
        const CCallInterfaceId id(CString(text.substr(uHyphen + 1)), nType);
        if (IsEqualNoCase(text.substr(0, uHyphen), id.GetTypeName()))
        {
            rId = id;
            return uHyphen + 1 < text.size();
        }
    }
    return false;
}

bool ParseInterfaceIds(const CString& rstrList, std::vector<CCallInterfaceId>& rvecIds)
{
    rvecIds.clear();
    for (const CString& rstrElement : SplitList(rstrList))
    {
        CCallInterfaceId id;
        if (!ParseInterfaceId(rstrElement, id))
        {
            return false;
        }
        rvecIds.push_back(id);
    }
    return true;
}

JxResult ParseCauses(const CString& rstrList, std::vector<unsigned>& rvecCauses)
{
    std::vector<std::string_view> vecElements = CApaSipProvisionUtility::SplitAtCommas(rstrList);
    if (!vecElements.empty() && vecElements.back().empty())
    {
        vecElements.pop_back(); // A last comma is allowed.
    }
    rvecCauses.clear();
    for (const std::string_view element : vecElements)
    {
        // The element is appended before it is parsed, so after a failure the list ends with an
        // unfinished number.
        if (const JxResult res = ParseCause(element, rvecCauses.emplace_back()); JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

std::vector<CString> SplitList(const CString& rstrList)
{
    std::vector<std::string_view> vecElements = CApaSipProvisionUtility::SplitAtCommas(rstrList);
    std::erase(vecElements, std::string_view());
    // The views point into rstrList; the copies may outlive it.
    return std::vector<CString>(vecElements.begin(), vecElements.end());
}

CString JoinList(const std::vector<CString>& rvecNames)
{
    return Join(rvecNames, std::identity());
}

CString JoinList(const std::vector<CCallInterfaceId>& rvecIds)
{
    return Join(rvecIds, [](const CCallInterfaceId& rId) { return rId.ToString(); });
}

CString JoinList(const std::vector<unsigned>& rvecCauses)
{
    return Join(rvecCauses, [](unsigned uCause) { return std::to_string(uCause); });
}

} // namespace JxTech
