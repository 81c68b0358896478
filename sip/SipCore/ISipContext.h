#pragma once

#include "SipCore/ISipContextSvc.h"

#include <memory>
#include <vector>

namespace JxTech
{

class ISipContext;
class ISipForkedDialogGrouper;

inline constexpr SEComGuid CLSID_CSipContext{"CSipContext"};

class ISipContextObserver
{
public:
    // Once, after all services were cleared.
    virtual void EvContextCleared(ISipContext& rContext) = 0;

protected:
    ~ISipContextObserver() = default;
};

// One dialog, or one use of the stack outside of dialogs: a container of services, on the core thread.
//
// The application creates it, attaches the services that it wants, and reaches each by a query for its interface. To
// give the context up it calls Clear() and releases its reference; both are allowed inside any event of the context.
// No further event comes then, while answers that were given still leave.
class ISipContext : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipContext"};

    // By the name of its class. The order decides who completes a packet first, whose events come first, and who gets
    // a packet that several want.
    virtual JxResult AttachService(const SEComGuid& rclsid) = 0;

    // A packet of this dialog, or the first one of a new one. resFE_FAIL: no service wanted it, and nobody answered it.
    virtual JxResult ReceivePacket(const CSipPacket& rPacket) = 0;

    // The worst result of the services.
    virtual JxResult Clear() = 0;

    // Two values of the application. The second also says which listening sockets the context uses: those of the
    // entity with this number.
    virtual void SetUserData(void* pUserData) = 0;
    virtual void* GetUserData() = 0;
    virtual void SetOpaque(void* pOpaque) = 0;
    virtual void* GetOpaque() = 0;

    // Observers are not referenced.
    virtual JxResult AddObserver(ISipContextObserver* pObserver) = 0;
    virtual JxResult RemoveObserver(ISipContextObserver* pObserver) = 0;

protected:
    ~ISipContext() = default;
};

// The context as the stack's own classes use it.
class IPrivateSipContext : public ISipContext
{
public:
    static constexpr SEComGuid ms_iid{"IPrivateSipContext"};

    // Straight to the services, past the forked dialogs.
    virtual JxResult HandlePacket(const CSipPacket& rPacket) = 0;

    // Null takes the present one away; another is refused while there is one.
    virtual JxResult SetForkedDialogGrouper(std::shared_ptr<ISipForkedDialogGrouper> pGrouper) = 0;
    virtual std::shared_ptr<ISipForkedDialogGrouper> GetForkedDialogGrouper() = 0;

    // Append the parts of all services, in the order of their attachment.
    virtual void CollectReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection,
                                      std::vector<CReqCtxCoreSvcPtr>& rvecParts) = 0;
    virtual void CollectReqCtxConnectionSvc(const CSipPacket& rPacket, ESipDirection eDirection,
                                            std::vector<ISipReqCtxConnectionSvc*>& rvecParts) = 0;

protected:
    ~IPrivateSipContext() = default;
};

} // namespace JxTech
