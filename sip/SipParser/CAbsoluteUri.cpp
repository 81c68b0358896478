/*
 * Parses, compares and writes URIs whose inner structure does not matter here. The scheme is known
 * before Parse, which reads only the body behind the colon, and Serialize puts the two together
 * again.
 */
#include "SipParser/CAbsoluteUri.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

bool CAbsoluteUri::operator==(const IUri& rOther) const
{
    if (rOther.GetUriType() != eABSOLUTE)
    {
        return false;
    }
    // The cast is valid only because the type was compared first.
    const auto& rUri = static_cast<const CAbsoluteUri&>(rOther);
    return CUriFactory::CompareScheme(m_strScheme.View(), rUri.m_strScheme.View()) && m_strBody == rUri.m_strBody;
}

JxResult CAbsoluteUri::Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc)
{
    constexpr std::string_view szSPECIAL = ",;?";
    constexpr std::string_view szMARKS = "!$&'()*+-./:=@_~";

    m_strBody.EraseAll();
    const char* pc = rpc;
    while (*pc != '\0')
    {
        // Of an escape such as %41 only the percent sign needs the look ahead; its two digits then
        // pass as alphanumeric characters.
        const bool bMember = CStringHelper::IsAlphaNumChar(*pc) || szMARKS.find(*pc) != std::string_view::npos ||
                             CStringHelper::IsEscaped(pc) ||
                             (eSpecial == eALLOW_SPECIAL_CHARACTERS && szSPECIAL.find(*pc) != std::string_view::npos);
        if (!bMember)
        {
            break;
        }
        ++pc;
    }
    // An empty body is an error, and rpc then stays at its start.
    if (pc == rpc || JxFailed(m_strBody.Assign({rpc, static_cast<size_t>(pc - rpc)})))
    {
        return resFE_UNEXPECTED;
    }
    rpc = pc;
    // For "a@b>" the body is "a@b", and rpc is left at the '>' for the caller.
    return *pc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

void CAbsoluteUri::Reset()
{
    m_strScheme.EraseAll();
    m_strBody.EraseAll();
}

void CAbsoluteUri::Serialize(CBlob& rblob) const
{
    JX_ASSERT(!m_strScheme.IsEmpty() && !m_strBody.IsEmpty());
    rblob.Append(m_strScheme.View());
    rblob.Append(":");
    rblob.Append(m_strBody.View());
}

} // namespace JxTech
