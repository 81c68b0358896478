#pragma once

#include "Csb/CSubProcess.h"

namespace JxTech
{

// Loads and unloads a module of the kernel. The first failure is kept and answered ever after.
class CKernelModule
{
public:
    explicit CKernelModule(const CString& rstrName) : m_strName(rstrName) {}

    JxResult Load(const CVector<CString>& rvecParameters = {});
    JxResult Unload();

private:
    JxResult Run(const char* pszTool, const CVector<CString>& rvecArguments, JxResult resRefused);

    const CString m_strName;
    JxResult m_res = resS_OK;
};

} // namespace JxTech
