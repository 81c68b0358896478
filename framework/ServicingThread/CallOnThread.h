#pragma once

#include "Cap/CMarshaler.h"
#include "ServicingThread/CEventDriven.h"

#include <memory>
#include <new>
#include <type_traits>

namespace JxTech
{

// An object of a servicing thread whose operations any thread may call. They need no message numbers:
//
//     JxResult CThing::GetCount(unsigned* puCount)
//     {
//         return OnThread([&] { *puCount = m_uCount; return resS_OK; });
//     }
//     JxResult CThing::StartA(const CString& rstrName)
//     {
//         return PostToThread([this, strName = rstrName] { Start(strName); });
//     }
class CCallOnThread : public CEventDriven
{
public:
    // Whoever overrides it gives the messages that are not its own to this one.
    void EvMessageServiceMgrAwaken(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) override
    {
        if (uMessage != uMSG_CALL)
        {
            CEventDriven::EvMessageServiceMgrAwaken(bWaitCompletion, uMessage, pParams);
            return;
        }
        void (*pfnRun)(CMarshaler&) = nullptr;
        *pParams >> pfnRun;
        pfnRun(*pParams);
    }

protected:
    // True for the object's thread, for one that it waits for, and for everybody before Activate.
    bool IsOnThread() const
    {
        return m_pIActivationService == nullptr || m_pIActivationService->IsCurrentServicingThread();
    }

    // Runs the call on the object's thread and answers what it answers. When the thread cannot be reached, a
    // JxResult tells why, and any other type is its default value.
    template <typename TCall>
    auto OnThread(TCall&& call) const
    {
        using TResult = std::invoke_result_t<TCall&>;
        if (IsOnThread())
        {
            return call();
        }
        if constexpr (std::is_void_v<TResult>)
        {
            PostReference(call);
        }
        else
        {
            TResult result{};
            auto keepResult = [&] { result = call(); };
            const JxResult res = PostReference(keepResult);
            if constexpr (std::is_same_v<TResult, JxResult>)
            {
                return JxFailed(res) ? res : result;
            }
            else
            {
                return result;
            }
        }
    }

    // Runs the call later, always through the queue. It holds copies of what it needs: no references.
    template <typename TCall>
    JxResult PostToThread(TCall call) const
    {
        if constexpr (std::is_trivially_copyable_v<TCall>)
        {
            return PostCall(false, call, [](CMarshaler& rParams)
            {
                alignas(TCall) unsigned char auCall[sizeof(TCall)];
                rParams.Extract(auCall, sizeof auCall);
                (*std::launder(reinterpret_cast<TCall*>(auCall)))();
            });
        }
        else
        {
            auto pCall = std::make_unique<TCall>(std::move(call));
            const JxResult res = PostCall(false, pCall.get(), [](CMarshaler& rParams)
            {
                TCall* pPosted = nullptr;
                rParams >> pPosted;
                const std::unique_ptr<TCall> pOwned(pPosted);
                (*pOwned)();
            });
            if (JxSucceeded(res))
            {
                pCall.release();
            }
            return res;
        }
    }

private:
    static constexpr unsigned uMSG_CALL = 0xFFFFFFFD;

    template <typename TCall>
    JxResult PostReference(TCall& rCall) const
    {
        return PostCall(true, &rCall, [](CMarshaler& rParams)
        {
            TCall* pCall = nullptr;
            rParams >> pCall;
            (*pCall)();
        });
    }

    template <typename TPayload>
    JxResult PostCall(bool bWaitCompletion, const TPayload& rPayload, void (*pfnRun)(CMarshaler&)) const
    {
        CMarshaler* pParams = CPool<CMarshaler>::New();
        if (pParams == nullptr)
        {
            return resFE_OUT_OF_MEMORY;
        }
        *pParams << pfnRun;
        pParams->Insert(&rPayload, sizeof rPayload);
        const JxResult res = PostMessage(bWaitCompletion, uMSG_CALL, pParams);
        if (JxFailed(res))
        {
            pParams->Clear();
            CPool<CMarshaler>::Delete(pParams);
        }
        return res;
    }
};

} // namespace JxTech
