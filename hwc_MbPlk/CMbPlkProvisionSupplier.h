/*
 * Keeps the main board's settings in the configuration model and answers the board's component
 * through IMbPlkProvision. One group of private overrides judges a new value, row insertion or row
 * deletion before it is stored. Another reads and writes the values behind the stub objects. What
 * can be switched at once goes through IMbPlkBriPorts, so a refusal by the board becomes a refusal
 * of the setting. The pointer and the flag given at construction decide which settings the board
 * has.
 */
#pragma once

#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/MbPlk.h"
#include "hwc_MbPlk/IMbPlkBriPorts.h"
#include "hwc_MbPlk/IMbPlkProvision.h"

namespace JxTech
{

// The settings of the main board. A change of the clock or of a port's power is in effect before it is stored; the
// others wait for the next start.
class CMbPlkProvisionSupplier final : public CVornProvisionSupplier,
                                      public IMbPlkProvision,
                                      private IVornMixScalarImplementer,
                                      private IVornMixTableImplementer
{
public:
    // Without BRI ports the board has no settings for them. bPortsConfiguration: its Ethernet ports can be bridged.
    CMbPlkProvisionSupplier(IMbPlkBriPorts* pBriPorts, bool bPortsConfiguration)
        : m_pBriPorts(pBriPorts), m_bPortsConfiguration(bPortsConfiguration)
    {
    }

    bool IsButtonEnabled() override { return m_bButtonEnabled; }
    bool IsPartialResetAllowed() override;
    bool IsPortsBridged() override;
    // The halves are joined with nothing between them, so a separator must be part of one: "11 A;"
    // and "12 B" give "11 A;12 B".
    CString GetProductNames() override { return m_strProductNames + m_strProductNames2; }
    CString GetClockReference() override;
    // The ports given here become the rows of both port tables; a user can neither insert nor
    // delete one.
    void SetBriPorts(const CVector<CString>& rvecPorts) override;
    // False as well for a port that has no row.
    bool IsPowerFeedingEnabled(const CString& rstrPort) override;

private:
    void InitializeObjects() override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    JxResult ValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                  CVornConfigRequestInfo& rReply) override;
    JxResult ValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo& rReply) override;
    // It returns nothing and gets both values as const, so a refusal or a correction has to come
    // from ValidateScalar.
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;

    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                            CVornConfigRequestInfo* pReply) override;
    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                              CVornConfigRequestInfo* pReply) override;

    // With bValidateOnly it gives the same verdict on a port that cannot feed, but leaves the port
    // alone.
    JxResult SwitchPower(const CString& rstrPort, bool bEnable, bool bValidateOnly);

    // Not owned, and null on a board without BRI ports; otherwise it must outlive this object.
    IMbPlkBriPorts* const m_pBriPorts;
    // Fixed for the object's life, as is the pointer above, so the set of settings cannot change
    // while the board runs.
    const bool m_bPortsConfiguration;

    CMixOwnerScalar_MbPlk_ResetButtonManagement m_resetButtonManagement;
    CMixOwnerScalar_MbPlk_PortsConfiguration m_portsConfiguration;
    CMixOwnerScalar_MbPlk_ClockReference m_clockReference;
    CVornMixScalarStub m_clockReferenceState;
    CMixOwnerTable_MbPlk_BriPorts m_briPorts;
    CVornMixTableStub m_briPortsStatus;

    // Set by the profile of defaults alone, and read by nobody.
    CVornMixScalarStub m_hiddenProductNames;
    CVornMixScalarStub m_hiddenProductNames2;
    CVornMixScalarStub m_hiddenButtonEnable;
    CString m_strProductNames;
    CString m_strProductNames2;
    // True from the start, so the button works when no profile of defaults says otherwise.
    bool m_bButtonEnabled = true;
};

} // namespace JxTech
