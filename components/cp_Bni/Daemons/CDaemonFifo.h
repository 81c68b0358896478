#pragma once

#include "Cap/CMarshaler.h"
#include "Cap/CString.h"
#include "ServicingThread/CEventDriven.h"

#include <functional>

namespace JxTech
{

// What a daemon tells: a name, and values that are taken one after the other.
class CDaemonMessage
{
public:
    ~CDaemonMessage() { m_values.Clear(); }

    bool ReadFrom(int nDescriptor); // False when the line is no message.
    const CString& GetName() const { return m_strName; }

    // False when the message has no such values.
    bool Take(std::initializer_list<CString*> texts);
    bool Take(int32_t& rnNumber);

private:
    CString m_strName;
    CMarshaler m_values;
};

// The named FIFO into which a daemon writes its messages. It lives on its owner's thread.
class CDaemonFifo final : private CEventDriven
{
public:
    using CHandler = std::function<void(CDaemonMessage& rMessage)>; // It may close the FIFO, and open it again.

    CDaemonFifo(const CEventDriven& rOwner, CHandler handler);
    ~CDaemonFifo() override { UnregisterDaemonFifo(); }

    // Makes it anew, empty. When that fails the daemon's messages are lost.
    void RegisterDaemonFifo(const CString& rstrPath);
    void UnregisterDaemonFifo(); // Nothing happens when there is none.

private:
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;

    const CHandler m_handler;
    CString m_strFifoPath;
    int m_nFifoFd = -1;
};

} // namespace JxTech
