#include "SdpParser/CSdpPacket.h"

namespace JxTech
{

JxResult CSdpPacket::Parse(const char*& rpc)
{
    const JxResult res = m_session.Parse(rpc);
    if (JxFailed(res))
    {
        Reset();
        return res;
    }
    Validate();
    return resS_OK;
}

} // namespace JxTech
