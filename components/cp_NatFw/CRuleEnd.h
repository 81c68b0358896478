#pragma once

#include "Network/CSocketAddr.h"
#include "cp_NatFw/RuleTexts.h"

namespace JxTech
{

// The source or the destination of the packets that a rule is for, in numbers. Where it is judged here what the kernel
// would do with a packet.
class CRuleEnd
{
public:
    CRuleEnd(const CString& rstrAddress, const CString& rstrPorts); // Empty: any.

    bool Contains(const CSocketAddr& rEnd) const;

    const CSocketAddr& GetAddress() const { return m_address; }
    bool NamesPort() const { return m_stPorts.m_uFirst != 0; }

private:
    CSocketAddr m_address;
    uint8_t m_uPrefixLength = 0; // 0: any address.
    SPorts m_stPorts;
};

} // namespace JxTech
