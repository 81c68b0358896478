#pragma once

#include "CallManager/CCallProperties.h"
#include "SipBase/SipText.h"
#include "SipTransport/CSipPacket.h"

namespace JxTech
{

// A URI, an address or a header value as it is written.
template <typename TValue>
CString ToSipText(const TValue& rValue)
{
    CBlob blob;
    rValue.Serialize(blob);
    return CString(blob.View());
}

// Translates between the addresses and headers of SIP and the properties of a call. It keeps nothing.
//
// Addresses stand in CSipEngineHelper.cpp, the other headers in SipCallHeaders.cpp.
class CSipEngineHelper
{
public:
    // What is to be said to a message-waiting NOTIFY.
    struct SMwiVerdict
    {
        bool IsAccepted() const { return m_uStatusCode == 200; }

        uint16_t m_uStatusCode;
        const char* m_pszReason;
    };

    // Both begin with empty properties. False: no URI, or one that is neither SIP nor a telephone number.
    static bool ConvertUriToCallProperties(const CSipUri* pUri, const CString& rstrDisplayName,
                                           const CStorage& rStorage, CCallProperties& rProperties);
    static bool ConvertUriToCallProperties(const CNameAddr& rNameAddr, const CStorage& rStorage,
                                           CCallProperties& rProperties);
    // False: the address is left without a URI.
    static bool ConvertCallPropertiesToUri(const CCallProperties& rProperties, const CStorage& rStorage,
                                           CNameAddr& rNameAddr);
    // Of an initial INVITE. After a failure the properties are filled as far as they could be.
    static bool ConvertSourceAndDestinationToCallProperties(const CSipPacket& rInvite, const CStorage& rStorage,
                                                            CCallProperties& rSource, CCallProperties& rDestination);

    // Fills in what the router has left open. Line 0: none.
    static void ReplaceMacro(const CStorage& rStorage, CCallProperties& rProperties, unsigned uLineId);
    static void OverrideReqUriWithAddrTranslation(const CCallProperties& rProperties, CSipUri& rRequestUri);
    // Either may be null.
    static void OverrideUriWithAddrTranslation(const CCallProperties& rProperties, CNameAddr* pTo, CNameAddr* pFrom);

    // "user@host:port", the number of a tel URI, or "?".
    static CString ConvertUriToFriendlyDisplayString(const IUri* pUri);

    // These three add to the headers of an outgoing INVITE.
    static void BuildPrivacyHeaders(const CCallProperties& rSource, const CCallProperties& rDestination,
                                    const CSipUri& rFrom, const CStorage& rStorage, CHeaderList& rHeaders);
    static void AlertInfoFromProperties(const CCallProperties& rSource, CHeaderList& rHeaders);
    static void BuildDiversionHeaders(const CCallProperties& rSource, const CStorage& rStorage, CHeaderList& rHeaders);

    static void AlertInfoToProperties(const CSipPacketParser& rInvite, CCallProperties& rProperties);
    static void ExtractDivesionProperties(const CSipPacketParser& rPacket, CCallProperties& rProperties);
    static const char* ConvertDiversionReason(int nReason);
    static std::unique_ptr<CSipHeader> MakeAlertInfo(std::string_view scheme, const CString& rstrRest); // Null: no URI.

    // Hands the state to the endpoint with that user name; without one, the Request-URI tells it.
    // None: the NOTIFY is of another event.
    static std::optional<SMwiVerdict> InterpretMwiNotify(const CSipPacket& rNotify, const CStorage& rStorage,
                                                         const std::optional<CString>& rUserName);
};

} // namespace JxTech
