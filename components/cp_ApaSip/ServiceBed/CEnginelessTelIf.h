/*
 * Answers the TelIf questions of a service under test from plain members, with no telephony engine
 * behind them. A test sets the country and music on hold; the services read them through the
 * provision interface, which the object itself implements.
 */
#pragma once

#include "Interfaces/CApaSipComponentBase.h"
#include "Interfaces/ITelIfService.h"
#include "Services/CVornService.h"

namespace JxTech
{

// "TelIf" for the tests of services that need only its settings.
class CEnginelessTelIf final : public CVornService, public ITelIfService, private ITelIfProvision
{
public:
    static constexpr char szFIFO[] = "/tmp/music";

    // Enters the service under the name "TelIf".
    JxResult Initialize(CApaSipComponentBase* pComponent)
    {
        return CVornService::Initialize({"TelIf", uSERVICE_KEY, pComponent});
    }

    // Atomic, as a test may write it while a service thread reads; the next GetCountry gives the
    // new value.
    std::atomic<CCountryProperty::ECountry> m_eCountry = CCountryProperty::NORTH_AMERICA1;
    std::atomic<bool> m_bMusicOnHold = false;

private:
    ITelIfProvision* GetTelIfProvision() override { return this; }
    CString GetMohStreamingFifoPath() const override { return szFIFO; }
    bool IsMusicOnHoldStreamingEnabled() override { return m_bMusicOnHold; }
    CCountryProperty::ECountry GetCountry() override { return m_eCountry; }

    bool IsMachineDetectionEnabled(unsigned, EMachineDetection) override { return false; }
    // Null like the other engines: only services that never use them can run with this.
    CLineEngine* GetLineEngine() override { return nullptr; }
    CLineEngineProvision* GetLineEngineProvision() override { return nullptr; }
    CRtpEngine* GetRtpEngine() override { return nullptr; }
    CIsdnEventMultiplexer* GetIsdnEventMux() override { return nullptr; }
    IRtpCtrl* GetRtpCtrl() override { return nullptr; }
    IPacketCtrl* GetPacketCtrl() override { return nullptr; }
    void SetMachineDetectionMgr(IMachineDetectionMgr*) override {}
};

} // namespace JxTech
