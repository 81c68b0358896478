#pragma once

#include "SipCore/CSipContextSvc.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipViaManagementSvc{"CSipViaManagementSvc"};

class ISipViaManagementSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipViaManagementSvc"};

    enum EBranchMode
    {
        eNEW_BRANCH = 0,
        eKEEP_BRANCH = 1
    };
    virtual void SetBranchMode(EBranchMode eMode) = 0;

protected:
    ~ISipViaManagementSvc() = default;
};

// Writes the top Via of every request, and chooses the local address that it leaves from.
class CSipViaManagementSvc final : public CSipSharedConnectionSvc<ISipViaManagementSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipViaManagementSvc;
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    static inline bool ms_bAddRport = false; // The application sets it before there is any traffic.

    void SetBranchMode(EBranchMode eMode) override { m_bKeepBranch = eMode == eKEEP_BRANCH; }
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    static void WriteTransport(CSipHeader& rVia, const CSipPacket& rPacket);
    JxResult ChooseLocalAddress(CSipHeader& rVia, CSipPacket& rPacket);

    bool m_bKeepBranch = false;
};

} // namespace JxTech
