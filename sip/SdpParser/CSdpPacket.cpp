#include "SdpParser/CSdpPacket.h"

namespace JxTech
{

JxResult CSdpPacket::Parse(const char*& rpc)
{
    const JxResult res = m_session.Parse(rpc);
    if (JxSucceeded(res))
    {
        Validate();
    }
    return res;
}

} // namespace JxTech
