#include "SipCoreSvc/CSipServerLocationSvc.h"

#include "SipCoreSvc/CSipReqCtxServerLocationSvc.h"

namespace JxTech
{

JxResult CSipServerLocationSvc::SetTargetListModifier(CServerLocator::CTargetListModifier modifier,
                                                      CServerLocator::CTargetListModifier& rPrevious)
{
    if (!modifier)
    {
        return resFE_INVALID_ARGUMENT;
    }
    rPrevious = std::exchange(m_modifier, std::move(modifier));
    return resS_OK;
}

ISipReqCtxConnectionSvc* CSipServerLocationSvc::GetReqCtxConnectionSvc(const CSipPacket&, ESipDirection)
{
    return new CSipReqCtxServerLocationSvc(m_eMode == eSTATELESS, m_uTransports, m_modifier, m_pFirstServer);
}

} // namespace JxTech
