#pragma once

namespace JxTech
{

// Holds the place of the framework's TLS parameters until its TLS sockets are there.
class CTlsContext
{
public:
    void SetPeerAuthentication(bool bAuthenticatePeer) { m_bAuthenticatePeer = bAuthenticatePeer; }
    void GetPeerAuthentication(bool* pbAuthenticatePeer) const { *pbAuthenticatePeer = m_bAuthenticatePeer; }

private:
    bool m_bAuthenticatePeer = true;
};

} // namespace JxTech
