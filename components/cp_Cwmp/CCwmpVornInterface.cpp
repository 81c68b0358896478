#include "cp_Cwmp/CCwmpVornInterface.h"

#include "Services/IAaaCtrl.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

CString ToText(const CMixValue& rValue)
{
    CString strText;
    rValue.ConvertToString(&strText);
    return strText;
}

} // namespace

template <typename TCall>
bool CCwmpVornInterface::Call(const CVornConfigObjectId& rObject, const CString& rstrUser, const TCall& call)
{
    const auto spConfig = QueryCtrl<IVornConfigCtrl>(rObject.m_strService);
    if (spConfig == nullptr || !m_rService.IsRelatedServiceStarted(rObject.m_strService))
    {
        return false;
    }
    CVornConfigRequestInfo reply;
    reply.m_strRequester = rstrUser;
    ++m_uCalls;
    const JxResult res = call(*spConfig, reply);
    if (--m_uCalls == 0)
    {
        for (const uint16_t uService : std::exchange(m_vecWaitingToStop, {}))
        {
            if (const auto spScm = QueryCtrl<IScmCtrl>("Scm"); JX_ASSERT(spScm != nullptr))
            {
                spScm->AckServiceStopping(m_rService.GetNumKey(), uService);
            }
        }
    }
    // A value that is taken with a warning has been written all the same.
    return JxSucceeded(res) && reply.m_eSeverity > eSEV_ERROR;
}

bool CCwmpVornInterface::OnRelatedServiceAboutToStop(uint16_t uService)
{
    if (m_uCalls != 0)
    {
        m_vecWaitingToStop.push_back(uService);
    }
    return m_uCalls == 0;
}

std::optional<CMixValue> CCwmpVornInterface::Read(const CVornConfigObjectId& rObject)
{
    CMixValue value;
    const bool bRead = Call(rObject, {}, [&](IVornConfigCtrl& rConfig, CVornConfigRequestInfo& rReply) {
        return rConfig.RequestS(rObject, {}, rReply, value);
    });
    return bRead ? std::optional(std::move(value)) : std::nullopt;
}

CString CCwmpVornInterface::GetText(const CVornConfigObjectId& rObject)
{
    const std::optional<CMixValue> value = Read(rObject);
    return value ? ToText(*value) : CString();
}

uint32_t CCwmpVornInterface::GetNumber(const CVornConfigObjectId& rObject)
{
    const CMixValue value = Read(rObject).value_or(CMixValue());
    return value.GetValueType() == eMIX_VT_UINT64 ? static_cast<uint32_t>(value.GetUInt64()) : value.GetUInt32();
}

CString CCwmpVornInterface::GetAllRows(const CVornConfigObjectId& rTable, const char* pszColumn,
                                       const char* pszSeparator)
{
    const std::optional<CMixValue> table = Read(rTable);
    if (!table || table->GetValueVector().IsEmpty())
    {
        return {};
    }
    const CVector<CMixValue>& rvecNames = table->GetValueVector().begin()->GetValueVector();
    const unsigned uColumn = std::ranges::find(rvecNames, pszColumn, &CMixValue::GetText) - rvecNames.begin();
    CString strAll;
    for (const CMixValue& rRow : table->GetValueVector() | std::views::drop(1))
    {
        const CVector<CMixValue>& rvecCells = rRow.GetValueVector();
        if (const CString strCell = uColumn < rvecCells.GetSize() ? ToText(*rvecCells[uColumn]) : CString();
            !strCell.IsEmpty())
        {
            strAll += strAll.IsEmpty() ? strCell : pszSeparator + strCell;
        }
    }
    return strAll;
}

bool CCwmpVornInterface::Write(const CVornConfigObjectId& rObject, const CMixValue& rValue)
{
    return Call(rObject, GetBatchUser(), [&](IVornConfigCtrl& rConfig, CVornConfigRequestInfo& rReply) {
        return rConfig.SetValueS(rObject, rValue, rReply);
    });
}

bool CCwmpVornInterface::Set(const CVornConfigObjectId& rObject, const CString& rstrValue)
{
    CMixValue value;
    value.SetString(rstrValue);
    return Write(rObject, value);
}

bool CCwmpVornInterface::Set(const CVornConfigObjectId& rObject, uint32_t uValue)
{
    CMixValue value;
    value.SetUInt32(uValue);
    return Write(rObject, value);
}

bool CCwmpVornInterface::RunCommand(const CVornConfigObjectId& rCommand, const CString& rstrArguments)
{
    return Call(rCommand, GetBatchUser(), [&](IVornConfigCtrl& rConfig, CVornConfigRequestInfo& rReply) {
        CMixValue result;
        return rConfig.RequestS(rCommand, rstrArguments, rReply, result);
    });
}

CString CCwmpVornInterface::GetBatchUser()
{
    CString strUser;
    if (const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa"))
    {
        spAaa->GetBatchUserS(strUser);
    }
    return strUser;
}

} // namespace JxTech
