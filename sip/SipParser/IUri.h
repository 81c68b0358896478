#pragma once

#include "Cap/CBlob.h"
#include "SipParser/CStringHelper.h"

#include <memory>

namespace JxTech
{

// Any URI of a SIP message. Test the type before a cast.
class IUri
{
public:
    enum EUriType
    {
        eABSOLUTE = 0, // CAbsoluteUri
        eSIP = 1,      // CSipUri
        eSIPS = 2,     // CSipUri
        eTEL = 3,      // CTelUri
        eMAILBOX = 4   // CMailboxUri
    };

    // Outside angle brackets ",", ";" and "?" end a URI: they belong to the header.
    enum ESpecialCharactersAllowed
    {
        eDISALLOW_SPECIAL_CHARACTERS,
        eALLOW_SPECIAL_CHARACTERS
    };

    virtual ~IUri() = default;

    virtual std::unique_ptr<IUri> GenerateCopy() const = 0;
    virtual const char* GetScheme() const = 0; // Null for a mailbox.
    virtual EUriType GetUriType() const = 0;
    virtual bool operator==(const IUri& rOther) const = 0;

    // What follows the scheme and its ":".
    virtual JxResult Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc) = 0;
    virtual void Reset() = 0;
    virtual void Serialize(CBlob& rblob) const = 0; // With the scheme.
};

class CUriFactory
{
public:
    // Makes the object that models the scheme at the cursor; null after a failure.
    static JxResult ParseUri(IUri::ESpecialCharactersAllowed eSpecial, const char*& rpc, std::unique_ptr<IUri>& rpUri);
    static bool CompareScheme(std::string_view a, std::string_view b) { return IsEqualNoCase(a, b); }
};

} // namespace JxTech
