#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// The board's own watchdog: it resets the board when nobody kicks it for 10 s.
class CHwWatchdog
{
public:
    void Start();
    void Kick(); // Nothing before Start, and without the device.
    void Stop(); // Gives the device back the time that it had.

private:
    void Write(std::string_view text, const char* pszWhat);

    int m_nFd = -1;
    CString m_strFormerTimeout;
};

} // namespace JxTech
