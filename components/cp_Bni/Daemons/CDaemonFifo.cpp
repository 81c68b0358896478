#include "Daemons/CDaemonFifo.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Config/StreamParser.h"
#include "Daemons/DaemonFiles.h"
#include "ECom/CEComPtr.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace JxTech
{

bool CDaemonMessage::ReadFrom(int nDescriptor)
{
    return mpParse(nDescriptor, m_strName, m_values);
}

bool CDaemonMessage::Take(std::initializer_list<CString*> texts)
{
    // The values have lost their types: a number in the place of a text reads as any length.
    return std::ranges::all_of(texts, [this](CString* pstrText) {
        uint16_t uSize = 0;
        if (m_values.GetUnreadSize() < sizeof uSize || (m_values >> uSize).GetUnreadSize() < uSize)
        {
            return false;
        }
        std::string strText(uSize, '\0');
        m_values.Extract(strText.data(), uSize);
        return JxSucceeded(pstrText->Assign(strText));
    });
}

bool CDaemonMessage::Take(int32_t& rnNumber)
{
    if (m_values.GetUnreadSize() < sizeof rnNumber)
    {
        return false;
    }
    m_values >> rnNumber;
    return true;
}

CDaemonFifo::CDaemonFifo(const CEventDriven& rOwner, CHandler handler) : m_handler(std::move(handler))
{
    Activate(CEComPtr<IEComUnknown>::Attach(rOwner.GetIEComUnknown()).Get());
}

void CDaemonFifo::RegisterDaemonFifo(const CString& rstrPath)
{
    UnregisterDaemonFifo();
    DaemonFiles::Remove(rstrPath);
    // Who may write into it sets the unit's addresses.
    const CString strFile = DaemonFiles::Rooted(rstrPath);
    if (!JX_ASSERT_MSG(mkfifo(strFile.CStr(), S_IRUSR | S_IWUSR) == 0, "RegisterDaemonFifo: Cannot create FIFO."))
    {
        return;
    }
    // With a writer of its own it has no end when the daemon closes it.
    m_nFifoFd = open(strFile.CStr(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (JX_ASSERT_MSG(m_nFifoFd >= 0, "RegisterDaemonFifo: Cannot open FIFO."))
    {
        m_strFifoPath = rstrPath;
        m_pISocketService->RegisterSocket(m_nFifoFd, this, nullptr);
        m_pISocketService->EnableEventsDetection(m_nFifoFd, eSOCKET_READABLE);
    }
}

void CDaemonFifo::UnregisterDaemonFifo()
{
    if (m_nFifoFd >= 0)
    {
        m_pISocketService->UnregisterSocket(m_nFifoFd, nullptr);
        close(std::exchange(m_nFifoFd, -1));
        DaemonFiles::Remove(m_strFifoPath);
    }
}

void CDaemonFifo::EvSocketServiceMgrAwaken(int, unsigned, void*)
{
    // Now, while the descriptor is sure to be open.
    m_pISocketService->EnableEventsDetection(m_nFifoFd, eSOCKET_READABLE);
    CDaemonMessage message;
    if (!message.ReadFrom(m_nFifoFd))
    {
        JxTrace3(nullptr, g_stAllTracesNode, "Error while parsing pipe message.");
        return;
    }
    m_handler(message);
}

} // namespace JxTech
