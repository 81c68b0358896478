#pragma once

#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnQ931/CIsdnState.h"

namespace JxTech
{

// Plays the service and the peer of one call, by a script with lines of the form "input => what follows".
//
//     Disconnect Request #16    a primitive. "#16" is a cause; any other element follows a "|", in octets
//     < Alerting                a message of the peer; "<64" from that TEI; "<!" with the call reference flag set
//     > Release #16             a message that is sent; ">64" to that TEI
//     wait 4000                 milliseconds pass
//     link up, link back        the peer, or this side, has established it; "link down 64" for that TEI
//     line down                 its wire has broken
//     calls => 1                how many the line has
class CCallScript final : private CIsdnBench, private IIsdnCCbMessage, private ILapdDlMessage
{
public:
    explicit CCallScript(const CIsdnInterfaceInfo& rInfo) : m_rIf(m_state.RegisterInterface(rInfo)) {}

    CCallScript& Play(std::string_view script);
    std::string Do(std::string_view input);

    // The call that the lines are about. A SETUP, or a Setup Request, sets its direction.
    CIsdnCCbCall m_handle{0, 1};

private:
    void SendCCbMessage(CIsdnCCbMessage message) override;
    void SendDlMessage(CLapdDlMessage message) override;

    void Receive(std::string_view prefix, std::string_view name, std::vector<uint8_t> vecElements);
    void Request(std::string_view name, const std::vector<uint8_t>& rvecElements);

    CIsdnState m_state{*this, *this, m_mux};
    CIsdnInterface& m_rIf;
};

} // namespace JxTech
