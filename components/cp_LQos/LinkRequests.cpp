/*
 * Sends single requests about a link to the kernel, each over a socket that lives only as long as
 * the request. A public function names its work for the trace, opens a CRequestSocket, sends
 * through it and lets Check() turn the result into a bool. If the socket cannot be opened, that is
 * traced and the request that follows fails on the invalid descriptor.
 */
#include "cp_LQos/LinkRequests.h"

#include "Basic/FrameworkTraceNodes.h"
#include "platform/LinkQos.h"
#include "platform/Vlan.h"

#include <netinet/in.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace JxTech::LinkRequests
{

namespace
{

// The kernel's ear for one request about a link.
class CRequestSocket
{
public:
    // The work as a trace names it, up to the link: "get the vlan id of".
    CRequestSocket(int nFamily, const std::string& rstrWork, const CString& rstrLink)
        : m_rstrLink(rstrLink), m_nSocket(socket(nFamily, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP))
    {
        // Check() takes zero for success, while a good descriptor is usually some other number, so
        // it is mapped first.
        Check(m_nSocket >= 0 ? 0 : -1, "open socket", rstrWork);
    }
    ~CRequestSocket() { close(m_nSocket); }
    CRequestSocket(const CRequestSocket&) = delete;
    CRequestSocket& operator=(const CRequestSocket&) = delete;

    int SendMark(unsigned long uRequest, uint8_t uMark) const
    {
        return SetDefaultMark(m_nSocket, uRequest, m_rstrLink.CStr(), uMark);
    }

    int SendVlan(int nCommand, int nValue) const
    {
        vlan_ioctl_args request{};
        request.cmd = nCommand;
        // One byte less than the field is copied, and the request was zeroed, so the name stays
        // terminated; a longer one is cut.
        m_rstrLink.View().copy(request.device1, sizeof request.device1 - 1);
        request.u.VID = nValue;
        return ControlVlan(m_nSocket, request);
    }

    bool Check(int nResult, const char* pszStep, const std::string& rstrWork) const
    {
        // errno is saved before anything else, since later calls may change it.
        if (const int nError = errno; nResult != 0)
        {
            JxTrace2(nullptr, g_stAllTracesNode, "Failed to %s to %s device %s. Errno is %d and error string is %s.",
                     pszStep, rstrWork.c_str(), m_rstrLink.CStr(), nError, std::strerror(nError));
        }
        return nResult == 0;
    }

private:
    // Only a reference: the name must live as long as the socket.
    const CString& m_rstrLink;
    const int m_nSocket;
};

// Gives the middle of a trace line: "TOS byte" and 184 lead to "Failed to send SIOCSDEFTOS to set
// default TOS byte 184 on device lan0."
std::string NameSetting(const char* pszWhat, int nValue)
{
    return std::string("set default ") + pszWhat + ' ' + std::to_string(nValue) + " on";
}

} // namespace

bool SetDefaultTos(const CString& rstrLink, uint8_t uTos)
{
    const std::string strWork = NameSetting("TOS byte", uTos);
    const CRequestSocket kernel(AF_INET, strWork, rstrLink);
    return kernel.Check(kernel.SendMark(SIOCSDEFTOS, uTos), "send SIOCSDEFTOS", strWork);
}

// The traffic class belongs to IPv6, so this request needs an AF_INET6 socket.
bool SetDefaultTrafficClass(const CString& rstrLink, uint8_t uTrafficClass)
{
    const std::string strWork = NameSetting("Traffic class", uTrafficClass);
    const CRequestSocket kernel(AF_INET6, NameSetting("traffic class", uTrafficClass), rstrLink);
    return kernel.Check(kernel.SendMark(SIOCSDEFTCLASS, uTrafficClass), "send SIOCSDEFTCLASS", strWork);
}

bool SetDefaultUserPriority(const CString& rstrLink, int nPriority)
{
    const std::string strWork = NameSetting("user priority", nPriority);
    const CRequestSocket kernel(AF_INET, strWork, rstrLink);
    return kernel.Check(kernel.SendVlan(nSET_VLAN_DEFAULT_PRIORITY_CMD, nPriority), "send SIOCSIFVLAN", strWork);
}

bool IsVlan(const CString& rstrLink)
{
    // A refusal is an ordinary "no" here, so the result does not go through Check() and is not
    // traced.
    return CRequestSocket(AF_INET, "get the vlan id of", rstrLink).SendVlan(GET_VLAN_VID_CMD, 0) == 0;
}

} // namespace JxTech::LinkRequests
