#pragma once

#include "Radius/CFreeRadiusClient.h"
#include "Services/CVornService.h"
#include "Services/IAaaCtrl.h"

#include <optional>

namespace JxTech
{

class CAaaProvisionSupplier;

// "Aaa": decides who may log in, by its own users or by RADIUS servers, and has sessions accounted for.
class CAaaService final : public CVornService, private IAaaCtrl
{
public:
    static constexpr char szTEXT_KEY[] = "Aaa";
    static constexpr uint16_t uNUM_KEY = 1000;

    CAaaService();

private:
    // One request on its way through the servers of a service, until one of them accepts it.
    struct SInquiry
    {
        CString m_strService;
        CRadiusReqInfo m_request;
        std::function<void(bool bAccepted, bool bAnswered)> m_onEnd;
        uint32_t m_uNextPriority = 1;
        bool m_bAnswered = false;
    };

    ~CAaaService() override;

    void OnServiceStarting() override;
    bool StartServiceS() override;
    bool StopServiceS() override;
    void OnServiceStopped() override;

    void GetSnmpV3UserKeysS(ESnmpV3Protocol eProtocol, const CString& rstrUser, const CBlob& rblobEngineId,
                            const CBlob& rblobMessage, const CBlob& rblobDigest, CBlob& rblobKey) override;
    void AuthenticateA(const CString& rstrUser, const CString& rstrPassword, const CString& rstrService,
                       const std::shared_ptr<SLogin>& rspLogin) override;
    void GetBatchUserS(CString& rstrUser) override;
    JxResult GetBatchUserPasswordS(CString& rstrPassword) override;
    JxResult SetBatchUserPasswordS(const CString& rstrPassword) override;
    void AddAuthenticationServiceS(const CString& rstrService) override;
    void AddAccountingServiceS(const CString& rstrService) override;
    void GetNewAccountingSessionIdS(uint32_t& ruSessionId) override;
    void StartAccountingA(const CString& rstrUser, const CString& rstrService, uint32_t uSessionId) override;
    void StopAccountingA(const CString& rstrUser, const CString& rstrService, EAcctStopCause eCause,
                         uint32_t uSessionId) override;
    JxResult SetUserPasswordS(const CString& rstrUser, const CString& rstrPassword) override;
    JxResult DeleteUserS(const CString& rstrUser) override;
    bool IsUserExistingS(const CString& rstrUser) override;

    bool AuthenticateLocally(const CString& rstrUser, const CString& rstrPassword);
    bool Conclude(const CString& rstrUser, bool bAccepted) const; // Tells of it, and answers bAccepted.
    void Account(const CString& rstrUser, const CString& rstrService, uint32_t uSessionId,
                 std::optional<EAcctStopCause> eStopCause);
    void AskNextServer(SInquiry stInquiry);
    void OnResponse(SInquiry stInquiry, const CString& rstrServer, const CRadiusRespInfo& rResponse);

    std::unique_ptr<CAaaProvisionSupplier> m_pSupplier;
    std::optional<CFreeRadiusClient> m_radiusClient;
    CVornPublishedCtrl<CAaaCtrlSerializer> m_aaaCtrl;
    uint32_t m_uAcctSessionId = 1; // The next one.
};

} // namespace JxTech
