/*
 * Answers what the analog lines and CPotsService ask about the configuration, and carries changed
 * settings to where they take effect. CPotsService makes one supplier per start and hands its
 * address to the lines, which come back through the IFxs and IFxo getters with their call
 * interface id. Written settings go the other way: the Validate overrides can refuse or adjust a
 * value, the Apply overrides then act on it. The supplier has to outlive the lines, since they get
 * a bare pointer to it.
 */
#pragma once

#include "ApaSip/CHardwareInfo.h"
#include "ApaSip/CLineSettingsSupplier.h"
#include "CallManager/ICallManager.h"
#include "Interfaces/IFxoInterface.h"
#include "Interfaces/IFxsInterface.h"
#include "Interfaces/IMwiCtrl.h"

#include <array>

namespace JxTech
{

class CApaSipComponentBase;
class CLineEngine;
class CPotsService;

// The settings of the analog lines. Those of the line engine go there when the service starts; the lines ask for theirs
// when they need them, from any thread.
//
// Only the objects that fit the unit's lines exist. The lines' states are read from the service without a lock: every
// request arrives on its thread.
class CPotsProvisionSupplier final : public CLineSettingsSupplier,
                                     public IFxsProvision,
                                     public IFxoProvision,
                                     private IVornMixTableImplementer
{
public:
    using CCadence = std::array<uint16_t, 6>; // On and off, in ms.

    // Blanks are dropped, so "3 00, 200" gives 300 and 200 with zeros behind them. A time of 0 or
    // 32767 and a seventh entry, even an empty one after a last comma, give no value; an empty
    // text and a lone "100" both give 200.
    static std::optional<CCadence> ParseCustomToneCadence(std::string_view text); // "300, 200"

    CPotsProvisionSupplier(CPotsService& rService, const CApaSipComponentBase& rComponent);
    // Done here because the overrides of this class are out of reach once the destructor of a base
    // runs.
    ~CPotsProvisionSupplier() override { StopObjects(); }

    // CPotsService asks this while it starts a telephone, so a change counts from the next start.
    bool IsBypassActivationPowerOff(const CString& rstrLine); // Also of a line without a relay.
    CString GetBypassActivationDtmfMap(const CString& rstrLine);
    bool IsDtmfMapDigitDetectionOnRelease();
    bool IsVocalUnitInformationEnabled();

    void GetCallerIdentityProperties(const CCallInterfaceId& rId, CCallProperties& rProperties) override;

    // Settings kept in seconds are converted: a disconnect delay of 3 is answered as 3000.
    unsigned GetFxsTimeoutMs(const CCallInterfaceId& rId, IFxsProvision::ETimeout eTimeout) override;
    bool IsFxsFeatureEnabled(const CCallInterfaceId& rId, IFxsProvision::EFeature eFeature) override;
    ELineSupervisionMode GetLineSupervisionMode() override;
    CString GetPrivateCallingPartyName(const CCallInterfaceId& rId) override;

    unsigned GetFxoTimeoutMs(const CCallInterfaceId& rId, IFxoProvision::ETimeout eTimeout) override;
    bool IsFxoFeatureEnabled(const CCallInterfaceId& rId, IFxoProvision::EFeature eFeature) override;
    ENotAllowedBehavior GetIncomingCallNotAllowedBehavior(const CCallInterfaceId& rId) override;
    ESilenceDetectionMode GetSilenceDetectionMode() override;

private:
    void InitializeObjects() override;
    void UninitializeObjects() override;
    void AddTelephoneObjects();
    void AddNetworkLineObjects();

    // rNew is open to change, so a value can be rewritten here, whereas ApplyScalar gets both
    // values as they stand.
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    void ConfigureCallerId(CLineEngine& rEngine);
    void ConfigureTelephones(CLineEngine& rEngine);
    void ConfigureToneDetection(CLineEngine& rEngine);
    void ApplyMwiRegistrations(bool bSet);
    void ApplyLineMwiRegistration(const CString& rstrLine, bool bSet);
    IMwiCtrl::EActivation GetMwiActivation(std::string_view line);
    bool BlocksAfterCall() const;

    CPotsService& m_rService;
    const CApaSipComponentBase& m_rComponent;
    // Fixed for the life of the supplier, so any thread can walk them without a lock.
    const std::vector<CHardwareInfo::SLine> m_vecTelephones;
    const std::vector<CHardwareInfo::SLine> m_vecNetworkLines;
    CEComPtr<ICallManager> m_spCallManager;
    CEComPtr<IMwiCtrl> m_spMwiCtrl;
};

} // namespace JxTech
