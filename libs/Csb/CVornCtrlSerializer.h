#pragma once

#include "Csb/CVornListenerLink.h"

#include <memory>
#include <type_traits>
#include <utility>

namespace JxTech
{

// Base of every control interface: what an object lets others do with it from their own threads.
//
// An operation that ends in A returns at once and runs later. All others wait for their result, and may write into
// the caller's objects. Each interface names itself in szINTERFACE, under which the registry hands it out.
class IVornCtrl
{
public:
    virtual ~IVornCtrl() = default;
};

// Implements a control interface for callers on any thread, by running each operation on the thread of the object
// that really implements it, the listener. One line for each operation:
//
//     class CPcmCtrlSerializer final : public CVornCtrlSerializer<IPcmCtrl>
//     {
//     public:
//         void ShutdownA() override { CallA(&IPcmCtrl::ShutdownA); }
//         JxResult GetNameS(CString& rstr) override { return CallS(&IPcmCtrl::GetNameS, rstr); }
//     };
//
// Without a listener every operation answers resFE_INVALID_STATE. CVornPublishedCtrl keeps one in the registry.
template <class TInterface>
class CVornCtrlSerializer : public TInterface
{
public:
    using TCtrl = TInterface;

    // The listener is called on the thread that pOnThread lives on. Others get the serializer only afterwards.
    void AttachListener(TInterface* pListener, const CEventDriven* pOnThread)
    {
        m_spLink = std::make_shared<CVornListenerLink<TInterface>>(pListener, *pOnThread);
    }
    // From the listener's own thread. Others may still hold the serializer.
    void DetachListener()
    {
        if (m_spLink != nullptr)
        {
            m_spLink->Detach();
        }
    }

protected:
    // The arguments are copied. A result tells only whether the call is on its way.
    template <typename TResult, typename... TArguments>
    TResult CallA(TResult (TInterface::*pfnOperation)(TArguments...), std::type_identity_t<TArguments>... arguments)
    {
        static_assert(std::is_void_v<TResult> || std::is_same_v<TResult, JxResult>);
        const JxResult res = m_spLink == nullptr
                                 ? resFE_INVALID_STATE
                                 : m_spLink->Post([pfnOperation, ... copies = std::decay_t<TArguments>(arguments)](
                                                      TInterface& rListener) { (rListener.*pfnOperation)(copies...); });
        return static_cast<TResult>(res);
    }

    // When the listener cannot be reached a JxResult tells why, and any other type is its default value. A 32-bit
    // number is handed back through a reference, for it would look like a JxResult.
    template <typename TResult, typename... TArguments>
    TResult CallS(TResult (TInterface::*pfnOperation)(TArguments...), std::type_identity_t<TArguments>... arguments)
    {
        const auto call = [&](TInterface& rListener) -> TResult {
            return (rListener.*pfnOperation)(std::forward<TArguments>(arguments)...);
        };
        if constexpr (std::is_void_v<TResult>)
        {
            if (m_spLink != nullptr)
            {
                m_spLink->Wait(call);
            }
        }
        else
        {
            TResult result{};
            const JxResult res = m_spLink == nullptr
                                     ? resFE_INVALID_STATE
                                     : m_spLink->Wait([&](TInterface& rListener) { result = call(rListener); });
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

private:
    std::shared_ptr<CVornListenerLink<TInterface>> m_spLink;
};

} // namespace JxTech
