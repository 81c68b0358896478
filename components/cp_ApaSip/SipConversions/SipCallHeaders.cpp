#include "Interfaces/IMwiCtrl.h"
#include "SipBase/CSipCx.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipParser/CAbsoluteUri.h"
#include "SipParser/CMessageSummary.h"
#include "SipParser/CTelUri.h"

#include <climits>
#include <string>

namespace JxTech
{

namespace
{

// By CCallProperties::EReason.
constexpr const char* g_apszDIVERSION_REASONS[] = {"unknown", "unconditional", "user-busy", "no-answer"};

void AddAddress(CHeaderList& rHeaders, ESipHeaderType eType, const IUri& rUri)
{
    auto pHeader = std::make_unique<CSipHeader>(eType);
    pHeader->GetNameAddr() = rUri;
    rHeaders.Insert(std::move(pHeader));
}

void AddPrivacy(CHeaderList& rHeaders, const char* pszValue)
{
    rHeaders.Insert(std::make_unique<CSipHeader>("Privacy", CRawHeader(pszValue)));
}

void AddIdentities(CHeaderList& rHeaders, ESipHeaderType eType, const CSipUri& rIdentity, const CString& rstrNumber,
                   bool bGlobal)
{
    AddAddress(rHeaders, eType, rIdentity);
    if (!rstrNumber.IsEmpty())
    {
        CTelUri tel;
        tel.SetNumber(rstrNumber);
        if (bGlobal)
        {
            tel.SetGlobalNumber(rstrNumber);
        }
        AddAddress(rHeaders, eType, tel);
    }
}

void AddDiversion(CHeaderList& rHeaders, const CFqdn& rProxy, const CString& rstrNumber, int nReason, int nCounter)
{
    auto pDiversion = std::make_unique<CSipHeader>(eHDR_DIVERSION);
    pDiversion->GetNameAddr().SetSipUri(rProxy.GetHost(), rProxy.GetPort(), rstrNumber);
    pDiversion->SetParam("reason", CSipEngineHelper::ConvertDiversionReason(nReason));
    pDiversion->SetParam("counter", CString(std::to_string(nCounter)));
    rHeaders.Insert(std::move(pDiversion));
}

void DescribeDiversion(const CSipHeader& rDiversion, unsigned uNumberType, unsigned uReasonType,
                       CCallProperties& rProperties)
{
    std::string_view user;
    if (const CSipUri* const pUri = rDiversion.GetNameAddr().GetSipUri())
    {
        user = pUri->GetUser().View();
    }
    else if (const auto* const pTel = dynamic_cast<const CTelUri*>(rDiversion.GetNameAddr().GetUri()))
    {
        user = pTel->GetNumber().View();
    }
    CString strNumber;
    if (!ConvertToE164(user, true, &strNumber))
    {
        strNumber.EraseAll(); // "1001x" is not 1001.
    }
    rProperties.SetPropertyStr(uNumberType, strNumber);

    const CToken* const ptokReason = rDiversion.GetParam("reason");
    const auto it = std::ranges::find_if(g_apszDIVERSION_REASONS, [=](const char* pszReason) {
        return ptokReason != nullptr && IsEqualNoCase(Trim(*ptokReason, "\""), pszReason);
    });
    const bool bKnown = it != std::end(g_apszDIVERSION_REASONS);
    rProperties.SetPropertyInt(uReasonType, bKnown ? static_cast<int>(it - g_apszDIVERSION_REASONS) : 0);
}

bool IsMessageSummary(std::string_view name)
{
    return IsEqualNoCase(name, "simple-message-summary") || IsEqualNoCase(name, "message-summary");
}

// Null when the summary could be read, else what is wrong.
const char* ReadMessageSummary(const CSipPacket& rNotify, CMessageSummary& rSummary)
{
    const CSipHeader* const pType = rNotify.GetHeaderList().Get(eHDR_CONTENT_TYPE);
    if (pType == nullptr || !IsEqualNoCase(pType->GetValue(), "application") ||
        !IsMessageSummary(pType->GetSecondValue()))
    {
        return "does not contain a valid Content Type header";
    }
    if (rNotify.GetBody() == nullptr || rNotify.GetBody()->IsEmpty())
    {
        return "does not contain a message-summary";
    }
    const std::string text(rNotify.GetBody()->View()); // The parser wants a NUL at the end.
    const char* pc = text.c_str();
    return JxFailed(rSummary.Parse(pc)) ? "contains a invalid message-summary" : nullptr;
}

} // namespace

void CSipEngineHelper::BuildPrivacyHeaders(const CCallProperties& rSource, const CCallProperties& rDestination,
                                           const CSipUri& rFrom, const CStorage& rStorage, CHeaderList& rHeaders)
{
    CSipUri identity = rFrom;
    if (const CString strHost = rDestination.GetStr(uCP_SIP_ID_HOST); !strHost.IsEmpty())
    {
        identity.GetHostPort().SetHost(strHost);
    }
    if (const CString strUser = rDestination.GetStr(uCP_SIP_ID_USER); !strUser.IsEmpty())
    {
        identity.GetUser() = strUser;
    }
    const CString strNumber = rDestination.GetStr(uCP_SIP_ID_TEL);
    const bool bGlobal =
        rStorage.IsMapPlusToTonInternationalEnable() && rSource.GetInt(uCP_TON) == CCallProperties::eTON_INTERNATIONAL;

    switch (rDestination.GetInt(uCP_SIP_PRIVACY))
    {
    case CCallProperties::ePRIVACY_NONE:
        AddPrivacy(rHeaders, "none");
        AddIdentities(rHeaders, eHDR_P_ASSERTED_IDENTITY, identity, strNumber, bGlobal);
        break;

    case CCallProperties::ePRIVACY_ID:
        if (rSource.GetInt(uCP_PI) == CCallProperties::ePI_RESTRICTED)
        {
            AddPrivacy(rHeaders, "id");
        }
        AddIdentities(rHeaders, eHDR_P_PREFERRED_IDENTITY, identity, strNumber, bGlobal);
        break;

    case CCallProperties::ePRIVACY_RPID:
    {
        CString strName = rDestination.GetStr(uCP_SIP_ID_NAME);
        EscapeDisplayString(strName);
        const CString strValue = strName + ToSipText(CNameAddr(identity)) + ";party=calling";
        rHeaders.Insert(std::make_unique<CSipHeader>("Remote-Party-ID", CRawHeader(strValue)));
        break;
    }
    }
}

std::unique_ptr<CSipHeader> CSipEngineHelper::MakeAlertInfo(std::string_view scheme, const CString& rstrRest)
{
    CAbsoluteUri uri(scheme);
    const char* pc = rstrRest.CStr();
    if (rstrRest.IsEmpty() || JxFailed(uri.Parse(IUri::eALLOW_SPECIAL_CHARACTERS, pc)))
    {
        return nullptr;
    }
    auto pAlertInfo = std::make_unique<CSipHeader>(eHDR_ALERT_INFO);
    pAlertInfo->GetNameAddr() = uri;
    return pAlertInfo;
}

void CSipEngineHelper::AlertInfoFromProperties(const CCallProperties& rSource, CHeaderList& rHeaders)
{
    if (std::unique_ptr<CSipHeader> pAlertInfo = MakeAlertInfo("http", rSource.GetStr(uCP_DR)))
    {
        rHeaders.Insert(std::move(pAlertInfo));
    }
}

void CSipEngineHelper::AlertInfoToProperties(const CSipPacketParser& rInvite, CCallProperties& rProperties)
{
    const CSipHeader* const pAlertInfo = rInvite.GetHeaderList().Get(eHDR_ALERT_INFO);
    const IUri* const pUri = pAlertInfo == nullptr ? nullptr : pAlertInfo->GetNameAddr().GetUri();
    if (pUri != nullptr && pUri->GetUriType() == IUri::eABSOLUTE)
    {
        rProperties.SetPropertyStr(uCP_DR, ToSipText(*pUri));
    }
}

void CSipEngineHelper::BuildDiversionHeaders(const CCallProperties& rSource, const CStorage& rStorage,
                                             CHeaderList& rHeaders)
{
    const CString strLast = rSource.GetStr(uCP_LAST_DIV_E164);
    if (!rStorage.IsRfc5806Supported() || strLast.IsEmpty())
    {
        return;
    }

    // The last diversion stands for all but the first.
    const CString strFirst = rSource.GetStr(uCP_ORIG_DIV_E164);
    const int nFirst = strFirst.IsEmpty() ? 0 : 1;
    const int nCount = std::max(rSource.GetInt(uCP_DIV_COUNTER), nFirst + 1);
    const CFqdn& rProxy = rStorage.GetHomeDomainProxyHost();
    AddDiversion(rHeaders, rProxy, strLast, rSource.GetInt(uCP_LAST_DIV_REASON), nCount - nFirst);
    if (nFirst != 0)
    {
        AddDiversion(rHeaders, rProxy, strFirst, rSource.GetInt(uCP_ORIG_DIV_REASON), nFirst);
    }
}

void CSipEngineHelper::ExtractDivesionProperties(const CSipPacketParser& rPacket, CCallProperties& rProperties)
{
    const CSipHeader* const pLast = rPacket.GetHeaderList().Get(eHDR_DIVERSION);
    if (pLast == nullptr)
    {
        return;
    }

    const CSipHeader* pFirst = nullptr;
    uint64_t uCount = 0;
    for (const CSipHeader* p = pLast; p != nullptr; p = p->InternalGetNextHeader())
    {
        uint32_t uCounter = 0;
        if (const CToken* const ptokCounter = p->GetParam("counter"))
        {
            ptokCounter->GetUint32(uCounter);
        }
        uCount += std::max(uCounter, 1u);
        pFirst = p;
    }

    DescribeDiversion(*pLast, uCP_LAST_DIV_E164, uCP_LAST_DIV_REASON, rProperties);
    if (pFirst != pLast)
    {
        DescribeDiversion(*pFirst, uCP_ORIG_DIV_E164, uCP_ORIG_DIV_REASON, rProperties);
    }
    rProperties.SetPropertyInt(uCP_DIV_COUNTER, static_cast<int>(std::min<uint64_t>(uCount, INT_MAX)));
}

const char* CSipEngineHelper::ConvertDiversionReason(int nReason)
{
    return g_apszDIVERSION_REASONS[nReason > 0 && nReason < std::ssize(g_apszDIVERSION_REASONS) ? nReason : 0];
}

std::optional<CSipEngineHelper::SMwiVerdict> CSipEngineHelper::InterpretMwiNotify(
    const CSipPacket& rNotify, const CStorage& rStorage, const std::optional<CString>& rUserName)
{
    const CSipHeader* const pEvent = rNotify.GetHeaderList().Get(eHDR_EVENT);
    if (pEvent == nullptr || !IsMessageSummary(pEvent->GetValue()))
    {
        return std::nullopt;
    }

    CMessageSummary summary;
    if (const char* const pszFault = ReadMessageSummary(rNotify, summary))
    {
        SipGatewayTrace(rStorage, eTRACE_DEBUG, "NOTIFY received %s. Reject it.", pszFault);
        return SMwiVerdict{400, "Missing or invalid message-summary"};
    }

    CCallProperties called;
    ConvertUriToCallProperties(rNotify.GetRequestLine()->InternalGetSipUri(), {}, rStorage, called);
    const CString strUser = rUserName.value_or(called.GetStr(uCP_USER));
    const bool bWaiting = summary.AreMessagesWaiting();
    SipGatewayTrace(rStorage, eTRACE_DEBUG, "NOTIFY received with a username %s with %s.", strUser.CStr(),
                    bWaiting ? "message awaiting" : "no message awaiting");

    if (!strUser.IsEmpty() && rStorage.GetMwiCtrl() != nullptr &&
        rStorage.GetMwiCtrl()->UpdateMwiState(strUser,
                                              bWaiting ? IMwiCtrl::eMESSAGES_WAITING : IMwiCtrl::eNO_MESSAGE_WAITING))
    {
        return SMwiVerdict{200, "OK"};
    }
    SipGatewayTrace(rStorage, eTRACE_DEBUG,
                    "NOTIFY received with a username %s cannot be matched with a known SIP endpoint. Reject it.",
                    strUser.CStr());
    return SMwiVerdict{481, "Subscription does not exist"};
}

} // namespace JxTech
