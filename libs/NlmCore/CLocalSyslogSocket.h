#pragma once

#include "ECom/CEComPtr.h"
#include "ServicingThread/IServicingThread.h"

namespace JxTech
{

// Forwards what the unit's other programs log with a local7 facility: it is their "/dev/log".
//
// It belongs to one servicing thread, which opens and closes it.
class CLocalSyslogSocket : private ISocketServiceMgr
{
public:
    void Open(ISocketService* pSocketService);
    void Close();

private:
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void ReadLine();

    CEComPtr<ISocketService> m_service;
    int m_nSocket = -1;
};

} // namespace JxTech
