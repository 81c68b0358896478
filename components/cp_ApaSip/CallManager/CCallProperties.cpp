#include "CallManager/CCallProperties.h"

#include "Cap/CBlob.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <tuple>

namespace JxTech
{

namespace
{

template <typename TEntries>
auto PlaceOf(TEntries& rvecEntries, unsigned uType)
{
    return std::ranges::find_if(rvecEntries, [&](const auto& rEntry) { return rEntry.first >= uType; });
}

template <typename TValue>
void Store(std::vector<std::pair<unsigned, TValue>>& rvecEntries, unsigned uType, const TValue& rValue)
{
    const auto it = PlaceOf(rvecEntries, uType);
    if (it != rvecEntries.end() && it->first == uType)
    {
        it->second = rValue;
        return;
    }
    rvecEntries.emplace(it, uType, rValue);
}

template <typename TValue>
bool Load(const std::vector<std::pair<unsigned, TValue>>& rvecEntries, unsigned uType, TValue& rValue)
{
    const auto it = PlaceOf(rvecEntries, uType);
    if (it == rvecEntries.end() || it->first != uType)
    {
        return false;
    }
    rValue = it->second;
    return true;
}

template <typename TEntries>
void Erase(TEntries& rvecEntries, unsigned uType)
{
    std::erase_if(rvecEntries, [&](const auto& rEntry) { return rEntry.first == uType; });
}

template <typename TEntries>
void ChangeEntries(TEntries& rvecEntries, const TEntries& rvecFrom, const TEntries& rvecTo)
{
    for (const auto& rFrom : rvecFrom)
    {
        if (std::ranges::count(rvecTo, rFrom) == 0)
        {
            Erase(rvecEntries, rFrom.first);
        }
    }
    for (const auto& rTo : rvecTo)
    {
        if (std::ranges::count(rvecFrom, rTo) == 0)
        {
            Store(rvecEntries, rTo.first, rTo.second);
        }
    }
}

constexpr auto IsOfRecord = [](const auto& rEntry) {
    return rEntry.first >= uCP_ORIG_CALLED_E164 && rEntry.first <= uCP_PROGRESS_DATE;
};

} // namespace

bool CCallProperties::SetPropertyInt(unsigned uType, int nValue)
{
    Store(m_vecInts, uType, nValue);
    return true;
}

bool CCallProperties::GetPropertyInt(unsigned uType, int& rnValue) const
{
    return Load(m_vecInts, uType, rnValue);
}

void CCallProperties::ClearPropertyInt(unsigned uType)
{
    Erase(m_vecInts, uType);
}

bool CCallProperties::SetPropertyStr(unsigned uType, const CString& rstrText)
{
    if (IsIntProperties(uType))
    {
        int nValue = 0;
        return Convert(uType, rstrText.CStr(), nValue) && SetPropertyInt(uType, nValue);
    }
    Store(m_vecTexts, uType, rstrText);
    return true;
}

bool CCallProperties::GetPropertyStr(unsigned uType, CString& rstrText) const
{
    if (IsIntProperties(uType))
    {
        int nValue = 0;
        return GetPropertyInt(uType, nValue) && Convert(uType, nValue, rstrText);
    }
    return Load(m_vecTexts, uType, rstrText);
}

void CCallProperties::ClearPropertyStr(unsigned uType)
{
    Erase(m_vecTexts, uType);
}

int CCallProperties::GetInt(unsigned uType, int nDefault) const
{
    GetPropertyInt(uType, nDefault);
    return nDefault;
}

CString CCallProperties::GetStr(unsigned uType) const
{
    CString strText;
    GetPropertyStr(uType, strText);
    return strText;
}

void CCallProperties::ClearRecord()
{
    std::erase_if(m_vecInts, IsOfRecord);
    std::erase_if(m_vecTexts, IsOfRecord);
}

void CCallProperties::SwapAllButRecord(CCallProperties& rOther)
{
    CCallProperties record = *this;
    CCallProperties otherRecord = rOther;
    for (CCallProperties* const p : {&record, &otherRecord})
    {
        std::erase_if(p->m_vecInts, std::not_fn(IsOfRecord));
        std::erase_if(p->m_vecTexts, std::not_fn(IsOfRecord));
    }
    ClearRecord();
    rOther.ClearRecord();
    std::swap(*this, rOther);
    Merge(record);
    rOther.Merge(otherRecord);
}

void CCallProperties::Merge(const CCallProperties& rOther)
{
    for (const auto& [uType, nValue] : rOther.m_vecInts)
    {
        SetPropertyInt(uType, nValue);
    }
    for (const auto& [uType, strText] : rOther.m_vecTexts)
    {
        SetPropertyStr(uType, strText);
    }
}

void CCallProperties::Change(const CCallProperties& rFrom, const CCallProperties& rTo)
{
    ChangeEntries(m_vecInts, rFrom.m_vecInts, rTo.m_vecInts);
    ChangeEntries(m_vecTexts, rFrom.m_vecTexts, rTo.m_vecTexts);
}

void CCallProperties::ReplaceMacro(const CString& rstrMacro, const CString& rstrValue, const EJxPackageId* pePackage)
{
    for (auto& [uType, strText] : m_vecTexts)
    {
        if (strText != rstrMacro)
        {
            continue;
        }
        if (pePackage != nullptr)
        {
            VornDiagnosticTrace(*pePackage, eTRACE_DEBUG, "Found macro '%s', replace it by '%s'", rstrMacro.CStr(),
                                rstrValue.CStr());
        }
        strText = rstrValue;
    }
}

bool CCallProperties::operator<(const CCallProperties& rOther) const
{
    const auto rank = [](const CCallProperties& r) {
        return std::make_tuple(r.m_vecInts.size(), r.m_vecTexts.size(), std::cref(r.m_vecInts),
                               std::cref(r.m_vecTexts));
    };
    return rank(*this) < rank(rOther);
}

template <typename TVisit>
void CCallProperties::ForEachAsText(const TVisit& visit) const
{
    for (const auto& [uType, nValue] : m_vecInts)
    {
        CString strText;
        if (!Convert(uType, nValue, strText))
        {
            strText.Format(0, "%d", nValue);
        }
        visit(uType, strText);
    }
    for (const auto& [uType, strText] : m_vecTexts)
    {
        visit(uType, strText);
    }
}

void CCallProperties::Print(const CString& rstrPrefix) const
{
    ForEachAsText([&](unsigned uType, const CString& rstrText) {
        std::printf("%s- %s = %s\n", rstrPrefix.CStr(), ConvertTypeToStr(uType), rstrText.CStr());
    });
}

void CCallProperties::AppendTo(CBlob& rBlob) const
{
    rBlob.Append("CP:");
    ForEachAsText([&](unsigned uType, const CString& rstrText) {
        CString strType = FindTypeName(uType);
        if (strType.IsEmpty())
        {
            strType.Format(0, "%u", uType);
        }
        rBlob.Append(strType + '=');
        rBlob.Append(rstrText);
        rBlob.Append(",");
    });
}

CString CCallProperties::ToString() const
{
    CString strAll;
    ForEachAsText([&](unsigned uType, const CString& rstrText) {
        strAll.Format(strAll.GetSize(), "%s%s=%s", strAll.IsEmpty() ? "" : "|", ConvertTypeToStr(uType),
                      rstrText.CStr());
    });
    return strAll;
}

} // namespace JxTech
