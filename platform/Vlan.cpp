#include "platform/Vlan.h"

#include "platform/Root.h"

#include <linux/sockios.h>
#include <net/if.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

namespace JxTech
{

namespace
{

int Refuse(int nError)
{
    errno = nError;
    return -1;
}

int RunIp(std::vector<const char*> vecArguments)
{
    vecArguments.insert(vecArguments.begin(), {"ip", "link"});
    vecArguments.push_back(nullptr);
    pid_t nChild = -1;
    int nStatus = -1;
    if (posix_spawn(&nChild, RootedPath("/sbin/ip").c_str(), nullptr, nullptr, const_cast<char**>(vecArguments.data()),
                    environ) == 0)
    {
        waitpid(nChild, &nStatus, 0);
    }
    return nStatus == 0 ? 0 : Refuse(EINVAL);
}

int PlayVlan(const vlan_ioctl_args& rRequest)
{
    if (if_nametoindex(rRequest.device1) == 0)
    {
        return Refuse(ENODEV);
    }
    if (rRequest.cmd == ADD_VLAN_CMD)
    {
        const std::string strName = rRequest.device1 + ('.' + std::to_string(rRequest.u.VID));
        return if_nametoindex(strName.c_str()) != 0
                   ? Refuse(EEXIST)
                   : RunIp({"add", "link", rRequest.device1, "name", strName.c_str(), "type", "macvlan"});
    }
    return rRequest.cmd == DEL_VLAN_CMD ? RunIp({"delete", "dev", rRequest.device1}) : 0;
}

} // namespace

int ControlVlan(int nSocket, const vlan_ioctl_args& rRequest)
{
    const bool bPlayed = !GetRoot().empty();
    vlan_ioctl_args request = rRequest;
    if (bPlayed && request.cmd == nSET_VLAN_DEFAULT_PRIORITY_CMD)
    {
        request.cmd = SET_VLAN_EGRESS_PRIORITY_CMD;
        request.vlan_qos = static_cast<short>(rRequest.u.VID);
        request.u.skb_priority = 0;
    }
    const int nResult = ioctl(nSocket, SIOCSIFVLAN, &request);
    return nResult != 0 && errno == ENOPKG && bPlayed ? PlayVlan(rRequest) : nResult;
}

} // namespace JxTech
