#pragma once

#include "cp_Cwmp/CCwmpPasswordVault.h"
#include "cp_Cwmp/ICwmpClientMgr.h"

#include <vector>

namespace JxTech
{

// What the auto-configuration server has said, and must be known after a reboot. One small XML file, written anew with
// each change. A change that cannot be saved is in force all the same; the result tells it.
class CCwmpDatabase
{
public:
    static constexpr size_t uMAX_FILE_SIZE = 65535;

    enum EDownloadState : uint32_t
    {
        eDOWNLOAD_IDLE,
        eDOWNLOAD_IN_PROGRESS,
        eDOWNLOAD_COMPLETED
    };
    struct SDownload : ICwmpClientMgr::SDownloadRequest
    {
        CString m_strKey;
        uint32_t m_uRequestId = 0;
        ICwmpClientCtrl::ECommandResult m_eResult = ICwmpClientCtrl::eSUCCESS;
        EDownloadState m_eState = eDOWNLOAD_IDLE;
    };

    explicit CCwmpDatabase(const CString& rstrPath); // Reads as much of the file as makes sense.

    CString GetParameterKey() const { return m_st.m_strParameterKey; }
    JxResult SetParameterKey(const CString& rstrKey) { return Change(m_st.m_strParameterKey, rstrKey); }
    CString GetProvisioningCode() const { return m_st.m_strProvisioningCode; }
    JxResult SetProvisioningCode(const CString& rstrCode) { return Change(m_st.m_strProvisioningCode, rstrCode); }
    bool IsUpgradesManaged() const { return m_st.m_bUpgradesManaged; }
    JxResult SetUpgradesManaged(bool bManaged) { return Change(m_st.m_bUpgradesManaged, bManaged); }
    CString GetUserAgentDomain() const { return m_strUserAgentDomain; }
    JxResult SetUserAgentDomain(const CString& rstrDomain);

    CString GetAcsUrl() const { return m_strAcsUrl; } // Of the last contact.
    bool IsFirstAcsContactUsingDhcp() const { return m_st.m_bFirstAcsContactUsingDhcp; }
    JxResult SetAcsContacted(bool bUsingDhcp, const CString& rstrUrl);

    // 0 and the empty text stand for none.
    uint8_t GetParameterAttributeOverride(const CString& rstrName) const;
    JxResult SetParameterAttributeOverride(const CString& rstrName, uint8_t uNotification);
    JxResult EraseAllParameterAttributeOverride();
    CString GetEndpointUri(const CString& rstrName) const;
    JxResult SetEndpointUri(const CString& rstrName, const CString& rstrUri);
    JxResult EraseAllEndpointsUri();

    // Gives it a request id unless it has one. Refused when its id is taken, or its key by one that has not ended, and
    // when the file has no room.
    bool AddDownload(SDownload stDownload);
    // Null when there is none; valid until the next change.
    const SDownload* GetDownload(const CString& rstrKey) const;
    const SDownload* GetDownloadInProgress() const;
    const SDownload* GetNextDownloadIdle(); // It is in progress from now on. None while another one is.
    void SetDownloadResult(uint32_t uRequestId, ICwmpClientCtrl::ECommandResult eResult);
    void RemoveDownload(const CString& rstrKey);
    void RemoveAllDownloads();

private:
    class CReader;

    // What is not to be trusted when the file is cut short.
    struct SSessionState
    {
        CString m_strParameterKey;
        bool m_bUpgradesManaged = false;
        CString m_strProvisioningCode;
        bool m_bAcsContacted = false;
        bool m_bFirstAcsContactUsingDhcp = false;
        uint32_t m_uNextRequestId = 1;
        std::vector<SDownload> m_vecDownloads;
    };

    template <typename T>
    JxResult Change(T& rValue, const T& rNew)
    {
        return std::exchange(rValue, rNew) == rNew ? resS_OK : Save();
    }
    template <typename T>
    JxResult Change(std::map<CString, T>& rmap, const CString& rstrName, const T& rNew);
    bool Append(SDownload stDownload);
    std::string MakeText() const;
    JxResult Save() const;

    const CString m_strPath;
    const CCwmpPasswordVault m_vault;
    SSessionState m_st;
    CString m_strAcsUrl;
    CString m_strUserAgentDomain;
    std::map<CString, uint8_t> m_mapAttributeOverrides;
    std::map<CString, CString> m_mapEndpointUris;
};

} // namespace JxTech
