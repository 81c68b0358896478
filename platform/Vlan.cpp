#include "platform/Vlan.h"

#include "platform/Root.h"
#include "platform/StandIn.h"

#include <linux/sockios.h>
#include <net/if.h>
#include <sys/ioctl.h>

#include <cerrno>
#include <cstring>

namespace JxTech
{

namespace
{

int RunIp(std::vector<std::string> vecArguments)
{
    vecArguments.insert(vecArguments.begin(), {RootedPath("/sbin/ip"), "link"});
    return RunStandIn(vecArguments) ? 0 : Refuse(EINVAL);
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
                   : RunIp({"add", "link", rRequest.device1, "name", strName, "type", "macvlan"});
    }
    if (std::strchr(rRequest.device1, '.') == nullptr)
    {
        return Refuse(EINVAL); // It plays no VLAN.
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
        if (request.u.VID == nNO_PRIORITY_TAG)
        {
            return if_nametoindex(request.device1) != 0 ? 0 : Refuse(ENODEV);
        }
        request.cmd = SET_VLAN_EGRESS_PRIORITY_CMD;
        request.vlan_qos = static_cast<short>(rRequest.u.VID);
        request.u.skb_priority = 0;
    }
    const int nResult = ioctl(nSocket, SIOCSIFVLAN, &request);
    return nResult != 0 && errno == ENOPKG && bPlayed ? PlayVlan(rRequest) : nResult;
}

} // namespace JxTech
