#pragma once

#include "NlmCore/NlmCoreSyslog.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace JxTech
{

// Keeps what the services tell the operator while it lives. One at a time.
class CHeardNotifications
{
public:
    CHeardNotifications()
    {
        NlmCoreRegisterSyslogHanlder(
            [](void* pThis, std::string_view line) { static_cast<CHeardNotifications*>(pThis)->Keep(line); }, this);
    }
    ~CHeardNotifications() { NlmCoreRegisterSyslogHanlder(nullptr, nullptr); }

    // Of the lines with this text in them.
    int Count(const std::string& rstrText) const
    {
        const std::lock_guard lock(m_mutex);
        return std::ranges::count_if(m_vecLines,
                                     [&](const std::string& rstr) { return rstr.find(rstrText) != rstr.npos; });
    }

private:
    void Keep(std::string_view line)
    {
        const std::lock_guard lock(m_mutex);
        m_vecLines.emplace_back(line);
    }

    mutable std::mutex m_mutex;
    std::vector<std::string> m_vecLines;
};

} // namespace JxTech
