#pragma once

#include "ECom/IEComUnknown.h"

namespace JxTech
{

class ISipGlareSvc;

inline constexpr SEComGuid CLSID_CSipGlareSvc{"CSipGlareSvc"};

class ISipGlareMgr
{
public:
    // The request that was refused may be sent again. Interrupted: others went by meanwhile, and may have made it
    // needless.
    virtual void EvReadyToRetry(ISipGlareSvc& rSvc, bool bInterrupted) = 0;

protected:
    ~ISipGlareMgr() = default;
};

// Tells when to try again after requests have crossed: the two sides wait for different times.
class ISipGlareSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipGlareSvc"};

    virtual JxResult SetManager(ISipGlareMgr* pMgr) = 0;

protected:
    ~ISipGlareSvc() = default;
};

} // namespace JxTech
