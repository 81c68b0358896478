#include "SipStartup/CSipStack.h"

#include "Basic/JxAssert.h"
#include "SipCore/CSipRequestContext.h"
#include "SipCore/SipCoreResults.h"
#include "SipCore/SipStackObjects.h"
#include "SipCoreSvc/CSipConnectionBlacklist.h"
#include "SipCoreSvc/CSipPersistentConnectionList.h"
#include "SipTransaction/CSipTransactionMgr.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipTransport/CSipTransportMgr.h"

#include <algorithm>

namespace JxTech
{

JxResult CSipStack::ReservePrincipalBuffer(unsigned uSize)
{
    if (g_pPrincipalBuffer != nullptr && g_pPrincipalBuffer->GetSize() <= uSize)
    {
        return g_pPrincipalBuffer->ReserveCapacity(uSize);
    }
    auto pBuffer = std::make_unique<CBlob>();
    const JxResult res = pBuffer->ReserveCapacity(uSize);
    if (JxSucceeded(res))
    {
        delete std::exchange(g_pPrincipalBuffer, pBuffer.release());
    }
    return res;
}

JxResult CSipStack::Start()
{
    auto* const pTransactionMgr = new CSipTransactionMgr;
    auto* const pTransportMgr = new CSipTransportMgr;
    JxResult res = pTransportMgr->Initialize();
    res = JxSucceeded(res) ? pTransactionMgr->Initialize(pTransportMgr) : res;
    if (JxFailed(res))
    {
        pTransportMgr->Release();
        pTransactionMgr->Release();
        return res;
    }
    ms_pStack = new CSipStack(*pTransactionMgr, *pTransportMgr);
    return resS_OK;
}

CSipStack::CSipStack(CSipTransactionMgr& rTransactionMgr, CSipTransportMgr& rTransportMgr)
    : m_rTransactionMgr(rTransactionMgr), m_rTransportMgr(rTransportMgr), m_networkInterfaceList(rTransportMgr)
{
    CServerLocator::SetRunning(true);
    CSipRequestContext::Initialize(&m_rTransactionMgr, &m_rTransportMgr);
    g_pSipNetworkInterfaceList = &m_networkInterfaceList;
    g_pSipPersistentConnectionList = new CSipPersistentConnectionList(m_rTransportMgr);
    if (g_pSipConnectionBlacklist == nullptr)
    {
        g_pSipConnectionBlacklist = new CSipConnectionBlacklist;
    }
    // The entity gets what no transaction takes.
    m_rTransportMgr.AddObserverA(&m_rTransactionMgr, ISipTransportMgr::eLAST);
    m_rTransportMgr.AddObserverA(&m_entity, ISipTransportMgr::eLAST);
}

ISipTransportMgr& CSipStack::GetTransportMgr()
{
    return m_rTransportMgr;
}

JxResult CSipStack::AddSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection** ppConnection)
{
    CEComPtr<ISipSwitchbackPersistentConnection> connection;
    const JxResult res = connection.CreateInstance(CLSID_CSipPersistentConnectionManagement);
    if (JxSucceeded(res))
    {
        m_vecSwitchbackConnections.push_back(connection);
    }
    *ppConnection = connection.Detach();
    return res;
}

void CSipStack::RemoveSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection& rConnection)
{
    const auto connection = CEComPtr<ISipSwitchbackPersistentConnection>::Share(&rConnection);
    rConnection.Terminate();
    std::erase_if(m_vecSwitchbackConnections, [&](const auto& rEntry) { return rEntry.Get() == &rConnection; });
}

// The end

JxResult CSipStack::ShutdownA(std::function<void()> onEnded)
{
    if (m_onEnded)
    {
        return resFE_INVALID_STATE;
    }
    m_onEnded = std::move(onEnded);
    CServerLocator::SetRunning(false);
    while (!m_vecSwitchbackConnections.empty())
    {
        RemoveSwitchbackPersistentConnection(*m_vecSwitchbackConnections.back().Get());
    }
    m_entity.ShutDown();
    g_pSipPersistentConnectionList->Shutdown();
    return m_networkInterfaceList.ShutdownA(this, reinterpret_cast<void*>(eNETWORK_INTERFACES));
}

void CSipStack::EvCommandResult(JxResult, void* pOpaque)
{
    // Who tells it is still at work.
    PostToCore([this, eStage = static_cast<EStage>(reinterpret_cast<uintptr_t>(pOpaque))] { OnStageEnded(eStage); });
}

void CSipStack::OnStageEnded(EStage eStage)
{
    switch (eStage)
    {
    case eNETWORK_INTERFACES:
        m_rTransportMgr.ShutdownA(this, reinterpret_cast<void*>(eTRANSPORT));
        break;
    case eTRANSPORT:
        m_rTransactionMgr.ShutdownA(this, reinterpret_cast<void*>(eTRANSACTIONS));
        break;
    case eTRANSACTIONS:
        JX_ASSERT(JxSucceeded(m_requestContextsTimer.StartPeriodic(uREQUEST_CONTEXTS_PERIOD_MS)));
        EndWhenIdle();
        break;
    }
}

void CSipStack::EndWhenIdle()
{
    if (CSipRequestContext::GetCount() == 0)
    {
        m_requestContextsTimer.Stop();
        m_lookupThreads.CallBehindAll([this] { End(); });
    }
}

void CSipStack::End()
{
    const std::function<void()> onEnded = std::move(m_onEnded);
    delete this;
    onEnded();
}

CSipStack::~CSipStack()
{
    ms_pStack = nullptr;
    g_pSipNetworkInterfaceList = nullptr;
    std::exchange(g_pSipPersistentConnectionList, nullptr)->Release();
    m_rTransportMgr.Release();
    CSipRequestContext::Initialize(nullptr, nullptr);
    m_rTransactionMgr.Release();
    CSipTlsContextFactory::ForgetInstance();
    CallOn(g_pTransportThread, [] { delete std::exchange(g_pPrincipalBuffer, nullptr); });
    delete std::exchange(g_pSipConnectionBlacklist, nullptr);
}

} // namespace JxTech
