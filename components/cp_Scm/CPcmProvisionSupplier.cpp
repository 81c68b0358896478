/*
 * Turns the restart command into a shutdown request to the control of "Pcm". Without that control
 * nothing is sent, the caller gets resFE_INVALID_STATE, and m_bStop stays false.
 */
#include "cp_Scm/CPcmProvisionSupplier.h"

#include "Services/IPcmCtrl.h"

namespace JxTech
{

JxResult CPcmProvisionSupplier::RestartUnit()
{
    const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm");
    if (spPcm == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    spPcm->ShutdownA();
    return resS_OK;
}

JxResult CPcmProvisionSupplier::ExecuteCommand(SUnalignedUInt16, const CMixValue&, CVornConfigRequestInfo& rReply)
{
    const JxResult res = RestartUnit();
    rReply.m_bStop = JxSucceeded(res);
    return res;
}

} // namespace JxTech
