#pragma once

#include "Radius/CRadiusGate.h"
#include "Radius/RadiusRecords.h"

namespace JxTech
{

// One exchange with one server, through a library configuration of its own.
class CFreeRadiusRequest
{
public:
    explicit CFreeRadiusRequest(const CRadiusReqInfo& rInfo) : m_info(rInfo), m_gate(rInfo.m_strSecret) {}

    CRadiusRespInfo Run();             // Once. It waits for the name's address and for the answer.
    void Cancel() { m_gate.Cancel(); } // From any thread: Run returns soon, with no answer of the server's.

private:
    bool OpenGate();

    const CRadiusReqInfo m_info;
    CRadiusGate m_gate;
};

} // namespace JxTech
