#pragma once

#include "SipCore/ISipContext.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipUserAgent/ISipDigestClientAuthSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

#include <string>

namespace JxTech
{

// What the command line says.
struct SUaSettings
{
    CSocketAddr m_listenAddr;
    ESipTransport m_eTransport = eUDP;
    std::string m_user = "sip-ua";
    std::string m_password;
    std::string m_proxy;             // Empty: requests go where they are addressed to.
    std::string m_address;           // Who this side is: the registered address, else that where it listens.
    unsigned m_uSessionTimerSec = 0; // 0: none.
};
inline SUaSettings g_stUaSettings;

// One line an event.
[[gnu::format(printf, 1, 2)]] void Say(const char* pszFormat, ...);
// Takes the first word from the text. Empty: there is none.
std::string_view TakeWord(std::string_view& rText, char cSeparator = ' ');
std::string Print(const IUri* pUri);
std::unique_ptr<IUri> ParseUri(const std::string& text); // Null: it is none.

// A context of the stack with what all uses need: the way out, credentials and the state of the dialog. On the core
// thread, as everything but Say.
class CUaContext : private ISipDigestClientAuthMgr
{
public:
    virtual ~CUaContext();
    CUaContext(const CUaContext&) = delete;
    CUaContext& operator=(const CUaContext&) = delete;

    ISipContext& GetContext() const { return *m_context; }
    template <typename TSvc>
    CEComPtr<TSvc> Get() const
    {
        CEComPtr<TSvc> svc;
        svc.QueryFrom(m_context.Get());
        return svc;
    }

protected:
    CUaContext();

    template <typename TSvc, typename TMgr>
    CEComPtr<TSvc> Attach(const SEComGuid& rclsid, TMgr* pMgr)
    {
        CEComPtr<TSvc> svc;
        if (JxFailed(m_context->AttachService(rclsid)) || JxFailed(svc.QueryFrom(m_context.Get())))
        {
            Say("error: no service %s", rclsid.m_pszName);
            return {};
        }
        svc->SetManager(pMgr);
        return svc;
    }
    // To whom the first request goes, and through which address of the peer it is named.
    void SetPeer(const IUri& rTarget, const IUri& rAddress);

    // A request was sent again, with credentials or elsewhere. Null: it could not be.
    virtual void OnSentAgain(CEComPtr<ISipClientTransaction> transaction) {}
    void SendAgain(ISipClientEventControl& rControl);

private:
    void EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                               const CSipPacket& rResponse) override;
    void EvReadyToRespond(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                          const CSipPacket& rResponse) override;
    void EvCredentialsRefused(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrRealm,
                              const CSipPacket& rResponse) override;
    void EvTooManyChallenges(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                             const CSipPacket& rResponse) override;
    void EvAuthenticationInfoInvalid(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                     const std::vector<JxResult>& rvecResults, const CSipPacket& rResponse) override;

    CEComPtr<ISipContext> m_context;
};

} // namespace JxTech
