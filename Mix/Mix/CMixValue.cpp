#include "Mix/CMixValue.h"

#include "Cap/CMarshaler.h"

#include <array>
#include <charconv>
#include <utility>

namespace JxTech
{

namespace
{

bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}
bool IsBlank(char c)
{
    return c == ' ' || (c >= '\t' && c <= '\r');
}

std::string_view SkipBlanks(std::string_view text)
{
    while (!text.empty() && IsBlank(text.front()))
    {
        text.remove_prefix(1);
    }
    return text;
}

// Reads blanks, a sign and digits up to whatever else follows, which is handed back.
int32_t ReadInt32(std::string_view text, std::string_view& rRest)
{
    std::string_view digits = SkipBlanks(text);
    const bool bNegative = digits.starts_with('-');
    if (bNegative || digits.starts_with('+'))
    {
        digits.remove_prefix(1);
    }
    uint64_t uValue = 0;
    const auto [pEnd, error] = std::from_chars(digits.data(), digits.data() + digits.size(), uValue);
    if (error == std::errc::invalid_argument)
    {
        rRest = text;
        return 0;
    }
    rRest = digits.substr(static_cast<size_t>(pEnd - digits.data()));

    const uint64_t uBound = static_cast<uint64_t>(INT32_MAX) + (bNegative ? 1 : 0);
    const int64_t nValue =
        static_cast<int64_t>(error == std::errc::result_out_of_range ? uBound : std::min(uValue, uBound));
    return static_cast<int32_t>(bNegative ? -nValue : nValue);
}

constexpr size_t uMAX_UINT64_DIGITS = 20;

// Anything but up to 20 digits counts as 0, and what is too large loses its top.
uint64_t ReadLenientUInt64(std::string_view text)
{
    if (text.size() > uMAX_UINT64_DIGITS)
    {
        return 0;
    }
    uint64_t uValue = 0;
    for (char c : text)
    {
        if (!IsDigit(c))
        {
            return 0;
        }
        uValue = uValue * 10 + static_cast<uint64_t>(c - '0');
    }
    return uValue;
}

bool ReadStrictUInt64(std::string_view text, uint64_t& ruValue)
{
    const char* const pEnd = text.data() + text.size();
    const auto [pUsed, error] = std::from_chars(text.data(), pEnd, ruValue);
    return text.size() <= uMAX_UINT64_DIGITS && error == std::errc() && pUsed == pEnd;
}

template <typename T>
int CompareRuns(std::span<const T> first, std::span<const T> second)
{
    const auto [itFirst, itSecond] = std::mismatch(first.begin(), first.end(), second.begin(), second.end());
    if (itFirst == first.end() || itSecond == second.end())
    {
        return first.size() < second.size() ? -1 : first.size() > second.size();
    }
    return *itFirst < *itSecond ? -1 : 1;
}

int CompareTexts(std::string_view first, std::string_view second)
{
    const int nOrder = first.compare(second);
    return nOrder < 0 ? -1 : nOrder > 0;
}

} // namespace

int32_t CMixValue::GetInt32() const
{
    return JX_ASSERT(GetValueType() == eMIX_VT_INT32) ? static_cast<int32_t>(m_uNumber) : 0;
}

uint32_t CMixValue::GetUInt32() const
{
    return JX_ASSERT(GetValueType() == eMIX_VT_UINT32) ? static_cast<uint32_t>(m_uNumber) : 0;
}

uint64_t CMixValue::GetUInt64() const
{
    return JX_ASSERT(GetValueType() == eMIX_VT_UINT64) ? m_uNumber : 0;
}

bool CMixValue::GetBool() const
{
    return JX_ASSERT(IsNumber()) && m_uNumber != 0;
}

const uint8_t* CMixValue::GetOctetString(unsigned* puLength) const
{
    const bool bText = JX_ASSERT(GetValueType() == eMIX_VT_OCTETSTRING);
    *puLength = bText ? m_uLength : 0;
    return bText ? m_puBytes : nullptr;
}

std::string_view CMixValue::GetText() const
{
    unsigned uLength = 0;
    const uint8_t* const puBytes = GetOctetString(&uLength);
    return {reinterpret_cast<const char*>(puBytes), uLength};
}

void CMixValue::GetString(CString& rstrText) const
{
    if (JX_ASSERT(GetValueType() == eMIX_VT_OCTETSTRING))
    {
        rstrText.Assign(GetText());
    }
}

void CMixValue::GetString(CString* pstrText) const
{
    if (pstrText != nullptr)
    {
        GetString(*pstrText);
    }
}

const uint32_t* CMixValue::GetOID(unsigned* puCount) const
{
    const bool bOid = JX_ASSERT(GetValueType() == eMIX_VT_OID);
    *puCount = bOid ? m_uLength : 0;
    return bOid ? m_puArcs : nullptr;
}

const CVector<CMixValue>& CMixValue::GetValueVector() const
{
    static const CVector<CMixValue> s_vecNone;
    return JX_ASSERT(GetValueType() == eMIX_VT_VALUEVECTOR) ? *m_pvecValues : s_vecNone;
}

CVector<CMixValue>& CMixValue::GetValueVector()
{
    if (!JX_ASSERT(GetValueType() == eMIX_VT_VALUEVECTOR))
    {
        SetValueVector();
    }
    return *m_pvecValues;
}

void CMixValue::SetNumber(EMixValueType eType, uint64_t uNumber)
{
    Flush();
    m_eType = eType;
    m_uNumber = uNumber;
}

void CMixValue::SetInt32(int32_t nValue)
{
    SetNumber(eMIX_VT_INT32, static_cast<uint32_t>(nValue));
}
void CMixValue::SetUInt32(uint32_t uValue)
{
    SetNumber(eMIX_VT_UINT32, uValue);
}
void CMixValue::SetUInt64(uint64_t uValue)
{
    SetNumber(eMIX_VT_UINT64, uValue);
}

void CMixValue::SetOctetString(const uint8_t* puBytes, uint32_t uLength)
{
    uint8_t* const puCopy = uLength == 0 ? nullptr : new uint8_t[uLength];
    if (uLength != 0 && puBytes != nullptr)
    {
        std::memcpy(puCopy, puBytes, uLength);
    }
    else if (uLength != 0)
    {
        std::memset(puCopy, ' ', uLength);
    }
    Flush();
    m_eType = eMIX_VT_OCTETSTRING;
    m_puBytes = puCopy;
    m_uLength = uLength;
}

void CMixValue::SetText(std::string_view text)
{
    SetOctetString(reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size()));
}

void CMixValue::SetString(const CString* pstrText)
{
    if (pstrText != nullptr)
    {
        SetText(*pstrText);
    }
}

void CMixValue::SetOID(const uint32_t* puArcs, uint32_t uCount)
{
    if (!JX_ASSERT(uCount <= uMAX_ARCS))
    {
        uCount = uMAX_ARCS;
    }
    uint32_t* const puCopy = uCount == 0 ? nullptr : new uint32_t[uCount];
    std::copy_n(puArcs, uCount, puCopy);
    Flush();
    m_eType = eMIX_VT_OID;
    m_puArcs = puCopy;
    m_uLength = uCount;
}

void CMixValue::SetValueVector()
{
    Flush();
    m_pvecValues = new CVector<CMixValue>;
    m_eType = eMIX_VT_VALUEVECTOR;
}

void CMixValue::SetValue(const CMixValue* pFrom)
{
    switch (pFrom->m_eType)
    {
    case eMIX_VT_OCTETSTRING:
        if (pFrom != this)
        {
            SetOctetString(pFrom->m_puBytes, pFrom->m_uLength);
        }
        break;
    case eMIX_VT_OID:
        SetOID(pFrom->m_puArcs, pFrom->m_uLength);
        break;
    case eMIX_VT_VALUEVECTOR:
    {
        auto* const pvecCopy = new CVector<CMixValue>(*pFrom->m_pvecValues);
        Flush();
        m_pvecValues = pvecCopy;
        m_eType = eMIX_VT_VALUEVECTOR;
        break;
    }
    default:
        SetNumber(pFrom->m_eType, pFrom->m_uNumber);
    }
}

void CMixValue::Flush()
{
    switch (m_eType)
    {
    case eMIX_VT_OCTETSTRING:
        delete[] m_puBytes;
        break;
    case eMIX_VT_OID:
        delete[] m_puArcs;
        break;
    case eMIX_VT_VALUEVECTOR:
        delete m_pvecValues;
        break;
    default:
        break;
    }
    m_eType = eMIX_VT_UINT32;
    m_uNumber = 0;
    m_uLength = 0;
}

std::string_view CMixValue::WriteNumber(CDigits& rszDigits) const
{
    const auto end = m_eType == eMIX_VT_INT32
                         ? std::to_chars(rszDigits, std::end(rszDigits), static_cast<int32_t>(m_uNumber))
                         : std::to_chars(rszDigits, std::end(rszDigits), m_uNumber);
    return {rszDigits, end.ptr};
}

JxResult CMixValue::SetValue(const CMixValue* pFrom, EMixValueType eType)
{
    if (pFrom->m_eType == eType)
    {
        SetValue(pFrom);
        return resS_OK;
    }
    if (!JX_ASSERT(eType != eMIX_VT_VALUEVECTOR && pFrom->m_eType != eMIX_VT_VALUEVECTOR) || eType == eMIX_VT_OID ||
        pFrom->m_eType == eMIX_VT_OID)
    {
        return resFE_MIX_INVALID_OBJECT;
    }

    if (eType == eMIX_VT_OCTETSTRING)
    {
        CDigits szDigits;
        SetText(pFrom->WriteNumber(szDigits));
        return resS_OK;
    }

    static constexpr unsigned uMAX_TEXT = 11; // For 32 bits, with a sign.
    static constexpr unsigned uMAX_LONG_TEXT = 24;
    uint64_t uNumber = pFrom->m_uNumber;
    if (pFrom->m_eType == eMIX_VT_OCTETSTRING)
    {
        const std::string_view text = pFrom->GetText();
        if (text.size() > (eType == eMIX_VT_UINT64 ? uMAX_LONG_TEXT : uMAX_TEXT))
        {
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
        if (eType == eMIX_VT_INT32)
        {
            std::string_view rest;
            SetInt32(ReadInt32(text, rest));
            return resS_OK;
        }
        uNumber = ReadLenientUInt64(text);
    }
    else if (pFrom->m_eType == eMIX_VT_INT32 && static_cast<int32_t>(uNumber) < 0)
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }

    // Of texts, too, only those numbers convert that a signed number of 64 bits holds.
    const uint64_t uMaximum = eType == eMIX_VT_INT32                  ? INT32_MAX
                              : eType == eMIX_VT_UINT32               ? UINT32_MAX
                              : pFrom->m_eType == eMIX_VT_OCTETSTRING ? INT64_MAX
                                                                      : UINT64_MAX;
    if (uNumber > uMaximum)
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    SetNumber(eType, uNumber);
    return resS_OK;
}

JxResult CMixValue::ConvertFromString(const CString* pstrText, EMixValueType eType)
{
    return ConvertFromText(*pstrText, eType);
}

JxResult CMixValue::ConvertFromText(std::string_view text, EMixValueType eType)
{
    switch (eType)
    {
    case eMIX_VT_OCTETSTRING:
        SetText(text);
        return resS_OK;

    case eMIX_VT_OID:
    {
        CVector<uint32_t> vecArcs;
        if (JxSucceeded(OIDFromString(text, &vecArcs)) && vecArcs.GetSize() <= uMAX_ARCS)
        {
            SetOID(vecArcs.begin(), vecArcs.GetSize());
            return resS_OK;
        }
        break;
    }

    case eMIX_VT_INT32:
    {
        std::string_view rest;
        const int32_t nValue = ReadInt32(text, rest);
        if (rest.empty())
        {
            SetInt32(nValue);
            return resS_OK;
        }
        break;
    }

    case eMIX_VT_UINT32:
    case eMIX_VT_UINT64:
    {
        uint64_t uValue = 0;
        if ((text.empty() || ReadStrictUInt64(text, uValue)) && (eType == eMIX_VT_UINT64 || uValue <= UINT32_MAX))
        {
            SetNumber(eType, uValue);
            return resS_OK;
        }
        break;
    }

    default:
        JX_ASSERT(eType != eMIX_VT_VALUEVECTOR);
    }
    Flush();
    return resFE_MIX_VALUE_OUT_OF_RANGE;
}

JxResult CMixValue::ConvertToString(CString* pstrText) const
{
    switch (m_eType)
    {
    case eMIX_VT_OCTETSTRING:
        return pstrText->Assign(GetText());
    case eMIX_VT_OID:
        return OIDToString(pstrText, m_puArcs, m_uLength);
    default:
        if (!JX_ASSERT(GetValueType() != eMIX_VT_VALUEVECTOR))
        {
            return resFE_MIX_INVALID_OBJECT;
        }
        CDigits szDigits;
        return pstrText->Assign(WriteNumber(szDigits));
    }
}

int CMixValue::Compare(const CMixValue* pOther) const
{
    if (!JX_ASSERT(GetValueType() == pOther->GetValueType()))
    {
        return GetValueType() < pOther->GetValueType() ? -1 : 1;
    }
    switch (m_eType)
    {
    case eMIX_VT_INT32:
        return GetInt32() < pOther->GetInt32() ? -1 : GetInt32() > pOther->GetInt32();
    case eMIX_VT_OCTETSTRING:
        return CompareTexts(GetText(), pOther->GetText());
    case eMIX_VT_OID:
        return CompareRuns(GetArcs(), pOther->GetArcs());
    case eMIX_VT_VALUEVECTOR:
        return CompareRuns(std::span<const CMixValue>(*m_pvecValues),
                           std::span<const CMixValue>(*pOther->m_pvecValues));
    default:
        return m_uNumber < pOther->m_uNumber ? -1 : m_uNumber > pOther->m_uNumber;
    }
}

CMarshaler& operator<<(CMarshaler& rMarshaler, const CMixValue& rValue)
{
    rMarshaler << rValue.m_eType;
    switch (rValue.m_eType)
    {
    case eMIX_VT_OCTETSTRING:
        rMarshaler << rValue.m_uLength;
        rMarshaler.Insert(rValue.m_puBytes, rValue.m_uLength);
        return rMarshaler;
    case eMIX_VT_OID:
        rMarshaler << rValue.m_uLength;
        rMarshaler.Insert(rValue.m_puArcs, rValue.m_uLength * sizeof(uint32_t));
        return rMarshaler;
    case eMIX_VT_VALUEVECTOR:
        return rMarshaler << *rValue.m_pvecValues;
    default:
        return rMarshaler << rValue.m_uNumber;
    }
}

CMarshaler& operator>>(CMarshaler& rMarshaler, CMixValue& rValue)
{
    EMixValueType eType = eMIX_VT_UINT32;
    rMarshaler >> eType;
    switch (eType)
    {
    case eMIX_VT_OCTETSTRING:
    {
        uint32_t uLength = 0;
        rMarshaler >> uLength;
        rValue.SetOctetString(nullptr, static_cast<uint32_t>(std::min<size_t>(uLength, rMarshaler.GetUnreadSize())));
        rMarshaler.Extract(rValue.m_puBytes, rValue.m_uLength);
        return rMarshaler;
    }
    case eMIX_VT_OID:
    {
        uint32_t uCount = 0;
        rMarshaler >> uCount;
        std::array<uint32_t, CMixValue::uMAX_ARCS> aunArcs;
        uCount = std::min(uCount, CMixValue::uMAX_ARCS);
        rMarshaler.Extract(aunArcs.data(), uCount * sizeof(uint32_t));
        rValue.SetOID(aunArcs.data(), uCount);
        return rMarshaler;
    }
    case eMIX_VT_VALUEVECTOR:
        rValue.SetValueVector();
        return rMarshaler >> *rValue.m_pvecValues;
    default:
        uint64_t uNumber = 0;
        rMarshaler >> uNumber;
        rValue.SetNumber(eType, uNumber);
        return rMarshaler;
    }
}

JxResult OIDToString(CString* pstrText, const uint32_t* puArcs, uint32_t uCount)
{
    pstrText->EraseAll();
    for (uint32_t u = 0; u < uCount; ++u)
    {
        char szArc[12] = ".";
        const auto end = std::to_chars(szArc + 1, std::end(szArc), puArcs[u]);
        pstrText->Append(std::string_view(u == 0 ? szArc + 1 : szArc, end.ptr));
    }
    return resS_OK;
}

JxResult OIDFromString(std::string_view text, CVector<uint32_t>* pvecArcs)
{
    pvecArcs->EraseAll();
    while (!text.empty())
    {
        const size_t uEnd = std::min(text.find('.'), text.size());
        uint64_t uArc = 0;
        const char* const pEnd = text.data() + uEnd;
        const auto [pUsed, error] = std::from_chars(text.data(), pEnd, uArc);
        if (error != std::errc() || pUsed != pEnd || uArc > UINT32_MAX)
        {
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
        pvecArcs->Append(static_cast<uint32_t>(uArc));
        text.remove_prefix(std::min(uEnd + 1, text.size()));
    }
    return resS_OK;
}

} // namespace JxTech
