#pragma once

#include "Csb/CVornRegistry.h"
#include "Csb/CVornThread.h"

namespace JxTech
{

class CVornService;

// From the process-control core. The answers go to IPcmCtrl.
class IVornComponentCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IVornComponentCtrl";

    virtual void ComponentStartA() = 0;
    virtual void ComponentStopA() = 0;
};

class CVornComponentCtrlSerializer final : public CVornCtrlSerializer<IVornComponentCtrl>
{
public:
    void ComponentStartA() override { CallA(&IVornComponentCtrl::ComponentStartA); }
    void ComponentStopA() override { CallA(&IVornComponentCtrl::ComponentStopA); }
};

// A group of services that share one thread, named after the component. A derived component names itself in its
// constructor and makes its services:
//
//     CHocComponent::CHocComponent() { Initialize("CP_Hoc", 701, 100023000); }
//     void CHocComponent::CreateServices() { (new CHocService)->Initialize({"Hoc", 700, this}); }
class CVornComponent : public CCallOnThread, private IVornComponentCtrl
{
public:
    CVornComponent() = default;

    // From the process-control core: IVornComponentCtrl is there afterwards, until the component has stopped. The
    // thread is the same each time.
    void Activate(CVornThread* pThread);

    const CString& GetName() const { return m_strName; }
    uint16_t GetNumKey() const { return m_uNumKey; }
    uint32_t GetVersion() const { return m_uVersion; } // 100023076 is 1.0.23.76.
    CVornThread* GetThread() const { return m_pThread; }

    // From its services. The component releases them when it has stopped.
    void AttachService(CVornService* pService) { m_vecServices.Append(pService); }
    void ServiceRegisterCompleted();
    void ServiceUnregisterCompleted();

protected:
    ~CVornComponent() override;

    void Initialize(const char* pszName, uint16_t uNumKey, uint32_t uVersion);

    virtual void CreateServices() {}
    virtual void OnComponentStarting() {} // The services are there.
    virtual void OnComponentStopped() {}  // They are still there.

private:
    void ComponentStartA() override;
    void ComponentStopA() override;
    void ReportStart() const;
    void FinishStop();
    void ReleaseServices();

    void ReleasionFirstStep() override;

    CString m_strName;
    uint16_t m_uNumKey = 0;
    uint32_t m_uVersion = 0;
    CVornThread* m_pThread = nullptr;
    CVornPublishedCtrl<CVornComponentCtrlSerializer> m_ctrl;
    CVector<CVornService*> m_vecServices; // In the order in which they were attached.
    unsigned m_uRegisteredServices = 0;
};

} // namespace JxTech
