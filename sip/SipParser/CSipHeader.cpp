/*
 * Holds one value of a SIP header and, through m_pNext, the further values of the same type. A
 * value can start as raw text; Parse picks the reader that the type's descriptor asks for, stores
 * the result in the variant m_value and the parameters in m_pParamList, and cuts the text at a
 * comma so that the rest becomes the next value of the chain. Serialize prefers the raw text and
 * builds the value from its parts only when there is none. Methods that add to the chain admit
 * only values of the head's type.
 */
#include "SipParser/CSipHeader.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <cstring>

namespace JxTech
{

namespace
{

// In these headers a URI without brackets is an error. A new type with the same rule must be added
// here, or it gets the optional one.
constexpr ESipHeaderType aeANGLE_BRACKETS_REQUIRED[] = {
    eHDR_ALERT_INFO,       eHDR_CALL_INFO,         eHDR_ERROR_INFO, eHDR_HISTORY_INFO, eHDR_IDENTITY_INFO,
    eHDR_P_ASSOCIATED_URI, eHDR_P_CALLED_PARTY_ID, eHDR_PATH,       eHDR_RECORD_ROUTE, eHDR_ROUTE,
    eHDR_SERVICE_ROUTE};

CNameAddr::EAngleBracket GetAngleBracketRule(ESipHeaderType eType)
{
    const bool bRequired = std::find(std::begin(aeANGLE_BRACKETS_REQUIRED), std::end(aeANGLE_BRACKETS_REQUIRED),
                                     eType) != std::end(aeANGLE_BRACKETS_REQUIRED);
    return bRequired ? CNameAddr::eANGLE_BRACKET_REQUIRED : CNameAddr::eANGLE_BRACKET_OPTIONAL;
}

JxResult TellEnd(const char* pc)
{
    return *pc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

} // namespace

CSipHeader::CSipHeader(ESipHeaderType eType) : m_eType(eType) {}

CSipHeader::CSipHeader(ESipHeaderType eType, const CString& rstrName, CRawHeader rawHeader)
    : m_eType(eType), m_rawHeader(std::move(rawHeader))
{
    // The descriptor table cannot know the name of an extension header, so the name is kept with
    // the value, in the second token.
    if (eType == eHDR_EXTENSION)
    {
        GetSecondValue() = rstrName;
    }
}

// Walks the chain in a loop instead of recursing, so a long chain costs no stack. Each value gets
// a parameter list of its own.
CSipHeader::CSipHeader(const CSipHeader& rFrom) : m_eType(rFrom.m_eType)
{
    CSipHeader* pTo = this;
    for (const CSipHeader* pFrom = &rFrom;; pFrom = pFrom->m_pNext.get())
    {
        pTo->m_rawHeader = pFrom->m_rawHeader;
        pTo->m_pParamList = pFrom->m_pParamList ? std::make_unique<CGenParamList>(*pFrom->m_pParamList) : nullptr;
        pTo->m_value = pFrom->m_value;
        if (!pFrom->m_pNext)
        {
            return;
        }
        pTo->m_pNext = std::make_unique<CSipHeader>(m_eType);
        pTo = pTo->m_pNext.get();
    }
}

CSipHeader::~CSipHeader()
{
    // One after the other: a chain may be long, and a thread's stack short.
    std::unique_ptr<CSipHeader> pNext = std::move(m_pNext);
    while (pNext)
    {
        pNext = std::move(pNext->m_pNext);
    }
}

CSipHeader& CSipHeader::operator=(const CSipHeader& rFrom)
{
    if (this != &rFrom)
    {
        // The copy is complete before this object changes, since rFrom may be a value of this very
        // chain.
        CSipHeader copy(rFrom);
        std::unique_ptr<CSipHeader> pOldChain = std::move(m_pNext);
        m_eType = copy.m_eType;
        m_rawHeader = std::move(copy.m_rawHeader);
        m_pParamList = std::move(copy.m_pParamList);
        m_value = std::move(copy.m_value);
        m_pNext = std::move(copy.m_pNext);
    }
    return *this;
}

// An extension name of two or more characters counts as long and a single character as compact, so
// at most one of the two name getters answers it.
std::string_view CSipHeader::GetLongHeaderName() const
{
    if (m_eType != eHDR_EXTENSION)
    {
        return Descriptor().m_longName;
    }
    return GetSecondValue().GetSize() >= 2 ? GetSecondValue().View() : std::string_view();
}

std::string_view CSipHeader::GetShortHeaderName() const
{
    if (m_eType != eHDR_EXTENSION)
    {
        return Descriptor().m_compactName;
    }
    return GetSecondValue().GetSize() == 1 ? GetSecondValue().View() : std::string_view();
}

std::string_view CSipHeader::GetHeaderName(ESipHeaderType eType)
{
    const SHeaderDescriptor& rstDescriptor = g_astHeaderDescriptor[eType];
    return ms_bUseShortName && !rstDescriptor.m_compactName.empty() ? rstDescriptor.m_compactName
                                                                    : rstDescriptor.m_longName;
}

std::string_view CSipHeader::GetHeaderName() const
{
    if (m_eType != eHDR_EXTENSION)
    {
        return GetHeaderName(m_eType);
    }
    return ms_bUseShortName && GetSecondValue().GetSize() == 1 ? GetShortHeaderName() : GetLongHeaderName();
}

// Makes the variant hold a TValue, which throws away a value of another type. Asking for a kind
// that does not fit the header type therefore destroys what was parsed. The const form below
// changes nothing.
template <typename TValue>
TValue& CSipHeader::Value()
{
    if (!std::holds_alternative<TValue>(m_value))
    {
        if constexpr (std::is_same_v<TValue, CGenericParam>)
        {
            return m_value.emplace<CGenericParam>(CGenericParam::eCS_SIP_HEADER);
        }
        else
        {
            return m_value.emplace<TValue>();
        }
    }
    return std::get<TValue>(m_value);
}

template <typename TValue>
const TValue& CSipHeader::Value() const
{
    if (const TValue* pValue = std::get_if<TValue>(&m_value); pValue != nullptr)
    {
        return *pValue;
    }
    // When another type is held, a reader gets a shared empty object. It is static, so the
    // reference stays good after the return.
    if constexpr (std::is_same_v<TValue, CGenericParam>)
    {
        static const CGenericParam none(CGenericParam::eCS_SIP_HEADER);
        return none;
    }
    else
    {
        static const TValue none{};
        return none;
    }
}

CSipHeader::STokens& CSipHeader::Tokens()
{
    return Value<STokens>();
}
const CSipHeader::STokens& CSipHeader::Tokens() const
{
    return Value<STokens>();
}
CNameAddr& CSipHeader::GetNameAddr()
{
    return Value<SAddress>().m_nameAddr;
}
const CNameAddr& CSipHeader::GetNameAddr() const
{
    return Value<SAddress>().m_nameAddr;
}
bool CSipHeader::IsStar() const
{
    return Value<SAddress>().m_bStar;
}
void CSipHeader::SetStar(bool bStar)
{
    Value<SAddress>().m_bStar = bStar;
}
CGenericParam& CSipHeader::GetGenericParam()
{
    return Value<CGenericParam>();
}
const CGenericParam& CSipHeader::GetGenericParam() const
{
    return Value<CGenericParam>();
}
CDate& CSipHeader::GetDate()
{
    return Value<CDate>();
}
const CDate& CSipHeader::GetDate() const
{
    return Value<CDate>();
}
CMailboxUri& CSipHeader::GetMailbox()
{
    return Value<CMailboxUri>();
}
const CMailboxUri& CSipHeader::GetMailbox() const
{
    return Value<CMailboxUri>();
}

CGenParamList* CSipHeader::InternalGetParamList(JxResult* pres) const
{
    if (pres != nullptr)
    {
        *pres = m_pParamList                        ? resS_OK
                : Descriptor().Has(eCFG_PARAMETERS) ? resSW_SIPPARSER_NOT_PRESENT
                                                    : resFE_UNEXPECTED;
    }
    return m_pParamList.get();
}

JxResult CSipHeader::SetParamList(std::unique_ptr<CGenParamList> pParamList)
{
    if (!Descriptor().Has(eCFG_PARAMETERS))
    {
        return resFE_UNEXPECTED;
    }
    m_pParamList = std::move(pParamList);
    return resS_OK;
}

const CToken* CSipHeader::GetParam(std::string_view name) const
{
    const CGenericParam* pParam = m_pParamList ? (*m_pParamList)[name] : nullptr;
    return pParam == nullptr ? nullptr : &pParam->GetValue();
}

CToken* CSipHeader::GetParam(std::string_view name, EParameterCreationBehavior eCreate, JxResult* pres)
{
    // For a type that takes no parameters the wish to create is ignored, and the answer is null.
    const bool bCreate = eCreate == eCREATE_IF_NOT_FOUND && Descriptor().Has(eCFG_PARAMETERS);
    if (!m_pParamList && bCreate)
    {
        m_pParamList = std::make_unique<CGenParamList>();
    }
    CGenParamList* pParamList = InternalGetParamList(pres);
    if (pParamList == nullptr)
    {
        return nullptr;
    }
    if (CGenericParam* pParam = (*pParamList)[name]; pParam != nullptr)
    {
        return &pParam->GetValue();
    }
    return bCreate ? &pParamList->Append(CGenericParam::eCS_SIP_HEADER, CString(name), CString()).GetValue() : nullptr;
}

JxResult CSipHeader::SetParam(std::string_view name, const CString& rstrValue)
{
    CToken* ptokValue = GetParam(name, eCREATE_IF_NOT_FOUND);
    if (ptokValue == nullptr)
    {
        return resFE_UNEXPECTED;
    }
    *ptokValue = rstrValue;
    return resS_OK;
}

unsigned CSipHeader::GetNbNextHeaders() const
{
    unsigned uCount = 0;
    for (const CSipHeader* p = m_pNext.get(); p != nullptr; p = p->m_pNext.get())
    {
        ++uCount;
    }
    return uCount;
}

unsigned CSipHeader::GetNbParsedHeaders() const
{
    unsigned uCount = 0;
    for (const CSipHeader* p = this; p != nullptr; p = p->m_pNext.get())
    {
        uCount += p->IsParsed() ? 1 : 0;
    }
    return uCount;
}

CSipHeader* CSipHeader::InternalGetNextHeader(unsigned uIndex) const
{
    // Index 0 is the value behind this one, so the head cannot be reached by an index. The answer
    // is null when the chain is shorter.
    CSipHeader* p = m_pNext.get();
    for (; p != nullptr && uIndex != 0; --uIndex)
    {
        p = p->m_pNext.get();
    }
    return p;
}

// The pointer is moved from only on success; after a failure the caller still owns the header. A
// header with a chain of its own is appended whole.
JxResult CSipHeader::AppendNextHeader(std::unique_ptr<CSipHeader>&& rpHeader)
{
    if (!JX_ASSERT(rpHeader != nullptr) || !Descriptor().Has(eCFG_MULTIPLE_VALUES) || rpHeader->m_eType != m_eType)
    {
        return resFE_INVALID_ARGUMENT;
    }
    CSipHeader* pLast = this;
    while (pLast->m_pNext)
    {
        pLast = pLast->m_pNext.get();
    }
    pLast->m_pNext = std::move(rpHeader);
    return resS_OK;
}

JxResult CSipHeader::InsertNextHeader(unsigned uIndex, std::unique_ptr<CSipHeader>&& rpHeader)
{
    // The work is done on the value in front: for index 0 that is this header, for index 2 the
    // next header with index 1. An index beyond the end gives null and is refused.
    CSipHeader* pBefore = uIndex == 0 ? this : InternalGetNextHeader(uIndex - 1);
    // A header that already has followers is refused, since linking it in overwrites its m_pNext
    // and would destroy them.
    if (!JX_ASSERT(rpHeader != nullptr) || !Descriptor().Has(eCFG_MULTIPLE_VALUES) || rpHeader->m_eType != m_eType ||
        rpHeader->m_pNext || pBefore == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    rpHeader->m_pNext = std::move(pBefore->m_pNext);
    pBefore->m_pNext = std::move(rpHeader);
    return resS_OK;
}

std::unique_ptr<CSipHeader> CSipHeader::UnlinkNextHeader(unsigned uIndex)
{
    CSipHeader* pBefore = uIndex == 0 ? this : InternalGetNextHeader(uIndex - 1);
    if (pBefore == nullptr || !pBefore->m_pNext)
    {
        return nullptr;
    }
    std::unique_ptr<CSipHeader> pUnlinked = std::move(pBefore->m_pNext);
    // Closes the gap and leaves the unlinked value without followers, so the rest of the chain
    // does not go with it.
    pBefore->m_pNext = std::move(pUnlinked->m_pNext);
    return pUnlinked;
}

JxResult CSipHeader::RemoveNextHeader(unsigned uIndex)
{
    return UnlinkNextHeader(uIndex) != nullptr ? resS_OK : resFE_INVALID_ARGUMENT;
}

JxResult CSipHeader::ReplaceNextHeader(std::unique_ptr<CSipHeader>&& rpHeader)
{
    if (!Descriptor().Has(eCFG_MULTIPLE_VALUES) || (rpHeader && rpHeader->m_eType != m_eType))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_pNext = std::move(rpHeader);
    return resS_OK;
}

void CSipHeader::ResetValue()
{
    m_pParamList.reset();
    if (m_eType == eHDR_EXTENSION)
    {
        // The name of an extension header must survive in the second token, so the variant is not
        // emptied as a whole.
        GetValue().EraseAll();
        return;
    }
    m_value.emplace<std::monostate>();
}

bool CSipHeader::HasValue() const
{
    switch (Descriptor().GetDataType())
    {
    case eDT_NAME_ADDR:
    case eDT_CONTACT:
        return IsStar() || GetNameAddr().GetUri() != nullptr;
    case eDT_GENERIC_PARAM:
        return !GetGenericParam().GetName().IsEmpty();
    case eDT_DATE:
        return GetDate().m_uYear != 0 && GetDate().m_uDay != 0;
    case eDT_MAILBOX:
        return !GetMailbox().IsEmpty();
    case eDT_PARAMS_ONLY:
        return m_pParamList != nullptr;
    default:
        return !GetValue().IsEmpty();
    }
}

bool CSipHeader::IsEmptyValue() const
{
    // Raw text that is not empty rules this out even before it is parsed, when HasValue would
    // still answer no.
    return Descriptor().Has(eCFG_EMPTY_ALLOWED) && (!m_rawHeader || m_rawHeader->View().empty()) && !HasValue();
}

// Reads up to two more tokens behind the first. For a Via with "SIP/2.0/UDP" the caller has read
// "SIP"; with '/' and uMore 2 this takes "2.0" and "UDP". A NUL as separator means that white
// space alone divides them, as in the CSeq "1 INVITE" with uMore 1. The result is that of the last
// token read, so it tells whether text follows.
JxResult CSipHeader::ParseMoreTokens(JxResult resFirst, const char*& rpc, char cSeparator, unsigned uMore)
{
    if (JxFailed(resFirst))
    {
        return resFirst;
    }
    JxResult res = resFirst;
    for (CToken* ptok : {&Tokens().m_tokSecond, &Tokens().m_tokThird})
    {
        if (uMore-- == 0)
        {
            break;
        }
        if (cSeparator != '\0' && JxFailed(CStringHelper::SkipToData(rpc, cSeparator)))
        {
            return resFE_UNEXPECTED;
        }
        res = ptok->Parse(rpc);
        if (JxFailed(res))
        {
            return resFE_UNEXPECTED;
        }
    }
    return res;
}

JxResult CSipHeader::TakeText(const char*& rpc, const char* pcEnd)
{
    // The value ends before the white space that a ";" or a fold may have in front.
    const std::string_view text = Trim({rpc, static_cast<size_t>(pcEnd - rpc)}, " \t\r\n");
    if (const JxResult res = GetValue().Assign(text); JxFailed(res))
    {
        return res;
    }
    rpc = pcEnd;
    return CStringHelper::SkipLWS(rpc);
}

JxResult CSipHeader::ParseString(const char*& rpc)
{
    const bool bPlain = m_eType == eHDR_CALL_ID; // Its words may hold a lone quote or bracket.
    const char* pc = rpc;
    // A comma or ";" ends the value only outside quotes and angle brackets: in "a,b";c with its
    // quotes, the value runs to the closing quote.
    while (*pc != '\0' && *pc != ';' && *pc != ',' && !CStringHelper::IsLineTerminator(pc))
    {
        // The test for the first character must come first, since pc[-1] would lie in front of the
        // text.
        if (*pc == '"' && !bPlain && (pc == rpc || pc[-1] != '\\'))
        {
            pc = CStringHelper::FindQuotedStringEnd(pc);
            if (pc == nullptr)
            {
                return resFE_UNEXPECTED;
            }
            // pc is already behind the closing quote, so the step at the end of the loop would
            // skip a character.
            continue;
        }
        if (*pc == '<' && !bPlain)
        {
            do
            {
                ++pc;
                if (*pc == '\0' || CStringHelper::IsLineTerminator(pc))
                {
                    return resFE_UNEXPECTED;
                }
            }
            while (*pc != '>');
        }
        ++pc;
    }
    return TakeText(rpc, pc);
}

// Commas and ";" are plain text here, so the value takes the rest of the line.
JxResult CSipHeader::ParseFreeString(const char*& rpc)
{
    const char* pc = rpc;
    while (*pc != '\0' && !CStringHelper::IsLineTerminator(pc))
    {
        ++pc;
    }
    return TakeText(rpc, pc);
}

JxResult CSipHeader::ParseRetryAfter(const char*& rpc)
{
    const JxResult res = GetValue().Parse(rpc);
    if (JxFailed(res))
    {
        return res;
    }
    // A token may hold letters too, so "12a" passes Parse and is refused only here.
    if (!CStringHelper::IsDigit(GetValue().View()))
    {
        return resFE_UNEXPECTED;
    }
    if (*rpc != '(')
    {
        return res;
    }
    const char* pcComment = ++rpc;
    while (*rpc != ')')
    {
        if (*rpc == '\0' || CStringHelper::IsLineTerminator(rpc))
        {
            return resFE_UNEXPECTED;
        }
        ++rpc;
    }
    // "120 (in a meeting)" gives the value "120" and the second token "in a meeting", without the
    // round brackets.
    GetSecondValue().Assign({pcComment, static_cast<size_t>(rpc - pcComment)});
    ++rpc;
    return CStringHelper::SkipLWS(rpc);
}

JxResult CSipHeader::ParseValue(const char*& rpc)
{
    switch (Descriptor().GetDataType())
    {
    case eDT_TOKEN:
    case eDT_CREDENTIALS:
        return GetValue().Parse(rpc);
    case eDT_CSEQ:
        return ParseMoreTokens(GetValue().Parse(rpc), rpc, '\0', 1);
    case eDT_RACK:
        return ParseMoreTokens(GetValue().Parse(rpc), rpc, '\0', 2);
    case eDT_MEDIA_TYPE:
        return ParseMoreTokens(GetValue().Parse(rpc), rpc, '/', 1);
    case eDT_VIA:
    {
        const JxResult res = ParseMoreTokens(GetValue().Parse(rpc), rpc, '/', 2);
        return JxFailed(res) ? res : GetSentBy().Parse(CStringHelper::eALLOW_LWS, rpc);
    }
    case eDT_CONTACT:
        // A star counts only when nothing but white space stands between it and the end or a
        // comma. In "* <sip:a@b>" it is a display name, so that text goes on to CNameAddr.
        if (*rpc == '*')
        {
            const char* pc = rpc + 1;
            CStringHelper::SkipLWS(pc);
            if (*pc == '\0' || *pc == ',')
            {
                SetStar(true);
                rpc = pc;
                return TellEnd(pc);
            }
        }
        return GetNameAddr().Parse(rpc, CNameAddr::eANGLE_BRACKET_OPTIONAL);
    case eDT_NAME_ADDR:
        return GetNameAddr().Parse(rpc, GetAngleBracketRule(m_eType));
    case eDT_STRING:
        return ParseString(rpc);
    case eDT_FREE_STRING:
        return ParseFreeString(rpc);
    case eDT_GENERIC_PARAM:
        return GetGenericParam().Parse(rpc);
    case eDT_DATE:
        return GetDate().Parse(rpc);
    case eDT_RETRY_AFTER:
        return ParseRetryAfter(rpc);
    case eDT_MAILBOX:
        return GetMailbox().Parse(IUri::eDISALLOW_SPECIAL_CHARACTERS, rpc);
    case eDT_PARAMS_ONLY:
        // Nothing is taken here: ParseParams reads the whole text.
        return TellEnd(rpc);
    }
    return resFE_UNEXPECTED;
}

JxResult CSipHeader::ParseParams(const char*& rpc)
{
    const EDataType eDataType = Descriptor().GetDataType();
    // These two kinds divide their parameters by commas, and the first one needs no separator in
    // front. A comma among them therefore belongs to the list and does not start another header
    // value.
    const bool bCommas = eDataType == eDT_CREDENTIALS || eDataType == eDT_PARAMS_ONLY;
    if (!bCommas && *rpc != ';')
    {
        return TellEnd(rpc);
    }
    auto pParamList = std::make_unique<CGenParamList>();
    const JxResult res = pParamList->Parse(
        CGenericParam::eCS_SIP_HEADER, rpc,
        bCommas ? CGenParamList::eSTART_WITHOUT_SEPARATOR : CGenParamList::eSTART_WITH_SEPARATOR, bCommas ? ',' : ';');
    if (JxSucceeded(res))
    {
        m_pParamList = std::move(pParamList);
    }
    return res;
}

JxResult CSipHeader::ParseOne(const char*& rpc, const char* pcEnd)
{
    const bool bFreeString = Descriptor().GetDataType() == eDT_FREE_STRING;
    JxResult res;
    // An empty value succeeds only where the descriptor allows it. A free string may begin with a
    // comma or "&", so for that kind these are text.
    if (rpc == pcEnd || CStringHelper::IsLineTerminator(rpc) || (!bFreeString && (*rpc == ',' || *rpc == '&')))
    {
        res = Descriptor().Has(eCFG_EMPTY_ALLOWED) ? resS_SIPPARSER_DATA_FOLLOWS : resFE_INVALID_ARGUMENT;
    }
    else
    {
        res = ParseValue(rpc);
    }
    if (JxSucceeded(res) && Descriptor().Has(eCFG_PARAMETERS))
    {
        res = ParseParams(rpc);
    }
    if (JxFailed(res))
    {
        ResetValue();
    }
    return res;
}

// The rest of the line becomes the next value.
void CSipHeader::SplitAtComma(const char* pcComma)
{
    const char* pcNext = pcComma + 1;
    CStringHelper::SkipLWS(pcNext);
    // With "a, b" pcComma is at 1 and pcNext at 3: this value shrinks to the 1 character at 0, and
    // the rest starts at 3 with 1 character.
    CRawHeader rest = m_rawHeader->SplitAt(pcComma, pcNext);
    if (Descriptor().GetDataType() == eDT_STRING && !m_rawHeader->View().empty())
    {
        GetValue().Assign(m_rawHeader->View());
    }
    // The name of an extension header goes along, since the new value has no other source for it.
    auto pNext = std::make_unique<CSipHeader>(
        m_eType, m_eType == eHDR_EXTENSION ? CString(GetSecondValue()) : CString(), std::move(rest));
    // The rest goes directly behind this value and in front of those already chained, which keeps
    // the order.
    pNext->m_pNext = std::move(m_pNext);
    m_pNext = std::move(pNext);
}

// uCount is the number of values wanted, 0 for all. With the comma list "a, b, c", Parse(2) reads
// "a", cuts off "b, c", reads "b", cuts off "c" and answers resS_OK with "c" still raw. Parse(1)
// answers resS_SIPPARSER_DATA_FOLLOWS, and Parse(5) reads all three and answers
// resSW_SIPPARSER_FEWER_VALUES. Values already parsed are counted but not read again.
JxResult CSipHeader::Parse(unsigned uCount)
{
    unsigned uDone = 0;
    for (CSipHeader* pValue = this; pValue != nullptr; pValue = pValue->m_pNext.get())
    {
        // Each comma makes the chain grow while this loop runs, so the limit is checked at every
        // value and not once in front.
        if (++uDone > uMAX_HEADER_VALUES)
        {
            return resFE_UNEXPECTED;
        }
        if (!pValue->IsParsed())
        {
            if (!pValue->m_rawHeader)
            {
                return resFE_UNEXPECTED;
            }
            const char* pc = pValue->m_rawHeader->Begin();
            const char* pcEnd = pValue->m_rawHeader->End();
            if (const JxResult res = pValue->ParseOne(pc, pcEnd); JxFailed(res))
            {
                return res;
            }
            // A reader may stop early only in front of a comma, and only when the type is a comma
            // list. Any other leftover undoes the value just read.
            if (pc < pcEnd)
            {
                if (*pc != ',' || !Descriptor().Has(eCFG_COMMA_LIST))
                {
                    pValue->ResetValue();
                    return resFE_UNEXPECTED;
                }
                pValue->SplitAtComma(pc);
            }
        }
        if (uCount == 1)
        {
            const CSipHeader* pLast = pValue;
            while (pLast->m_pNext)
            {
                pLast = pLast->m_pNext.get();
            }
            return pLast->IsParsed() ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
        }
        if (uDone == uCount)
        {
            return resS_OK;
        }
    }
    return uCount == 0 ? resS_OK : resSW_SIPPARSER_FEWER_VALUES;
}

void CSipHeader::Serialize(CBlob& rblob) const
{
    // Raw text wins, so a changed value or parameter shows only after the raw text is gone. Just
    // this one value is written; the rest of the chain is left to the caller.
    if (m_rawHeader)
    {
        rblob.Append(m_rawHeader->View());
        return;
    }

    const EDataType eDataType = Descriptor().GetDataType();
    switch (eDataType)
    {
    case eDT_CSEQ:
    case eDT_RACK:
    case eDT_MEDIA_TYPE:
    case eDT_VIA:
    {
        const char* pszSeparator = eDataType == eDT_MEDIA_TYPE || eDataType == eDT_VIA ? "/" : " ";
        if (GetValue().IsEmpty())
        {
            break;
        }
        GetValue().Serialize(rblob);
        rblob.Append(pszSeparator);
        GetSecondValue().Serialize(rblob);
        if (eDataType == eDT_RACK || eDataType == eDT_VIA)
        {
            rblob.Append(pszSeparator);
            GetThirdValue().Serialize(rblob);
        }
        if (eDataType == eDT_VIA)
        {
            rblob.Append(" ");
            GetSentBy().Serialize(rblob);
        }
        break;
    }
    case eDT_NAME_ADDR:
    case eDT_CONTACT:
        if (IsStar())
        {
            rblob.Append("*");
            break;
        }
        GetNameAddr().Serialize(rblob);
        break;
    case eDT_GENERIC_PARAM:
        GetGenericParam().Serialize(rblob);
        break;
    case eDT_DATE:
        GetDate().Serialize(rblob);
        break;
    case eDT_RETRY_AFTER:
        GetValue().Serialize(rblob);
        if (!GetSecondValue().IsEmpty())
        {
            rblob.Append(" (");
            GetSecondValue().Serialize(rblob);
            rblob.Append(")");
        }
        break;
    case eDT_MAILBOX:
        GetMailbox().Serialize(rblob);
        break;
    case eDT_PARAMS_ONLY:
        break;
    default:
        GetValue().Serialize(rblob);
        break;
    }

    if (m_pParamList && !m_pParamList->IsEmpty())
    {
        // The first parameter needs its own lead: a blank behind the scheme of credentials, a ";"
        // behind other values, and nothing where no value stands in front.
        const bool bCommas = eDataType == eDT_CREDENTIALS || eDataType == eDT_PARAMS_ONLY;
        if (eDataType != eDT_PARAMS_ONLY)
        {
            rblob.Append(bCommas ? " " : ";");
        }
        m_pParamList->Serialize(rblob, bCommas ? ',' : ';');
    }
}

bool CSipHeader::IsSingleHdrEquivalent(const CSipHeader& rOther) const
{
    // Needed for values that equal nothing by the rules below, such as an address without a URI.
    if (this == &rOther)
    {
        return true;
    }
    // Lists are compared by content only when both exist; an absent list and an empty one differ.
    if (m_eType != rOther.m_eType || (m_pParamList == nullptr) != (rOther.m_pParamList == nullptr) ||
        (m_pParamList && !(*m_pParamList == *rOther.m_pParamList)))
    {
        return false;
    }
    switch (Descriptor().GetDataType())
    {
    case eDT_NAME_ADDR:
    case eDT_CONTACT:
        return IsStar() ? rOther.IsStar() : GetNameAddr() == rOther.GetNameAddr();
    case eDT_GENERIC_PARAM:
        return !GetGenericParam().GetName().IsEmpty() && GetGenericParam() == rOther.GetGenericParam();
    case eDT_DATE:
        return GetDate() == rOther.GetDate();
    case eDT_MAILBOX:
        return GetMailbox() == rOther.GetMailbox();
    case eDT_PARAMS_ONLY:
        return true;
    default:
        break;
    }
    // Two empty first tokens are equal only when both headers are allowed to be empty and neither
    // has raw text waiting.
    const bool bSameFirst =
        GetValue().IsEmpty() ? IsEmptyValue() && rOther.IsEmptyValue() : GetValue() == rOther.GetValue();
    return bSameFirst && GetSecondValue() == rOther.GetSecondValue() && GetThirdValue() == rOther.GetThirdValue() &&
           GetSentBy() == rOther.GetSentBy();
}

bool CSipHeader::IsEquivalent(CSipHeader& rOther)
{
    // Both chains are parsed to the end first, as the comparison works on parsed values; this is
    // why neither header is const.
    if (m_eType != rOther.m_eType || JxFailed(Parse(0)) || JxFailed(rOther.Parse(0)))
    {
        return false;
    }
    const auto IsIn = [](const CSipHeader& rValue, const CSipHeader* pChain) {
        while (pChain != nullptr && !rValue.IsSingleHdrEquivalent(*pChain))
        {
            pChain = pChain->m_pNext.get();
        }
        return pChain != nullptr;
    };
    const auto AreAllIn = [&IsIn](const CSipHeader* pValues, const CSipHeader* pChain) {
        while (pValues != nullptr && IsIn(*pValues, pChain))
        {
            pValues = pValues->m_pNext.get();
        }
        return pValues == nullptr;
    };
    // Order does not matter. The test must run both ways: all of "a, a" is in "a, b", but "b" is
    // not in "a, a". The count in turn tells "a, a" from "a".
    return GetNbNextHeaders() == rOther.GetNbNextHeaders() && AreAllIn(this, &rOther) && AreAllIn(&rOther, this);
}

} // namespace JxTech
