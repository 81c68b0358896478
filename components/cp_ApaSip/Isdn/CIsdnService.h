#pragma once

#include "Interfaces/CApaSipComponentBase.h"
#include "Isdn/CIsdnAutoConfig.h"
#include "IsdnInterface/IsdnEnvironment.h"
#include "Services/CVornService.h"

#include <set>

namespace JxTech
{

class CIsdnMultiplexer;
class CIsdnProvisionSupplier;

// "Isdn": runs the calls of the ISDN lines and their auto-configuration on the thread "IsdnMultiplexer", and stands
// between them and the other services.
class CIsdnService final : public CVornService,
                           public IIsdnInterfaceEvent,
                           private IEpAdmObserver,
                           private IEpAdmController,
                           private IIsdnAutoConfigObserver,
                           private IIsdnStackController
{
public:
    static constexpr char szTEXT_KEY[] = "Isdn";
    static constexpr uint16_t uNUM_KEY = 1850;

    CIsdnService();

    JxResult Initialize(CApaSipComponentBase* pComponent);

    CIsdnAutoConfig& GetAutoConfig() const { return *m_pAutoConfig; } // There as long as the supplier.
    void NotifyEvent(uint32_t uId, TArguments arguments) override;

private:
    ~CIsdnService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;

    void EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool bForce) override;
    void ActivateEndpoint(const CString& rstrEndpoint, bool bActivate) override;
    void AutoConfigStarted() override { NotifyEvent(eISDN_NOTE_AUTO_CONFIG_STARTED, {}); }
    void AutoConfigCancelled() override { NotifyEvent(eISDN_NOTE_AUTO_CONFIG_CANCELLED, {}); }
    void AutoConfigCompleted(bool bSuccess) override;
    void AutoConfigInterfaceStatus(unsigned uLineId, bool bSuccess) override;
    bool StopStackS() override;
    bool StartStackS(std::vector<CIsdnInterfaceConfig> vecConfigs) override;

    void StopLines();
    std::optional<unsigned> FindLine(const CString& rstrLine) const; // None while the service does not run.
    CEComPtr<IEComUnknown> GetLineThread() const;

    CApaSipComponentBase* m_pComponent = nullptr;
    std::unique_ptr<CIsdnProvisionSupplier> m_pSupplier;
    std::unique_ptr<CVornThread> m_pLineThread;
    CIsdnAutoConfig* m_pAutoConfig = nullptr;
    CIsdnMultiplexer* m_pMultiplexer = nullptr; // Null between two stacks.
    std::set<unsigned> m_setLockedLines;        // For the next multiplexer.
    bool m_bRunning = false;
};

} // namespace JxTech
