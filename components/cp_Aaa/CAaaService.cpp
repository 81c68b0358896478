#include "cp_Aaa/CAaaService.h"

#include "Config/ReplaceFile.h"
#include "Config/Validators.h"
#include "NlmCore/INlmCoreCtrl.h"
#include "cp_Aaa/CAaaProvisionSupplier.h"
#include "cp_Aaa/SnmpV3Keys.h"

#include <openssl/crypto.h>

namespace JxTech
{

namespace
{

using CPacket = CRadiusPacketInfo;

constexpr SVornMsgInfo ms_stAUTHENTICATION_FAILED{"AuthenticationFailed", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stAUTHENTICATION_SUCCESSFUL{"AuthenticationSuccessful", 30, eSEV_INFO};
constexpr SVornMsgInfo ms_stSERVER_UNREACHABLE{"RadiusServerUnreachable", 40, eSEV_ERROR};
constexpr SVornMsgInfo ms_stBAD_RESPONSE{"RadiusServerBadResponse", 50, eSEV_WARNING};
constexpr SVornMsgInfo ms_stFALLBACK{"RadiusAuthenticationFallback", 60, eSEV_WARNING};
constexpr SVornMsgInfo ms_stACCOUNTING_START_FAILED{"RadiusAccountingStartupFailed", 70, eSEV_ERROR};
constexpr SVornMsgInfo ms_stACCOUNTING_STOP_FAILED{"RadiusAccountingTerminationFailed", 80, eSEV_ERROR};

// Values of RFC 2865 and RFC 2866.
constexpr char szSERVICE_LOGIN[] = "1";
constexpr char szSERVICE_ADMINISTRATIVE[] = "6";
constexpr char szSTATUS_START[] = "1";
constexpr char szSTATUS_STOP[] = "2";
constexpr char szAUTHENTIC_RADIUS[] = "1";
constexpr char szAUTHENTIC_LOCAL[] = "2";
constexpr const char* apszTERMINATE_CAUSES[] = {"1", "3", "4", "7"}; // By EAcctStopCause.

CString GetSessionFilePath()
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                                 CAaaService::szTEXT_KEY, "acctsessionid.txt");
}

// What a user gets in place of the empty password: nobody knows it, and every policy accepts it. Empty without one.
CString ReadSubstitutePassword()
{
    constexpr size_t uMAX_FILE_SIZE = 256;
    std::string strText;
    ReadWholeFile(VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_PROFILE, "",
                                        "SubstitutePassword"),
                  strText, uMAX_FILE_SIZE);
    return CString(Trim(strText, "\r\n"));
}

uint32_t GetSessionIdAfter(uint32_t uSessionId)
{
    return uSessionId == UINT32_MAX ? 1 : uSessionId + 1;
}

} // namespace

CAaaService::CAaaService() = default;

CAaaService::~CAaaService() = default;

void CAaaService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CAaaProvisionSupplier>();
    m_pSupplier->Initialize(this);
}

bool CAaaService::StartServiceS()
{
    std::string strText;
    const bool bSaved = ReadWholeFile(GetSessionFilePath(), strText) && !strText.empty();
    m_uAcctSessionId = bSaved ? static_cast<uint32_t>(std::strtoul(strText.c_str(), nullptr, 10)) : 1;
    m_radiusClient.emplace(*this);
    m_aaaCtrl.Publish(szTEXT_KEY, this, this);
    return true;
}

bool CAaaService::StopServiceS()
{
    m_aaaCtrl.Withdraw();
    m_radiusClient.reset();
    VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, szTEXT_KEY);
    JX_ASSERT(JxSucceeded(ReplaceFile(GetSessionFilePath(), std::to_string(m_uAcctSessionId))));
    return true;
}

void CAaaService::OnServiceStopped()
{
    m_pSupplier.reset();
}

void CAaaService::GetSnmpV3UserKeysS(ESnmpV3Protocol eProtocol, const CString& rstrUser, const CBlob& rblobEngineId,
                                     const CBlob& rblobMessage, const CBlob& rblobDigest, CBlob& rblobKey)
{
    rblobKey.EraseAll();
    const std::optional<CString> strPassword = m_pSupplier->GetPassword(rstrUser);
    if (!strPassword)
    {
        Conclude(rstrUser, false);
    }
    else if (eProtocol == eSNMP_NO_AUTHENTICATION)
    {
        rblobKey.Append(rstrUser.View());
    }
    else if (JX_ASSERT(eProtocol <= eSNMP_HMAC_SHA) && !strPassword->IsEmpty())
    {
        rblobKey = GenerateSnmpV3Key(eProtocol, *strPassword, rblobEngineId);
        if (!IsSnmpV3DigestValid(eProtocol, rblobKey, rblobMessage, rblobDigest))
        {
            rblobKey = CBlob();
            Conclude(rstrUser, false);
        }
    }
}

void CAaaService::AuthenticateA(const CString& rstrUser, const CString& rstrPassword, const CString& rstrService,
                                const std::shared_ptr<SLogin>& rspLogin)
{
    if (!m_pSupplier->UsesRadius(rstrService, CRadiusReqInfo::eAUTHENTICATION))
    {
        rspLogin->m_bAccepted = Conclude(rstrUser, AuthenticateLocally(rstrUser, rstrPassword));
        return;
    }

    // The server gets the session's number with the login. It is drawn now, for other logins may come meanwhile.
    const bool bAccounting = m_pSupplier->UsesRadius(rstrService, CRadiusReqInfo::eACCOUNTING);
    uint32_t uSessionId = 0;
    if (bAccounting)
    {
        GetNewAccountingSessionIdS(uSessionId);
    }
    CRadiusReqInfo request;
    request.m_vecAttributes = {{CPacket::eUSER_NAME, rstrUser}, {CPacket::eUSER_PASSWORD, rstrPassword}};
    if (uSessionId != 0)
    {
        request.m_vecAttributes.emplace_back(CPacket::eACCT_SESSION_ID, std::to_string(uSessionId).c_str());
    }

    const auto onEnd = [=, this, strUser = rstrUser, strPassword = rstrPassword, spLogin = rspLogin](bool bAccepted,
                                                                                                     bool bAnswered) {
        if (bAccounting && bAccepted)
        {
            spLogin->m_uSessionId = uSessionId;
            m_pSupplier->GrantRadiusRights(strUser);
        }
        else if (bAccounting && m_uAcctSessionId == GetSessionIdAfter(uSessionId))
        {
            m_uAcctSessionId = uSessionId;
        }
        if (!bAnswered)
        {
            Notify(ms_stFALLBACK, {strUser});
        }
        spLogin->m_bAccepted = Conclude(strUser, bAnswered ? bAccepted : AuthenticateLocally(strUser, strPassword));
    };
    AskNextServer({rstrService, request, onEnd});
}

bool CAaaService::AuthenticateLocally(const CString& rstrUser, const CString& rstrPassword)
{
    const std::optional<CString> strKnown = m_pSupplier->GetPassword(rstrUser);
    if (!strKnown || strKnown->GetSize() != rstrPassword.GetSize() ||
        CRYPTO_memcmp(strKnown->CStr(), rstrPassword.CStr(), rstrPassword.GetSize()) != 0)
    {
        return false;
    }
    m_pSupplier->GrantLocalRights(rstrUser); // A server may have given others to somebody of his name.
    return true;
}

bool CAaaService::Conclude(const CString& rstrUser, bool bAccepted) const
{
    Notify(bAccepted ? ms_stAUTHENTICATION_SUCCESSFUL : ms_stAUTHENTICATION_FAILED, {rstrUser});
    if (const auto spNlm = QueryCtrl<INlmCoreCtrl>("Nlm"); spNlm != nullptr && !bAccepted)
    {
        spNlm->SendNotification({SNlmSnmpMsg::eAUTHENTICATION_FAILURE, {}});
    }
    return bAccepted;
}

void CAaaService::GetNewAccountingSessionIdS(uint32_t& ruSessionId)
{
    ruSessionId = m_uAcctSessionId;
    m_uAcctSessionId = GetSessionIdAfter(ruSessionId);
}

void CAaaService::StartAccountingA(const CString& rstrUser, const CString& rstrService, uint32_t uSessionId)
{
    Account(rstrUser, rstrService, uSessionId, std::nullopt);
}

void CAaaService::StopAccountingA(const CString& rstrUser, const CString& rstrService, EAcctStopCause eCause,
                                  uint32_t uSessionId)
{
    Account(rstrUser, rstrService, uSessionId, eCause);
}

void CAaaService::Account(const CString& rstrUser, const CString& rstrService, uint32_t uSessionId,
                          std::optional<EAcctStopCause> eStopCause)
{
    if (!m_pSupplier->UsesRadius(rstrService, CRadiusReqInfo::eACCOUNTING))
    {
        return;
    }
    CRadiusReqInfo request;
    request.m_eType = CRadiusReqInfo::eACCOUNTING;
    auto& rvecAttributes = request.m_vecAttributes;
    rvecAttributes = {{CPacket::eUSER_NAME, rstrUser},
                      {CPacket::eACCT_STATUS_TYPE, eStopCause ? szSTATUS_STOP : szSTATUS_START}};
    if (eStopCause)
    {
        rvecAttributes.emplace_back(
            CPacket::eACCT_TERMINATE_CAUSE,
            JX_ASSERT(*eStopCause < std::size(apszTERMINATE_CAUSES)) ? apszTERMINATE_CAUSES[*eStopCause] : "");
    }
    rvecAttributes.emplace_back(CPacket::eACCT_SESSION_ID, std::to_string(uSessionId).c_str());
    rvecAttributes.emplace_back(CPacket::eSERVICE_TYPE, szSERVICE_ADMINISTRATIVE);
    rvecAttributes.emplace_back(
        CPacket::eACCT_AUTHENTIC,
        m_pSupplier->UsesRadius(rstrService, CRadiusReqInfo::eAUTHENTICATION) ? szAUTHENTIC_RADIUS : szAUTHENTIC_LOCAL);

    AskNextServer({rstrService, request, [this, eStopCause](bool bAccepted, bool) {
                       if (!bAccepted)
                       {
                           Notify(eStopCause ? ms_stACCOUNTING_STOP_FAILED : ms_stACCOUNTING_START_FAILED);
                       }
                   }});
}

void CAaaService::AskNextServer(SInquiry stInquiry)
{
    CRadiusReqInfo& rRequest = stInquiry.m_request;
    while (stInquiry.m_uNextPriority <= CAaaProvisionSupplier::ms_uLOWEST_SERVER_PRIORITY)
    {
        const auto stServer =
            m_pSupplier->GetRadiusServer(stInquiry.m_strService, stInquiry.m_uNextPriority++, rRequest.m_eType);
        if (stServer.m_strSecret.IsEmpty() || !ExtractIpHostNamePort(stServer.m_strServer, rRequest.m_server, true) ||
            rRequest.m_server.IsEmpty())
        {
            continue;
        }
        rRequest.m_strSecret = stServer.m_strSecret;
        rRequest.m_uTimeoutS = m_pSupplier->GetRadiusTimeoutS();
        rRequest.m_uPrivateEnterpriseNumber = GetPrivateEnterpriseNumber();
        rRequest.m_strDictionaryPath =
            VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_COMPONENTS,
                                  GetComponentTextKey(), "dictionary");
        m_radiusClient->SendRequestA(
            rRequest, [this, stInquiry, strServer = stServer.m_strServer](const CRadiusRespInfo& rResponse) {
                OnResponse(stInquiry, strServer, rResponse);
            });
        return;
    }
    stInquiry.m_onEnd(false, stInquiry.m_bAnswered);
}

// After a rejection the next server is asked too: it may know other users.
void CAaaService::OnResponse(SInquiry stInquiry, const CString& rstrServer, const CRadiusRespInfo& rResponse)
{
    const CString* const pstrServiceType = rResponse.Find(CPacket::eSERVICE_TYPE);
    if (rResponse.m_eStatus == CRadiusRespInfo::eACCEPTED &&
        (pstrServiceType == nullptr || *pstrServiceType == szSERVICE_LOGIN ||
         *pstrServiceType == szSERVICE_ADMINISTRATIVE))
    {
        stInquiry.m_onEnd(true, true);
        return;
    }
    const bool bSilent =
        rResponse.m_eStatus == CRadiusRespInfo::eTIMEOUT || rResponse.m_eStatus == CRadiusRespInfo::eERROR;
    if (bSilent || rResponse.m_eStatus == CRadiusRespInfo::eBAD_RESPONSE)
    {
        Notify(bSilent ? ms_stSERVER_UNREACHABLE : ms_stBAD_RESPONSE, {rstrServer});
    }
    stInquiry.m_bAnswered |= !bSilent;
    AskNextServer(std::move(stInquiry));
}

void CAaaService::AddAuthenticationServiceS(const CString& rstrService)
{
    m_pSupplier->AddService(rstrService, CRadiusReqInfo::eAUTHENTICATION);
}

void CAaaService::AddAccountingServiceS(const CString& rstrService)
{
    m_pSupplier->AddService(rstrService, CRadiusReqInfo::eACCOUNTING);
}

void CAaaService::GetBatchUserS(CString& rstrUser)
{
    rstrUser = m_pSupplier->GetBatchUser();
}

JxResult CAaaService::GetBatchUserPasswordS(CString& rstrPassword)
{
    const std::optional<CString> strPassword = m_pSupplier->GetPassword(m_pSupplier->GetBatchUser());
    rstrPassword = strPassword.value_or(rstrPassword);
    return strPassword ? resS_OK : resFE_FAIL;
}

JxResult CAaaService::SetBatchUserPasswordS(const CString& rstrPassword)
{
    return m_pSupplier->SetUserPassword(m_pSupplier->GetBatchUser(), rstrPassword);
}

JxResult CAaaService::SetUserPasswordS(const CString& rstrUser, const CString& rstrPassword)
{
    const CString strPassword = rstrPassword.IsEmpty() ? ReadSubstitutePassword() : rstrPassword;
    return strPassword.IsEmpty() ? resFE_FAIL : m_pSupplier->SetUserPassword(rstrUser, strPassword);
}

JxResult CAaaService::DeleteUserS(const CString& rstrUser)
{
    return m_pSupplier->DeleteUser(rstrUser);
}

bool CAaaService::IsUserExistingS(const CString& rstrUser)
{
    return m_pSupplier->GetPassword(rstrUser).has_value();
}

} // namespace JxTech
