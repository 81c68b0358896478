#pragma once

#include "Csb/CVornCtrlSerializer.h"
#include "Csb/CVornThread.h"

#include <functional>

namespace JxTech
{

constexpr uint64_t uPATIENCE_MS = 20'000; // For what happens at once unless something is broken.

class IRunCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IRunCtrl";

    virtual JxResult RunA(const std::function<void()>& fn) = 0;
    virtual JxResult RunS(const std::function<void()>& fn) = 0;
};

class CRunCtrlSerializer final : public CVornCtrlSerializer<IRunCtrl>
{
public:
    JxResult RunA(const std::function<void()>& fn) override { return CallA(&IRunCtrl::RunA, fn); }
    JxResult RunS(const std::function<void()>& fn) override { return CallS(&IRunCtrl::RunS, fn); }
};

// A thread that runs what a test gives it. For tests only: link libs_testing.
class CRunner : private IRunCtrl
{
public:
    explicit CRunner(const char* pszName = "Runner", uint32_t uWatchdogMs = 0)
    {
        m_thread.Activate(pszName, uWatchdogMs);
        m_ctrl.AttachListener(this, &m_thread);
    }
    ~CRunner() { Stop(); }

    JxResult Post(const std::function<void()>& fn) { return m_ctrl.RunA(fn); }
    JxResult Run(const std::function<void()>& fn) { return m_ctrl.RunS(fn); } // Returns when it has run.

    void Stop()
    {
        m_ctrl.RunS([this] { m_ctrl.DetachListener(); });
        m_thread.Deactivate();
    }

    CVornThread* GetThread() { return &m_thread; }

private:
    JxResult RunA(const std::function<void()>& fn) override
    {
        fn();
        return resS_OK;
    }
    JxResult RunS(const std::function<void()>& fn) override
    {
        fn();
        return resS_OK;
    }

    CVornThread m_thread;
    CRunCtrlSerializer m_ctrl;
};

} // namespace JxTech
