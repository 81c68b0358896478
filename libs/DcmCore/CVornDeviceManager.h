#pragma once

#include "DcmCore/CDcmCore.h"

namespace JxTech
{

// Base of a device manager whose devices others ask about: from its making to its end it answers a control interface.
//
//     class CPotsManager final : public CVornDeviceManager<CPotsManager, CPotsDevicesCtrlSerializer>
template <class TManager, class TSerializer>
class CVornDeviceManager : public IVornDeviceManager, public TSerializer::TCtrl
{
public:
    static IVornDeviceManager* Create(CDcmCore* pCore)
    {
        TManager* const pManager = new TManager;
        pManager->m_pCore = pCore;
        JX_ASSERT(JxSucceeded(pManager->m_ctrl.Publish("Dcm", pManager, pCore)));
        return pManager;
    }
    static void Delete(IVornDeviceManager* pManager)
    {
        TManager* const pThis = static_cast<TManager*>(pManager);
        pThis->m_ctrl.Withdraw(); // While it can still answer.
        delete pThis;
    }

protected:
    const CDcmCore& GetCore() const { return *m_pCore; }

private:
    const CDcmCore* m_pCore = nullptr;
    CVornPublishedCtrl<TSerializer> m_ctrl;
};

} // namespace JxTech
