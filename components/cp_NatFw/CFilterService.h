/*
 * Ties the life of a rule supplier to that of a service. The supplier is built and initialized
 * before the start, receives network events while the service runs, and is stopped and destroyed
 * at the end. The controller is only referenced and must outlive the service.
 */
#pragma once

#include "Events/IIfTableEvents.h"
#include "Services/CVornService.h"
#include "cp_NatFw/CLfwProvisionSupplier.h"
#include "cp_NatFw/CNatProvisionSupplier.h"
#include "cp_NatFw/CNfwProvisionSupplier.h"

#include <memory>

namespace JxTech
{

// A service of the packet filter: it keeps its supplier's rules in force while it runs, and tells it of the networks.
template <class SUPPLIER>
class CFilterService final : public CVornService, private IIfTableEvents
{
public:
    explicit CFilterService(CNatFwCtrl& rCtrl) : m_rCtrl(rCtrl) {}

private:
    ~CFilterService() override = default;

    void OnServiceStarting() override
    {
        m_pSupplier = std::make_unique<SUPPLIER>(m_rCtrl);
        m_pSupplier->Initialize(this);
    }

    bool StartServiceS() override
    {
        // Registered before the rules are resolved, so that no network comes up unnoticed in
        // between.
        GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, this);
        m_pSupplier->Start();
        return true;
    }

    void OnServiceStopped() override
    {
        // The event handlers use the supplier without a check, so the events end before it goes.
        GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
        if (m_pSupplier != nullptr)
        {
            // Stop clears the feature while the supplier is still attached to the controller; its
            // destructor detaches it.
            m_pSupplier->Stop();
            m_pSupplier.reset();
        }
    }

    void EvNetworkAddedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork) override
    {
        m_pSupplier->OnNetworkChanged(rstrNetwork);
    }

    void EvNetworkRemovedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork) override
    {
        m_pSupplier->OnNetworkChanged(rstrNetwork);
    }

    CNatFwCtrl& m_rCtrl;
    std::unique_ptr<SUPPLIER> m_pSupplier;
};

using CLfwService = CFilterService<CLfwProvisionSupplier>;
using CNfwService = CFilterService<CNfwProvisionSupplier>;
using CNatService = CFilterService<CNatProvisionSupplier>;

} // namespace JxTech
