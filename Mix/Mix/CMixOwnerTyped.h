#pragma once

#include "Cap/CBlob.h"
#include "Mix/CMixValue.h"

namespace JxTech
{

// How an owner keeps a value: its own type, the type that a CMixValue has for it, and the way from one to the other.
//
// Store takes a value of eTYPE and answers whether the observers need to hear of it: numbers only when they change.
struct SMixBool
{
    using TValue = bool;
    static constexpr EMixValueType eTYPE = eMIX_VT_UINT32;
    static void Read(bool bValue, CMixValue& rValue) { rValue.SetUInt32(bValue ? 1 : 0); }
    static bool Store(bool& rbValue, const CMixValue& rValue) { return Replace(rbValue, rValue.GetUInt32() != 0); }

    template <typename T>
    static bool Replace(T& rValue, T value) { return std::exchange(rValue, value) != value; }
};

struct SMixInt32
{
    using TValue = int32_t;
    static constexpr EMixValueType eTYPE = eMIX_VT_INT32;
    static void Read(int32_t nValue, CMixValue& rValue) { rValue.SetInt32(nValue); }
    static bool Store(int32_t& rnValue, const CMixValue& rValue) { return SMixBool::Replace(rnValue, rValue.GetInt32()); }
};

struct SMixUInt32
{
    using TValue = uint32_t;
    static constexpr EMixValueType eTYPE = eMIX_VT_UINT32;
    static void Read(uint32_t uValue, CMixValue& rValue) { rValue.SetUInt32(uValue); }
    static bool Store(uint32_t& ruValue, const CMixValue& rValue) { return SMixBool::Replace(ruValue, rValue.GetUInt32()); }
};

struct SMixUInt64
{
    using TValue = uint64_t;
    static constexpr EMixValueType eTYPE = eMIX_VT_UINT64;
    static void Read(uint64_t uValue, CMixValue& rValue) { rValue.SetUInt64(uValue); }
    static bool Store(uint64_t& ruValue, const CMixValue& rValue) { return SMixBool::Replace(ruValue, rValue.GetUInt64()); }
};

struct SMixOctetString
{
    using TValue = CBlob;
    static constexpr EMixValueType eTYPE = eMIX_VT_OCTETSTRING;
    static void Read(const CBlob& rblobValue, CMixValue& rValue) { rValue.SetText(rblobValue.View()); }
    static bool Store(CBlob& rblobValue, const CMixValue& rValue);
};

// Text of printable characters, white space and the bell.
struct SMixString
{
    using TValue = CString;
    static constexpr EMixValueType eTYPE = eMIX_VT_OCTETSTRING;
    static void Read(const CString& rstrValue, CMixValue& rValue) { rValue.SetString(rstrValue); }
    static bool Store(CString& rstrValue, const CMixValue& rValue) { rstrValue.Assign(rValue.GetText()); return true; }
};

struct SMixOID
{
    using TValue = CVector<uint32_t>;
    static constexpr EMixValueType eTYPE = eMIX_VT_OID;
    static void Read(const CVector<uint32_t>& rvecArcs, CMixValue& rValue) { rValue.SetOID(rvecArcs.begin(), rvecArcs.GetSize()); }
    static bool Store(CVector<uint32_t>& rvecArcs, const CMixValue& rValue);
};

// Gives an owner base (of a scalar or a columnar) the value that it keeps. Get and Set are for the service itself;
// requests come through the base.
template <class TYPE, class BASE>
class CMixOwnerTyped : public BASE
{
public:
    using TValue = typename TYPE::TValue;

    const TValue& Get() const { return m_value; }

    // Stores a value without asking the service's checks.
    void Set(const TValue& rValue, bool bNotify)
    {
        CMixValue value;
        TYPE::Read(rValue, value);
        Store(value, bNotify);
    }
    void Set(const char* pszText, unsigned uLength, bool bNotify)
        requires std::is_same_v<TYPE, SMixString>
    {
        Set(CString(pszText, uLength), bNotify);
    }

protected:
    EMixValueType GetStoredType() const final { return TYPE::eTYPE; }
    bool IsText() const final { return std::is_same_v<TYPE, SMixString>; }
    void Read(CMixValue& rValue) const final { TYPE::Read(m_value, rValue); }
    void Store(const CMixValue& rValue, bool bNotify) final
    {
        if (TYPE::Store(m_value, rValue) && bNotify)
        {
            this->OnModification();
        }
    }

private:
    TValue m_value{};
};

} // namespace JxTech
