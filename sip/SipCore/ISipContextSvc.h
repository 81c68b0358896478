#pragma once

#include "ECom/IEComUnknown.h"
#include "SipCore/ISipReqCtxConnectionSvc.h"
#include "SipCore/ISipReqCtxCoreSvc.h"

namespace JxTech
{

// What a context asks of the services attached to it. Each service is of one kind or the other.

enum class ESipDirection
{
    eRECEIVED = 0, // The request context is that of a received request.
    eSENT = 1
};

// How sure a core service is that a received packet is its own. The surest one gets it, among equals the one that was
// attached first.
enum ESipOwnerConfidenceLevel : unsigned
{
    eCERTAIN = 0,
    eEXPECTED = 1,
    eEXPECTED_ERROR = 2, // It is the owner, and will refuse the request.
    ePOSSIBLE = 3,       // When nobody else can.
    eUNABLE = 4
};

// A service that sends requests, answers received ones, or has a say in those of the others.
class ISipCoreSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipCoreSvc"};

    // The part that joins a new request context, or null.
    virtual CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection) = 0;
    virtual ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) = 0;
    // The part that handles a packet which the service claimed.
    virtual CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rPacket) = 0;
    // The context is given up: forget the manager, tell it nothing more, stop all timers. What was answered still
    // leaves.
    virtual JxResult ClearCoreSvc() = 0;

protected:
    ~ISipCoreSvc() = default;
};

// A service that gives packets their destination, or watches how they fare.
class ISipConnectionSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipConnectionSvc"};

    // The part that joins a new request context, with the reference that ReleaseRcsConnectionSvc gives back; or null.
    virtual ISipReqCtxConnectionSvc* GetReqCtxConnectionSvc(const CSipPacket& rPacket, ESipDirection eDirection) = 0;
    virtual void ClearConnectionSvc() = 0;

protected:
    ~ISipConnectionSvc() = default;
};

} // namespace JxTech
