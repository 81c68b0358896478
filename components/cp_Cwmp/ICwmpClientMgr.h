#pragma once

#include "Csb/CVornListenerLink.h"
#include "cp_Cwmp/ICwmpClientCtrl.h"

namespace JxTech
{

// What a TR-069 client tells its owner, and asks of it.
class ICwmpClientMgr
{
public:
    using ECommandResult = ICwmpClientCtrl::ECommandResult;
    using SParameterValue = ICwmpClientCtrl::SParameterValue;

    enum EFileType : uint32_t
    {
        eFILE_FIRMWARE,
        eFILE_CONFIGURATION
    };
    struct SDownloadRequest
    {
        EFileType m_eType = eFILE_CONFIGURATION;
        CString m_strUrl;
        CString m_strUsername;
        CString m_strPassword;
    };

    enum ETransferState : uint8_t
    {
        eTRANSFER_PENDING,
        eTRANSFER_COMPLETE,
        eTRANSFER_UNKNOWN
    };
    struct STransferStatus
    {
        ETransferState m_eState = eTRANSFER_UNKNOWN;
        ECommandResult m_eFault = ICwmpClientCtrl::eINTERNAL_ERROR;
    };

    virtual void EvClientStartedA(JxResult res) = 0;
    virtual void EvClientStoppedA() = 0;
    virtual void EvClientDeadA() = 0;
    virtual void EvClientErrorA() = 0; // It cannot use its listening port.
    virtual void EvAcsSessionStatusA(bool bFailed, const CString& rstrUrl) = 0;

    virtual ECommandResult GetParameterValueS(const CString& rstrName, SParameterValue& rstValue) = 0;
    virtual ECommandResult SetParameterValueS(const CString& rstrName, const SParameterValue& rstValue) = 0;
    virtual ECommandResult SetParameterAttributesS(const CString& rstrName, uint8_t uNotification) = 0;
    virtual CString GetConnectionRequestAddressS() = 0;

    virtual void EvRebootRequestedA() = 0;
    virtual void EvDownloadRequestedA(const CString& rstrCommandKey, const SDownloadRequest& rstRequest) = 0;
    virtual STransferStatus GetTransferStatusS(const CString& rstrCommandKey) = 0;

protected:
    ~ICwmpClientMgr() = default;
};

// Carries one client's calls onto its owner's thread. Once detached it drops them, and answers with an internal error.
class CCwmpClientMgrSerializer final : public ICwmpClientMgr
{
public:
    CCwmpClientMgrSerializer(ICwmpClientMgr* pListener, const CEventDriven& rOnThread)
        : m_spLink(std::make_shared<CVornListenerLink<ICwmpClientMgr>>(pListener, rOnThread))
    {
    }
    void Detach() { m_spLink->Detach(); }

    void EvClientStartedA(JxResult res) override { Tell(&ICwmpClientMgr::EvClientStartedA, res); }
    void EvClientStoppedA() override { Tell(&ICwmpClientMgr::EvClientStoppedA); }
    void EvClientDeadA() override { Tell(&ICwmpClientMgr::EvClientDeadA); }
    void EvClientErrorA() override { Tell(&ICwmpClientMgr::EvClientErrorA); }
    void EvAcsSessionStatusA(bool bFailed, const CString& rstrUrl) override
    {
        Tell(&ICwmpClientMgr::EvAcsSessionStatusA, bFailed, rstrUrl);
    }
    ECommandResult GetParameterValueS(const CString& rstrName, SParameterValue& rstValue) override
    {
        return Ask(ICwmpClientCtrl::eINTERNAL_ERROR, &ICwmpClientMgr::GetParameterValueS, rstrName, rstValue);
    }
    ECommandResult SetParameterValueS(const CString& rstrName, const SParameterValue& rstValue) override
    {
        return Ask(ICwmpClientCtrl::eINTERNAL_ERROR, &ICwmpClientMgr::SetParameterValueS, rstrName, rstValue);
    }
    ECommandResult SetParameterAttributesS(const CString& rstrName, uint8_t uNotification) override
    {
        return Ask(ICwmpClientCtrl::eINTERNAL_ERROR, &ICwmpClientMgr::SetParameterAttributesS, rstrName, uNotification);
    }
    CString GetConnectionRequestAddressS() override
    {
        return Ask(CString(), &ICwmpClientMgr::GetConnectionRequestAddressS);
    }
    void EvRebootRequestedA() override { Tell(&ICwmpClientMgr::EvRebootRequestedA); }
    void EvDownloadRequestedA(const CString& rstrCommandKey, const SDownloadRequest& rstRequest) override
    {
        Tell(&ICwmpClientMgr::EvDownloadRequestedA, rstrCommandKey, rstRequest);
    }
    STransferStatus GetTransferStatusS(const CString& rstrCommandKey) override
    {
        return Ask(STransferStatus(), &ICwmpClientMgr::GetTransferStatusS, rstrCommandKey);
    }

private:
    template <typename TOperation, typename... TArguments>
    void Tell(TOperation pfnOperation, TArguments... arguments)
    {
        m_spLink->Post([=](ICwmpClientMgr& rMgr) { (rMgr.*pfnOperation)(arguments...); });
    }
    template <typename TAnswer, typename TOperation, typename... TArguments>
    TAnswer Ask(TAnswer answer, TOperation pfnOperation, TArguments&... rArguments)
    {
        m_spLink->Wait([&](ICwmpClientMgr& rMgr) { answer = (rMgr.*pfnOperation)(rArguments...); });
        return answer;
    }

    const std::shared_ptr<CVornListenerLink<ICwmpClientMgr>> m_spLink;
};

} // namespace JxTech
