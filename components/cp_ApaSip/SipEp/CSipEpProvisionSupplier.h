/*
 * Declares the keeper of the "SipEp" configuration, which stands between the requests of the
 * operator and the service that runs the SIP side. Changes come in through the overridden
 * Validate, Apply and request methods; what they cause goes out through IOwner. The SIP side reads
 * its configuration through the engine and gateway provisions and reports into the status. These
 * exist only after InitializeObjects has run, so the objects must be started before the getters
 * are used.
 */
#pragma once

#include "CallManager/ICallManager.h"
#include "Config/CVornProvisionSupplier.h"
#include "Interfaces/IMwiCtrl.h"
#include "SipEngine/CSipEngine.h"
#include "SipEp/CSipEpStatusTables.h"
#include "SipEpProvision/CSipEngineProvision.h"
#include "SipEpProvision/CSipEpObjects.h"
#include "SipEpProvision/CSipGatewayProvision.h"

namespace JxTech
{

// The configuration of "SipEp": it judges and applies the changes, runs the commands, and holds what the SIP side reads
// and what the operator is shown of it.
class CSipEpProvisionSupplier final : public CVornProvisionSupplier
{
public:
    // The service, on its own thread.
    class IOwner : public CSipEpStatus::IOwner
    {
    public:
        // Called only for scalars whose rule names an engine item, not during the start, and after
        // the gateway settings have been read again.
        virtual void NotifySipEngineConfigurationChanged(CSipEngine::EConfigurationItem eItem) = 0;
        // Hands the gateway its users as they are now.
        virtual void RefreshRegistration(const CString& rstrGateway) = 0;
        virtual void RefreshMwiSubscription(const CString& rstrGateway) = 0;
        virtual void OnUsersChanged() = 0; // Or their credentials, or neither. More may follow at once.

    protected:
        // Protected, so that nobody can delete the service through this interface; the supplier
        // only refers to it.
        ~IOwner() = default;
    };

    // The owner is kept as a reference and has to outlive the supplier.
    explicit CSipEpProvisionSupplier(IOwner& rOwner) : m_rOwner(rOwner) {}
    // Has to happen here and not in the base class: once its destructor runs, a virtual call no
    // longer reaches UninitializeObjects of this class, and the members are gone.
    ~CSipEpProvisionSupplier() override { StopObjects(); }

    // Once the objects are started.
    CSipEngineProvision& GetEngineProvision() { return *m_engineProvision; }
    CSipGatewayProvision& GetGatewayProvision() { return *m_gatewayProvision; }
    CSipEpStatus& GetStatus() { return *m_status; }

private:
    // RestoreAuthenticationRows keeps the indexes from 1 to this number present, after the start
    // as well as after deletions.
    static constexpr unsigned uMIN_AUTHENTICATION_ROWS = 20;

    // The objects and their changes.
    void InitializeObjects() override;
    void UninitializeObjects() override;
    void AddScalars(bool bHasIsdn);
    void AddTables(const CVector<CMixKey>& rvecLines);
    void AddStatusTables();
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    // The new value can be changed on the way: an action column always comes back as "no
    // operation", whether the action ran or not.
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest, CVornConfigRequestInfo& rReply) override;
    // Runs within the validation of a column, and its result becomes the answer to the request.
    JxResult RunAction(uint16_t uColumnar, CMixKey key);
    void RestoreAuthenticationRows();
    // Writes to the rows of all gateways, including the one the value came from.
    void CopyTransportColumn(uint16_t uColumnar, const CMixValue& rValue);
    void CopyTransportRow(const CMixOwnerRowBase& rFrom);
    void SendInterfaceInfo(const CMixOwnerRow_SipEp_UserAgent& rUserAgent);

    // The commands.
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override;
    bool MayExport(const CVornConfigCommandId& rLine) override;
    JxResult InsertGateway(std::string_view name);
    JxResult InsertAuthentication(unsigned uCount);
    void CheckMaximumRegistrations(CVornConfigRequestInfo& rReply);

    IOwner& m_rOwner;
    // This and the next are null before InitializeObjects and after UninitializeObjects.
    CEComPtr<ICallManager> m_pCallManager;
    CEComPtr<IMwiCtrl> m_pMwiCtrl;

    // The mutex belongs to the base class, which is constructed before this member. The provisions
    // further down refer to these objects, so they must stay declared after them.
    CSipEpObjects m_objects{GetMutex()};
    CMixOwnerCommand_SipEp_InsertGateway m_insertGateway;
    CMixOwnerCommand_SipEp_InsertAuthentication m_insertAuthentication;
    CMixOwnerCommand_SipEp_RegistrationRefresh m_registrationRefresh;
    CMixOwnerCommand_SipEp_RegistrationInsertUser m_registrationInsertUser;
    CMixOwnerCommand_SipEp_ErrorMappingInsertSipToCause m_insertSipToCause;
    CMixOwnerCommand_SipEp_ErrorMappingInsertCauseToSip m_insertCauseToSip;
    CMixOwnerCommand_SipEp_MwiSubscriptionRefresh m_mwiSubscriptionRefresh;
    // The four stubs are tied to m_statusTables by AddStatusTables. The gateway provision takes
    // m_tlsConnectionStatus by name before that, so the stub has to be a member declared above it.
    CVornMixTableStub m_gatewayStatus;
    CVornMixTableStub m_tlsConnectionStatus;
    CVornMixStatusTableStub m_registrationStatus;
    CVornMixStatusTableStub m_mwiStatus;

    // Each stands on the objects, and on those above it.
    std::optional<CSipGatewayProvision> m_gatewayProvision;
    std::optional<CSipEngineProvision> m_engineProvision;
    std::optional<CSipEpStatus> m_status;
    // Declared last and so destroyed first, before the status and the gateway provision it was
    // built with.
    std::optional<CSipEpStatusTables> m_statusTables;
};

} // namespace JxTech
