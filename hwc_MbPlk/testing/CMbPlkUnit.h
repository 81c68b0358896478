#pragma once

#include "DcmCore/CDcmCore.h"
#include "platform/testing/CBoardCopy.h"

#include <memory>

namespace JxTech
{

// A unit with the gateway's main board and its devices, on a played board of its own. For tests only: link
// hwc_MbPlk_testing.
class CMbPlkUnit
{
public:
    CMbPlkUnit();
    ~CMbPlkUnit(); // Stops it.

    // The lines come before those of the board's driver file, and so in place of its single values.
    void Start(const std::string& strDriverLines = {});
    void Stop();

    // Runs call(manager), or call(core), on the core's thread. Events that were raised before have been served by then.
    template <class TManager, class TCall>
    void With(const TCall& call)
    {
        With([&](CDcmCore& rCore) { call(*static_cast<TManager*>(rCore.FindDeviceMgr(&TManager::Delete))); });
    }
    template <class TCall>
    void With(const TCall& call)
    {
        m_spLink->Wait(call);
    }

    const CBoardCopy m_board;

private:
    CVornThread m_model; // The configuration model's.
    std::unique_ptr<CDcmCore> m_pCore;
    std::shared_ptr<CVornListenerLink<CDcmCore>> m_spLink;
};

} // namespace JxTech
