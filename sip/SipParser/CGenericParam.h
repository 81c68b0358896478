#pragma once

#include "SipParser/CStockAllocator.h"
#include "SipParser/CToken.h"

#include <memory>

namespace JxTech
{

// One parameter of a header or a URI: a name, with or without a value.
//
// A header parameter whose value was a quoted string keeps the quotes and escapes in its value.
class CGenericParam : public CStocked<CGenericParam>
{
public:
    enum ECharSet : uint8_t
    {
        eCS_SIPURI_PARAM = CToken::eCS_SIPURI_PARAM,
        eCS_TELURI_PARAM = CToken::eCS_TELURI_PARAM,
        eCS_SIP_HEADER = CToken::eCS_SIPHEADER_PARAM
    };

    explicit CGenericParam(ECharSet eCharSet);
    CGenericParam(ECharSet eCharSet, const CString& rstrName, const CString& rstrValue);

    CToken& GetName() { return m_tokName; }
    const CToken& GetName() const { return m_tokName; }
    CToken& GetValue() { return m_tokValue; }
    const CToken& GetValue() const { return m_tokValue; }

    JxResult Parse(const char*& rpc);
    void Serialize(CBlob& rblob) const;
    void Reset();

    bool operator==(const CGenericParam& rOther) const
    {
        return m_tokName == rOther.m_tokName && m_tokValue == rOther.m_tokValue;
    }

    // What the branch of a Via begins with when it was made by the rules of RFC 3261.
    static constexpr std::string_view ms_szMAGIC_COOKIE = "z9hG4bK";
    bool ViaBranchStartsWithMagicCookie() const;

private:
    CToken m_tokName;
    CToken m_tokValue;
};

// The parameters of a header or a URI, in order. Names may repeat; look-ups find the first.
class CGenParamList : public CStocked<CGenParamList>
{
public:
    enum EStartWithSeparator
    {
        eSTART_WITHOUT_SEPARATOR,
        eSTART_WITH_SEPARATOR
    };

    CGenParamList() = default;
    CGenParamList(const CGenParamList& rFrom) { *this = rFrom; }
    CGenParamList(CGenParamList&&) noexcept = default;
    CGenParamList& operator=(const CGenParamList& rFrom);
    CGenParamList& operator=(CGenParamList&&) noexcept = default;

    // Replaces the content. After a failure the parameters before it are left: discard the list.
    JxResult Parse(CGenericParam::ECharSet eCharSet, const char*& rpc, EStartWithSeparator eStart, char cSeparator);
    void Serialize(CBlob& rblob, char cSeparator) const;

    unsigned GetSize() const { return static_cast<unsigned>(m_vecParams.size()); }
    bool IsEmpty() const { return m_vecParams.empty(); }
    void EraseAll() { m_vecParams.clear(); }

    // Names are compared without regard to case. The size, or null, when there is none.
    unsigned FindIndex(std::string_view name) const;
    CGenericParam* InternalGetAt(unsigned uIndex) const
    {
        return uIndex < m_vecParams.size() ? m_vecParams[uIndex].get() : nullptr;
    }
    CGenericParam* operator[](std::string_view name) { return InternalGetAt(FindIndex(name)); }
    const CGenericParam* operator[](std::string_view name) const { return InternalGetAt(FindIndex(name)); }

    CGenericParam& Append(std::unique_ptr<CGenericParam> pParam);
    CGenericParam& Append(CGenericParam::ECharSet eCharSet, const CString& rstrName, const CString& rstrValue);
    // Takes the place of the first parameter of the same name.
    void Set(std::unique_ptr<CGenericParam> pParam);
    bool Remove(std::string_view name); // All of that name.
    bool RemoveAt(unsigned uIndex);

    // Header parameters: the same ones in any order. URI parameters: the rules of RFC 3261 and RFC 3966.
    bool operator==(const CGenParamList& rOther) const;

private:
    bool MatchesUriParams(const CGenParamList& rOther) const;

    static constexpr size_t uUSUAL_COUNT = 4;

    CStockedVector<std::unique_ptr<CGenericParam>, uUSUAL_COUNT> m_vecParams;
};

} // namespace JxTech
