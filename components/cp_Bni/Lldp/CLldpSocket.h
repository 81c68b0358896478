#pragma once

#include "Lldp/LldpRecords.h"

#include <span>

namespace JxTech
{

// The link that a VLAN link lies on, or the link itself. Empty when there is none.
CString GetBaseLinkName(int nIfIndex);

// Carries the LLDP frames of one interface. They bear no tag, so it lies on the link under a VLAN.
class CLldpSocket
{
public:
    explicit CLldpSocket(const CLldpPortProvision& rLocal) : m_rLocal(rLocal) {}
    ~CLldpSocket() { Close(); }
    CLldpSocket(const CLldpSocket&) = delete;
    CLldpSocket& operator=(const CLldpSocket&) = delete;

    bool Open(); // A failure is traced, and leaves it closed.
    void Close();

    int GetHandle() const { return m_nSocket; } // -1 while closed.
    size_t GetMtu() const { return m_vecBuffer.size(); }

    void Send(std::span<const uint8_t> frame) const;
    std::span<const uint8_t> Receive(); // Valid until the next call. Empty after a failure.

private:
    const char* Attach(); // Answers what could not be done, or null.

    const CLldpPortProvision& m_rLocal;
    int m_nSocket = -1;
    CLldpBytes m_vecBuffer;
};

} // namespace JxTech
