/*
 * Keeps one keep-alive context for each server in a map and starts, stops or drops it on request.
 * The public methods that change something only post their work to m_poster, so lookups see the
 * map as the calls posted before have left it. A start checks the destination, looks for a known
 * context, creates one if there is none, and then adds the observers and starts it.
 */
#include "SipKeepAlive/CKeepAliveCtrl.h"

#include "SipBase/SipText.h"
#include "SipKeepAlive/CKeepAliveCx.h"
#include "SipKeepAlive/CKeepAlivePingCx.h"

namespace JxTech
{

void CKeepAliveCtrl::StartKeepAliveA(IKeepAliveObserver& rObserver, const CFqdn& rDestination)
{
    // The destination is copied because the caller's may be gone when the call runs; the observer
    // is held by reference and must still live then.
    m_poster.Post([this, &rObserver, rDestination] { StartKeepAlive(rObserver, rDestination); });
}

void CKeepAliveCtrl::StopKeepAliveA(const CFqdn& rDestination, bool bNotify)
{
    m_poster.Post([=, this] {
        if (CKeepAliveCxBase* const pCx = Find(rDestination))
        {
            pCx->Stop(bNotify);
        }
    });
}

void CKeepAliveCtrl::ForgetA(const CFqdn& rDestination)
{
    m_poster.Post([=, this] {
        // The lookup runs once, before anything is erased. Comparing contexts instead of keys also
        // removes an entry that Find reached through port 0. An unknown server gives null, which
        // matches no entry, as Create stores no null.
        std::erase_if(m_mapKeepAliveCx,
                      [pCx = Find(rDestination)](const auto& rEntry) { return rEntry.second.get() == pCx; });
    });
}

void CKeepAliveCtrl::SetEnableA(bool bEnable)
{
    m_poster.Post([=, this] {
        for (const auto& [rKey, rpCx] : m_mapKeepAliveCx)
        {
            bEnable ? rpCx->Start() : rpCx->Stop(true);
        }
    });
}

void CKeepAliveCtrl::ShutdownA()
{
    // Posted first, so every context is stopped before the next call destroys it. The manager is
    // told last, when the map is empty.
    SetEnableA(false);
    m_poster.Post([this] {
        m_poster.Close();
        m_mapKeepAliveCx.clear();
        m_rMgr.EvKeepAliveShutdownCompleted();
    });
}

unsigned CKeepAliveCtrl::TraceContexts() const
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|   - KeepAlive processes:");
    unsigned uContexts = 0;
    for (const auto& [rKey, rpCx] : m_mapKeepAliveCx)
    {
        // Contexts of another type add nothing, so the sum can be 0 and "Empty" be traced although
        // the map has entries.
        if (const auto* const pOptions = dynamic_cast<const CKeepAliveCx*>(rpCx.get()))
        {
            uContexts += pOptions->TraceContexts();
        }
    }
    if (uContexts == 0)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - Empty");
    }
    return uContexts;
}

void CKeepAliveCtrl::StartKeepAlive(IKeepAliveObserver& rObserver, const CFqdn& rDestination)
{
    if (!CheckDestination(rDestination))
    {
        return;
    }
    CKeepAliveCxBase* pCx = Find(rDestination);
    pCx = pCx != nullptr ? pCx : Create(rDestination);
    if (pCx == nullptr)
    {
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                        "KeepAliveCtrl Start - Cannot create KeepAlive context for the server %s:%d.",
                        rDestination.GetHost().CStr(), rDestination.GetPort());
        return;
    }
    // Both are added before the start, also to a context that was already known.
    pCx->AddObserver(rObserver);
    pCx->AddObserver(m_rMainObserver);
    pCx->Start();
}

bool CKeepAliveCtrl::CheckDestination(const CFqdn& rDestination) const
{
    if (m_rStorage.GetKeepAliveMethod() == EKeepAliveMethod::eNONE)
    {
        return !rDestination.IsEmpty(); // Nobody wants to hear what is wrong with a function that is off.
    }
    // Used without a check, so the storage must have an observer whenever a keep-alive method is
    // set.
    ISipGatewayObserver& rObserver = *m_rStorage.GetSipGatewayObserver();
    if (rDestination.IsEmpty())
    {
        rObserver.EvKeepAliveDestinationEmpty(m_rStorage.GetCallInterfaceId());
        return false;
    }
    // A name may have addresses of both versions.
    const std::optional<CSocketAddr> address = ToSocketAddr(rDestination);
    if (address && address->GetAddressFamily() != m_rStorage.m_stContact.m_address.GetAddressFamily())
    {
        rObserver.EvKeepAliveDestinationWrongIpVersion(m_rStorage.GetCallInterfaceId(), rDestination);
        return false;
    }
    return true;
}

CKeepAliveCxBase* CKeepAliveCtrl::Find(const CFqdn& rDestination) const
{
    // A server stored without a port, as {"a", 0}, is also found when asked for with the default
    // port. The reverse does not hold: asking with port 0 does not find an entry stored under the
    // default port.
    auto it = m_mapKeepAliveCx.find({rDestination.GetHost(), rDestination.GetPort()});
    if (it == m_mapKeepAliveCx.end() && rDestination.GetPort() == GetDefaultSipPort(m_rStorage.IsTls()))
    {
        it = m_mapKeepAliveCx.find({rDestination.GetHost(), 0});
    }
    return it != m_mapKeepAliveCx.end() ? it->second.get() : nullptr;
}

CKeepAliveCxBase* CKeepAliveCtrl::Create(const CFqdn& rDestination)
{
    std::unique_ptr<CKeepAliveCxBase> pCx;
    if (m_rStorage.GetKeepAliveMethod() == EKeepAliveMethod::ePING)
    {
        pCx = std::make_unique<CKeepAlivePingCx>(m_rStorage, rDestination);
    }
    else
    {
        pCx = CKeepAliveCx::Create(m_rStorage, rDestination);
    }
    // The map takes ownership and the caller gets a plain pointer, valid until the entry is
    // erased. A failed creation leaves no empty entry behind.
    return pCx ? (m_mapKeepAliveCx[{rDestination.GetHost(), rDestination.GetPort()}] = std::move(pCx)).get() : nullptr;
}

} // namespace JxTech
