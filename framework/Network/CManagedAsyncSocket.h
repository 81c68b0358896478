#pragma once

#include "Basic/JxTrace.h"
#include "ECom/CEComUnknown.h"
#include "Network/CSocketDescription.h"
#include "Network/IAsyncSocket.h"
#include "ServicingThread/CallOnThread.h"

namespace JxTech
{

// An asynchronous socket as its user and its factory know it, whatever carries its data: on a servicing thread, with a
// manager, an opaque value and a description.
class CManagedAsyncSocket : public CEComDelegatingUnknown, public CCallOnThread, public IAsyncSocket
{
public:
    unsigned NonDelegatingReleaseIfRef() override;
    void UninitializeInstance(bool* pbDeleteThis) override;

    JxResult GetOpaque(void** ppOpaque) override;
    JxResult SetOpaque(void* pOpaque) override;
    JxResult SetAsyncSocketMgr(IAsyncSocketMgr* pMgr) override;
    const char* const* GetSocketType(unsigned* puSize) override;
    JxResult SetSocketType(const char* const* ppszType, unsigned uSize) override;

protected:
    // The class and the node are those of the traces.
    CManagedAsyncSocket(IEComUnknown* pOuterIEComUnknown, const char* pszClass, const SJxTraceNode& rstNode,
                        std::span<const char* const> type);
    ~CManagedAsyncSocket() = default;

    // Calls a manager, if there is one and the user has not left the socket.
    template <typename TMgr, typename... TArguments>
    void Notify(TMgr* pMgr, void (TMgr::*pfnEvent)(void*, TArguments...), std::type_identity_t<TArguments>... arguments)
    {
        if (pMgr != nullptr && !IsReleasing())
        {
            (pMgr->*pfnEvent)(m_pOpaque, arguments...);
        }
    }
    void NotifyClosed() { Notify(m_pSocketMgr, &IAsyncSocketMgr::EvAsyncSocketMgrClosed); }
    void NotifyClosedByPeer() { Notify(m_pSocketMgr, &IAsyncSocketMgr::EvAsyncSocketMgrClosedByPeer); }
    void NotifyError(JxResult res) { Notify(m_pSocketMgr, &IAsyncSocketMgr::EvAsyncSocketMgrErrorDetected, res); }

    // Traces "Class(%p)::Operation-ERROR: (code) ..." and answers res.
    JxResult Refuse(const char* pszOperation, JxResult res) const;

    CSocketDescription m_description;

private:
    const char* const m_pszClass;
    const SJxTraceNode& m_rstNode;
    void* m_pOpaque = nullptr;
    IAsyncSocketMgr* m_pSocketMgr = nullptr;
};

} // namespace JxTech
