#include "SipCoreSvc/CSipTransactionTimerSvc.h"

#include "SipTransaction/CSipClientInviteTransaction.h"

namespace JxTech
{

CSipTransactionTimerSvc::CSipTransactionTimerSvc(IEComUnknown* pOuterIEComUnknown)
    : CSipSharedCoreSvc(pOuterIEComUnknown), m_stTimers{.m_uT1Ms = CSipTransaction::ms_uGlobalT1Ms,
                                                        .m_uT2Ms = CSipTransaction::ms_uGlobalT2Ms,
                                                        .m_uT4Ms = CSipTransaction::ms_uGlobalT4Ms,
                                                        .m_uTimerDMs = CSipClientInviteTransaction::ms_uGlobalTDMs,
                                                        .m_uTimerBMs = CSipClientInviteTransaction::ms_uGlobalTBMs}
{
}

} // namespace JxTech
