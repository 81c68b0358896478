#pragma once

#include "IsdnInterface/CIsdnCallContext.h"

#include <functional>

namespace JxTech
{

// Gives each call its B channel and its context, and takes them back.
class CIsdnResourceManager
{
public:
    using TLines = std::vector<std::unique_ptr<CIsdnIfDesc>>;

    // The call that wants a channel. A lock keeps only new ones off, the limit all that have none.
    enum EAsker
    {
        eNEW_CALL,
        eHELD_CALL, // It had given its channel back.
        eCALL_ON_CHANNEL
    };

    // The contexts join the thread of rThreadOwner. fnCallEnded hears of each context that has become free.
    CIsdnResourceManager(const TLines& rvecpLines, CIsdnProtocolCtrl& rProtocol, const CEventDriven& rThreadOwner,
                         std::function<void(CIsdnIfDesc&)> fnCallEnded)
        : m_rvecpLines(rvecpLines), m_rProtocol(rProtocol), m_rThreadOwner(rThreadOwner),
          m_fnCallEnded(std::move(fnCallEnded))
    {
    }

    // A line keeps one context for each B channel; held calls make it need more for a while.
    void InitCallContexts(CIsdnIfDesc& rIf);
    static void ReleaseCallContexts(CIsdnIfDesc& rIf);
    CIsdnCallContext& AddBearerToCallContext(CIsdnIfDesc& rIf, CIsdnBearer& rBearer);
    void FreeCallContext(CIsdnCallContext& rCall);

    // The first, line by line; or null.
    template <typename TPredicate>
    CIsdnCallContext* FindCallContext(const TPredicate& isWanted) const
    {
        for (const auto& rpIf : m_rvecpLines)
        {
            if (const auto it = std::ranges::find_if(rpIf->m_vecpCallContext, isWanted);
                it != rpIf->m_vecpCallContext.end())
            {
                return *it;
            }
        }
        return nullptr;
    }
    CIsdnCallContext* GetCallContextFromCallId(unsigned uCallId) const;

    // Null and false come with a cause.
    static CIsdnBearer* AllocateNewCallFromIp(CIsdnIfDesc& rIf, unsigned uCallId, unsigned& ruCause);
    static CIsdnBearer* AllocateNewCallFromIsdn(CIsdnIfDesc& rIf, EAsker eAsker, const CIsdnIes& rIes,
                                                unsigned& ruCause);
    static bool SwapBChannels(CIsdnCallContext& rCall, int nChannel);

    static bool IsHoldServiceEnabled(const CIsdnIfDesc& rIf);
    static void CancelActiveCalls(CIsdnIfDesc& rIf);
    static void ClearActiveCalls(CIsdnIfDesc& rIf);
    static void ClearUnheardCalls(CIsdnIfDesc& rIf); // Those whose SETUP has found no line.

private:
    CIsdnCallContext& CreateCallContext(CIsdnIfDesc& rIf);
    static void Clear(CIsdnCallContext& rCall, unsigned uCause); // At once; the stack goes on to clear it on the line.
    static void YieldChannel(CIsdnIfDesc& rIf, int nChannel);

    const TLines& m_rvecpLines;
    CIsdnProtocolCtrl& m_rProtocol;
    const CEventDriven& m_rThreadOwner;
    const std::function<void(CIsdnIfDesc&)> m_fnCallEnded;
};

} // namespace JxTech
