#pragma once

#include "Cap/CBlob.h"
#include "SipParser/SipVocabulary.h"

namespace JxTech
{

// "SIP/2.0 180 Ringing" and the line end.
class CSipStatusLine
{
public:
    CSipStatusLine() = default;
    CSipStatusLine(uint16_t uCode, const CString& rstrReason) { Set(uCode, rstrReason); }

    void Set(uint16_t uCode, const CString& rstrReason); // Without a reason: the usual one of the code.
    uint16_t GetCode() const { return m_uCode; }
    ESipStatusClass GetClass() const { return JxGetSipStatusClass(m_uCode); }
    const CString& GetReason() const { return m_strReason; }

    // A failure leaves code 0 and no reason.
    JxResult Parse(const char*& rpc);
    void Serialize(CBlob& rblob) const;

private:
    JxResult ParseFields(const char*& rpc);

    uint16_t m_uCode = 0;
    CString m_strReason;
};

} // namespace JxTech
