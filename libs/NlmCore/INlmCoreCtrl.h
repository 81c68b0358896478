#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// One event for the SNMP agent to tell as a trap.
struct SNlmSnmpMsg
{
    enum EKind : uint32_t
    {
        eCOLD_START = 1,
        eWARM_START = 2,
        eLINK_DOWN = 3,
        eLINK_UP = 4,
        eAUTHENTICATION_FAILURE = 5
    };

    EKind m_eKind;
    CString m_strText;           // The link's name, for one.
    uint32_t m_auValues[3] = {}; // The producer's and the agent's own.
};

// The mailbox between those who raise SNMP notifications and the agent, which takes them in order. QueryCtrl("Nlm").
class INlmCoreCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "INlmCoreCtrl";

    // resFE_OUT_OF_MEMORY when 75 wait already.
    virtual JxResult SendNotification(const SNlmSnmpMsg& rstMessage) = 0;
    virtual bool IsPendingNotification() = 0;
    // The oldest, which stays until it is removed, and its time in milliseconds since boot.
    virtual JxResult GetNotification(SNlmSnmpMsg& rstMessage, uint64_t& ruTimeMs) = 0;
    virtual JxResult RemoveNotification() = 0;
};

class CNlmCoreCtrlSerializer final : public CVornCtrlSerializer<INlmCoreCtrl>
{
public:
    JxResult SendNotification(const SNlmSnmpMsg& rstMessage) override
    {
        return CallS(&INlmCoreCtrl::SendNotification, rstMessage);
    }
    bool IsPendingNotification() override { return CallS(&INlmCoreCtrl::IsPendingNotification); }
    JxResult GetNotification(SNlmSnmpMsg& rstMessage, uint64_t& ruTimeMs) override
    {
        return CallS(&INlmCoreCtrl::GetNotification, rstMessage, ruTimeMs);
    }
    JxResult RemoveNotification() override { return CallS(&INlmCoreCtrl::RemoveNotification); }
};

} // namespace JxTech
