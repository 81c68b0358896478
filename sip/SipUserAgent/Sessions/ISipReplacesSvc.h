#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipReplacesSvc;
class ISipUserAgentSvc;

inline constexpr SEComGuid CLSID_CSipReplacesSvc{"CSipReplacesSvc"};

class ISipReplacesMgr
{
public:
    // A received INVITE wants to take the place of this dialog, of another context. ISipContext and its user data can
    // be asked of it. The opaque value is that of the INVITE, which ISipSessionMgr gets next.
    virtual void EvReplacesMatched(ISipReplacesSvc& rSvc, ISipUserAgentSvc& rReplaced, bool bEarlyOnly,
                                   const CSipPacket& rInvite, void*& rpOpaque) = 0;
    // The INVITE names no dialog, or several, and was answered already.
    virtual void EvReplacesFailed(ISipReplacesSvc& rSvc, void* pOpaque, const CSipPacket& rInvite,
                                  JxResult resReason) = 0;

protected:
    ~ISipReplacesMgr() = default;
};

// Finds the dialog that an INVITE wants to replace (RFC 3891).
class ISipReplacesSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipReplacesSvc"};

    virtual JxResult SetManager(ISipReplacesMgr* pMgr) = 0;

protected:
    ~ISipReplacesSvc() = default;
};

} // namespace JxTech
