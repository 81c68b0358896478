#pragma once

#include "Cap/CBlob.h"
#include "Csb/CVornRegistry.h"
#include "Kernel/CSemaphore.h"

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
    struct SLogin
    {
        bool m_bAccepted = false;
        uint32_t m_uSessionId = 0; // For the accounting of a user whom a server has accepted.
    };

    virtual void GetSnmpV3UserKeysS(ESnmpV3Protocol eProtocol, const CString& rstrUser, const CBlob& rblobEngineId,
                                    const CBlob& rblobMessage, const CBlob& rblobDigest, CBlob& rblobKey) = 0;

    // The decision stands in the login when the service lets go of it, which silent servers delay by half a minute.
    virtual void AuthenticateA(const CString& rstrUser, const CString& rstrPassword, const CString& rstrService,
                               const std::shared_ptr<SLogin>& rspLogin) = 0;

    // Only the caller waits: the service goes on meanwhile. Not for the service's own thread.
    bool AuthenticateS(const CString& rstrUser, const CString& rstrPassword, const CString& rstrService,
                       uint32_t& ruSessionId)
    {
        SLogin stLogin;
        const CBinarySemaphore semDecided(0);
        AuthenticateA(rstrUser, rstrPassword, rstrService, {&stLogin, [&](SLogin*) { semDecided.Signal(); }});
        semDecided.Wait();
        ruSessionId = stLogin.m_uSessionId;
        return stLogin.m_bAccepted;
    }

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
    void AuthenticateA(const CString& rstrUser, const CString& rstrPassword, const CString& rstrService,
                       const std::shared_ptr<SLogin>& rspLogin) override
    {
        CallA(&IAaaCtrl::AuthenticateA, rstrUser, rstrPassword, rstrService, rspLogin);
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
