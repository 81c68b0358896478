/*
 * Sets up a stack context with the services that all uses share, and answers digest challenges for
 * them. The constructor reads g_stUaSettings, so the settings have to be complete before the first
 * context is made. SetPeer comes next, before the first request. The event handlers then either
 * send a request again, which ends in OnSentAgain, or pass the event on to the next handler. The
 * free functions at the top print the event lines and take text apart for the other sources.
 */
#include "CUaContext.h"

#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"
#include "SipCoreSvc/CSipSymmetricUdpSvc.h"
#include "SipCoreSvc/CSipViaManagementSvc.h"
#include "SipCoreSvc/SipDigest.h"

#include <cstdarg>
#include <cstdio>

namespace JxTech
{

void Say(const char* pszFormat, ...)
{
    // A longer line is cut to 1023 characters; vsnprintf ends it with a null in any case.
    char szLine[1024];
    va_list arguments;
    va_start(arguments, pszFormat);
    std::vsnprintf(szLine, sizeof szLine, pszFormat, arguments);
    va_end(arguments);
    std::puts(szLine);
    // Into a pipe or file, output would otherwise stay in the buffer, and a reader that waits for
    // the event would not see it.
    std::fflush(stdout);
}

std::string_view TakeWord(std::string_view& rText, char cSeparator)
{
    // With nothing but separators the search gives npos, on which substr would throw; the minimum
    // turns it into an empty rest.
    rText = rText.substr(std::min(rText.find_first_not_of(cSeparator), rText.size()));
    // The separator after the word stays in the text and is skipped by the next call: "180
    // Ringing" gives "180" and leaves " Ringing". The word is a view into the caller's characters
    // and lives no longer than they do.
    const std::string_view word = rText.substr(0, rText.find(cSeparator));
    rText.remove_prefix(word.size());
    return word;
}

// Null gives an empty string, so callers can pass on a URI that may be absent.
std::string Print(const IUri* pUri)
{
    CBlob blob;
    if (pUri != nullptr)
    {
        pUri->Serialize(blob);
    }
    return std::string(blob.View());
}

std::unique_ptr<IUri> ParseUri(const std::string& text)
{
    std::unique_ptr<IUri> pUri;
    const char* pc = text.c_str();
    // The parser moves pc past what it has read. Text left over makes the whole invalid, so a URI
    // followed by a space and another word gives null.
    const bool bWhole = JxSucceeded(CUriFactory::ParseUri(IUri::eALLOW_SPECIAL_CHARACTERS, pc, pUri)) && *pc == '\0';
    return bWhole ? std::move(pUri) : nullptr;
}

CUaContext::CUaContext()
{
    m_context.CreateInstance(CLSID_CSipContext);
    for (const SEComGuid& rclsid : {CLSID_CSipDestinationSelectionSvc, CLSID_CSipServerLocationSvc,
                                    CSipViaManagementSvc::ms_clsid, CLSID_CSipSymmetricUdpSvc})
    {
        m_context->AttachService(rclsid);
    }
    Attach<ISipDigestClientAuthSvc>(CLSID_CSipDigestClientAuthSvc, static_cast<ISipDigestClientAuthMgr*>(this));
    m_context->AttachService(CLSID_CSipUserAgentSvc);

    const SUaSettings& rst = g_stUaSettings;
    // The address has to parse as a SIP URI as a whole: ParseUri returns null otherwise, and its
    // result is dereferenced here and the user taken from it below.
    const CNameAddr address(*ParseUri(rst.m_address));
    auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
    // Requests of the peer have to reach this process, so the contact has the user of the address
    // but the host and port where it listens.
    pContact->GetNameAddr().SetSipUri(rst.m_listenAddr.GetAddress(false), rst.m_listenAddr.GetPort(),
                                      address.GetSipUri()->GetUser());
    // UDP is what a SIP URI means without the parameter, so only the others are named.
    if (rst.m_eTransport != eUDP)
    {
        pContact->GetNameAddr().GetSipUri()->SetParam("transport", rst.m_eTransport == eTCP ? "tcp" : "tls");
    }
    const CEComPtr<ISipUserAgentSvc> userAgent = Get<ISipUserAgentSvc>();
    userAgent->AddLocalContact(std::move(pContact));
    userAgent->SetLocalAddr(address);
}

CUaContext::~CUaContext()
{
    // The services were given plain pointers to their managers, which are parts of this object, so
    // the context is cleared before it goes.
    m_context->Clear();
}

void CUaContext::SetPeer(const IUri& rTarget, const IUri& rAddress)
{
    const CEComPtr<ISipUserAgentSvc> userAgent = Get<ISipUserAgentSvc>();
    userAgent->SetRemoteAddr(CNameAddr(rAddress));
    userAgent->SetCurrentTarget(&rTarget, true);
    if (!g_stUaSettings.m_proxy.empty())
    {
        auto pRoute = std::make_unique<CSipHeader>(eHDR_ROUTE);
        // With "lr" the proxy is only the next hop and the target stays in the request line. A
        // proxy "host:5070" becomes "sip:host:5070;lr".
        pRoute->GetNameAddr() = *ParseUri("sip:" + g_stUaSettings.m_proxy + ";lr");
        userAgent->SetPreloadedRoute(std::move(pRoute));
    }
}

// Needs no check of the result: a failure leaves the transaction null, and OnSentAgain is told
// either way. The opaque value of the old request is carried over to the new one.
void CUaContext::SendAgain(ISipClientEventControl& rControl)
{
    CEComPtr<ISipClientTransaction> transaction;
    rControl.ReIssueRequest(rControl.GetOpaque(), transaction);
    OnSentAgain(std::move(transaction));
}

void CUaContext::EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                       const CSipPacket&)
{
    const SUaSettings& rst = g_stUaSettings;
    // Without a password there is nothing to try, so the next handler gets the response as a plain
    // failure.
    if (rst.m_password.empty())
    {
        rControl.CallNextClientEvent();
        return;
    }
    // A proxy and a server may both challenge, each with its realm. The realm is part of the hash,
    // so each needs its own, though user and password are the same.
    for (const ISipDigestClientAuthSvc::SChallengeData* pstChallenge : rSvc.GetChallenges())
    {
        CString strHashA1;
        JxGetMd5HashA1(rst.m_user.c_str(), pstChallenge->m_strRealm, rst.m_password.c_str(), strHashA1);
        rSvc.SetCredentials(pstChallenge->m_strRealm, rst.m_user.c_str(), strHashA1);
    }
    SendAgain(rControl);
}

void CUaContext::EvReadyToRespond(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    SendAgain(rControl);
}

void CUaContext::EvCredentialsRefused(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl,
                                      const CString& rstrRealm, const CSipPacket&)
{
    Say("credentials refused %s", rstrRealm.CStr());
    // Not sent again: the same password would only be refused once more.
    rControl.CallNextClientEvent();
}

void CUaContext::EvTooManyChallenges(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    Say("too many challenges");
    rControl.CallNextClientEvent();
}

void CUaContext::EvAuthenticationInfoInvalid(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl,
                                             const std::vector<JxResult>&, const CSipPacket&)
{
    Say("server not authenticated");
    rControl.CallNextClientEvent();
}

} // namespace JxTech
