#include "SipSubscription/CBasicSubscriberCx.h"

namespace JxTech
{

namespace
{

constexpr CTracedStateMachine::SNames stNAMES{"CBasicSubscriberCx", CSubscriberCx::ms_apszSTATES,
                                              CSubscriberCx::ms_apszEVENTS};

CString Describe(const ISubscriberPackage& rPackage)
{
    CString strText;
    strText.Format(0, "type=%s sub-ID=%d", rPackage.GetEventName(), rPackage.GetId());
    return strText;
}

} // namespace

CBasicSubscriberCx::CBasicSubscriberCx(ILeaseCxMgr& rMgr, CStorage& rStorage, ISubscriberPackage& rPackage,
                                       const CString& rstrUser)
    : CSubscriberCx(rMgr, rStorage, stNAMES,
                    {rPackage.GetTraceId(), Describe(rPackage), rPackage.GetEndpoint(), rstrUser},
                    rPackage.GetEventName()),
      m_rPackage(rPackage)
{
}

std::unique_ptr<CHeaderList> CBasicSubscriberCx::CreateHeaders() const
{
    std::unique_ptr<CHeaderList> pHeaders = CreateExtraHeaders(true);
    m_rPackage.AddExtraHeaders(*pHeaders);
    return pHeaders;
}

} // namespace JxTech
