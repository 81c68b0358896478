/*
 * Writes a script job to an XML file and reads it back, so that it can go on after a restart.
 * ForEachField names each stored member once, and Save and Load both walk through it, so the two
 * cannot differ in their fields. Members not listed there, such as m_bResumed, are not stored.
 */
#include "ConfBase/CConfScriptsConfiguration.h"

#include "ConfBase/ProtectedText.h"
#include "Config/CSimpleXmlQuery.h"
#include "Config/CXmlFileText.h"
#include "Config/ReplaceFile.h"

#include <cstdlib>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_FILE_SIZE = 8192;
constexpr char szSOURCE[] = "Source"; // Former firmware does not write it.

// In the order of the file.
template <class CONFIGURATION, class VISIT>
void ForEachField(CONFIGURATION& rConfig, const VISIT& visit)
{
    visit("Protocol", rConfig.m_eProtocol);
    visit("Hostname", rConfig.m_strHost);
    visit("IpPort", rConfig.m_strPort);
    visit("FilePath", rConfig.m_strPath);
    visit("FileName", rConfig.m_strFileName);
    visit("Username", rConfig.m_strUserName);
    visit("Password", rConfig.m_strPassword);
    visit("EncryptionAlgo", rConfig.m_eEncryptionAlgo);
    visit("EncryptionKey", rConfig.m_strEncryptionKey);
    visit("RequestorService", rConfig.m_strRequester);
    visit("OriginatorSvcNumKey", rConfig.m_uOriginatorSvcNumKey);
    visit("OriginatorRequestID", rConfig.m_uOriginatorRequestId);
    visit("AllowRepeatedExecution", rConfig.m_eAllowRepeatedExecution);
    visit("SpecificScriptFileName", rConfig.m_strSpecificScriptFileName);
    visit("Credentials", rConfig.m_strCredentials);
    visit(szSOURCE, rConfig.m_eSource);
}

} // namespace

void CConfScriptsConfiguration::Clear()
{
    *this = CConfScriptsConfiguration();
}

JxResult CConfScriptsConfiguration::Save(const CString& rstrPath) const
{
    // The secrets are enciphered in a copy, so the job in memory keeps its readable ones.
    CConfScriptsConfiguration stored = *this;
    if (rstrPath.IsEmpty() || !ProtectText(stored.m_strPassword) || !ProtectText(stored.m_strEncryptionKey))
    {
        return resFE_FAIL;
    }

    CXmlFileText text("JX_CONF_SCRIPT_CONFIGURATION");
    ForEachField(stored, [&]<class T>(const char* pszName, const T& rValue) {
        if constexpr (std::is_same_v<T, CString>)
        {
            text.AddElement(pszName, {{"Value", rValue}});
        }
        else
        {
            // Enumerations and numbers are both stored as decimal numbers, which Load casts back
            // to the type of the member.
            text.AddElement(pszName, {{"Value", std::to_string(rValue)}});
        }
    });
    return text.Save(rstrPath);
}

JxResult CConfScriptsConfiguration::Load(const CString& rstrPath)
{
    CSimpleXmlQuery query;
    if (JxFailed(query.ReadFile(rstrPath, uMAX_FILE_SIZE)))
    {
        return resFE_FAIL;
    }
    bool bComplete = true;
    ForEachField(*this, [&]<class T>(const char* pszName, T& rValue) {
        CString strValue;
        if (JxFailed(query.GetAttribute(pszName, "Value", strValue)))
        {
            // Compares addresses, which works because ForEachField passes this very array. Only
            // the source may be missing, and then keeps its value; any other gap makes Load fail.
            bComplete &= pszName == szSOURCE;
        }
        else if constexpr (std::is_same_v<T, CString>)
        {
            rValue = strValue;
        }
        else
        {
            rValue = static_cast<T>(std::strtoul(strValue.CStr(), nullptr, 10));
        }
    });
    // The secrets are deciphered in place, and only if no field is missing. After a failure the
    // object may be partly filled and should not be used.
    return bComplete && UnprotectText(m_strPassword) && UnprotectText(m_strEncryptionKey) ? resS_OK : resFE_FAIL;
}

} // namespace JxTech
