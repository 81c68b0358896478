#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// How the packets of a service class are marked. bFromLldp: a switch has asked for it.
// Heard by CIpSyncService, CMiptService, CSipEpService.
class IQosEvents : public IVornEvents
{
public:
    virtual void EvServiceClassDiffServChangedA(uint32_t uServiceClass, uint8_t uDiffServ, bool bFromLldp) {}
    virtual void EvServiceClassTrafficClassChangedA(uint32_t uServiceClass, uint8_t uTrafficClass, bool bFromLldp) {}
    virtual void EvServiceClassUserPriorityChangedA(uint32_t uServiceClass, uint32_t uUserPriority, bool bFromLldp) {}
};

class CQosEventDispatcher final : public CVornEventDispatcher<IQosEvents>
{
public:
    void EvServiceClassDiffServChangedA(uint32_t uServiceClass, uint8_t uDiffServ, bool bFromLldp) override
    {
        Raise(&IQosEvents::EvServiceClassDiffServChangedA, uServiceClass, uDiffServ, bFromLldp);
    }
    void EvServiceClassTrafficClassChangedA(uint32_t uServiceClass, uint8_t uTrafficClass, bool bFromLldp) override
    {
        Raise(&IQosEvents::EvServiceClassTrafficClassChangedA, uServiceClass, uTrafficClass, bFromLldp);
    }
    void EvServiceClassUserPriorityChangedA(uint32_t uServiceClass, uint32_t uUserPriority, bool bFromLldp) override
    {
        Raise(&IQosEvents::EvServiceClassUserPriorityChangedA, uServiceClass, uUserPriority, bFromLldp);
    }
};

} // namespace JxTech
