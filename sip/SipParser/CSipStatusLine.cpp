/*
 * Reads, checks and writes the first line of a response, holding the code within 100 to 699. Parse
 * lets ParseFields fill the members directly and clears them if it fails.
 */
#include "SipParser/CSipStatusLine.h"

#include "Basic/JxAssert.h"
#include "SipParser/CRequestLine.h"

namespace JxTech
{

void CSipStatusLine::Set(uint16_t uCode, const CString& rstrReason)
{
    JX_ASSERT(uCode < 700 && uCode >= 100);
    m_uCode = uCode;
    m_strReason = rstrReason.IsEmpty() ? CString(JxGetDefaultReasonPhrase(uCode)) : rstrReason;
}

JxResult CSipStatusLine::Parse(const char*& rpc)
{
    const JxResult res = ParseFields(rpc);
    if (JxFailed(res))
    {
        // ParseFields stores the code before checking its range, so a refused 999 would otherwise
        // remain.
        m_uCode = 0;
        m_strReason.EraseAll();
    }
    return res;
}

JxResult CSipStatusLine::ParseFields(const char*& rpc)
{
    if (const JxResult res = JxParseSipVersion(rpc); JxFailed(res))
    {
        return res;
    }
    CToken tokCode(CToken::eCS_SIP_HEADER);
    tokCode.Parse(rpc);
    if (JxFailed(tokCode.GetUint16(m_uCode)) || m_uCode < 100 || m_uCode > 699)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const char* pcReason = rpc;
    while (!CStringHelper::IsLineTerminator(rpc))
    {
        if (*rpc == '\0')
        {
            return resFE_UNEXPECTED;
        }
        ++rpc;
    }
    if (JxFailed(m_strReason.Assign({pcReason, static_cast<size_t>(rpc - pcReason)})))
    {
        return resFE_UNEXPECTED;
    }
    // Steps over both characters of the line end; whatever is behind it is left to the caller and
    // told by the result.
    rpc += 2;
    return *rpc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

void CSipStatusLine::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_uCode < 700 && m_uCode >= 100);
    CToken tokCode(CToken::eCS_SIP_HEADER);
    tokCode = static_cast<unsigned>(m_uCode);
    rblob.Append("SIP/2.0 ");
    rblob.Append(tokCode.View());
    if (!m_strReason.IsEmpty())
    {
        const unsigned uReason = rblob.GetSize();
        rblob.Append(" ");
        rblob.Append(m_strReason.View());
        // A line break inside the reason would end the status line early and turn the rest into a
        // header. uReason limits the change to what was just appended.
        CStringHelper::BlankLineEnds(rblob, uReason);
    }
    rblob.Append("\r\n");
}

} // namespace JxTech
