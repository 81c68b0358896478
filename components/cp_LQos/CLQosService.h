#pragma once

#include "Events/IIfTableEvents.h"
#include "Services/CVornService.h"
#include "cp_LQos/ILQosProvision.h"

#include <map>

namespace JxTech
{

// "LQos": gives the kernel the marks for packets and frames that have none, and tells other services the marks of
// their classes. What a switch asks for by LLDP goes before the settings, until it is cancelled or the service stops.
class CLQosService final : public CVornService, private ILQosCtrl, private IIfTableEvents
{
public:
    JxResult Initialize(CVornComponent* pComponent);

    // From the supplier.
    void OnDefaultDiffServChanged();
    void OnDefaultTrafficClassChanged();
    void OnDefault8021QTaggingConfigChanged(const CString& rstrLink);

private:
    struct SOverrideClassConfig
    {
        uint32_t m_uUserPriority = 0;
        uint8_t m_uDiffServ = 0;
        bool m_bActive = false;

        bool operator==(const SOverrideClassConfig&) const = default;
    };

    struct SOverrideVlanTagging
    {
        ILQosProvision::STagging m_stTagging{};
        bool m_bActive = false;

        bool operator==(const SOverrideVlanTagging&) const = default;
    };

    void OnServiceStarting() override;
    bool StartServiceS() override;
    bool StopServiceS() override;
    void OnServiceStopped() override;

    void GetServiceClassIdsS(CVector<uint32_t>& rvecIds) override;
    void GetServiceClassInfoS(uint32_t uId, bool& rbFound, SServiceClass& rstClass) override;
    void OverrideServiceClassInfoA(uint32_t uId, uint32_t uUserPriority, uint8_t uDiffServ) override;
    void CancelServiceClassOverrideA(uint32_t uId) override;
    void OverrideVlanTaggingA(const CString& rstrLink, bool bEnable, uint32_t uUserPriority) override;
    void CancelVlanTaggingOverrideA(const CString& rstrLink) override;

    void EvLinkAddedA(uint32_t uLink, const CString& rstrLink) override;
    void EvLinkRemovedA(uint32_t uLink, const CString& rstrLink) override;
    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;

    void WriteDefaultDiffServ(const CString& rstrLink);
    void WriteDefaultTrafficClass(const CString& rstrLink);

    std::unique_ptr<ILQosProvision> m_pProvision;
    CVornPublishedCtrl<CLQosCtrlSerializer> m_ctrl;
    std::map<uint32_t, SOverrideClassConfig> m_mapClassOverrides;
    std::map<CString, SOverrideVlanTagging> m_mapTaggingOverrides;
};

} // namespace JxTech
