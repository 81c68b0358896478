#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/CCoreObject.h"
#include "SipCore/ISipContext.h"

namespace JxTech
{

class CBlob;

// See ISipContext.
class CSipContext final : public CCoreObject, public IPrivateSipContext
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipContext;

    // Refuses an outer object.
    static JxResult CreateInstance(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject);

    // For diagnostics, from any thread; the last two wait for the core thread.
    static unsigned GetCount();
    static std::vector<CEComPtr<ISipContext>> DebugGetContextTable();
    static void Dump(CBlob& rblob); // One line of text for each context, as far as they fit.

    JX_ECOM_UNKNOWN
    // Also asks the services, in the order of their attachment.
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult AttachService(const SEComGuid& rclsid) override;
    JxResult ReceivePacket(const CSipPacket& rPacket) override;
    JxResult Clear() override;
    void SetUserData(void* pUserData) override { m_pUserData = pUserData; }
    void* GetUserData() override { return m_pUserData; }
    void SetOpaque(void* pOpaque) override { m_pOpaque = pOpaque; }
    void* GetOpaque() override { return m_pOpaque; }
    JxResult AddObserver(ISipContextObserver* pObserver) override;
    JxResult RemoveObserver(ISipContextObserver* pObserver) override;

    JxResult HandlePacket(const CSipPacket& rPacket) override;
    JxResult SetForkedDialogGrouper(std::shared_ptr<ISipForkedDialogGrouper> pGrouper) override;
    std::shared_ptr<ISipForkedDialogGrouper> GetForkedDialogGrouper() override { return m_pForkedDialogGrouper; }
    void CollectReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection,
                              std::vector<CReqCtxCoreSvcPtr>& rvecParts) override;
    void CollectReqCtxConnectionSvc(const CSipPacket& rPacket, ESipDirection eDirection,
                                    std::vector<ISipReqCtxConnectionSvc*>& rvecParts) override;

private:
    // A service with what it is asked for most; these pointers hold no references, the context holds the service
    // itself.
    struct SService
    {
        IEComUnknown* m_pUnknown; // The service's own identity, with the only reference on it.
        ISipCoreSvc* m_pCoreSvc;  // One of these two is null.
        ISipConnectionSvc* m_pConnectionSvc;
    };

    CSipContext();
    ~CSipContext() override;

    std::vector<SService> m_vecServices;
    std::vector<ISipContextObserver*> m_vecpObservers;
    std::shared_ptr<ISipForkedDialogGrouper> m_pForkedDialogGrouper;
    void* m_pUserData = nullptr;
    void* m_pOpaque = nullptr;
};

} // namespace JxTech
