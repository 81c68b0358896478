#pragma once

#include "Cap/CString.h"
#include "Mix/CMixKey.h"
#include "Mix/Owners/CMixOwnerColumnar.h"
#include "Mix/Owners/CMixOwnerCommand.h"
#include "Mix/Owners/CMixOwnerScalar.h"
#include "Mix/Owners/CMixOwnerTable.h"

#include <new>

// What the classes of the single configuration objects stand on. The build writes those classes from the
// definition files; they add names and object numbers to these templates, and nothing else. Scalars, commands and
// tables unregister when they are destroyed:
//
//   CMixOwnerScalar_Eth_...          CMixNumberedScalar<CMixOwnerInt32Scalar, number>
//   CMixOwnerCommand_Eth_AddVlan     CMixNumberedCommand<number>, and ...Ptr for a member function
//   CMixOwnerTable_Eth_Vlan          CMixNumberedTable<CMixOwnerRow_Eth_Vlan, number>
//   CMixOwnerRow_Eth_Vlan            CMixNumberedRow<...>, one member m_Id, m_Delete ... per column
//   CMixOwnerColumnar_Eth_Vlan_Id    CMixOwnerUInt32Columnar, with the column's symbols
//   CMixKey_Eth_Vlan                 CMixNumberedKey, with Get_Id, Set_Id ...
namespace JxTech
{

template <class OWNER, uint16_t uOBJECT>
class CMixNumberedScalar : public OWNER
{
public:
    ~CMixNumberedScalar() override { OWNER::Uninitialize(); }

    JxResult Initialize(IMixOwnerValidator* pValidator) { return OWNER::Initialize(uOBJECT, pValidator); }
};

template <uint16_t uOBJECT>
class CMixNumberedCommand : public CMixOwnerCommand
{
public:
    ~CMixNumberedCommand() override { Uninitialize(); }

    JxResult Initialize(IMixOwnerValidator* pValidator) { return CMixOwnerCommand::Initialize(uOBJECT, pValidator); }
};

template <uint16_t uOBJECT>
class CMixNumberedCommandPtr : public CMixOwnerCommandPtr
{
public:
    ~CMixNumberedCommandPtr() override { Uninitialize(); }

    // The command runs (rSupplier.*pfnMember)(const CMixValue& arguments, void* pInfo).
    template <class SUPPLIER, class MEMBER>
    JxResult Initialize(IMixOwnerValidator* pValidator, SUPPLIER& rSupplier, MEMBER pfnMember)
    {
        return CMixOwnerCommandPtr::Initialize(uOBJECT, pValidator, rSupplier, pfnMember);
    }
};

// ROW declares its columns as members, names them in GetColumnar, and lists their object numbers in
// ms_auCOLUMNARS: the keys, then the others in the order in which a new row hands them to the service's checks.
template <class ROW>
class CMixNumberedRow : public CMixOwnerRowBase
{
public:
    using CMixOwnerRowBase::CMixOwnerRowBase;

    // Called once, when all members are built: tells them who they are, and takes the key.
    JxResult Initialize(const CMixKey* pKey)
    {
        for (uint16_t uColumnar : ROW::ms_auCOLUMNARS)
        {
            GetColumnar(uColumnar)->Initialize(uColumnar, this);
        }
        return CMixOwnerRowBase::Initialize(pKey);
    }
};

template <class ROW, uint16_t uOBJECT>
class CMixNumberedTable : public CMixOwnerTableBase
{
public:
    ~CMixNumberedTable() override { Uninitialize(); }

    JxResult Initialize(IMixOwnerValidator* pValidator, const CVector<CMixKey>* pvecInitialRows = nullptr)
    {
        return CMixOwnerTableBase::Initialize(uOBJECT, pValidator, pvecInitialRows);
    }

    // Null when there is none; valid until the row is deleted.
    ROW* GetRow(const CMixKey* pKey) const { return static_cast<ROW*>(CMixOwnerTableBase::GetRow(pKey)); }
    ROW* GetRowAt(unsigned uPosition) const { return static_cast<ROW*>(CMixOwnerTableBase::GetRowAt(uPosition)); }

protected:
    JxResult CreateRow(std::unique_ptr<CMixOwnerRowBase>* ppRow, const CMixKey* pKey) override
    {
        ROW* const pRow = new (std::nothrow) ROW(this);
        ppRow->reset(pRow);
        return pRow == nullptr ? resFE_OUT_OF_MEMORY : pRow->Initialize(pKey);
    }
};

// A row key whose values are read and written by name.
class CMixNumberedKey : public CMixKey
{
protected:
    using CMixKey::CMixKey;
    explicit CMixNumberedKey(const CMixKey& rKey) : CMixKey(rKey) {}

    // A value that does not convert leaves the variable as it was.
    JxResult Get(unsigned uPosition, uint32_t* puValue) const
    {
        CMixValue value;
        const JxResult res = Convert(uPosition, eMIX_VT_UINT32, value);
        if (JxSucceeded(res))
        {
            *puValue = value.GetUInt32();
        }
        return res;
    }
    JxResult Get(unsigned uPosition, int32_t* pnValue) const
    {
        CMixValue value;
        const JxResult res = Convert(uPosition, eMIX_VT_INT32, value);
        if (JxSucceeded(res))
        {
            *pnValue = value.GetInt32();
        }
        return res;
    }
    JxResult Get(unsigned uPosition, CString* pstrValue) const
    {
        CMixValue value;
        const JxResult res = Convert(uPosition, eMIX_VT_OCTETSTRING, value);
        if (JxSucceeded(res))
        {
            value.GetString(pstrValue);
        }
        return res;
    }

    // A key that is too short grows.
    JxResult Set(unsigned uPosition, uint32_t uValue)
    {
        return Set(uPosition, [uValue](CMixValue& rValue) { rValue.SetUInt32(uValue); });
    }
    JxResult Set(unsigned uPosition, int32_t nValue)
    {
        return Set(uPosition, [nValue](CMixValue& rValue) { rValue.SetInt32(nValue); });
    }
    JxResult Set(unsigned uPosition, std::string_view text)
    {
        return Set(uPosition, [text](CMixValue& rValue) {
            rValue.SetOctetString(reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size()));
        });
    }

private:
    JxResult Convert(unsigned uPosition, EMixValueType eType, CMixValue& rValue) const
    {
        const CMixValue* pValue = (*this)[uPosition];
        return pValue == nullptr ? resFE_INVALID_ARGUMENT : rValue.SetValue(pValue, eType);
    }

    template <class STORE>
    JxResult Set(unsigned uPosition, const STORE& store)
    {
        if (GetSize() <= uPosition)
        {
            const JxResult res = Insert(GetSize(), uPosition + 1 - GetSize(), nullptr);
            if (JxFailed(res))
            {
                return res;
            }
        }
        store(*(*this)[uPosition]);
        InvalidateRowPosition(); // The key may name another row from now on.
        return resS_OK;
    }
};

} // namespace JxTech
