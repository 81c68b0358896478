/*
 * Answers requests that belong to no dialog of the gateway, through a single SIP context made in
 * the constructor. HandlePacket drops what must get no answer and gives the rest to that context.
 * The request comes back through EvRequest, where ChooseAnswer picks the status code from the
 * method, the To tag and one setting.
 */
#include "SipGateway/COodCx.h"

namespace JxTech
{

namespace
{

struct SAnswer
{
    uint16_t m_uCode;
    const char* m_pszReason;
};

constexpr SAnswer stOK{200, "OK"};
constexpr SAnswer stNOT_ALLOWED{405, "Method Not Allowed"};
constexpr SAnswer stNO_DIALOG{481, "Call Leg/Transaction Does Not Exist"};

// The To tag splits INVITE: with a tag it claims a dialog that nobody here has and gets 481,
// without one it is a new call and gets 500.
SAnswer ChooseAnswer(const CStorage& rStorage, const CSipPacket& rRequest)
{
    switch (rRequest.GetMethod())
    {
    case eSIP_METHOD_BYE:
        return stNO_DIALOG;
    case eSIP_METHOD_CANCEL:
        return stOK;
    case eSIP_METHOD_INVITE:
        // A new one only comes here when the calls have no room for it, or when it is not admitted.
        return rRequest.GetTag(eHDR_TO) ? stNO_DIALOG : SAnswer{500, "Server out of contexts"};
    case eSIP_METHOD_NOTIFY:
        return {481, "Subscription does not exist"};
    case eSIP_METHOD_OPTIONS:
        return rStorage.IsAlwaysAnswer200OkOnOptionsEnable() ? stOK : stNOT_ALLOWED;
    case eSIP_METHOD_REFER:
        return {405, "Out of dialog REFER not supported"};
    case eSIP_METHOD_PUBLISH:
    case eSIP_METHOD_UNKNOWN:
        return {501, "Not Implemented"};
    default:
        return stNOT_ALLOWED;
    }
}

} // namespace

COodCx::COodCx(CStorage& rStorage)
{
    Initialize(&rStorage);
    unsigned uIndex = 0;
    const JxResult res = CreateBasicContext(uIndex, eATTACH_SERVER_LOCATION);
    JX_ASSERT(JxSucceeded(res));
}

COodCx::~COodCx()
{
    if (!m_vecpContext.empty())
    {
        ReleaseContext(0);
    }
}

void COodCx::HandlePacket(const CSipPacket& rPacket)
{
    // The constructor only asserts that the context was made, so the index 0 used below is checked
    // here.
    if (m_vecpContext.empty())
    {
        SipGatewayTrace(*m_pStorage, eTRACE_ERROR, "OOD - Cannot handle the packet because no SIP context exists.");
        return;
    }

    const CRequestLine* const pRequest = rPacket.GetRequestLine();
    const char* const pszWhat = pRequest != nullptr ? pRequest->GetMethodToken().CStr() : "response";
    // SIP allows no response to a response or to an ACK. OPTIONS joins them only when the settings
    // say so.
    if (pRequest == nullptr || rPacket.IsRequest(eSIP_METHOD_ACK) ||
        (rPacket.IsRequest(eSIP_METHOD_OPTIONS) && m_pStorage->IsIgnoreOptions()))
    {
        SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "OOD - Receive out-of-dialog %s. Ignoring it.", pszWhat);
        return;
    }

    SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "OOD - Receive out-of-dialog %s.", pszWhat);
    if (JxFailed(m_vecpContext[0]->ReceivePacket(rPacket)))
    {
        SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "OOD - Could not handle the packet with the context 0x%08zX.",
                        ToNumber(m_vecpContext[0].Get()));
    }
}

// What the context was given is answered, whatever the settings have become since: else its transaction would stay.
void COodCx::EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest)
{
    // Only OPTIONS goes through RefuseExtensions. When that returns true, no second response is
    // sent here.
    if (!rRequest.IsRequest(eSIP_METHOD_OPTIONS) || !RefuseExtensions(rControl, rRequest))
    {
        const auto [uCode, pszReason] = ChooseAnswer(*m_pStorage, rRequest);
        rControl.SendResponse(uCode, pszReason, nullptr, nullptr);
    }
}

} // namespace JxTech
