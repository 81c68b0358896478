#pragma once

#include "Cap/CMarshaler.h"

#include <memory>
#include <new>
#include <type_traits>

namespace JxTech
{

// A call that travels in a message: whoever receives it gives the parameters to Run.
//
// post(bWaitCompletion, pParams) puts the message into a thread's queue.
struct CPostedCall
{
    // The number of such a message, by which a thread knows how to drop it.
    static constexpr unsigned uMESSAGE = 0xFFFFFFFD;

    static void Run(CMarshaler& rParams) { Finish(rParams, true); }
    static void Drop(CMarshaler& rParams) { Finish(rParams, false); } // Frees what the call holds.

    // The call stays with the caller, who waits until it has run.
    template <typename TPost, typename TCall>
    static JxResult Wait(const TPost& post, TCall& rCall)
    {
        return Send(post, true, &rCall, [](CMarshaler& rParams, bool) {
            TCall* pCall = nullptr;
            rParams >> pCall;
            (*pCall)();
        });
    }

    // The call runs later: it holds copies of what it needs, no references.
    template <typename TPost, typename TCall>
    static JxResult Post(const TPost& post, TCall call)
    {
        if constexpr (std::is_trivially_copyable_v<TCall>)
        {
            return Send(post, false, call, [](CMarshaler& rParams, bool bRun) {
                alignas(TCall) unsigned char auCall[sizeof(TCall)];
                rParams.Extract(auCall, sizeof auCall);
                if (bRun)
                {
                    (*std::launder(reinterpret_cast<TCall*>(auCall)))();
                }
            });
        }
        else
        {
            auto pCall = std::make_unique<TCall>(std::move(call));
            const JxResult res = Send(post, false, pCall.get(), [](CMarshaler& rParams, bool bRun) {
                TCall* pPosted = nullptr;
                rParams >> pPosted;
                const std::unique_ptr<TCall> pOwned(pPosted);
                if (bRun)
                {
                    (*pOwned)();
                }
            });
            if (JxSucceeded(res))
            {
                pCall.release();
            }
            return res;
        }
    }

private:
    using TFinish = void (*)(CMarshaler& rParams, bool bRun);

    static void Finish(CMarshaler& rParams, bool bRun)
    {
        TFinish pfnFinish = nullptr;
        rParams >> pfnFinish;
        pfnFinish(rParams, bRun);
    }

    template <typename TPost, typename TPayload>
    static JxResult Send(const TPost& post, bool bWaitCompletion, const TPayload& rPayload, TFinish pfnFinish)
    {
        CMarshaler* pParams = CPool<CMarshaler>::New();
        if (pParams == nullptr)
        {
            return resFE_OUT_OF_MEMORY;
        }
        *pParams << pfnFinish;
        pParams->Insert(&rPayload, sizeof rPayload);
        const JxResult res = post(bWaitCompletion, pParams);
        if (JxFailed(res))
        {
            pParams->Clear();
            CPool<CMarshaler>::Delete(pParams);
        }
        return res;
    }
};

} // namespace JxTech
