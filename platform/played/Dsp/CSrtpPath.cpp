#include "platform/played/Dsp/CSrtpPath.h"

#include <srtp2/srtp.h>
#include <utility>

namespace JxTech::PlayedDsp
{

static_assert(CSrtpPath::uTRAILER_ROOM >= SRTP_MAX_TRAILER_LEN);

void CSrtpPath::SFree::operator()(srtp_ctx_t_* pSession) const
{
    srtp_dealloc(pSession);
}

void CSrtpPath::Configure(bool bProtected, uint16_t uSuite)
{
    m_bProtected = bProtected;
    if (bProtected && std::exchange(m_uSuite, uSuite) != uSuite)
    {
        m_upSession.reset();
    }
}

// The same key again leaves a receiver's counters as they are. A sender starts from the number that the host sets with
// it, which may lie far behind the last.
void CSrtpPath::SetKey(const TKey& rKey)
{
    if (std::exchange(m_key, rKey) != rKey || m_bSending)
    {
        m_upSession.reset();
    }
    m_bHasKey = true;
}

void CSrtpPath::Forget()
{
    m_upSession.reset();
    m_key = {};
    m_bHasKey = false;
}

void CSrtpPath::CreateSession()
{
    // The library's start costs memory that a unit without secure calls need not spend.
    [[maybe_unused]] static const srtp_err_status_t eSTARTED = srtp_init();

    srtp_policy_t stPolicy{};
    srtp_crypto_policy_set_rtcp_default(&stPolicy.rtcp);
    if (m_uSuite & 4)
    {
        srtp_crypto_policy_set_rtp_default(&stPolicy.rtp);
    }
    else
    {
        srtp_crypto_policy_set_aes_cm_128_null_auth(&stPolicy.rtp);
    }
    // The keys are derived with the cipher even where it hides nothing.
    stPolicy.rtp.sec_serv =
        static_cast<srtp_sec_serv_t>((m_uSuite & 1 ? sec_serv_conf : 0) | (m_uSuite & 4 ? sec_serv_auth : 0));
    stPolicy.ssrc.type = m_bSending ? ssrc_any_outbound : ssrc_any_inbound;
    stPolicy.key = m_key.data();
    stPolicy.allow_repeat_tx = true;

    srtp_t pSession = nullptr;
    if (srtp_create(&pSession, &stPolicy) == srtp_err_status_ok)
    {
        m_upSession.reset(pSession);
    }
}

size_t CSrtpPath::Pass(uint8_t* puPacket, size_t uSize)
{
    if (!m_bProtected)
    {
        return uSize;
    }
    if (m_upSession == nullptr && m_bHasKey)
    {
        CreateSession();
    }
    int nSize = static_cast<int>(uSize);
    const auto pfnPass = m_bSending ? &srtp_protect : &srtp_unprotect;
    return m_upSession != nullptr && pfnPass(m_upSession.get(), puPacket, &nSize) == srtp_err_status_ok ? nSize : 0;
}

} // namespace JxTech::PlayedDsp
