/*
 * Reads the addresses and headers of an INVITE into call properties and writes properties back
 * into addresses. ConvertSourceAndDestinationToCallProperties drives the inbound way: the
 * Request-URI fills the destination, From and other headers fill the source, and the Describe
 * functions add to it in an order that counts, because some read what earlier ones have written.
 * ConvertCallPropertiesToUri goes the other way, from uCP_URI or from the single parts. The
 * Translate calls overwrite host and user of a finished URI. No state is kept between calls;
 * everything passes through the CCallProperties that the caller hands in.
 */
#include "SipConversions/CSipEngineHelper.h"

#include "ApaSip/CHardwareInfo.h"
#include "Interfaces/ICapsProvision.h"
#include "MediaTransport/ConnectionDescriptors.h"
#include "SipBase/CSipCx.h"
#include "SipConversions/Codecs.h"
#include "SipParser/CTelUri.h"

#include <charconv>
#include <ranges>

namespace JxTech
{

namespace
{

constexpr std::string_view szPHONE_CONTEXT = "phone-context";

// The properties that tell of one address of a request.
struct SAddressProperties
{
    unsigned m_uWhole;
    unsigned m_uName;
    unsigned m_uHost;
    unsigned m_uUser;
};
constexpr SAddressProperties g_stFROM{uCP_SIP_FROM, uCP_SIP_FROM_NAME, uCP_SIP_FROM_HOST, uCP_SIP_FROM_USER};
constexpr SAddressProperties g_stTO{uCP_SIP_TO, uCP_SIP_TO_NAME, uCP_SIP_TO_HOST, uCP_SIP_TO_USER};
// A Request-URI carries no display name, so uCP_NONE fills that place. DescribeAddress, which
// would write a name, is not called with this entry.
constexpr SAddressProperties g_stREQUEST{uCP_SIP_REQUEST, uCP_NONE, uCP_SIP_REQUEST_HOST, uCP_SIP_REQUEST_USER};

// Null for a null URI as well as for one of another kind, so callers may pass GetUri() unchecked.
const CTelUri* AsTelUri(const IUri* pUri)
{
    return dynamic_cast<const CTelUri*>(pUri);
}

// An empty text leaves the property as it was: an identity without a name does not wipe the name
// that an earlier identity brought.
void SetUnlessEmpty(CCallProperties& rProperties, unsigned uType, const CString& rstrText)
{
    if (!rstrText.IsEmpty())
    {
        rProperties.SetPropertyStr(uType, rstrText);
    }
}

CString GetDisplayName(const CNameAddr& rNameAddr)
{
    CString strName = rNameAddr.GetDisplayName();
    CStringHelper::QuotedStringToString(strName);
    return strName;
}

// Answers the digits, as far as there are any.
CString SetNumber(CCallProperties& rProperties, std::string_view text, const CStorage& rStorage)
{
    CString strNumber;
    bool bInternational = false;
    if (ConvertToE164(text, true, &strNumber, &bInternational))
    {
        rProperties.SetPropertyStr(uCP_E164, strNumber);
        // The type of number is set only if the number was found to be international and the
        // mapping is switched on. Otherwise uCP_TON stays unset.
        if (bInternational && rStorage.IsMapPlusToTonInternationalEnable())
        {
            rProperties.SetPropertyInt(uCP_TON, CCallProperties::eTON_INTERNATIONAL);
        }
    }
    return strNumber;
}

// Of a user part that is a telephone number with parameters.
std::optional<CString> FindPhoneContext(std::string_view user)
{
    // Each round drops everything up to and including the next semicolon, so the loop ends.
    // "123;phone-context=+49;x=1" becomes "phone-context=+49;x=1", whose first parameter matches.
    for (size_t uAt = user.find(';'); uAt != user.npos; uAt = user.find(';'))
    {
        user.remove_prefix(uAt + 1);
        const std::string_view parameter = user.substr(0, user.find(';'));
        if (parameter.substr(0, parameter.find('=')) == szPHONE_CONTEXT)
        {
            // What follows the name still begins with the equals sign: "=+49" becomes "+49". A
            // parameter without a value gives an empty string, which differs from nullopt.
            std::string value(parameter.substr(szPHONE_CONTEXT.size()));
            std::erase(value, '=');
            return CString(value);
        }
    }
    return std::nullopt;
}

// The colons of a bare IPv6 address bring no port.
CHostPort SplitHostPort(std::string_view text)
{
    size_t uColon = text.find(':');
    if (uColon != text.rfind(':'))
    {
        uColon = text.find("]:");
        uColon += uColon == text.npos ? 0 : 1;
    }
    uint16_t uPort = 0;
    if (uColon != text.npos)
    {
        // Text that is no number, or one above 65535, leaves the port at 0, since from_chars does
        // not touch its target on failure.
        std::from_chars(text.data() + uColon + 1, text.data() + text.size(), uPort);
    }
    return {CString(text.substr(0, uColon)), uPort};
}

// Puts a SIP URI together from the single properties, with the home domain proxy standing in for a
// missing host. Without a usable host it returns early and the address has no URI, which
// ConvertCallPropertiesToUri reports as false.
void BuildSipUri(const CCallProperties& rProperties, const CStorage& rStorage, CNameAddr& rNameAddr)
{
    const CString strHost = rProperties.GetStr(uCP_HOST);
    const CFqdn& rProxy = rStorage.GetHomeDomainProxyHost();
    const CHostPort hostPort =
        strHost.IsEmpty() ? CHostPort(rProxy.GetHost(), rProxy.GetPort()) : SplitHostPort(strHost);
    if (hostPort.GetHost().IsEmpty() || hostPort.GetHost() == "0.0.0.0")
    {
        return;
    }

    CString strUser = rProperties.GetStr(uCP_USER);
    bool bPlus = false;
    if (strUser.IsEmpty())
    {
        const CString strNumber = rProperties.GetStr(uCP_E164);
        bool bHasPlus = false;
        // ConvertToE164 comes last because it also fills bHasPlus, which the next line needs. An
        // international "4930123" becomes "+4930123", and one that already has its plus is not
        // given a second. A user name in uCP_USER takes precedence, and bPlus then stays false.
        bPlus = rStorage.IsMapPlusToTonInternationalEnable() &&
                rProperties.GetInt(uCP_TON) == CCallProperties::eTON_INTERNATIONAL &&
                ConvertToE164(strNumber, false, nullptr, &bHasPlus);
        strUser = bPlus && !bHasPlus ? '+' + strNumber : strNumber;
    }
    if (strUser.IsEmpty())
    {
        strUser = rStorage.GetDefaultUsernameValue() == EDefaultUsernameValue::eHOST ? hostPort.GetHost() : "anonymous";
    }
    const CString strContext = rProperties.GetStr(uCP_PHONE_CONTEXT);
    if (!strContext.IsEmpty())
    {
        // The context travels inside the user part, where FindPhoneContext looks for it on the way
        // back: "123" with context "+49" gives "123;phone-context=+49".
        strUser += ";phone-context=" + strContext;
    }

    CString strName = rProperties.GetStr(uCP_NAME);
    EscapeDisplayString(strName);
    rNameAddr.SetSipUri(hostPort.GetHost(), hostPort.GetPort(), strUser, CSipUri::eNOT_SECURE, strName);

    const CString strConfigured = rStorage.GetSipUriUserParamValue();
    if (bPlus || !strContext.IsEmpty() || !strConfigured.IsEmpty())
    {
        // An added or present plus forces "phone" over the configured value. With only a phone
        // context the configured value wins, and "phone" serves when none is configured. This has
        // to follow SetSipUri, which supplies the URI that takes the parameter.
        rNameAddr.GetSipUri()->SetParam("user", bPlus || strConfigured.IsEmpty() ? "phone" : strConfigured);
    }
}

// The whole text is stored for any kind of URI, host and user only for SIP, and just the number,
// as the user, for tel. With another kind the answer is false, but the text and the name remain
// set. The host is stored without its port, unlike uCP_SIP_ID_HOST in DescribeIdentity.
bool DescribeAddress(const CNameAddr& rAddress, const SAddressProperties& rstTypes, CCallProperties& rProperties)
{
    rProperties.SetPropertyStr(rstTypes.m_uWhole, ToSipText(rAddress));
    SetUnlessEmpty(rProperties, rstTypes.m_uName, GetDisplayName(rAddress));
    if (const CSipUri* const pUri = rAddress.GetSipUri())
    {
        rProperties.SetPropertyStr(rstTypes.m_uHost, pUri->GetHostPort().GetHost());
        rProperties.SetPropertyStr(rstTypes.m_uUser, pUri->GetUser());
        return true;
    }
    const CTelUri* const pTel = AsTelUri(rAddress.GetUri());
    if (pTel != nullptr)
    {
        rProperties.SetPropertyStr(rstTypes.m_uUser, pTel->GetNumber());
    }
    return pTel != nullptr;
}

// May run several times on the same properties. A SIP and a tel identity complement each other, as
// they fill different properties, while uCP_SIP_ID holds the URI of the last one accepted.
void DescribeIdentity(const CNameAddr& rIdentity, const CStorage& rStorage, CCallProperties& rSource)
{
    SetUnlessEmpty(rSource, uCP_SIP_ID_NAME, GetDisplayName(rIdentity));
    if (const CSipUri* const pUri = rIdentity.GetSipUri())
    {
        rSource.SetPropertyStr(uCP_SIP_ID_HOST, ToSipText(pUri->GetHostPort()));
        rSource.SetPropertyStr(uCP_SIP_ID_USER, pUri->GetUser());
    }
    else if (const CTelUri* const pTel = AsTelUri(rIdentity.GetUri()))
    {
        rSource.SetPropertyStr(uCP_SIP_ID_TEL, pTel->GetNumber());
    }
    else
    {
        SipGatewayTrace(rStorage, eTRACE_WARNING, "Received identity header value with unsupported URI.");
        // Leaving here also protects the last line of the function, which dereferences GetUri():
        // it may be null on this branch.
        return;
    }
    rSource.SetPropertyStr(uCP_SIP_ID, ToSipText(*rIdentity.GetUri()));
}

// By a Privacy header, or by the parameters of a Remote-Party-ID.
bool HidesCaller(std::string_view wishes)
{
    // Whole parts are compared, without regard to case: "id;critical" hides the caller, and so
    // does ";party=calling;privacy=full", but "privacy=off" does not.
    return std::ranges::any_of(std::views::split(wishes, ';'), [](const auto part) {
        const std::string_view wish = Trim({part.begin(), part.end()});
        constexpr std::string_view aHIDING[] = {"id", "user", "full", "privacy=full", "privacy=uri"};
        return std::ranges::any_of(aHIDING, [=](std::string_view hiding) { return IsEqualNoCase(wish, hiding); });
    });
}

// Needs uCP_SIP_FROM_HOST from DescribeAddress and uCP_E164 from the conversion of From, so it has
// to run after both. Any one sign of a wish for privacy is enough to restrict the presentation.
void DescribePrivacy(const CHeaderList& rHeaders, const CStorage& rStorage, CCallProperties& rSource)
{
    bool bHidden = IsEqualNoCase(rSource.GetStr(uCP_SIP_FROM_HOST), "anonymous.invalid"); // RFC 3323, 4.1.1.3.
    if (const CSipHeader* const pPrivacy = rHeaders.Get(eHDR_PRIVACY))
    {
        const CString strValue = ToSipText(*pPrivacy);
        const bool bHides = HidesCaller(strValue);
        // "none" is told apart from a value that merely asks for nothing listed in HidesCaller:
        // "session" gives ePRIVACY_DISABLED.
        rSource.SetPropertyInt(uCP_SIP_PRIVACY, IsEqualNoCase(strValue, "none") ? CCallProperties::ePRIVACY_NONE
                                                : bHides                        ? CCallProperties::ePRIVACY_ID
                                                                                : CCallProperties::ePRIVACY_DISABLED);
        bHidden |= bHides;
    }

    // These headers and Remote-Party-ID below write the same properties, so where two of them give
    // the same detail, the later one in this order stays.
    for (const ESipHeaderType eType : {eHDR_P_ASSERTED_IDENTITY, eHDR_P_PREFERRED_IDENTITY})
    {
        for (const CSipHeader* p = rHeaders.Get(eType); p != nullptr; p = p->InternalGetNextHeader())
        {
            DescribeIdentity(p->GetNameAddr(), rStorage, rSource);
        }
    }
    for (const CSipHeader* p = rHeaders.Get("Remote-Party-ID"); p != nullptr; p = p->InternalGetNextHeader())
    {
        const CString strValue = ToSipText(*p);
        const char* pc = strValue.CStr();
        CNameAddr identity;
        identity.Parse(pc, CNameAddr::eANGLE_BRACKET_OPTIONAL);
        DescribeIdentity(identity, rStorage, rSource);
        // The pointer goes through Parse first, and the wishes are then sought from where it
        // stands. It points into strValue, which must live until here.
        bHidden |= HidesCaller(pc);
    }

    if (!bHidden)
    {
        return;
    }
    rSource.SetPropertyInt(uCP_PI, CCallProperties::ePI_RESTRICTED);
    // His server may know him all the same, and an exchange tells the rescuers who calls them.
    if (rSource.GetStr(uCP_E164).IsEmpty())
    {
        // Reached only when From gave no number. For an anonymous From with an asserted
        // tel:+4930123, the number comes from uCP_SIP_ID_TEL; the user part of a SIP identity is
        // tried only without one. The presentation stays restricted either way.
        const CString strTel = rSource.GetStr(uCP_SIP_ID_TEL);
        SetNumber(rSource, strTel.IsEmpty() ? rSource.GetStr(uCP_SIP_ID_USER) : strTel, rStorage);
    }
}

// Has to follow both URI conversions: they clear the properties first, and their uCP_E164 values
// are copied here. As DescribePrivacy runs later, uCP_ORIG_CALLING_E164 keeps what From itself
// gave, even when an identity supplies uCP_E164 afterwards.
void DescribeDialog(const CHeaderList& rHeaders, const CCallProperties& rDestination, CCallProperties& rSource)
{
    rSource.SetPropertyStr(uCP_ORIG_CALLING_E164, rSource.GetStr(uCP_E164));
    rSource.SetPropertyStr(uCP_ORIG_CALLED_E164, rDestination.GetStr(uCP_E164));
    if (const CSipHeader* const pCallId = rHeaders.Get(eHDR_CALL_ID))
    {
        rSource.SetPropertyStr(uCP_SIP_CALL_ID, pCallId->GetValue());
    }
    const CSipHeader* const pContact = rHeaders.Get(eHDR_CONTACT);
    if (const CSipUri* const pUri = pContact == nullptr ? nullptr : pContact->GetNameAddr().GetSipUri())
    {
        // Replaces the host taken from From. Without a Contact, or with one that is no SIP URI,
        // the host from From remains.
        rSource.SetPropertyStr(uCP_HOST, pUri->GetHostPort().GetHost());
        rSource.SetPropertyStr(uCP_SIP_REMOTE_IP, pUri->GetHostPort().GetHost());
        rSource.SetPropertyInt(uCP_SIP_SRC_PORT, pUri->GetHostPort().GetPort());
    }
}

// The codec that the caller prefers may tell what kind of call it is to be on an ISDN line.
void DescribeBearer(const CSipPacket& rInvite, const CStorage& rStorage, CCallProperties& rSource)
{
    using CItem = ICapsProvision::CCodecVsBearerCapsMappingItem;

    const CBlob* const pblobSdp = CSipCx::GetPayload(rInvite, "application", "sdp");
    // Without SDP the list stays empty, so the check below also guarantees that pblobSdp is not
    // null from there on.
    const std::vector<CItem> vecItems =
        pblobSdp == nullptr ? std::vector<CItem>() : rStorage.GetCapsProv()->GetCodecVsBearerCapsMapping();
    if (vecItems.empty())
    {
        return;
    }
    const SCodec* const pstCodec =
        FindCodec(ExtractSdpPreferedCodec(pblobSdp->View(), rStorage.GetCodecVsBearerCapsPreferredCodecChoice()));
    // SDP without a usable audio line gives ePAYLOAD_NONE, for which FindCodec finds no row. That
    // null ends here as "no match", and uCP_ITC is left alone.
    const auto it =
        pstCodec == nullptr ? vecItems.end() : std::ranges::find(vecItems, pstCodec->m_eAlgorithm, &CItem::m_eCodec);
    if (it != vecItems.end())
    {
        rSource.SetPropertyInt(uCP_ITC, it->m_uInformationTransferCap);
        SipGatewayTrace(rStorage, eTRACE_DEBUG, "Received preferred codec matches(%s). Setting ITC to %s.",
                        CRtpLocalConnectionDescriptor::ConvertAlgo(it->m_eCodec), rSource.GetStr(uCP_ITC).CStr());
    }
}

// Only host and user are replaced, each only if its property has text; the port and the parameters
// stay. A null URI is accepted because the callers pass on GetSipUri(), which has nothing to give
// for a tel address.
void Translate(const CCallProperties& rProperties, const SAddressProperties& rstTypes, CSipUri* pUri)
{
    if (pUri == nullptr)
    {
        return;
    }
    if (const CString strHost = rProperties.GetStr(rstTypes.m_uHost); !strHost.IsEmpty())
    {
        pUri->GetHostPort().SetHost(strHost);
    }
    if (const CString strUser = rProperties.GetStr(rstTypes.m_uUser); !strUser.IsEmpty())
    {
        pUri->GetUser() = strUser;
    }
}

} // namespace

bool CSipEngineHelper::ConvertUriToCallProperties(const CSipUri* pUri, const CString& rstrDisplayName,
                                                  const CStorage& rStorage, CCallProperties& rProperties)
{
    rProperties.Clear();
    if (pUri == nullptr)
    {
        return false;
    }

    const std::string_view user = pUri->GetUser().View();
    SetNumber(rProperties, user, rStorage);
    // The parameters are cut off here: "123;phone-context=+49" gives user "123", and the context
    // goes into its own property.
    rProperties.SetPropertyStr(uCP_USER, CString(user.substr(0, user.find(';'))));
    if (const std::optional<CString> strContext = FindPhoneContext(user))
    {
        rProperties.SetPropertyStr(uCP_PHONE_CONTEXT, *strContext);
    }
    SetUnlessEmpty(rProperties, uCP_NAME, rstrDisplayName);
    // The port is included, which is why BuildSipUri passes this property through SplitHostPort.
    rProperties.SetPropertyStr(uCP_HOST, ToSipText(pUri->GetHostPort()));
    // ConvertCallPropertiesToUri prefers this text to all the parts. Whoever changes the user or
    // the host and wants that to show in the converted address must also empty uCP_URI.
    rProperties.SetPropertyStr(uCP_URI, ToSipText(*pUri));
    return true;
}

bool CSipEngineHelper::ConvertUriToCallProperties(const CNameAddr& rNameAddr, const CStorage& rStorage,
                                                  CCallProperties& rProperties)
{
    const CTelUri* const pTel = AsTelUri(rNameAddr.GetUri());
    if (pTel == nullptr)
    {
        // A URI that is neither tel nor SIP arrives as null and makes the other overload clear the
        // properties and answer false.
        return ConvertUriToCallProperties(rNameAddr.GetSipUri(), GetDisplayName(rNameAddr), rStorage, rProperties);
    }

    rProperties.Clear();
    // The inner call writes uCP_E164 and perhaps uCP_TON, then its digits become the user. A tel
    // URI has no host, so uCP_HOST stays unset.
    rProperties.SetPropertyStr(uCP_USER, SetNumber(rProperties, pTel->GetNumber(), rStorage));
    if (const CToken* const ptokContext = pTel->GetPhoneContext())
    {
        rProperties.SetPropertyStr(uCP_PHONE_CONTEXT, *ptokContext);
    }
    SetUnlessEmpty(rProperties, uCP_NAME, GetDisplayName(rNameAddr));
    rProperties.SetPropertyStr(uCP_URI, ToSipText(*pTel));
    return true;
}

// A text in uCP_URI is parsed as it is; the single parts count only when it is empty. A text that
// cannot be parsed does not fall back to them.
bool CSipEngineHelper::ConvertCallPropertiesToUri(const CCallProperties& rProperties, const CStorage& rStorage,
                                                  CNameAddr& rNameAddr)
{
    rNameAddr.Reset();
    const CString strUri = rProperties.GetStr(uCP_URI);
    const char* pc = strUri.CStr();
    if (strUri.IsEmpty())
    {
        BuildSipUri(rProperties, rStorage, rNameAddr);
    }
    else if (const JxResult res = rNameAddr.Parse(pc, CNameAddr::eANGLE_BRACKET_OPTIONAL); JxFailed(res))
    {
        SipGatewayTrace(
            rStorage, eTRACE_INFO,
            "CSipEngineHelper::ConvertCallPropertiesToUri: Cannot convert <%s> to NamesAddr because of %d '%s'",
            strUri.CStr(), res & 0x3FFF, JxResultGetMsgStr(res));
        // Success is judged by GetUri() alone, so nothing of a failed parse may remain in the
        // address.
        rNameAddr.Reset();
    }
    return rNameAddr.GetUri() != nullptr;
}

bool CSipEngineHelper::ConvertSourceAndDestinationToCallProperties(const CSipPacket& rInvite, const CStorage& rStorage,
                                                                   CCallProperties& rSource,
                                                                   CCallProperties& rDestination)
{
    const CHeaderList& rHeaders = rInvite.GetHeaderList();
    const CSipHeader* const pFrom = rHeaders.Get(eHDR_FROM);
    const CSipHeader* const pTo = rHeaders.Get(eHDR_TO);
    // IsRequest() has to hold before the request line is used below. On this early exit both sets
    // of properties are as the caller passed them.
    if (!rInvite.IsRequest() || pFrom == nullptr || pTo == nullptr)
    {
        return false;
    }

    const CSipUri* const pRequestUri = rInvite.GetRequestLine()->InternalGetSipUri();
    bool bComplete = ConvertUriToCallProperties(pRequestUri, {}, rStorage, rDestination);
    if (bComplete)
    {
        // This conversion clears rSource, so it must come before everything else that writes
        // there. The Request-URI may be dereferenced in this block because the conversion above
        // answers false for null.
        bComplete = ConvertUriToCallProperties(pFrom->GetNameAddr(), rStorage, rSource);
        DescribeDialog(rHeaders, rDestination, rSource);
        rSource.SetPropertyStr(g_stREQUEST.m_uWhole, ToSipText(*pRequestUri));
        rSource.SetPropertyStr(g_stREQUEST.m_uHost, pRequestUri->GetHostPort().GetHost());
        rSource.SetPropertyStr(g_stREQUEST.m_uUser, pRequestUri->GetUser());
    }
    DescribeBearer(rInvite, rStorage, rSource);

    const CString strLocalIp = rStorage.m_stContact.m_address.GetAddress(false);
    rSource.SetPropertyStr(uCP_LOCAL_IP, strLocalIp);
    rSource.SetPropertyStr(uCP_SIP_LOCAL_IP, strLocalIp);
    rSource.SetPropertyStr(uCP_DOMAIN, rStorage.GetDomainName());
    rSource.SetPropertyStr(uCP_HOSTNAME, rStorage.GetHostName());

    // The &= operator evaluates its right side even when bComplete is already false, so both
    // addresses are described after an earlier failure too.
    bComplete &= DescribeAddress(pFrom->GetNameAddr(), g_stFROM, rSource);
    bComplete &= DescribeAddress(pTo->GetNameAddr(), g_stTO, rSource);
    DescribePrivacy(rHeaders, rStorage, rSource);
    if (rStorage.IsRfc5806Supported())
    {
        ExtractDivesionProperties(rInvite, rSource);
    }
    return bComplete;
}

void CSipEngineHelper::ReplaceMacro(const CStorage& rStorage, CCallProperties& rProperties, unsigned uLineId)
{
    CString strLine;
    const bool bNamed = uLineId != 0 && CHardwareInfo::Instance()->GetLineNameFromLineId(uLineId, strLine);
    const CSocketAddr& rLocal = rStorage.m_stContact.m_address;
    const std::pair<const char*, CString> aMACROS[] = {
        {CCallProperties::szMACRO_LOCAL_IP, rLocal.GetAddress(false)},
        {"<local_ip_port>", ConvertToDisplay({rLocal.GetAddress(false), rLocal.GetPort()})},
        {CCallProperties::szMACRO_DOMAIN, rStorage.GetDomainName()},
        {CCallProperties::szMACRO_HOSTNAME, rStorage.GetHostName()},
        {CCallProperties::szMACRO_SIP_EP_USERNAME,
         bNamed ? rStorage.GetRegistrationUser(strLine).m_strUserName : CString()}};

    constexpr EJxPackageId ePACKAGE = ePACKAGE_SIP_ENGINE;
    for (const auto& [pszMacro, strValue] : aMACROS)
    {
        rProperties.ReplaceMacro(pszMacro, strValue, &ePACKAGE);
    }
}

void CSipEngineHelper::OverrideReqUriWithAddrTranslation(const CCallProperties& rProperties, CSipUri& rRequestUri)
{
    Translate(rProperties, g_stREQUEST, &rRequestUri);
}

void CSipEngineHelper::OverrideUriWithAddrTranslation(const CCallProperties& rProperties, CNameAddr* pTo,
                                                      CNameAddr* pFrom)
{
    // A null address and an address without a SIP URI both end as a null pointer, which Translate
    // ignores.
    Translate(rProperties, g_stTO, pTo == nullptr ? nullptr : pTo->GetSipUri());
    Translate(rProperties, g_stFROM, pFrom == nullptr ? nullptr : pFrom->GetSipUri());
}

CString CSipEngineHelper::ConvertUriToFriendlyDisplayString(const IUri* pUri)
{
    if (const auto* const pSipUri = dynamic_cast<const CSipUri*>(pUri))
    {
        return pSipUri->GetUser() + '@' + ToSipText(pSipUri->GetHostPort());
    }
    return AsTelUri(pUri) != nullptr ? CString(AsTelUri(pUri)->GetNumber()) : "?";
}

} // namespace JxTech
