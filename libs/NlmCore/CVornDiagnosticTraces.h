#pragma once

#include "Cap/CSingleton.h"
#include "Cap/CString.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

// The operator's two settings of the diagnostic traces. Any thread may use them; a change is told as an event.
//
// The filter is a text of pairs "NUMBER=LEVEL", where several packages may share a number. A package that it does
// not name traces at every level. While the package "Unit" traces, the framework's own lines go to syslog too.
class CVornDiagnosticTraces : public CSingleton<CVornDiagnosticTraces>
{
public:
    bool GetDiagnosticTracesEnable() const;
    void SetDiagnosticTracesEnable(bool bEnable);
    CString GetDiagnosticTracesFilter() const;
    void SetDiagnosticTracesFilter(const CString& rstrFilter);

    bool IsPackageTracesEnabled(EJxPackageId eId) const { return GetPackageTracesLevelMask(eId) != 0; }
    uint32_t GetPackageTracesLevelMask(EJxPackageId eId) const { return g_auVornDiagnosticLevels[eId]; }

private:
    void Apply(); // The caller holds the mutex.

    CMutex m_mutex;
    bool m_bEnabled = false;
    CString m_strFilter;
};

} // namespace JxTech
