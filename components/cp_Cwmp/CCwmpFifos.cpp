#include "cp_Cwmp/CCwmpFifos.h"

#include "Cap/ByteCursor.h"
#include "cp_Cwmp/CwmpBase.h"
#include "cp_Cwmp/CwmpRecords.h"
#include "platform/Root.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr const char* apszNAMES[] = {"event.request.fifo", "event.response.fifo", "control.request.fifo"};
constexpr mode_t uOWNER_ONLY = 0600; // They carry passwords, and take orders.

int OpenFifo(const std::string& rstrPath)
{
    struct stat stFile;
    mkfifo(rstrPath.c_str(), uOWNER_ONLY);
    const bool bFifo =
        lstat(rstrPath.c_str(), &stFile) == 0 && S_ISFIFO(stFile.st_mode) && chmod(rstrPath.c_str(), uOWNER_ONLY) == 0;
    // In both directions: it then neither waits for the daemon nor ends with it.
    return bFifo ? open(rstrPath.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC) : -1;
}

} // namespace

bool CCwmpFifos::Open(const CString& rstrFolder)
{
    Close();
    std::ranges::transform(apszNAMES, m_anFifos,
                           [&](const char* pszName) { return OpenFifo(RootedPath(rstrFolder + pszName)); });
    if (std::ranges::count(m_anFifos, -1) != 0)
    {
        Close();
    }
    return GetRequestDescriptor() != -1;
}

void CCwmpFifos::Close()
{
    for (int& rnFifo : m_anFifos)
    {
        if (rnFifo != -1)
        {
            close(std::exchange(rnFifo, -1));
        }
    }
    m_blobReceived.EraseAll();
}

void CCwmpFifos::Empty()
{
    for (const EFifo eFifo : {eREQUESTS, eRESPONSES, eCONTROL})
    {
        Empty(eFifo);
    }
}

// Only of what it holds now: a daemon that goes on writing cannot keep the thread here.
void CCwmpFifos::Empty(EFifo eFifo) const
{
    int nLeft = 0;
    ioctl(m_anFifos[eFifo], FIONREAD, &nLeft);
    uint8_t auPiece[CwmpRecords::uMAX_SIZE];
    for (ssize_t nRead = 1; nLeft > 0 && nRead > 0; nLeft -= nRead)
    {
        nRead = read(m_anFifos[eFifo], auPiece, std::min<size_t>(nLeft, sizeof auPiece));
    }
}

void CCwmpFifos::Receive()
{
    uint8_t auPiece[CwmpRecords::uMAX_SIZE];
    if (const ssize_t nRead = read(m_anFifos[eREQUESTS], auPiece, sizeof auPiece); nRead > 0)
    {
        m_blobReceived.Append(auPiece, nRead);
    }
}

CBlob CCwmpFifos::TakeRequest()
{
    uint16_t uLength = 0;
    if (!CByteReader(m_blobReceived.Span()).ReadInto(uLength))
    {
        return {};
    }
    if (uLength < CwmpRecords::uHEADER_SIZE || uLength > CwmpRecords::uMAX_SIZE)
    {
        // Nobody knows where the next record begins.
        CwmpTrace(eTRACE_ERROR, "CCwmpDimarkClient - Received too much data on the fifo. Clean the fifo.");
        m_blobReceived.EraseAll();
        Empty(eREQUESTS);
        return {};
    }
    if (m_blobReceived.GetSize() < uLength)
    {
        return {};
    }
    CBlob blobRecord(m_blobReceived.GetFirstIndexPtr(), uLength);
    m_blobReceived.Erase(0, uLength);
    return blobRecord;
}

// A record is shorter than PIPE_BUF, and so goes whole or not at all.
void CCwmpFifos::Send(EFifo eFifo, const CBlob& rblobRecord) const
{
    if (!rblobRecord.IsEmpty() && write(m_anFifos[eFifo], rblobRecord.GetFirstIndexPtr(), rblobRecord.GetSize()) < 0)
    {
        CwmpTrace(eTRACE_WARNING, "CCwmpDimarkClient - A record for %s is lost.", apszNAMES[eFifo]);
    }
}

} // namespace JxTech
