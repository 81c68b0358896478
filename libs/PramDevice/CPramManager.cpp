#include "PramDevice/CPramManager.h"

#include "DcmCore/CDriverParser.h"
#include "platform/Device.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

namespace JxTech
{

namespace
{

constexpr char szPRAM_FILE[] = "/dev/pram";
constexpr char szBOOT_COUNTER[] = "KBFC";

uint32_t ReadBootCounter()
{
    CString strCounter;
    CDriverParser(szPRAM_FILE).GetScalarValue(szBOOT_COUNTER, strCounter, false);
    return static_cast<uint32_t>(strtoul(strCounter.CStr(), nullptr, 10));
}

} // namespace

CPramManager::CPramManager() : m_uBootCount(ReadBootCounter()) {}

// The board counts the next start before anybody asks for it: it keeps one less.
void CPramManager::GetNextBootCountS(uint32_t& ruCount)
{
    ruCount = ReadBootCounter() + 1;
}

void CPramManager::SetNextBootCountS(EBootCount eCount)
{
    if (!JX_ASSERT(eCount != 0))
    {
        return;
    }
    // The line must stand before the restart that follows.
    const int nFileDesc = OpenDevice(szPRAM_FILE, O_WRONLY | O_SYNC);
    if (!JX_ASSERT_ERRNO(nFileDesc != -1, errno))
    {
        return;
    }
    CString strLine;
    strLine.Format(0, "%s=%u\n", szBOOT_COUNTER, eCount - 1);
    const ssize_t nWritten = WriteDevice(nFileDesc, strLine.CStr(), strLine.GetSize());
    JX_ASSERT_ERRNO(nWritten == static_cast<ssize_t>(strLine.GetSize()), errno);
    close(nFileDesc);
}

} // namespace JxTech
