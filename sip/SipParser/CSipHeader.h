#pragma once

#include "Cap/CThreadStock.h"
#include "SipParser/CDate.h"
#include "SipParser/CMailboxUri.h"
#include "SipParser/CNameAddr.h"
#include "SipParser/CRawHeader.h"
#include "SipParser/SipVocabulary.h"

#include <optional>
#include <variant>

namespace JxTech
{

// One value of one SIP header, with the further values of the same header chained behind it.
//
// A received value is raw text until it is parsed (CHeaderList::Get does it), and is written back as that
// text: who changes a parsed value calls RemoveRawHeader(), else the change is not written.
class CSipHeader : public CStocked<CSipHeader>
{
public:
    enum EParameterCreationBehavior
    {
        eDONT_CREATE,
        eCREATE_IF_NOT_FOUND
    };

    // Writes compact names where there are some.
    static inline bool ms_bUseShortName = false;

    explicit CSipHeader(ESipHeaderType eType);
    // A value to be parsed when it is asked for.
    CSipHeader(const CString& rstrName, CRawHeader rawHeader)
        : CSipHeader(JxConvertSipHeader(rstrName), rstrName, std::move(rawHeader))
    {
    }
    CSipHeader(ESipHeaderType eType, const CString& rstrName, CRawHeader rawHeader);
    CSipHeader(const CSipHeader& rFrom); // The whole chain.
    ~CSipHeader();
    CSipHeader& operator=(const CSipHeader& rFrom);

    ESipHeaderType GetType() const { return m_eType; }
    // Empty when there is none: an unknown header has just the name that it came with.
    std::string_view GetLongHeaderName() const;
    std::string_view GetShortHeaderName() const;
    std::string_view GetHeaderName() const; // The one it is written under.
    static std::string_view GetHeaderName(ESipHeaderType eType);

    // The value, by the kind of header. Each exists for its own kinds only: for others it reads as an empty one, and
    // asking a header that may be changed for a value of another kind loses the value that it has.
    //
    // GetValue is the text or first word: the number of a CSeq, the type of a Content-Type, the protocol name of
    // a Via. The second is the method of a CSeq, the subtype, the version of a Via, the CSeq number of an RAck, the
    // comment of a Retry-After; the third the transport of a Via and the method of an RAck.
    CToken& GetValue() { return Tokens().m_tokFirst; }
    const CToken& GetValue() const { return Tokens().m_tokFirst; }
    CToken& GetSecondValue() { return Tokens().m_tokSecond; }
    const CToken& GetSecondValue() const { return Tokens().m_tokSecond; }
    CToken& GetThirdValue() { return Tokens().m_tokThird; }
    const CToken& GetThirdValue() const { return Tokens().m_tokThird; }
    CHostPort& GetSentBy() { return Tokens().m_hostPort; } // Via.
    const CHostPort& GetSentBy() const { return Tokens().m_hostPort; }
    CNameAddr& GetNameAddr();
    const CNameAddr& GetNameAddr() const;
    bool IsStar() const; // Contact: *
    void SetStar(bool bStar);
    CGenericParam& GetGenericParam();
    const CGenericParam& GetGenericParam() const;
    CDate& GetDate();
    const CDate& GetDate() const;
    CMailboxUri& GetMailbox();
    const CMailboxUri& GetMailbox() const;

    // Parameters. Results: resSW_SIPPARSER_NOT_PRESENT without a list, resFE_UNEXPECTED for a header that takes none.
    CGenParamList* InternalGetParamList(JxResult* pres = nullptr) const;
    JxResult SetParamList(std::unique_ptr<CGenParamList> pParamList);
    CToken* GetParam(std::string_view name, EParameterCreationBehavior eCreate = eDONT_CREATE,
                     JxResult* pres = nullptr);
    const CToken* GetParam(std::string_view name) const;
    JxResult SetParam(std::string_view name, const CString& rstrValue);

    // The values behind this one; index 0 is the next. On failure a given header stays with the caller.
    unsigned GetNbNextHeaders() const;
    unsigned GetNbParsedHeaders() const; // This one included.
    CSipHeader* InternalGetNextHeader(unsigned uIndex = 0) const;
    JxResult AppendNextHeader(std::unique_ptr<CSipHeader>&& rpHeader);
    JxResult InsertNextHeader(unsigned uIndex, std::unique_ptr<CSipHeader>&& rpHeader);
    JxResult RemoveNextHeader(unsigned uIndex);
    std::unique_ptr<CSipHeader> UnlinkNextHeader(unsigned uIndex);
    JxResult ReplaceNextHeader(std::unique_ptr<CSipHeader>&& rpHeader);

    bool HasRawHeader() const { return m_rawHeader.has_value(); }
    const CRawHeader* GetRawHeader() const { return m_rawHeader ? &*m_rawHeader : nullptr; }
    void SetRawHeader(CRawHeader rawHeader) { m_rawHeader = std::move(rawHeader); }
    void RemoveRawHeader() { m_rawHeader.reset(); }

    void ResetValue(); // The value and its parameters.
    bool IsParsed() const { return HasValue() || IsEmptyValue(); }

    // Parses the first uCount values of the chain, 0: all of them.
    JxResult Parse(unsigned uCount);

    // This one value, without its name.
    void Serialize(CBlob& rblob) const;

    bool IsSingleHdrEquivalent(const CSipHeader& rOther) const;
    // The same values in any order; parses both chains.
    bool IsEquivalent(CSipHeader& rOther);

private:
    friend class CHeaderList;

    struct STokens
    {
        CToken m_tokFirst{CToken::eCS_SIP_HEADER};
        CToken m_tokSecond{CToken::eCS_SIP_HEADER}; // The own name of an extension header.
        CToken m_tokThird{CToken::eCS_SIP_HEADER};
        CHostPort m_hostPort;
    };
    struct SAddress
    {
        CNameAddr m_nameAddr;
        bool m_bStar = false;
    };

    const SHeaderDescriptor& Descriptor() const { return g_astHeaderDescriptor[m_eType]; }
    template <typename TValue>
    TValue& Value();
    template <typename TValue>
    const TValue& Value() const;
    STokens& Tokens();
    const STokens& Tokens() const;

    bool HasValue() const;
    bool IsEmptyValue() const;
    JxResult ParseOne(const char*& rpc, const char* pcEnd);
    JxResult ParseValue(const char*& rpc);
    JxResult ParseMoreTokens(JxResult resFirst, const char*& rpc, char cSeparator, unsigned uMore);
    JxResult TakeText(const char*& rpc, const char* pcEnd);
    JxResult ParseString(const char*& rpc);
    JxResult ParseFreeString(const char*& rpc);
    JxResult ParseRetryAfter(const char*& rpc);
    JxResult ParseParams(const char*& rpc);
    void SplitAtComma(const char* pcComma);

    ESipHeaderType m_eType;
    std::optional<CRawHeader> m_rawHeader;
    std::unique_ptr<CGenParamList> m_pParamList;
    std::unique_ptr<CSipHeader> m_pNext;
    // Made when the value is parsed or first written to.
    std::variant<std::monostate, STokens, SAddress, CGenericParam, CDate, CMailboxUri> m_value;
};

} // namespace JxTech
