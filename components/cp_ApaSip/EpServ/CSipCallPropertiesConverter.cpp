/*
 * Turns the text of a target into call properties and back. Text made of telephone keys becomes a
 * number alone; other text must parse as a SIP address and gives host, user and name. On the way
 * back the host decides the form: without one, the bare number is the result.
 */
#include "EpServ/CSipCallPropertiesConverter.h"

#include "Cap/CBlob.h"
#include "Config/Validators.h"
#include "SipParser/CNameAddr.h"

namespace JxTech
{

namespace
{

// "5551234" and "*72#" pass; "+15551234", "bob" and lower-case letters do not, nor does the empty
// text.
bool IsDigitString(std::string_view text)
{
    return !text.empty() && text.find_first_not_of("0123456789*#ABCDT") == text.npos;
}

void SetUnlessEmpty(CCallProperties& rProperties, unsigned uType, const CString& rstrText)
{
    if (!rstrText.IsEmpty())
    {
        rProperties.SetPropertyStr(uType, rstrText);
    }
}

} // namespace

bool CSipCallPropertiesConverter::ConvertStringToCallProperties(const char* pszText, CCallProperties& rProperties)
{
    rProperties.Clear();
    if (*pszText == '\0' || IsDigitString(pszText))
    {
        SetUnlessEmpty(rProperties, uCP_E164, pszText);
        return true;
    }

    CNameAddr address;
    if (JxFailed(address.Parse(pszText, CNameAddr::eANGLE_BRACKET_OPTIONAL)) || address.GetSipUri() == nullptr)
    {
        return false;
    }
    const CSipUri& rUri = *address.GetSipUri();
    CString strHost = rUri.GetHostPort().GetHost();
    if (const uint16_t uPort = rUri.GetHostPort().GetPort(); uPort != 0)
    {
        // Appends at the end of the host: "host" with port 5060 becomes "host:5060". Port 0 means
        // that none was given.
        strHost.Format(strHost.GetSize(), ":%u", uPort);
    }
    rProperties.SetPropertyStr(uCP_HOST, strHost);

    const CString& rstrUser = rUri.GetUser();
    SetUnlessEmpty(rProperties, uCP_USER, rstrUser);
    // "sip:5551234@host" fills both user and number, "sip:bob@host" only the user.
    if (IsDigitString(rstrUser))
    {
        rProperties.SetPropertyStr(uCP_E164, rstrUser);
    }
    SetUnlessEmpty(rProperties, uCP_NAME, address.GetDisplayName());
    return true;
}

bool CSipCallPropertiesConverter::ConvertCallPropertiesToString(const CCallProperties& rProperties, CString& rstrText)
{
    rstrText.EraseAll();
    if (!rProperties.GetPropertyStr(uCP_HOST, rstrText))
    {
        return rProperties.GetPropertyStr(uCP_E164, rstrText);
    }

    CFqdn host;
    // Here rstrText still holds the host property, and keeps it when this fails.
    if (!ExtractIpHostNamePort(rstrText, host, true))
    {
        return false;
    }
    CNameAddr address;
    address.SetSipUri(host.GetHost(), host.GetPort(), rProperties.GetStr(uCP_E164), CSipUri::eNOT_SECURE,
                      rProperties.GetStr(uCP_NAME));
    CBlob blob;
    address.Serialize(blob);
    rstrText.Assign(blob.View());
    return true;
}

} // namespace JxTech
