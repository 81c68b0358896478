#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"

namespace JxTech
{

class CBniConnStateMachine;
class CBniService;
class CSocketAddr;
struct SVornMsgInfo;

// Publishes what one network interface learns beside its address: checks it, tells the operator, stores it in the
// dispatcher of IAutoConfigEvents and raises the event when it is news. Each value replaces the former one, also an
// empty one.
class CAutoConfigReporter
{
public:
    enum EAutoConfigEvent
    {
        eAUTO_CONFIG_ENABLED,
        eAUTO_CONFIG_DISABLED,
        eAUTO_CONFIG_COMPLETED
    };

    CAutoConfigReporter(CBniService& rService, const CString& rstrName, const CBniConnStateMachine& rMachine)
        : m_rService(rService), m_strName(rstrName), m_rMachine(rMachine)
    {
    }

    void SendAutoConfigEvent(EAutoConfigEvent eEvent);
    // These send their event unless it was the last of the two.
    void Enable();
    void Disable();

    void OnRoutersReceived(const CVector<CString>& rvecRouters) const;
    void OnDnsServersReceived(const CVector<CString>& rvecServers) const;
    void OnNtpServersReceived(const CVector<CString>& rvecServers) const;
    void OnDomainNameReceived(const CString& rstrDomain) const;
    void OnOptionsReceived(const CString& rstrTftpServer, const CString& rstrBootFile) const;
    void OnVendorOptionsReceived(const CString& rstrText) const;
    // The gateway of a default route among them is put in front of the routers.
    void OnClasslessStaticRoutesReceived(const CString& rstrText, CVector<CString>& rvecRouters) const;
    void ClearAutoConfigData() const;

private:
    CSocketAddr ReadAddress(const CString& rstrText) const;
    CVector<CSocketAddr> ReadAddresses(const CVector<CString>& rvecTexts, const SVornMsgInfo& rstReceived,
                                       const SVornMsgInfo& rstBad) const;

    CBniService& m_rService;
    const CString m_strName;
    const CBniConnStateMachine& m_rMachine;
    bool m_bAutoConfigStarted = false;
};

} // namespace JxTech
