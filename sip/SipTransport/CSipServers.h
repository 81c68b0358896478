#pragma once

#include "Cap/CSingleton.h"
#include "Network/CSocketAddr.h"

#include <vector>

namespace JxTech
{

// The addresses of the servers to which the unit turns by itself, as to its registrar. Any thread.
class CSipServers : public CSingleton<CSipServers>
{
public:
    void Note(const CSocketAddr& rServer);
    void Forget(); // All of them.

    bool Contains(const CSocketAddr& rServer) const; // With its port.
    bool ContainsHost(const CSocketAddr& rHost) const;

private:
    static constexpr size_t uMAX_SERVERS = 64;

    CMutex m_mutex;
    std::vector<CSocketAddr> m_vecServers; // The latest is the last.
};

} // namespace JxTech
