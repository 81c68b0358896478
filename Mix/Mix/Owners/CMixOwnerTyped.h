#pragma once

#include "Cap/CBlob.h"
#include "Mix/CMixValue.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

// How an owner keeps a value: its own type, and the way to and from a CMixValue.
//
// bTELLS_ALWAYS: the observers hear of every value that is stored, and not only of a different one.
template <typename T, void (CMixValue::*SET)(T), T (CMixValue::*GET)() const>
struct SMixNumber
{
    using TValue = T;
    static constexpr bool bTELLS_ALWAYS = false;
    static void Read(T value, CMixValue& rValue) { (rValue.*SET)(value); }
    static T Convert(const CMixValue& rValue) { return (rValue.*GET)(); }
    static bool Accepts(const CMixValue&) { return true; }
    static int Compare(T value, const CMixValue& rOther)
    {
        const T other = Convert(rOther);
        return value < other ? -1 : value > other;
    }
};
using SMixInt32 = SMixNumber<int32_t, &CMixValue::SetInt32, &CMixValue::GetInt32>;
using SMixUInt32 = SMixNumber<uint32_t, &CMixValue::SetUInt32, &CMixValue::GetUInt32>;
using SMixUInt64 = SMixNumber<uint64_t, &CMixValue::SetUInt64, &CMixValue::GetUInt64>;

// Any number: 0 is false, everything else is true.
struct SMixBool
{
    using TValue = bool;
    static constexpr bool bTELLS_ALWAYS = false;
    static void Read(bool bValue, CMixValue& rValue) { rValue.SetUInt32(bValue ? 1 : 0); }
    static bool Convert(const CMixValue& rValue) { return rValue.GetBool(); }
    static bool Accepts(const CMixValue&) { return true; }
    static int Compare(bool bValue, const CMixValue& rOther) { return int{bValue} - int{Convert(rOther)}; }
};

struct SMixOctetString
{
    using TValue = CBlob;
    static constexpr bool bTELLS_ALWAYS = true;
    static void Read(const CBlob& rblobValue, CMixValue& rValue) { rValue.SetText(rblobValue.View()); }
    static CBlob Convert(const CMixValue& rValue)
    {
        const std::string_view text = rValue.GetText();
        return CBlob(text.data(), static_cast<unsigned>(text.size()));
    }
    static bool Accepts(const CMixValue&) { return true; }
    static int Compare(const CBlob& rblobValue, const CMixValue& rOther)
    {
        return rblobValue.View().compare(rOther.GetText());
    }
};

// Text of printable characters, white space and the bell.
struct SMixString
{
    using TValue = CString;
    static constexpr bool bTELLS_ALWAYS = true;
    static void Read(const CString& rstrValue, CMixValue& rValue) { rValue.SetString(rstrValue); }
    static CString Convert(const CMixValue& rValue) { return CString(rValue.GetText()); }
    static bool Accepts(const CMixValue& rValue)
    {
        return std::ranges::all_of(rValue.GetText(),
                                   [](char c) { return ('\a' <= c && c <= '\r') || (' ' <= c && c <= '~'); });
    }
    static int Compare(const CString& rstrValue, const CMixValue& rOther)
    {
        return rstrValue.View().compare(rOther.GetText());
    }
};

struct SMixOID
{
    using TValue = CVector<uint32_t>;
    static constexpr bool bTELLS_ALWAYS = true;
    static void Read(const CVector<uint32_t>& rvecArcs, CMixValue& rValue)
    {
        rValue.SetOID(rvecArcs.begin(), rvecArcs.GetSize());
    }
    static CVector<uint32_t> Convert(const CMixValue& rValue)
    {
        CVector<uint32_t> vecArcs;
        vecArcs.Insert(0, GetArcs(rValue));
        return vecArcs;
    }
    static bool Accepts(const CMixValue&) { return true; }
    static int Compare(const CVector<uint32_t>& rvecArcs, const CMixValue& rOther) // The shorter one comes first.
    {
        const std::span<const uint32_t> other = GetArcs(rOther);
        if (rvecArcs.GetSize() != other.size())
        {
            return rvecArcs.GetSize() < other.size() ? -1 : 1;
        }
        const auto [own, arc] = std::ranges::mismatch(rvecArcs, other);
        return arc == other.end() ? 0 : *own < *arc ? -1 : 1;
    }

private:
    static std::span<const uint32_t> GetArcs(const CMixValue& rValue)
    {
        unsigned uCount = 0;
        const uint32_t* const puArcs = rValue.GetOID(&uCount);
        return {puArcs, uCount};
    }
};

// Gives an owner base (of a scalar or a cell) the value that it keeps. Get and Set are for the service itself;
// requests come through the base.
template <class TYPE, class BASE>
class CMixOwnerTyped : public BASE
{
public:
    using TValue = typename TYPE::TValue;

    // Of a scalar a copy. Of a cell the value itself, for who has a row in its hands holds the service's mutex.
    decltype(auto) Get() const { return this->HandOut(m_value); }

    // Without the service's checks.
    void Set(const TValue& rValue, bool bNotify)
    {
        const CMixOwnerLock lock(this->GetValidator());
        if (Replace(rValue) && bNotify)
        {
            this->OnModification();
        }
    }
    void Set(const char* pszText, unsigned uLength, bool bNotify) requires std::is_same_v<TYPE, SMixString>
    {
        Set(CString(pszText, uLength), bNotify);
    }
    // The declared default, or the smallest value. resFE_MIX_INVALID_OBJECT when there is none.
    JxResult SetToDefaultValue(bool bNotify)
    {
        const CMixOwnerLock lock(this->GetValidator());
        bool bTell = false;
        const JxResult res = this->StoreDefault(&bTell);
        if (bTell && bNotify)
        {
            this->OnModification();
        }
        return res;
    }

protected:
    void Read(CMixValue& rValue) const final { TYPE::Read(m_value, rValue); }
    bool Accepts(const CMixValue& rValue) const final { return TYPE::Accepts(rValue); }
    bool Store(const CMixValue& rValue) final { return Replace(TYPE::Convert(rValue)); }
    int Compare(const CMixValue& rOther) const final { return TYPE::Compare(m_value, rOther); }

private:
    bool Replace(TValue value)
    {
        const bool bTell = TYPE::bTELLS_ALWAYS || !(m_value == value);
        m_value = std::move(value);
        return bTell;
    }

    TValue m_value{};
};

} // namespace JxTech
