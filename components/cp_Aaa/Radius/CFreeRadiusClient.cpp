#include "Radius/CFreeRadiusClient.h"

#include "Radius/CFreeRadiusRequest.h"

namespace JxTech
{

struct CFreeRadiusClient::SExchange
{
    SExchange(CVornListenerLink<CFreeRadiusClient>& rLink, const CRadiusReqInfo& rInfo, COnResponse onResponse)
        : m_rLink(rLink), m_request(rInfo), m_onResponse(std::move(onResponse))
    {
        const auto run = [](void* pThis) -> void* {
            auto* const pst = static_cast<SExchange*>(pThis);
            pst->Report(pst->m_request.Run());
            return nullptr;
        };
        if (JxFailed(m_thread.StartThread(run, this, "Radius", 0, CThread::eNORMAL)))
        {
            Report({});
        }
    }

    void Report(const CRadiusRespInfo& rResponse) const
    {
        m_rLink.Post([this, response = rResponse](CFreeRadiusClient& rClient) { rClient.Finish(this, response); });
    }

    CVornListenerLink<CFreeRadiusClient>& m_rLink;
    CFreeRadiusRequest m_request;
    const COnResponse m_onResponse;
    CThread m_thread; // Last: it is joined before the rest goes.
};

CFreeRadiusClient::CFreeRadiusClient(const CEventDriven& rOwner)
    : m_spLink(std::make_shared<CVornListenerLink<CFreeRadiusClient>>(this, rOwner))
{
}

CFreeRadiusClient::~CFreeRadiusClient()
{
    m_spLink->Detach();
    for (SExchange& rstExchange : m_lstInFlight)
    {
        rstExchange.m_request.Cancel();
    }
}

void CFreeRadiusClient::SendRequestA(const CRadiusReqInfo& rInfo, COnResponse onResponse)
{
    if (m_dqWaiting.size() >= uMAX_WAITING)
    {
        m_spLink->Post([onResponse = std::move(onResponse)](CFreeRadiusClient&) { onResponse({}); });
        return;
    }
    m_dqWaiting.emplace_back(rInfo, std::move(onResponse));
    StartWaiting();
}

void CFreeRadiusClient::StartWaiting()
{
    for (; !m_dqWaiting.empty() && m_lstInFlight.size() < uMAX_IN_FLIGHT; m_dqWaiting.pop_front())
    {
        m_lstInFlight.emplace_back(*m_spLink, m_dqWaiting.front().first, std::move(m_dqWaiting.front().second));
    }
}

void CFreeRadiusClient::Finish(const SExchange* pstExchange, const CRadiusRespInfo& rResponse)
{
    const COnResponse onResponse = pstExchange->m_onResponse;
    m_lstInFlight.remove_if([&](const SExchange& rst) { return &rst == pstExchange; });
    StartWaiting();
    onResponse(rResponse);
}

} // namespace JxTech
