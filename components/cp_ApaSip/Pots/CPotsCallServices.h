#pragma once

#include "Interfaces/ICallServicesProvision.h"

namespace JxTech
{

class CPotsProvisionSupplier;

// The services of "EpServ" with what only analog lines have: keys that count on release, the spoken addresses of the
// unit ("*#*0" and "*#*1"), and the code that switches the bypass relay on.
class CPotsCallServices final : public ICallServicesProvision
{
public:
    CPotsCallServices(ICallServicesProvision& rCommon, CPotsProvisionSupplier& rPots)
        : m_rCommon(rCommon), m_rPots(rPots)
    {
    }

    bool IsServiceEnabled(const CCallInterfaceId& rId, EService eService) override;
    void GetVoiceInfoRules(const CCallInterfaceId& rId, std::vector<SVoiceInfoRule>& rvecRules) override;
    void GetConfigRules(const CCallInterfaceId& rId, std::vector<SConfigRule>& rvecRules) override;

    unsigned GetTimeout(const CCallInterfaceId& rId, ETimeout eTimeout) override
    {
        return m_rCommon.GetTimeout(rId, eTimeout);
    }
    void GetServiceTarget(const CCallInterfaceId& rId, EService eService, CCallProperties& rTarget) override
    {
        m_rCommon.GetServiceTarget(rId, eService, rTarget);
    }
    void GetAllowedCallRules(const CCallInterfaceId& rId, std::vector<SAllowedCallRule>& rvecRules) override
    {
        m_rCommon.GetAllowedCallRules(rId, rvecRules);
    }
    void GetRefuseCallRules(const CCallInterfaceId& rId, std::vector<SRefuseCallRule>& rvecRules) override
    {
        m_rCommon.GetRefuseCallRules(rId, rvecRules);
    }
    bool GetConfigRule(const CCallInterfaceId& rId, EConfigRuleType eType, SConfigRule& rRule) override
    {
        return m_rCommon.GetConfigRule(rId, eType, rRule);
    }
    bool IsEmergencyCallWithoutServices() override { return m_rCommon.IsEmergencyCallWithoutServices(); }

private:
    ICallServicesProvision& m_rCommon;
    CPotsProvisionSupplier& m_rPots;
};

} // namespace JxTech
