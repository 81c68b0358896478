/*
 * Declares the settings side of the service: a supplier that the framework fills and notifies, and
 * that the service reads through ILQosProvision. The two point at each other: the service owns the
 * supplier, and the supplier calls back into the service when a setting changes.
 */
#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/LQos.h"
#include "cp_LQos/ILQosProvision.h"

namespace JxTech
{

// A forward declaration is enough, since only a reference is kept here.
class CLQosService;

// The group "LQos". Each physical link has a row, and each of the four service classes.
class CLQosProvisionSupplier final : public CVornProvisionSupplier, public ILQosProvision
{
public:
    explicit CLQosProvisionSupplier(CLQosService& rService) : m_rService(rService) {}

    uint8_t GetDefaultDiffServ() const override { return static_cast<uint8_t>(m_defaultDiffServ.Get()); }
    uint8_t GetDefaultTrafficClass() const override { return static_cast<uint8_t>(m_defaultTrafficClass.Get()); }
    std::optional<STagging> GetLinkTagging(const CString& rstrLink) const override;
    void AddLink(const CString& rstrLink) override;
    void RemoveLink(const CString& rstrLink) override;
    CVector<uint32_t> GetServiceClassIds() const override;
    std::optional<ILQosCtrl::SServiceClass> GetServiceClassInfo(uint32_t uId) const override;

private:
    // Runs the two steps below after adding the scalars.
    void InitializeObjects() override;
    void InitializeLinks();
    void InitializeServiceClasses();

    // Ignored while bRegistering is set; the same holds for ApplyColumnar().
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;

    // The service must outlive this object, which holds as long as the service's own pointer owns
    // it.
    CLQosService& m_rService;
    CMixOwnerScalar_LQos_DefaultDiffServ m_defaultDiffServ;
    CMixOwnerScalar_LQos_DefaultTrafficClass m_defaultTrafficClass;
    // Keyed by link name; rows come and go with the links.
    CMixOwnerTable_LQos_Ethernet8021QTagging m_tagging;
    // Keyed by class id; its rows are fixed at start.
    CMixOwnerTable_LQos_ServiceClasses m_serviceClasses;
};

} // namespace JxTech
