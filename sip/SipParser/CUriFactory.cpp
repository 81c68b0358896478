/*
 * Reads the scheme in front of a URI, picks the class that models it, and lets that object parse
 * the rest. The caller's pointer is filled only when all of it succeeds, though the cursor may
 * have moved on failure.
 */
#include "SipParser/CAbsoluteUri.h"
#include "SipParser/CSipUri.h"
#include "SipParser/CTelUri.h"

namespace JxTech
{

JxResult CUriFactory::ParseUri(IUri::ESpecialCharactersAllowed eSpecial, const char*& rpc, std::unique_ptr<IUri>& rpUri)
{
    rpUri.reset();
    const char* pcScheme = rpc;
    if (!CStringHelper::IsAlphaChar(*rpc))
    {
        return resFE_INVALID_ARGUMENT;
    }
    while (CStringHelper::IsAlphaNumChar(*rpc) || *rpc == '+' || *rpc == '-' || *rpc == '.')
    {
        ++rpc;
    }
    const std::string_view scheme(pcScheme, static_cast<size_t>(rpc - pcScheme));
    if (rpc[0] != ':' || rpc[1] == '\0')
    {
        return resFE_UNEXPECTED;
    }
    ++rpc;

    std::unique_ptr<IUri> pUri;
    const bool bSecure = CompareScheme(scheme, "sips");
    if (bSecure || CompareScheme(scheme, "sip"))
    {
        pUri = std::make_unique<CSipUri>();
    }
    else if (CompareScheme(scheme, "tel"))
    {
        pUri = std::make_unique<CTelUri>();
    }
    else
    {
        // This object is handed the scheme because its Parse starts behind the ":".
        pUri = std::make_unique<CAbsoluteUri>(scheme);
    }
    const JxResult res = pUri->Parse(eSpecial, rpc);
    if (JxFailed(res))
    {
        return res;
    }
    // "sip" and "sips" share one class, and Parse never sees the scheme, so the difference is set
    // here.
    if (bSecure)
    {
        static_cast<CSipUri&>(*pUri).SetSecure(true);
    }
    rpUri = std::move(pUri);
    return res;
}

} // namespace JxTech
