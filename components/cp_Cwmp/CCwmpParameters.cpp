#include "cp_Cwmp/CCwmpParameters.h"

#include "Config/Validators.h"
#include "cp_Cwmp/CCwmpService.h"
#include "cp_Cwmp/CwmpBase.h"
#include "cp_Cwmp/CwmpRows.h"

namespace JxTech
{

namespace
{

using enum ICwmpClientCtrl::ECommandResult;
using enum SCwmpRow::EFlag;

constexpr char szLINE_MACRO[] = "%NbFxsLine%";

// How the client tells the server of a parameter.
constexpr uint32_t uNOTIFY_PASSIVE = 1;
constexpr uint32_t uNOTIFY_ACTIVE = 2;
constexpr uint32_t uNOTIFY_ALWAYS = 4;
constexpr uint32_t uNOTIFY_NEVER_ACTIVE = 8;

bool Contains(std::string_view text, std::string_view part)
{
    return text.find(part) != text.npos;
}

ICwmpClientCtrl::SParameterInfo Describe(const SCwmpRow& rRow, uint8_t uOverride)
{
    ICwmpClientCtrl::SParameterInfo st;
    const uint32_t uDeclared = rRow.Has(ePASSIVE) ? uNOTIFY_PASSIVE : rRow.Has(eACTIVE) ? uNOTIFY_ACTIVE : 0;
    st.m_uDefaultNotification = rRow.Has(eFORCED) ? uNOTIFY_ALWAYS : uDeclared;
    st.m_uNotification = rRow.Has(eFORCED) ? uDeclared | uNOTIFY_ALWAYS
                                           : uOverride + (rRow.Has(eEVER_CHANGING) ? uNOTIFY_NEVER_ACTIVE : 0);
    st.m_eAccess = static_cast<ICwmpClientCtrl::EAccess>((rRow.Has(eREADABLE) ? ICwmpClientCtrl::eACCESS_READ : 0u) |
                                                         (rRow.Has(eWRITABLE) ? ICwmpClientCtrl::eACCESS_WRITE : 0u));
    st.m_bGetByCallback = rRow.Has(eASKED_FOR);
    st.m_bSetByCallback = rRow.m_pfnWrite != nullptr;
    return st;
}

} // namespace

CCwmpParameters::CCwmpParameters(CCwmpService& rService, const std::vector<CString>& rvecFxsEndpoints)
    : m_rService(rService), m_bTr104Enabled(rService.GetProvision().IsTr104Enabled()),
      m_uLineCount(rvecFxsEndpoints.size())
{
    const bool bDevice = rService.GetProvision().IsDeviceRootElement();
    AddRoot("Device.", eDEVICE, bDevice, rvecFxsEndpoints);
    AddRoot("InternetGatewayDevice.", eGATEWAY, !bDevice, rvecFxsEndpoints);
}

void CCwmpParameters::AddRoot(const char* pszRoot, unsigned uRootFlag, bool bInUse,
                              const std::vector<CString>& rvecFxsEndpoints)
{
    for (const SCwmpRow& rRow : GetCwmpRows())
    {
        if (!rRow.Has(uRootFlag))
        {
            continue;
        }
        const CString strName = CString(pszRoot) + rRow.m_pszName;
        if (!Contains(strName, szLINE_MACRO))
        {
            m_vecParameters.push_back({m_rService, rRow, strName, bInUse});
            continue;
        }
        for (unsigned uLine = 1; bInUse && uLine <= m_uLineCount; ++uLine)
        {
            CString strOfLine = strName;
            ReplaceStandardMacro(szLINE_MACRO, std::to_string(uLine).c_str(), strOfLine);
            m_vecParameters.push_back({m_rService, rRow, strOfLine, true, uLine, rvecFxsEndpoints[uLine - 1]});
        }
    }
}

const SCwmpParameter* CCwmpParameters::FindParameter(const CString& rstrName) const
{
    const auto it = std::ranges::find(m_vecParameters, rstrName, &SCwmpParameter::m_strName);
    return it == m_vecParameters.end() ? nullptr : &*it;
}

std::vector<const SCwmpParameter*> CCwmpParameters::Select(std::string_view row) const
{
    std::vector<const SCwmpParameter*> vecSelected;
    for (const SCwmpParameter& rParameter : m_vecParameters)
    {
        if (rParameter.m_bOfRootInUse && rParameter.m_rRow.m_pszName == row)
        {
            vecSelected.push_back(&rParameter);
        }
    }
    return vecSelected;
}

bool CCwmpParameters::IsHidden(const CString& rstrName) const
{
    return !m_bTr104Enabled && Contains(rstrName, "Device.Services.VoiceService");
}

CCwmpParameters::SParameterValue CCwmpParameters::Read(const SCwmpParameter& rParameter) const
{
    if (rParameter.m_rRow.m_pfnRead == nullptr)
    {
        return {ICwmpClientCtrl::eTYPE_OBJECT};
    }
    return IsHidden(rParameter.m_strName) ? SParameterValue() : rParameter.m_rRow.m_pfnRead(rParameter);
}

ICwmpClientCtrl::CParameterMap CCwmpParameters::BuildParameterInfoMap() const
{
    ICwmpClientCtrl::CParameterMap mapParameters;
    for (const SCwmpParameter& rParameter : m_vecParameters)
    {
        if (rParameter.m_bOfRootInUse && !IsHidden(rParameter.m_strName))
        {
            const uint8_t uOverride = m_rService.GetDatabase().GetParameterAttributeOverride(rParameter.m_strName);
            SParameterValue& rstValue = mapParameters[rParameter.m_strName] = Describe(rParameter.m_rRow, uOverride);
            rstValue = Read(rParameter);
        }
    }
    return mapParameters;
}

CCwmpParameters::ECommandResult CCwmpParameters::GetValue(const CString& rstrName, SParameterValue& rstValue) const
{
    const SCwmpParameter* const pParameter = FindParameter(rstrName);
    if (pParameter == nullptr)
    {
        return eINVALID_PARAMETER_NAME;
    }
    if (!pParameter->m_rRow.Has(eASKED_FOR))
    {
        return eINTERNAL_ERROR; // The client has that one itself.
    }
    rstValue = Read(*pParameter);
    return eSUCCESS;
}

CCwmpParameters::ECommandResult CCwmpParameters::SetValue(const CString& rstrName,
                                                          const SParameterValue& rstValue) const
{
    if (IsHidden(rstrName))
    {
        return eREQUEST_DENIED;
    }
    const SCwmpParameter* const pParameter = FindParameter(rstrName);
    if (pParameter == nullptr || pParameter->m_rRow.m_pfnWrite == nullptr)
    {
        CwmpTrace(eTRACE_ERROR, "CCwmpService: Invalid parameter name %s.", rstrName.CStr());
        return eINVALID_PARAMETER_NAME;
    }
    return pParameter->m_rRow.m_pfnWrite(*pParameter, rstValue) ? eSUCCESS : eINVALID_PARAMETER_VALUE;
}

CCwmpParameters::ECommandResult CCwmpParameters::SetAttributes(const CString& rstrName, uint8_t uNotification) const
{
    if (FindParameter(rstrName) == nullptr)
    {
        return eINVALID_PARAMETER_NAME;
    }
    m_rService.GetDatabase().SetParameterAttributeOverride(rstrName, uNotification);
    return eSUCCESS;
}

void CCwmpParameters::Push(std::string_view row, ICwmpClientCtrl& rClient) const
{
    JX_ASSERT(std::ranges::count(GetCwmpRows(), row, &SCwmpRow::m_pszName) != 0);
    for (const SCwmpParameter* const pParameter : Select(row))
    {
        if (!IsHidden(pParameter->m_strName))
        {
            rClient.UpdateParameterValueA(pParameter->m_strName, Read(*pParameter));
        }
    }
}

} // namespace JxTech
