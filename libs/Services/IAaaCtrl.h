#pragma once

#include "Cap/CBlob.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The unit's users: who may log in, and the records of their sessions. QueryCtrl<IAaaCtrl>("Aaa").
class IAaaCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IAaaCtrl";

    enum ESnmpV3Protocol : uint32_t
    {
        eSNMP_NO_AUTHENTICATION,
        eSNMP_HMAC_MD5,
        eSNMP_HMAC_SHA
    };
    enum EAcctStopCause : uint32_t
    {
        eUSER_REQUEST,
        eLOST_SERVICE,
        eIDLE_TIMEOUT,
        eADMIN_REBOOT
    };

    virtual void GetSnmpV3UserKeysS(ESnmpV3Protocol eProtocol, const CString& rstrUser, const CBlob& rblobEngineId,
                                    const CBlob& rblobMessage, const CBlob& rblobDigest, CBlob& rblobKey) = 0;
    virtual bool AuthenticateS(const CString& rstrUser, const CString& rstrPassword, const CString& rstrService,
                               uint32_t& ruSessionId) = 0;

    // He runs the scripts that nobody has started by hand.
    virtual void GetBatchUserS(CString& rstrUser) = 0;
    virtual JxResult GetBatchUserPasswordS(CString& rstrPassword) = 0;
    virtual JxResult SetBatchUserPasswordS(const CString& rstrPassword) = 0;

    virtual void AddAuthenticationServiceS(const CString& rstrService) = 0;
    virtual void AddAccountingServiceS(const CString& rstrService) = 0;
    virtual void GetNewAccountingSessionIdS(uint32_t& ruSessionId) = 0;
    virtual void StartAccountingA(const CString& rstrUser, const CString& rstrService, uint32_t uSessionId) = 0;
    virtual void StopAccountingA(const CString& rstrUser, const CString& rstrService, EAcctStopCause eCause,
                                 uint32_t uSessionId) = 0;

    virtual JxResult SetUserPasswordS(const CString& rstrUser, const CString& rstrPassword) = 0; // Makes a missing one.
    virtual JxResult DeleteUserS(const CString& rstrUser) = 0;
    virtual bool IsUserExistingS(const CString& rstrUser) = 0;
};

class CAaaCtrlSerializer final : public CVornCtrlSerializer<IAaaCtrl>
{
public:
    void GetSnmpV3UserKeysS(ESnmpV3Protocol eProtocol, const CString& rstrUser, const CBlob& rblobEngineId,
                            const CBlob& rblobMessage, const CBlob& rblobDigest, CBlob& rblobKey) override
    {
        CallS(&IAaaCtrl::GetSnmpV3UserKeysS, eProtocol, rstrUser, rblobEngineId, rblobMessage, rblobDigest, rblobKey);
    }
    bool AuthenticateS(const CString& rstrUser, const CString& rstrPassword, const CString& rstrService,
                       uint32_t& ruSessionId) override
    {
        return CallS(&IAaaCtrl::AuthenticateS, rstrUser, rstrPassword, rstrService, ruSessionId);
    }
    void GetBatchUserS(CString& rstrUser) override { CallS(&IAaaCtrl::GetBatchUserS, rstrUser); }
    JxResult GetBatchUserPasswordS(CString& rstrPassword) override
    {
        return CallS(&IAaaCtrl::GetBatchUserPasswordS, rstrPassword);
    }
    JxResult SetBatchUserPasswordS(const CString& rstrPassword) override
    {
        return CallS(&IAaaCtrl::SetBatchUserPasswordS, rstrPassword);
    }
    void AddAuthenticationServiceS(const CString& rstrService) override
    {
        CallS(&IAaaCtrl::AddAuthenticationServiceS, rstrService);
    }
    void AddAccountingServiceS(const CString& rstrService) override
    {
        CallS(&IAaaCtrl::AddAccountingServiceS, rstrService);
    }
    void GetNewAccountingSessionIdS(uint32_t& ruSessionId) override
    {
        CallS(&IAaaCtrl::GetNewAccountingSessionIdS, ruSessionId);
    }
    void StartAccountingA(const CString& rstrUser, const CString& rstrService, uint32_t uSessionId) override
    {
        CallA(&IAaaCtrl::StartAccountingA, rstrUser, rstrService, uSessionId);
    }
    void StopAccountingA(const CString& rstrUser, const CString& rstrService, EAcctStopCause eCause,
                         uint32_t uSessionId) override
    {
        CallA(&IAaaCtrl::StopAccountingA, rstrUser, rstrService, eCause, uSessionId);
    }
    JxResult SetUserPasswordS(const CString& rstrUser, const CString& rstrPassword) override
    {
        return CallS(&IAaaCtrl::SetUserPasswordS, rstrUser, rstrPassword);
    }
    JxResult DeleteUserS(const CString& rstrUser) override { return CallS(&IAaaCtrl::DeleteUserS, rstrUser); }
    bool IsUserExistingS(const CString& rstrUser) override { return CallS(&IAaaCtrl::IsUserExistingS, rstrUser); }
};

} // namespace JxTech
