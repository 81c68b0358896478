#pragma once

#include "Basic/CMutex.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <string>

namespace JxTech
{

// What happened, in order, on whatever thread.
class CLog
{
public:
    void Add(const std::string& strWhat)
    {
        CMutexLock lock(m_mutex);
        m_strText += strWhat + ' ';
        m_semAdded.Signal();
    }
    std::string Get() const
    {
        CMutexLock lock(m_mutex);
        return m_strText;
    }
    std::string Take()
    {
        CMutexLock lock(m_mutex);
        return std::exchange(m_strText, {});
    }
    void WaitForAny()
    {
        while (Get().empty())
        {
            ASSERT_TRUE(m_semAdded.Wait(uPATIENCE_MS));
        }
    }
    void WaitFor(const std::string& strWhat)
    {
        while ((' ' + Get()).find(' ' + strWhat + ' ') == std::string::npos)
        {
            ASSERT_TRUE(m_semAdded.Wait(uPATIENCE_MS)) << strWhat << " after " << Get();
        }
    }

private:
    CMutex m_mutex;
    CBinarySemaphore m_semAdded{0};
    std::string m_strText;
};

} // namespace JxTech
