/*
 * Keeps the board's settings as Mix objects and carries changes to the BRI ports. A change is
 * tried on the board during validation, so that a refusal by the board also refuses the setting;
 * ApplyScalar then announces a new clock reference. Status values are not stored but asked from
 * m_pBriPorts when read. That pointer is null on boards without BRI ports, and InitializeObjects
 * then leaves out the objects whose handlers use it.
 */
#include "hwc_MbPlk/CMbPlkProvisionSupplier.h"

#include "Events/IHwConfigEvents.h"
#include "Mix/MixTableUtilities.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CPower = CMixOwnerColumnar_MbPlk_BriPortsStatus_PowerFeeding;

constexpr SVornMsgInfo ms_stPOWER_FEEDING_UNSUPPORTED{"PowerFeedingUnsupported", 10000, eSEV_ERROR};

// What a setting is called on the board. The first row also stands for what is not listed.
struct SName
{
    int32_t m_nValue;
    std::string_view m_name;
};
// Settings count ports from 1 and the board from 0, so eBri3 is bri2. ToValue reads the table from
// name to number, ToClockPort the other way.
constexpr SName ms_astCLOCKS[] = {
    {CMixOwnerScalar_MbPlk_ClockReference::eNone, "none"}, {CMixOwnerScalar_MbPlk_ClockReference::eBri1, "bri0"},
    {CMixOwnerScalar_MbPlk_ClockReference::eBri2, "bri1"}, {CMixOwnerScalar_MbPlk_ClockReference::eBri3, "bri2"},
    {CMixOwnerScalar_MbPlk_ClockReference::eBri4, "bri3"},
};
// A state that is not listed reads as eUnavailable. SwitchPower does not take that for
// unsupported, so it still tries the switch.
constexpr SName ms_astPOWER[] = {
    {CPower::eUnavailable, ""},
    {CPower::eOn, "on"},
    {CPower::eOff, "off"},
    {CPower::eUnsupported, "none"},
};

int32_t ToValue(std::span<const SName> astNames, std::string_view name)
{
    const auto it = std::ranges::find(astNames, name, &SName::m_name);
    return it == astNames.end() ? astNames[0].m_nValue : it->m_nValue;
}

CString ToClockPort(int32_t nClock)
{
    const auto it = std::ranges::find(ms_astCLOCKS, nClock, &SName::m_nValue);
    return CString(it == std::end(ms_astCLOCKS) ? ms_astCLOCKS[0].m_name : it->m_name);
}

} // namespace

// Objects added with this get their values through the Get and Set methods below; the others hold
// their own, which the code reads with Get().
void CMbPlkProvisionSupplier::InitializeObjects()
{
    Add(m_resetButtonManagement);
    if (m_bPortsConfiguration)
    {
        Add(m_portsConfiguration);
    }
    if (m_pBriPorts != nullptr)
    {
        Add(m_clockReference);
        Add(m_briPorts);
        Add(m_briPortsStatus, MixObject::MbPlkBriPortsStatus, this);
        Add(m_clockReferenceState, MixObject::MbPlkClockReferenceState, this);
    }
    Add(m_hiddenProductNames, MixObject::MbPlkHiddenHwcProductNames, this);
    Add(m_hiddenProductNames2, MixObject::MbPlkHiddenHwcProductNames2, this);
    Add(m_hiddenButtonEnable, MixObject::MbPlkHiddenButtonEnable, this);
}

JxResult CMbPlkProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                 CVornConfigRequestInfo& rReply, bool bRegistering, bool)
{
    // Stored values pass untested. The settings are registered before the ports are started, when
    // the board would refuse a clock; CMbPlk::StartBriPorts sets it later.
    if (bRegistering)
    {
        return resS_OK;
    }
    switch (uScalar)
    {
    case MixObject::MbPlkResetButtonManagement:
    case MixObject::MbPlkPortsConfiguration:
        // Adds to the flag and does not assign it, so a restart that another value of the same
        // request needs is not lost. Writing the old value again asks for none.
        rReply.m_bNeedRestart |= !(rOld == rNew);
        return resS_OK;
    case MixObject::MbPlkClockReference:
        // A request that only validates stops at the first operand and leaves the board's clock
        // alone. Otherwise the clock is switched here, and a failure rejects the value.
        return rReply.m_bValidateOnly || m_pBriPorts->SetClockReference(ToClockPort(rNew.GetInt32()))
                   ? resS_OK
                   : resFE_MIX_VALUE_OUT_OF_RANGE;
    default:
        return resS_OK;
    }
}

JxResult CMbPlkProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                                   const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                                   bool bRegistering, bool)
{
    // Of the columns, this one alone reaches the board; the rest are accepted as they are.
    if (bRegistering || uColumnar != MixObject::MbPlkBriPortsPowerFeedingEnable)
    {
        return resS_OK;
    }
    CString strPort;
    CMixKey_MbPlk_BriPorts(rKey).Get_Name(&strPort);
    const JxResult res = SwitchPower(strPort, rNew.GetBool(), rReply.m_bValidateOnly);
    if (JxFailed(res))
    {
        BuildReply(rReply, ms_stPOWER_FEEDING_UNSUPPORTED);
    }
    return res;
}

// Decides by what the port can do. Where feeding is unsupported, switching it off succeeds without
// a call and switching it on is refused. Elsewhere the board is asked to switch, unless the
// request only validates.
JxResult CMbPlkProvisionSupplier::SwitchPower(const CString& rstrPort, bool bEnable, bool bValidateOnly)
{
    const bool bSupported = ToValue(ms_astPOWER, m_pBriPorts->GetPowerFeedingState(rstrPort)) != CPower::eUnsupported;
    if (!bSupported)
    {
        return bEnable ? resFE_MIX_VALUE_OUT_OF_RANGE : resS_OK; // It is off already.
    }
    return bValidateOnly || m_pBriPorts->SetPowerFeedingEnable(rstrPort, bEnable) ? resS_OK
                                                                                  : resFE_MIX_VALUE_OUT_OF_RANGE;
}

// The board alone says which ports there are: its own rows pass by these checks.
JxResult CMbPlkProvisionSupplier::ValidateRowInsertion(SUnalignedUInt16, const CMixKey&, bool bRegistering,
                                                       CVornConfigRequestInfo&)
{
    return bRegistering ? resS_OK : resFE_MIX_ROW_INSERTION_REFUSED;
}

JxResult CMbPlkProvisionSupplier::ValidateRowDeletion(SUnalignedUInt16, const CMixKey&, CVornConfigRequestInfo&)
{
    return resFE_MIX_ROW_DELETION_REFUSED;
}

void CMbPlkProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue&,
                                          CVornConfigRequestInfo&, bool bRegistering, bool bInitializing)
{
    // Stored values that are loaded at the start are no change and raise no event. The event
    // carries the clock that the board reports, not the value that was written.
    if (uScalar == MixObject::MbPlkClockReference && !bRegistering && !bInitializing)
    {
        constexpr uint8_t uMAINBOARD = 0;
        GetEventDispatcher<CHwConfigEventsDispatcher>().EvClockReferenceChangedA(uMAINBOARD,
                                                                                 m_pBriPorts->GetClockReference());
    }
}

JxResult CMbPlkProvisionSupplier::GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue)
{
    if (uScalar != MixObject::MbPlkClockReferenceState)
    {
        return resFE_MIX_ENTRY_NOT_FOUND;
    }
    // Translates the board's name back into a setting: bri1 becomes eBri2, and an unlisted name
    // eNone.
    rValue.SetInt32(ToValue(ms_astCLOCKS, m_pBriPorts->GetClockReference()));
    return resS_OK;
}

JxResult CMbPlkProvisionSupplier::SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering,
                                                 bool, CVornConfigRequestInfo*)
{
    // The hidden values are fixed once registering is over; from then on a write is refused.
    // Identifiers without a case below are accepted and ignored while registering.
    if (!bRegistering)
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    switch (uScalar)
    {
    case MixObject::MbPlkHiddenHwcProductNames:
        rValue.GetString(m_strProductNames);
        break;
    case MixObject::MbPlkHiddenHwcProductNames2:
        rValue.GetString(m_strProductNames2);
        break;
    case MixObject::MbPlkHiddenButtonEnable:
        m_bButtonEnabled = rValue.GetBool();
        break;
    default:
        break;
    }
    return resS_OK;
}

JxResult CMbPlkProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                   CMixValue& rValue)
{
    switch (uColumnar)
    {
    case MixObject::MbPlkBriPortsStatusName:
        // The rows were filled by SetBriPorts with the port names, so the row value is already the
        // answer.
        rValue = rRow;
        return resS_OK;
    case MixObject::MbPlkBriPortsStatusPowerFeeding:
        rValue.SetInt32(ToValue(ms_astPOWER, m_pBriPorts->GetPowerFeedingState(CString(rRow.GetText()))));
        return resS_OK;
    default:
        return resFE_MIX_ENTRY_NOT_FOUND;
    }
}

JxResult CMbPlkProvisionSupplier::SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16,
                                                   const CMixValue&, bool, bool, CVornConfigRequestInfo*)
{
    return resFE_MIX_WRITE_FORBIDDEN;
}

bool CMbPlkProvisionSupplier::IsPartialResetAllowed()
{
    // Any value other than eDisablePartialReset allows it.
    return m_resetButtonManagement.Get() != m_resetButtonManagement.eDisablePartialReset;
}

bool CMbPlkProvisionSupplier::IsPortsBridged()
{
    return m_portsConfiguration.Get() == m_portsConfiguration.eBridge;
}

CString CMbPlkProvisionSupplier::GetClockReference()
{
    // This is the clock that was configured. The one in use is read through m_pBriPorts in
    // GetScalarValue and can differ.
    return ToClockPort(m_clockReference.Get());
}

// Gives the settings table and the status table the same rows under one lock, so both list the
// same ports.
void CMbPlkProvisionSupplier::SetBriPorts(const CVector<CString>& rvecPorts)
{
    const CMutexLock lock(GetMutex());
    CVector<CMixValue> vecRows;
    for (const CString& rstrPort : rvecPorts)
    {
        CMixValue row;
        row.SetString(rstrPort);
        vecRows.Append(std::move(row));
    }
    UpdateTable(m_briPorts, vecRows);
    m_briPortsStatus.SetAllRows(vecRows);
}

bool CMbPlkProvisionSupplier::IsPowerFeedingEnabled(const CString& rstrPort)
{
    CMixKey_MbPlk_BriPorts key;
    key.Set_Name(&rstrPort);
    // Held until the value is read, because pRow points into a table that SetBriPorts may change
    // on another thread.
    const CMutexLock lock(GetMutex());
    const CMixOwnerRow_MbPlk_BriPorts* const pRow = m_briPorts.GetRow(&key);
    return pRow != nullptr && pRow->m_PowerFeedingEnable.Get() == pRow->m_PowerFeedingEnable.eEnable;
}

} // namespace JxTech
