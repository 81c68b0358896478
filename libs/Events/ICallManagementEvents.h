#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by CCdrService.
class ICallManagementEvents : public IVornEvents
{
public:
    // A moment that has not come is 0 and 0.
    struct SMoment
    {
        uint32_t m_uTimeMs = 0; // Of the day.
        uint32_t m_uDate = 0;   // Julian day number.
    };

    // The record of one released call.
    struct SCallReleaseInfo
    {
        CString m_strSipCallId;
        CString m_strInitialCallingNumber; // Before any change of the call.
        CString m_strCallingNumber;
        CString m_strInitialCalledNumber; // Before any redirection.
        CString m_strCalledNumber;
        CString m_strOriginatingInterface;
        CString m_strDestinationInterface;
        uint32_t m_uChannel = 0;
        CString m_strSipLocalAddress;
        CString m_strSipRemoteAddress;
        uint32_t m_uSipRemotePort = 0;
        CString m_strMediaRemoteAddress;
        uint32_t m_uMediaRemoteSourcePort = 0;
        uint32_t m_uMediaRemotePort = 0;
        CString m_strTimeZone;
        SMoment m_stSetup;
        SMoment m_stProgress;
        SMoment m_stConnect;
        SMoment m_stDisconnect;
        CString m_strCodec;
        uint32_t m_uPacketTimeMs = 0;
        uint32_t m_uDisconnectReason = 0;
        uint32_t m_uRtpPacketsReceived = 0;
        uint32_t m_uRtpPacketsTransmitted = 0;
        uint32_t m_uRtpPacketsLost = 0;
        uint32_t m_uMeanReceptionDelay = 0;
        uint32_t m_uAverageJitter = 0;
        uint32_t m_uSipDisconnectReason = 0;
    };

    virtual void EvCallReleasedA(const SCallReleaseInfo& rstInfo) {}
};

class CCallManagementEventDispatcher final : public CVornEventDispatcher<ICallManagementEvents>
{
public:
    void EvCallReleasedA(const SCallReleaseInfo& rstInfo) override
    {
        Raise(&ICallManagementEvents::EvCallReleasedA, rstInfo);
    }
};

} // namespace JxTech
