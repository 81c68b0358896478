#pragma once

#include "ClkSync/CClkSyncEngine.h"
#include "Events/IHwConfigEvents.h"
#include "Events/IQosEvents.h"
#include "Services/CVornService.h"

#include <optional>

namespace JxTech
{

class CIpSyncProvisionSupplier;

// "IpSync": serves the clock of the unit's lines to other units, or takes it from one of them.
//
// A slave needs a board that takes its clock from none of its lines, and moves when that changes. The engine's thread
// comes here only to tell the operator.
class CIpSyncService final : public CVornService, private IClkSyncMgr, private IHwConfigEvents, private IQosEvents
{
public:
    CIpSyncService();

    JxResult Initialize(CVornComponent* pComponent);

private:
    static constexpr uint8_t uNO_PORT = UINT8_MAX;

    // What follows when the engine has stopped.
    enum class ESequel
    {
        eNONE, // It is not stopping.
        eRESTART,
        eSTOP
    };

    ~CIpSyncService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void StopListening();

    JxResult StartClockSync();
    uint32_t GetMaxSlaves() const; // 0 on a slave.
    CString SelectSyncDevice();    // Empty when none will do.

    void StopClockSync(ESequel eSequel);
    void OnClockSyncStopped();
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void EvClockReferenceChangedA(uint8_t uBoard, const CString& rstrReference) override;
    void EvIsdnPortStatusChangedA(uint8_t uBoard) override;
    void EvServiceClassDiffServChangedA(uint32_t uServiceClass, uint8_t uDiffServ, bool bFromLldp) override;
    void EvServiceClassUserPriorityChangedA(uint32_t uServiceClass, uint32_t uUserPriority, bool bFromLldp) override;

    void OnMasterStarted() override;
    void OnSlaveRegistered(const CSocketAddr& rSlave, const CMac& rMac) override;
    void OnSlaveUnregistered(const CSocketAddr& rSlave, const CMac& rMac) override;
    void OnMaxSlavesReached(const CSocketAddr& rSlave, const CMac& rMac, uint32_t uMaxSlaves) override;
    void OnSlaveRegistering() override;
    void OnSlaveStarted() override;
    void OnMasterUnreachable(const CString& rstrHost) override;
    void OnMasterNotResponding(const CString& rstrHost) override;
    void OnRedundantMasterUsed(bool bRedundant) override;
    void OnClockDriftDetected(int32_t nAdjustmentPs) override;

    std::optional<int32_t> m_onUnitType; // Once an operator has set it.
    CClkSyncEngine::TOwner m_pEngine;
    std::unique_ptr<CIpSyncProvisionSupplier> m_pProvision;
    uint8_t m_uSyncPort = uNO_PORT; // Of the board whose device is in use.
    ESequel m_eSequel = ESequel::eNONE;
};

} // namespace JxTech
