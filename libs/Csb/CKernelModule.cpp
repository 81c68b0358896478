#include "Csb/CKernelModule.h"

#include "Csb/CSynchronousCommand.h"

#include <cstdio>

namespace JxTech
{

JxResult CKernelModule::Load(const CVector<CString>& rvecParameters)
{
    const JxResult res = Run("/sbin/modprobe", rvecParameters, resFE_MODULE_NOT_LOADED);
    if (JxSucceeded(res))
    {
        printf("CKernelModule: Loaded [%s].\n", m_strName.CStr());
    }
    return res;
}

JxResult CKernelModule::Unload()
{
    const JxResult res = Run("/sbin/rmmod", {}, resFE_MODULE_NOT_UNLOADED);
    if (JxSucceeded(res))
    {
        printf("CKernelModule: Unloaded [%s] module.\n", m_strName.CStr());
    }
    return res;
}

JxResult CKernelModule::Run(const char* pszTool, const CVector<CString>& rvecArguments, JxResult resRefused)
{
    if (JxSucceeded(m_res))
    {
        CSynchronousCommand command(pszTool, {m_strName});
        command.AppendArguments(rvecArguments);
        m_res = command.Execute();
        if (JxSucceeded(m_res) && command.GetWaitStatus() != 0)
        {
            m_res = resRefused;
        }
    }
    return m_res;
}

} // namespace JxTech
