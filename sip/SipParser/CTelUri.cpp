/*
 * Holds the number of a tel URI and its optional parameters, and reads, writes and compares them.
 * The list pointer stays null until Parse meets a ";" or SetLocalNumber stores a phone-context, so
 * readers test it first. Parse and the two checked setters let the token's own grammar decide
 * where the number ends.
 */
#include "SipParser/CTelUri.h"

namespace JxTech
{

CTelUri::CTelUri(const CTelUri& rFrom)
    : IUri(rFrom), m_tokNumber(rFrom.m_tokNumber),
      m_pParamList(rFrom.m_pParamList ? std::make_unique<CGenParamList>(*rFrom.m_pParamList) : nullptr)
{
}

CTelUri& CTelUri::operator=(const CTelUri& rFrom)
{
    if (this != &rFrom)
    {
        m_tokNumber = rFrom.m_tokNumber;
        m_pParamList = rFrom.m_pParamList ? std::make_unique<CGenParamList>(*rFrom.m_pParamList) : nullptr;
    }
    return *this;
}

const CToken* CTelUri::GetPhoneContext() const
{
    const CGenericParam* pParam = m_pParamList ? (*m_pParamList)["phone-context"] : nullptr;
    return pParam == nullptr ? nullptr : &pParam->GetValue();
}

JxResult CTelUri::SetGlobalNumber(const CString& rstrNumber)
{
    if (rstrNumber.IsEmpty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Copied first because Reset would empty the argument if the caller passed this object's own
    // number. After a failed parse the object stays empty.
    const CString strNumber = rstrNumber;
    Reset();
    const char* pc = strNumber.CStr();
    const JxResult res = m_tokNumber.Parse(pc);
    if (JxSucceeded(res) && m_tokNumber[0] != '+')
    {
        m_tokNumber = "+" + m_tokNumber;
    }
    return res;
}

JxResult CTelUri::SetLocalNumber(const CString& rstrNumber, const CString& rstrPhoneContext)
{
    if (rstrNumber.IsEmpty() || rstrNumber[0] == '+' || rstrPhoneContext.IsEmpty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Built in a separate object, so bad input in the number or the context leaves this one as it
    // was.
    CTelUri uri;
    const char* pc = rstrNumber.CStr();
    const JxResult res = uri.m_tokNumber.Parse(pc);
    uri.m_pParamList = std::make_unique<CGenParamList>();
    CGenericParam& rContext = uri.m_pParamList->Append(CGenericParam::eCS_TELURI_PARAM, "phone-context", CString());
    pc = rstrPhoneContext.CStr();
    if (const JxResult resContext = rContext.GetValue().Parse(pc); JxFailed(res) || JxFailed(resContext))
    {
        return JxFailed(res) ? res : resContext;
    }
    *this = uri;
    return res;
}

JxResult CTelUri::Parse(ESpecialCharactersAllowed, const char*& rpc)
{
    Reset();
    JxResult res = m_tokNumber.Parse(rpc);
    if (JxFailed(res))
    {
        return res;
    }
    if (*rpc == ';')
    {
        m_pParamList = std::make_unique<CGenParamList>();
        res = m_pParamList->Parse(CGenericParam::eCS_TELURI_PARAM, rpc, CGenParamList::eSTART_WITH_SEPARATOR, ';');
        if (JxFailed(res))
        {
            return res;
        }
    }
    // A number such as "5551234" without a phone-context is kept, but the warning takes the place
    // of the parser's own answer.
    return m_tokNumber[0] != '+' && GetPhoneContext() == nullptr ? resSW_SIPPARSER_NO_PHONE_CONTEXT : res;
}

void CTelUri::Reset()
{
    m_tokNumber.EraseAll();
    m_pParamList.reset();
}

void CTelUri::Serialize(CBlob& rblob) const
{
    rblob.Append("tel:");
    m_tokNumber.Serialize(rblob);
    if (m_pParamList && !m_pParamList->IsEmpty())
    {
        rblob.Append(";");
        m_pParamList->Serialize(rblob, ';');
    }
}

bool CTelUri::operator==(const IUri& rOther) const
{
    if (rOther.GetUriType() != eTEL)
    {
        return false;
    }
    const auto& rUri = static_cast<const CTelUri&>(rOther);
    // Separators are stripped from copies: "+1-555" equals "+1555", while both objects keep their
    // spelling.
    CString strNumber = m_tokNumber;
    CString strOtherNumber = rUri.m_tokNumber;
    CStringHelper::RemoveVisualSeparators(strNumber);
    CStringHelper::RemoveVisualSeparators(strOtherNumber);
    // Stands in for a null list, so having no list equals having an empty one.
    const CGenParamList none;
    return strNumber == strOtherNumber &&
           (m_pParamList ? *m_pParamList : none) == (rUri.m_pParamList ? *rUri.m_pParamList : none);
}

} // namespace JxTech
