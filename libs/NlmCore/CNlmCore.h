#pragma once

#include "Cap/CQueue.h"
#include "Csb/CVornThread.h"
#include "NlmCore/CLocalSyslogSocket.h"
#include "NlmCore/INlmCoreCtrl.h"

namespace JxTech
{

// The notification core: the mailbox for the SNMP agent, and the start and end of the way to syslog.
class CNlmCore : public CVornThread, private INlmCoreCtrl
{
public:
    ~CNlmCore() override { StopS(); }

    // Both return when it is done. Waiting notifications are lost when it stops. Only once.
    JxResult StartS();
    JxResult StopS();

private:
    static constexpr unsigned uMAX_NOTIFICATIONS = 75;

    struct SNotification
    {
        SNlmSnmpMsg m_stMessage;
        uint64_t m_uTimeMs;
    };

    JxResult SendNotification(const SNlmSnmpMsg& rstMessage) override;
    bool IsPendingNotification() override { return !m_notifications.IsEmpty(); }
    JxResult GetNotification(SNlmSnmpMsg& rstMessage, uint64_t& ruTimeMs) override;
    JxResult RemoveNotification() override;

    CVornPublishedCtrl<CNlmCoreCtrlSerializer> m_ctrl;
    CLocalSyslogSocket m_localSyslog;
    CQueue<SNotification> m_notifications;
    bool m_bStarted = false;
};

} // namespace JxTech
