#pragma once

#include "CallManager/CCallProperties.h"

namespace JxTech
{

// Between call properties and an address as operators write it: keys of a telephone, "5551234", or a SIP address with
// or without a name, "Bob <sip:bob@host:5060>". A failure may leave a part of the result.
class CSipCallPropertiesConverter
{
public:
    // The empty text gives no properties.
    static bool ConvertStringToCallProperties(const char* pszText, CCallProperties& rProperties);
    // Only a number is written as the user.
    static bool ConvertCallPropertiesToString(const CCallProperties& rProperties, CString& rstrText);
};

} // namespace JxTech
