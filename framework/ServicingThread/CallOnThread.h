#pragma once

#include "ServicingThread/CEventDriven.h"
#include "ServicingThread/CPostedCall.h"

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
        if (uMessage != CPostedCall::uMESSAGE)
        {
            CEventDriven::EvMessageServiceMgrAwaken(bWaitCompletion, uMessage, pParams);
            return;
        }
        CPostedCall::Run(*pParams);
    }

private:
    auto Poster() const
    {
        return [this](bool bWaitCompletion, CMarshaler* pParams) {
            return PostMessage(bWaitCompletion, CPostedCall::uMESSAGE, pParams);
        };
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
            CPostedCall::Wait(Poster(), call);
        }
        else
        {
            TResult result{};
            auto keepResult = [&] { result = call(); };
            const JxResult res = CPostedCall::Wait(Poster(), keepResult);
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
        return CPostedCall::Post(Poster(), std::move(call));
    }
};

} // namespace JxTech
