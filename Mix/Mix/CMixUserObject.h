#pragma once

#include "Mix/CMixManager.h"

// One scalar or cell for code that reads and writes it by its plain type. Every access is a request with all checks.
// A result that is a failure leaves the caller's variable as it was.
namespace JxTech
{

class CMixUserScalar
{
public:
    explicit CMixUserScalar(SUnalignedUInt16 uScalar) : m_uObject(uScalar) {}

protected:
    JxResult SetValue(const CMixValue& rValue) const
    {
        return CMixManager::Instance()->SetScalar(m_uObject, &rValue, true, true, true, false, nullptr);
    }
    JxResult GetValue(CMixValue& rValue) const
    {
        return CMixManager::Instance()->GetScalar(m_uObject, &rValue, true, true, false, nullptr, false);
    }

private:
    const SUnalignedUInt16 m_uObject;
};

class CMixUserColumnar
{
public:
    CMixUserColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar)
        : m_uTable(uTable), m_uObject(uColumnar), m_key(rKey)
    {
    }

protected:
    JxResult SetValue(const CMixValue& rValue) const
    {
        return CMixManager::Instance()->SetColumnar(m_uTable, &m_key, m_uObject, &rValue, true, true, true, false,
                                                    nullptr);
    }
    JxResult GetValue(CMixValue& rValue) const
    {
        return CMixManager::Instance()->GetColumnar(m_uTable, &m_key, m_uObject, &rValue, true, true, false, nullptr,
                                                    false);
    }

private:
    const SUnalignedUInt16 m_uTable;
    const SUnalignedUInt16 m_uObject;
    const CMixKey m_key;
};

// T is the plain type; SET and GET are what a CMixValue has for it.
template <class OBJECT, typename T, void (CMixValue::*SET)(T), T (CMixValue::*GET)() const>
class CMixUserNumber : public OBJECT
{
public:
    using OBJECT::OBJECT;

    JxResult Set(T uValue) const
    {
        CMixValue value;
        (value.*SET)(uValue);
        return this->SetValue(value);
    }
    JxResult Get(T* puValue) const
    {
        CMixValue value;
        const JxResult res = this->GetValue(value);
        if (JxSucceeded(res))
        {
            *puValue = (value.*GET)();
        }
        return res;
    }
};

// Any number: 0 is false, everything else is true.
template <class OBJECT>
class CMixUserBool : public OBJECT
{
public:
    using OBJECT::OBJECT;

    JxResult Set(bool bValue) const
    {
        CMixValue value;
        value.SetUInt32(bValue ? 1 : 0);
        return this->SetValue(value);
    }
    JxResult Get(bool* pbValue) const
    {
        CMixValue value;
        const JxResult res = this->GetValue(value);
        if (JxSucceeded(res))
        {
            *pbValue = value.GetBool();
        }
        return res;
    }
};

template <class OBJECT>
class CMixUserString : public OBJECT
{
public:
    using OBJECT::OBJECT;

    JxResult Set(std::string_view text) const
    {
        CMixValue value;
        value.SetText(text);
        return this->SetValue(value);
    }
    JxResult Get(CString* pstrText) const
    {
        CMixValue value;
        const JxResult res = this->GetValue(value);
        if (JxSucceeded(res))
        {
            value.GetString(pstrText);
        }
        return res;
    }
};

template <class OBJECT>
class CMixUserOctetString : public OBJECT
{
public:
    using OBJECT::OBJECT;

    JxResult Set(const uint8_t* puBytes, unsigned uLength) const
    {
        CMixValue value;
        value.SetOctetString(puBytes, uLength);
        return this->SetValue(value);
    }
    // The length is the room on the way in, and what was copied on the way out; too little room is resFE_FAIL.
    JxResult Get(uint8_t* puBytes, unsigned* puLength) const
    {
        CMixValue value;
        const JxResult res = this->GetValue(value);
        if (JxFailed(res))
        {
            return res;
        }
        const std::string_view text = value.GetText();
        if (text.size() > *puLength)
        {
            return resFE_FAIL;
        }
        text.copy(reinterpret_cast<char*>(puBytes), text.size());
        *puLength = static_cast<unsigned>(text.size());
        return resS_OK;
    }
};

using CMixUserBoolScalar = CMixUserBool<CMixUserScalar>;
using CMixUserBoolColumnar = CMixUserBool<CMixUserColumnar>;
using CMixUserInt32Scalar = CMixUserNumber<CMixUserScalar, int32_t, &CMixValue::SetInt32, &CMixValue::GetInt32>;
using CMixUserInt32Columnar = CMixUserNumber<CMixUserColumnar, int32_t, &CMixValue::SetInt32, &CMixValue::GetInt32>;
using CMixUserUInt32Scalar = CMixUserNumber<CMixUserScalar, uint32_t, &CMixValue::SetUInt32, &CMixValue::GetUInt32>;
using CMixUserUInt32Columnar = CMixUserNumber<CMixUserColumnar, uint32_t, &CMixValue::SetUInt32, &CMixValue::GetUInt32>;
using CMixUserUInt64Scalar = CMixUserNumber<CMixUserScalar, uint64_t, &CMixValue::SetUInt64, &CMixValue::GetUInt64>;
using CMixUserUInt64Columnar = CMixUserNumber<CMixUserColumnar, uint64_t, &CMixValue::SetUInt64, &CMixValue::GetUInt64>;
using CMixUserStringScalar = CMixUserString<CMixUserScalar>;
using CMixUserStringColumnar = CMixUserString<CMixUserColumnar>;
using CMixUserOctetStringScalar = CMixUserOctetString<CMixUserScalar>;
using CMixUserOctetStringColumnar = CMixUserOctetString<CMixUserColumnar>;

} // namespace JxTech
