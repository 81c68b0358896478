#pragma once

#include "Interfaces/CApaSipComponentBase.h"
#include "Isdn/CIsdnAutoConfig.h"
#include "Services/CVornService.h"

#include <map>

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
    std::map<unsigned, bool> m_mapLocked;       // By line, for the next multiplexer.
    bool m_bRunning = false;
};

} // namespace JxTech
