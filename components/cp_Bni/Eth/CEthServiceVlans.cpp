#include "Basic/FrameworkTraceNodes.h"
#include "Eth/CEthService.h"
#include "Events/IIfTableEvents.h"
#include "Services/IBniCtrl.h"
#include "platform/Vlan.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

CString GetVlanLinkName(const CString& rstrLink, uint32_t uVlanId)
{
    return rstrLink + '.' + std::to_string(uVlanId).c_str();
}

// The kernel's ear for one piece of work, which its traces name: "create vlan id 5 on link lan0".
class CVlanSocket
{
public:
    explicit CVlanSocket(const CString& rstrWork) : m_strWork(rstrWork)
    {
        if (m_nSocket < 0)
        {
            Trace("open socket", m_strWork);
        }
    }
    ~CVlanSocket() { close(m_nSocket); }
    CVlanSocket(const CVlanSocket&) = delete;
    CVlanSocket& operator=(const CVlanSocket&) = delete;

    // False with errno, and without a word.
    bool Try(int nCommand, const CString& rstrDevice, uint32_t uValue = 0) const
    {
        vlan_ioctl_args request{};
        request.cmd = nCommand;
        rstrDevice.View().copy(request.device1, sizeof request.device1 - 1);
        request.u.VID = static_cast<int>(uValue);
        return ControlVlan(m_nSocket, request) == 0;
    }

    JxResult Fail() const
    {
        Trace("send SIOCSIFVLAN", m_strWork);
        return resFE_FAIL;
    }

    bool BringUp(const CString& rstrLink) const
    {
        ifreq request{};
        rstrLink.View().copy(request.ifr_name, sizeof request.ifr_name - 1);
        // The others stay: without multicast there is no IPv6.
        if (ioctl(m_nSocket, SIOCGIFFLAGS, &request) == 0)
        {
            request.ifr_flags |= IFF_UP;
            if (ioctl(m_nSocket, SIOCSIFFLAGS, &request) == 0)
            {
                return true;
            }
        }
        Trace("send SIOCSIFFLAGS", "bring new vlan link " + rstrLink + " up");
        return false;
    }

private:
    static void Trace(const char* pszStep, const CString& rstrWork)
    {
        const int nError = errno;
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to %s to %s. Errno is %d and error string is %s.", pszStep,
                 rstrWork.CStr(), nError, std::strerror(nError));
    }

    const CString m_strWork;
    const int m_nSocket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP);
};

CString NameWork(const char* pszWhat, uint32_t uNumber, const char* pszWhere, const CString& rstrName)
{
    CString strWork;
    strWork.Format(0, "%s %u on %s %s", pszWhat, uNumber, pszWhere, rstrName.CStr());
    return strWork;
}

} // namespace

CEthService::SVlanInfo* CEthService::FindVlan(const CString& rstrLink, uint32_t uVlanId)
{
    const auto it = std::ranges::find(m_vecVlans, GetVlanLinkName(rstrLink, uVlanId), &SVlanInfo::m_strVlanLinkName);
    return it == m_vecVlans.end() ? nullptr : &*it;
}

JxResult CEthService::AddVlan(const CString& rstrLink, uint32_t uVlanId, bool bReplace)
{
    if (SVlanInfo* const pVlan = FindVlan(rstrLink, uVlanId); pVlan != nullptr && pVlan->m_bOverride)
    {
        pVlan->m_bOverride = false; // From now on it is the operator's.
        return resS_OK;
    }
    const CString strVlanLink = GetVlanLinkName(rstrLink, uVlanId);
    const CVlanSocket kernel(NameWork("create vlan id", uVlanId, "link", rstrLink));
    const auto create = [&] { return kernel.Try(ADD_VLAN_CMD, rstrLink, uVlanId); };
    if (!create() && !(errno == EEXIST && bReplace && kernel.Try(DEL_VLAN_CMD, strVlanLink) && create()))
    {
        return kernel.Fail();
    }
    if (!JX_ASSERT(kernel.BringUp(strVlanLink)))
    {
        kernel.Try(DEL_VLAN_CMD, strVlanLink);
        return resFE_FAIL;
    }
    AddVlanEntry(rstrLink, uVlanId);
    return resS_OK;
}

void CEthService::AddVlanEntry(const CString& rstrLink, uint32_t uVlanId)
{
    const CString strVlanLink = GetVlanLinkName(rstrLink, uVlanId);
    SetLinkMtu(strVlanLink, GetLinkMtu(rstrLink), false);
    m_pProvision->AddLinkStatusRow(strVlanLink);
    const int nIfIndex = AdoptLink(strVlanLink);
    m_vecVlans.push_back({rstrLink, uVlanId, strVlanLink, nIfIndex});
    if (IsLinkUp(strVlanLink))
    {
        GetEventDispatcher<CIfTableEventDispatcher>().EvLinkUpA(nIfIndex, strVlanLink);
    }
}

JxResult CEthService::RemoveVlan(const CString& rstrLink, uint32_t uVlanId)
{
    const SVlanInfo* const pVlan = FindVlan(rstrLink, uVlanId);
    if (!JX_ASSERT(pVlan != nullptr))
    {
        return resFE_FAIL;
    }
    const CVlanSocket kernel(NameWork("remove vlan id", uVlanId, "link", rstrLink));
    if (!kernel.Try(DEL_VLAN_CMD, pVlan->m_strVlanLinkName) && errno != ENODEV) // It goes with the link under it.
    {
        return kernel.Fail();
    }
    RemoveVlanEntry(*pVlan);
    return resS_OK;
}

void CEthService::RemoveVlanEntry(SVlanInfo stVlan)
{
    std::erase_if(m_vecVlans, [&](const SVlanInfo& rst) { return rst.m_strVlanLinkName == stVlan.m_strVlanLinkName; });
    m_pProvision->DeleteLinkStatusRow(stVlan.m_strVlanLinkName);
    IIfTableEvents& rEvents = GetEventDispatcher<CIfTableEventDispatcher>();
    rEvents.EvLinkDownA(stVlan.m_nIfIndex, stVlan.m_strVlanLinkName);
    rEvents.EvLinkRemovedA(stVlan.m_nIfIndex, stVlan.m_strVlanLinkName);
}

void CEthService::RemoveAllVlans()
{
    for (const SVlanInfo& rstVlan : std::vector(m_vecVlans))
    {
        RemoveVlan(rstVlan.m_strLinkName, rstVlan.m_uVlanId);
    }
    m_vecVlans.clear(); // What the kernel has kept is replaced at the next start.
}

JxResult CEthService::SetDefaultUserPriority(const CString& rstrLink, uint32_t uVlanId, uint32_t uPriority)
{
    const SVlanInfo* const pVlan = FindVlan(rstrLink, uVlanId);
    if (!JX_ASSERT(pVlan != nullptr))
    {
        return resFE_FAIL;
    }
    const CVlanSocket kernel(NameWork("set default user priority", uPriority, "device", pVlan->m_strVlanLinkName));
    return kernel.Try(nSET_VLAN_DEFAULT_PRIORITY_CMD, pVlan->m_strVlanLinkName, uPriority) ? resS_OK : kernel.Fail();
}

void CEthService::SetVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId)
{
    if (rstrLink == "lo")
    {
        return;
    }
    if (FindVlan(rstrLink, uVlanId) == nullptr)
    {
        if (!JX_ASSERT(JxSucceeded(AddVlan(rstrLink, uVlanId, true))))
        {
            return;
        }
        m_vecVlans.back().m_bOverride = true;
    }
    if (const auto spBni = QueryCtrl<IBniCtrl>("Bni"); JX_ASSERT(spBni != nullptr))
    {
        spBni->SetNetworkInterfaceLinkA(rstrInterface, GetVlanLinkName(rstrLink, uVlanId));
    }
}

void CEthService::ClearVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId)
{
    if (rstrLink == "lo")
    {
        return;
    }
    // Also when the operator has deleted the VLAN meanwhile.
    if (const auto spBni = QueryCtrl<IBniCtrl>("Bni"))
    {
        spBni->RestoreNetworkInterfaceLinkA(rstrInterface);
    }
    if (const SVlanInfo* const pVlan = FindVlan(rstrLink, uVlanId); pVlan != nullptr && pVlan->m_bOverride)
    {
        RemoveVlan(rstrLink, uVlanId);
    }
}

} // namespace JxTech
