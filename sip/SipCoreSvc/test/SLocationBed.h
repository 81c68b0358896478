/*
 * Sets up a core for tests that select a destination, locate its servers and send requests there.
 * The constructor hooks the send callback of the bed, which logs the target of each packet and
 * takes its result from setDead and uPacketSize. A test calls MakeContext first, changes those two
 * members to make targets refuse, and then calls Send or SendAndTake. CNewBranchSvc gives each
 * request a Via branch of its own on the way out.
 */
#pragma once

#include "SipCore/SipStackObjects.h"
#include "SipCore/testing/SSipCoreBed.h"
#include "SipCoreSvc/CSipConnectionBlacklist.h"
#include "SipCoreSvc/CSipConnectionBlacklistSvc.h"
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"
#include "SipCoreSvc/CSipTargetReuseSvc.h"
#include "SipTransport/SipTransportResults.h"

#include <set>

namespace JxTech
{

// Each send is a transaction of its own.
class CNewBranchSvc final : public CSipSharedConnectionSvc<>
{
public:
    static constexpr SEComGuid ms_clsid{"CNewBranchSvc"};
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    JxResult UpdatePacket(ISipRequestContext&, CSipPacket& rPacket) override
    {
        // A response passes unchanged, because its branch must stay that of the request it
        // answers.
        if (CSipHeader* const pVia = rPacket.GetHeaderList().Get(eHDR_VIA); pVia != nullptr && rPacket.IsRequest())
        {
            pVia->SetParam("branch", ("z9hG4bK" + std::to_string(++ms_uBranches)).c_str());
            // The raw text was there before the new branch, so it must not stay beside the changed
            // value.
            pVia->RemoveRawHeader();
        }
        return resS_OK;
    }

private:
    // Shared by all instances, so that two contexts never make the same branch. It is raised
    // before use: the first branch is z9hG4bK1.
    static inline unsigned ms_uBranches = 0;
};

// A core whose contexts locate the servers of their next hop. The log says to where each packet was sent.
struct SLocationBed
{
    SLocationBed()
    {
        // The global points into this object, so a second bed alive at the same time would take
        // its place.
        g_pSipConnectionBlacklist = &blacklist;
        CServerLocator::SetSupportedIpVersion(ISipCoreConfig::eIPV4_ONLY);
        // The callback captures this, so the bed must stay where it was constructed.
        bed.onSend = [this](const CSipPacket& rPacket) -> JxResult {
            const std::string target = GetTarget(rPacket);
            bed.log << target << ' ';
            // The dead target is tested first: it fails with resFE_FAIL even when the packet would
            // also be too large. The default size of 0 exceeds no maximum.
            return setDead.contains(target)             ? resFE_FAIL
                   : uPacketSize > rPacket.GetMaxSize() ? resFE_SIPTRANSPORT_PACKET_TOO_LARGE
                                                        : resS_OK;
        };
    }
    ~SLocationBed()
    {
        InitializeCServerLocator();
        // The blacklist member dies after this body, and before bed does, so the global must let
        // go of it here.
        g_pSipConnectionBlacklist = nullptr;
    }

    // For example "UDP:192.0.2.1:5060".
    static std::string GetTarget(const CSipPacket& rPacket)
    {
        return std::string(CSipTransportTools::ConvertTransportId(rPacket.GetTransport())) + ':' +
               rPacket.GetPeerAddr().GetAddress(false).CStr() + ':' + std::to_string(rPacket.GetPeerAddr().GetPort());
    }

    // Requests of the new context go to this host, by these services.
    void MakeContext(const char* pszHost, std::initializer_list<const char*> services)
    {
        ISipContext* const pContext = bed.MakeContext({"CSipDestinationSelectionSvc"});
        for (const char* pszService : services)
        {
            EXPECT_EQ(resS_OK, pContext->AttachService(SSipCoreBed::MakeGuid(pszService))) << pszService;
        }
        // Attached after the services of the caller, whose own order is kept.
        EXPECT_EQ(resS_OK, pContext->AttachService(CNewBranchSvc::ms_clsid));
        EXPECT_EQ(resS_OK, pContext->AttachService(CTestSvc::ms_clsid));
        // Comes last, because it queries the selection service that was attached above.
        SetHost(pszHost);
    }
    void SetHost(const char* pszHost)
    {
        CEComPtr<ISipDestinationSelectionSvc> svc;
        // Only the newest context is reached; an older one keeps its destination.
        EXPECT_EQ(resS_OK, svc.QueryFrom(bed.vecContexts.back().Get()));
        CSipUri uri;
        uri.Set(pszHost, 0, "");
        svc->SetDestination(uri);
    }

    // The Call-ID counts up from "1", so no two requests of one bed share it.
    JxResult Send() { return bed.Send(MakePacket({.method = "OPTIONS", .callId = std::to_string(++uRequests)})); }
    std::string SendAndTake()
    {
        Send();
        return bed.Take();
    }

    // Declared before bed, so the classes are registered before the core is built and stay so
    // until it is gone.
    CRegisteredClasses<CSipDestinationSelectionSvc, CSipServerLocationSvc, CSipTargetReuseSvc,
                       CSipConnectionBlacklistSvc, CNewBranchSvc>
        classes;
    SSipCoreBed bed;
    CSipConnectionBlacklist blacklist;
    std::set<std::string> setDead; // Targets that refuse.
    uint32_t uPacketSize = 0;      // Of every packet, as the transport sees it.
    unsigned uRequests = 0;
};

} // namespace JxTech
