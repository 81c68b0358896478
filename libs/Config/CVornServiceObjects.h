#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "Mix/Owners/CMixOwnerCommand.h"
#include "Mix/Owners/CMixOwnerScalar.h"

#include <atomic>

namespace JxTech
{

// The configuration objects that every service and hardware component has: how much it tells the operator, whether it
// waits for a restart, and the lock of its configuration.
class CVornServiceObjects final : public CVornProvisionSupplier
{
public:
    CVornServiceObjects() = default;
    ~CVornServiceObjects() override { StopObjects(); }

    void InitializeObjects() override;
    void UninitializeObjects() override;

    void ExportTable(SUnalignedUInt16, CVector<CVornConfigCommandId>&) override {} // It has none.

    // Any thread may ask.
    bool IsNotified(EVornMessageSeverity eSeverity) const
    {
        return eSeverity <= m_uLeastSevere.load(std::memory_order_relaxed);
    }
    bool IsRestartNeeded() const { return m_bNeedRestart.load(std::memory_order_relaxed); }
    void SetNeedRestart(bool bNeedRestart);

private:
    template <class OWNER>
    class CObject final : public OWNER
    {
    public:
        ~CObject() override { OWNER::Uninitialize(); }
        // By the name that follows the service's own.
        void Initialize(std::string_view name, CVornServiceObjects& rSupplier);
        SUnalignedUInt16 m_uIndex = 0;
    };

    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    CObject<CMixOwnerInt32Scalar> m_minSeverity;
    CObject<CMixOwnerInt32Scalar> m_needRestartInfo;
    CObject<CMixOwnerCommand> m_lockConfig;
    CObject<CMixOwnerCommand> m_unlockConfig;

    // What is less severe is not told; nothing while the service is stopped.
    std::atomic<uint32_t> m_uLeastSevere{eSEV_WARNING};
    std::atomic<bool> m_bNeedRestart{false};
};

} // namespace JxTech
