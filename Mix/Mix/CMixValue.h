#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"
#include "Mix/MixResults.h"

#include <span>

namespace JxTech
{

enum EMixValueType : uint8_t
{
    eMIX_VT_INT32 = 0,
    eMIX_VT_OCTETSTRING = 1, // Text too.
    eMIX_VT_OID = 2,
    eMIX_VT_UINT32 = 3,
    eMIX_VT_UINT64 = 4,
    eMIX_VT_VALUEVECTOR = 6
};

// One value of the configuration, of whatever type its object has. A new value is the UINT32 0.
//
// It owns its bytes, arcs or vector and copies them deeply; numbers never touch the heap. Who reads a value as
// another type than it has gets an assertion and 0, or an empty text, OID or vector.
class CMixValue
{
public:
    static constexpr unsigned uMAX_ARCS = 128; // Of an OID.

    CMixValue() noexcept : m_uNumber(0), m_uLength(0), m_eType(eMIX_VT_UINT32) {}
    CMixValue(const CMixValue& rFrom) : CMixValue() { SetValue(&rFrom); }
    CMixValue(CMixValue&& rFrom) noexcept : CMixValue() { Swap(rFrom); }
    ~CMixValue() { Flush(); }
    CMixValue& operator=(const CMixValue& rFrom)
    {
        SetValue(&rFrom);
        return *this;
    }
    CMixValue& operator=(CMixValue&& rFrom) noexcept
    {
        Swap(rFrom);
        return *this;
    }

    EMixValueType GetValueType() const { return m_eType; }

    int32_t GetInt32() const;
    uint32_t GetUInt32() const;
    uint64_t GetUInt64() const;
    bool GetBool() const; // Of any number: whether it is not 0.

    // The bytes and arcs stay with the value.
    const uint8_t* GetOctetString(unsigned* puLength) const;
    std::string_view GetText() const;        // The same bytes.
    void GetString(CString& rstrText) const; // Untouched when this is no text.
    void GetString(CString* pstrText) const;
    const uint32_t* GetOID(unsigned* puCount) const;
    const CVector<CMixValue>& GetValueVector() const;
    CVector<CMixValue>& GetValueVector();

    // The sources may lie in the value itself.
    void SetInt32(int32_t nValue);
    void SetUInt32(uint32_t uValue);
    void SetUInt64(uint64_t uValue);
    void SetOctetString(const uint8_t* puBytes, uint32_t uLength); // Null: that many blanks.
    void SetText(std::string_view text);
    void SetString(const CString& rstrText) { SetText(rstrText); }
    void SetString(const CString* pstrText);              // Null: nothing happens.
    void SetOID(const uint32_t* puArcs, uint32_t uCount); // At most uMAX_ARCS of them.
    void SetValueVector();                                // An empty one.
    void SetValue(const CMixValue* pFrom);
    void Flush(); // Back to a new value.

    // Takes over a value as another type: lenient, text counts as far as it is a number. What does not fit answers
    // resFE_MIX_VALUE_OUT_OF_RANGE, types without a conversion resFE_MIX_INVALID_OBJECT; the value then stays.
    JxResult SetValue(const CMixValue* pFrom, EMixValueType eType);

    // The written forms. Strict: a text that is not wholly of the type answers resFE_MIX_VALUE_OUT_OF_RANGE and
    // leaves a new value. The empty text is 0; an INT32 beyond its bounds becomes the nearest one.
    JxResult ConvertFromString(const CString* pstrText, EMixValueType eType);
    JxResult ConvertFromText(std::string_view text, EMixValueType eType);
    JxResult ConvertToString(CString* pstrText) const;

    // -1, 0 or 1. Numbers by size, the others element by element, then the shorter first. Values of different types
    // fail an assertion, and are never equal.
    int Compare(const CMixValue* pOther) const;
    bool operator==(const CMixValue& rOther) const { return Compare(&rOther) == 0; }
    bool operator<(const CMixValue& rOther) const { return Compare(&rOther) < 0; }

private:
    friend CMarshaler& operator<<(CMarshaler& rMarshaler, const CMixValue& rValue);
    friend CMarshaler& operator>>(CMarshaler& rMarshaler, CMixValue& rValue);

    using CDigits = char[20];

    void Swap(CMixValue& rOther) noexcept
    {
        std::swap(m_uNumber, rOther.m_uNumber);
        std::swap(m_uLength, rOther.m_uLength);
        std::swap(m_eType, rOther.m_eType);
    }
    void SetNumber(EMixValueType eType, uint64_t uNumber);
    std::string_view WriteNumber(CDigits& rszDigits) const;
    bool IsNumber() const { return m_eType == eMIX_VT_INT32 || m_eType == eMIX_VT_UINT32 || m_eType == eMIX_VT_UINT64; }
    std::span<const uint32_t> GetArcs() const { return {m_puArcs, m_uLength}; }

    union
    {
        uint64_t m_uNumber; // An INT32 as its 32 bits.
        uint8_t* m_puBytes;
        uint32_t* m_puArcs;
        CVector<CMixValue>* m_pvecValues;
    };
    uint32_t m_uLength; // Of the bytes or arcs.
    EMixValueType m_eType;
};

CMarshaler& operator<<(CMarshaler& rMarshaler, const CMixValue& rValue);
CMarshaler& operator>>(CMarshaler& rMarshaler, CMixValue& rValue);

// "1.3.6" and its arcs. A last dot is allowed.
JxResult OIDToString(CString* pstrText, const uint32_t* puArcs, uint32_t uCount);
JxResult OIDFromString(std::string_view text, CVector<uint32_t>* pvecArcs);

} // namespace JxTech
