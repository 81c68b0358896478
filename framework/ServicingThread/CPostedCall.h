#pragma once

#include "Cap/CMarshaler.h"

#include <new>
#include <type_traits>
#include <utility>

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
        TCall* const pCall = &rCall;
        return Send(post, true, &pCall, sizeof pCall, [](CMarshaler& rParams, bool) {
            TCall* pWaiting = nullptr;
            rParams >> pWaiting;
            (*pWaiting)();
        });
    }

    // The call runs later: it holds copies of what it needs, no references.
    template <typename TPost, typename TCall>
    static JxResult Post(const TPost& post, TCall call)
    {
        if constexpr (std::is_trivially_copyable_v<TCall>)
        {
            return Send(post, false, &call, sizeof call, [](CMarshaler& rParams, bool bRun) {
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
            // A plain pointer: a smart one costs the compiler a dozen functions more for each kind of call.
            TCall* const pCall = new TCall(std::move(call));
            const JxResult res = Send(post, false, &pCall, sizeof pCall, [](CMarshaler& rParams, bool bRun) {
                TCall* pPosted = nullptr;
                rParams >> pPosted;
                if (bRun)
                {
                    (*pPosted)();
                }
                delete pPosted;
            });
            if (JxFailed(res))
            {
                delete pCall;
            }
            return res;
        }
    }

private:
    using TFinish = void (*)(CMarshaler& rParams, bool bRun);

    static void Finish(CMarshaler& rParams, bool bRun);
    static CMarshaler* Pack(TFinish pfnFinish, const void* pPayload, size_t uSize); // Null when there is no memory.
    static void Discard(CMarshaler* pParams);

    template <typename TPost>
    static JxResult Send(const TPost& post, bool bWaitCompletion, const void* pPayload, size_t uSize, TFinish pfnFinish)
    {
        CMarshaler* const pParams = Pack(pfnFinish, pPayload, uSize);
        const JxResult res = pParams == nullptr ? resFE_OUT_OF_MEMORY : post(bWaitCompletion, pParams);
        if (JxFailed(res))
        {
            Discard(pParams);
        }
        return res;
    }
};

} // namespace JxTech
