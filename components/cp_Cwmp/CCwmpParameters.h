#pragma once

#include "cp_Cwmp/ICwmpClientCtrl.h"

#include <vector>

namespace JxTech
{

class CCwmpService;
struct SCwmpRow;

// One parameter of the data model.
struct SCwmpParameter
{
    CCwmpService& m_rService;
    const SCwmpRow& m_rRow;
    CString m_strName;          // From the root on.
    bool m_bOfRootInUse;        // Only these does the client know.
    unsigned m_uLine = 0;       // From 1, for those of a phone.
    CString m_strEndpoint = {}; // That phone's name.
};

// What the server sees of the unit for one run of the service: TR-106 under "Device.", with the voice parameters of
// TR-104 if they are wanted, or TR-098 under "InternetGatewayDevice.".
class CCwmpParameters
{
public:
    using ECommandResult = ICwmpClientCtrl::ECommandResult;
    using SParameterValue = ICwmpClientCtrl::SParameterValue;

    CCwmpParameters(CCwmpService& rService, const std::vector<CString>& rvecFxsEndpoints);

    ICwmpClientCtrl::CParameterMap BuildParameterInfoMap() const;
    ECommandResult GetValue(const CString& rstrName, SParameterValue& rstValue) const;
    ECommandResult SetValue(const CString& rstrName, const SParameterValue& rstValue) const;
    ECommandResult SetAttributes(const CString& rstrName, uint8_t uNotification) const; // For the client's next start.

    // Tells the client the present value of a row, for each phone if it is theirs.
    void Push(std::string_view row, ICwmpClientCtrl& rClient) const;

    std::vector<const SCwmpParameter*> Select(std::string_view row) const;
    unsigned GetLineCount() const { return m_uLineCount; }

private:
    void AddRoot(const char* pszRoot, unsigned uRootFlag, bool bInUse, const std::vector<CString>& rvecFxsEndpoints);
    const SCwmpParameter* FindParameter(const CString& rstrName) const;
    bool IsHidden(const CString& rstrName) const;
    SParameterValue Read(const SCwmpParameter& rParameter) const;

    CCwmpService& m_rService;
    const bool m_bTr104Enabled;
    const unsigned m_uLineCount;
    std::vector<SCwmpParameter> m_vecParameters;
};

} // namespace JxTech
