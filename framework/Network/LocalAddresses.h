#pragma once

#include "Cap/CVector.h"
#include "Network/CSocketAddr.h"

// The machine's own addresses. Any thread may ask.
namespace JxTech
{

// The local address, without a port, that packets to the destination leave from. The destination's any address
// stands for the rest of the world, an own address answers the loopback.
//
// The any address of the family when there is no way there.
CSocketAddr GetLocalIPAddr(const CSocketAddr& rDestination);

struct SLocalIpAddress
{
    CSocketAddr m_address;
    CString m_strInterface;
};

// All of them but the loopback's, IPv4 first. The vector must be empty, and is left so by a failure.
JxResult GetAllLocalIpAddresses(CVector<SLocalIpAddress>* pvecAllLocalIpAddresses);

bool GetLocalHostName(unsigned uSize, char* pszName);

} // namespace JxTech
