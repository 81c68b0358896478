#pragma once

#include "Cap/CVector.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// How the unit's own packets are marked. QueryCtrl<ILQosCtrl>("LQos"); IQosEvents tells of changes.
class ILQosCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "ILQosCtrl";

    enum EServiceClassId : uint32_t
    {
        eCLASS_SIGNALING = 100,
        eCLASS_VOICE = 200,
        eCLASS_T38 = 300,
        eCLASS_IP_SYNC = 400
    };

    struct SServiceClass
    {
        uint32_t m_uId = 0;
        CString m_strDescription;
        uint8_t m_uDiffServ = 0;
        uint8_t m_uTrafficClass = 0;
        uint32_t m_uUserPriority = 0;
    };

    virtual void GetServiceClassIdsS(CVector<uint32_t>& rvecIds) = 0;
    // With the override, if one is in force.
    virtual void GetServiceClassInfoS(uint32_t uId, bool& rbFound, SServiceClass& rstClass) = 0;

    // What a network policy of LLDP-MED puts in the place of the settings.
    virtual void OverrideServiceClassInfoA(uint32_t uId, uint32_t uUserPriority, uint8_t uDiffServ) = 0;
    virtual void CancelServiceClassOverrideA(uint32_t uId) = 0;
    virtual void OverrideVlanTaggingA(const CString& rstrLink, bool bEnable, uint32_t uUserPriority) = 0;
    virtual void CancelVlanTaggingOverrideA(const CString& rstrLink) = 0;
};

class CLQosCtrlSerializer final : public CVornCtrlSerializer<ILQosCtrl>
{
public:
    void GetServiceClassIdsS(CVector<uint32_t>& rvecIds) override { CallS(&ILQosCtrl::GetServiceClassIdsS, rvecIds); }
    void GetServiceClassInfoS(uint32_t uId, bool& rbFound, SServiceClass& rstClass) override
    {
        CallS(&ILQosCtrl::GetServiceClassInfoS, uId, rbFound, rstClass);
    }
    void OverrideServiceClassInfoA(uint32_t uId, uint32_t uUserPriority, uint8_t uDiffServ) override
    {
        CallA(&ILQosCtrl::OverrideServiceClassInfoA, uId, uUserPriority, uDiffServ);
    }
    void CancelServiceClassOverrideA(uint32_t uId) override { CallA(&ILQosCtrl::CancelServiceClassOverrideA, uId); }
    void OverrideVlanTaggingA(const CString& rstrLink, bool bEnable, uint32_t uUserPriority) override
    {
        CallA(&ILQosCtrl::OverrideVlanTaggingA, rstrLink, bEnable, uUserPriority);
    }
    void CancelVlanTaggingOverrideA(const CString& rstrLink) override
    {
        CallA(&ILQosCtrl::CancelVlanTaggingOverrideA, rstrLink);
    }
};

} // namespace JxTech
