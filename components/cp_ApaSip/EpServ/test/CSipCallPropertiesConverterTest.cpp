#include "EpServ/CSipCallPropertiesConverter.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CSipCallPropertiesConverter, ReadsAnAddressAndWritesItBack)
{
    struct SCase
    {
        const char* m_pszText;
        const char* m_pszProperties; // Null: refused.
        const char* m_pszWritten = nullptr;
    };
    constexpr SCase astCASES[] = {
        {"", ""},
        {"*5#1A", "e164=*5#1A", "*5#1A"},
        {"sips:102@host:5061", "e164=102|host=host:5061|usr=102", "<sip:102@host:5061>"},
        {"Bob <sip:bob@[2001:db8::1]:5062>", "name=Bob|host=[2001:db8::1]:5062|usr=bob",
         "Bob <sip:[2001:db8::1]:5062>"},
        {"<sip:%2312@10.0.0.7>", "e164=#12|host=10.0.0.7|usr=#12", "<sip:%2312@10.0.0.7>"},
        {"tel:5", nullptr},
        {"12a", nullptr},
        {"<sip:1@host", nullptr},
    };
    for (const SCase& rstCase : astCASES)
    {
        CCallProperties properties;
        properties.SetPropertyStr(uCP_NAME, "former");
        const bool bRead = CSipCallPropertiesConverter::ConvertStringToCallProperties(rstCase.m_pszText, properties);
        EXPECT_STREQ(bRead ? properties.ToString().CStr() : nullptr, rstCase.m_pszProperties) << rstCase.m_pszText;

        CString strText;
        const bool bWritten = CSipCallPropertiesConverter::ConvertCallPropertiesToString(properties, strText);
        EXPECT_STREQ(bWritten ? strText.CStr() : nullptr, rstCase.m_pszWritten) << rstCase.m_pszText;
    }
}

} // namespace JxTech
