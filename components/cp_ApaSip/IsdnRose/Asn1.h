#pragma once

#include "Cap/ByteCursor.h"
#include "IsdnBase/IsdnTrace.h"
#include "IsdnRose/COid.h"

#include <vector>

namespace JxTech
{

// As much of the Basic Encoding Rules (X.690) as the supplementary services need. Labels serve the traces alone.

#define RoseTrace(...) IsdnL3MsgTrace(eTRACE_DEBUG, __VA_ARGS__)
#define RoseError(...) IsdnL3MsgTrace(eTRACE_WARNING, __VA_ARGS__)

struct SDataElementTag
{
    enum EClass : uint8_t
    {
        eUNIVERSAL,
        eAPPLICATION,
        eCONTEXT_SPECIFIC,
        ePRIVATE
    };

    EClass m_eClass = eUNIVERSAL;
    uint32_t m_uTagCode = 0;
    bool m_bConstructed = false;
};

inline constexpr SDataElementTag stASN1_BOOLEAN{SDataElementTag::eUNIVERSAL, 1};
inline constexpr SDataElementTag stASN1_INTEGER{SDataElementTag::eUNIVERSAL, 2};
inline constexpr SDataElementTag stASN1_OCTET_STRING{SDataElementTag::eUNIVERSAL, 4};
inline constexpr SDataElementTag stASN1_NULL{SDataElementTag::eUNIVERSAL, 5};
inline constexpr SDataElementTag stASN1_OID{SDataElementTag::eUNIVERSAL, 6};
inline constexpr SDataElementTag stASN1_ENUMERATED{SDataElementTag::eUNIVERSAL, 10};
inline constexpr SDataElementTag stASN1_SEQUENCE{SDataElementTag::eUNIVERSAL, 16};
inline constexpr SDataElementTag stASN1_NUMERIC_STRING{SDataElementTag::eUNIVERSAL, 18};

// [n]
constexpr SDataElementTag ContextTag(uint32_t uTagCode)
{
    return {SDataElementTag::eCONTEXT_SPECIFIC, uTagCode};
}

// Appends elements, with definite lengths and tag numbers up to 30. After a failure nothing more is written, and what
// has been written is of no use.
class CAsn1Encoder
{
public:
    explicit CAsn1Encoder(CSpanWriter& rOut) : m_rOut(rOut) {}

    // Each end closes the element that was begun last.
    void ConstructBegin(SDataElementTag stTag, const char* pszLabel);
    void ConstructEnd();

    void Null2Asn1(SDataElementTag stTag, const char* pszLabel);
    void Bool2Asn1(SDataElementTag stTag, const char* pszLabel, bool bValue);
    void Int2Asn1(SDataElementTag stTag, const char* pszLabel, int32_t nValue);
    void String2Asn1(SDataElementTag stTag, const char* pszLabel, std::string_view octets);
    void Oid2Asn1(SDataElementTag stTag, const char* pszLabel, const COid& rOid);
    void Write(std::span<const uint8_t> octets); // As they are.

    void Fail(const char* pszWhy = nullptr);
    bool HasFailed() const { return m_bFailed; }

private:
    void WriteElement(SDataElementTag stTag, std::span<const uint8_t> contents);

    CSpanWriter& m_rOut;
    std::vector<size_t> m_vecOpen; // Where the contents of each open element begin.
    bool m_bFailed = false;
};

// Reads one element: its value, or one after the other the elements in it. A decoder and those that it has handed out
// fail together; from then on no element has a tag or contents, so a caller need ask only once, at the end.
class CAsn1Decoder
{
public:
    explicit CAsn1Decoder(std::span<const uint8_t> elements) : m_contents(elements), m_rbFailed(m_bFailed) {}
    CAsn1Decoder(const CAsn1Decoder&) = delete;

    // The next element. It must not outlive this one.
    CAsn1Decoder DecodeTagLen(const char* pszLabel);
    bool HasMore() const { return !m_rbFailed && m_contents.GetRemaining() > 0; }
    std::span<const uint8_t> GetRest() const { return m_contents.GetRest(); }
    void FixTagLen(const char* pszLabel) const; // Traces what has been left unread.

    const SDataElementTag& GetTag() const { return m_stTag; }
    bool HasNumber(SDataElementTag stTag) const { return !m_rbFailed && m_stTag.m_uTagCode == stTag.m_uTagCode; }
    bool HasClass(SDataElementTag::EClass eClass) const { return !m_rbFailed && m_stTag.m_eClass == eClass; }
    bool Is(SDataElementTag stTag) const { return HasNumber(stTag) && HasClass(stTag.m_eClass); }
    bool IsConstructed(SDataElementTag stTag) const { return Is(stTag) && m_stTag.m_bConstructed; }

    // The value, whatever the tag. Without a label it is traced under that of the element.
    void Asn12Null(const char* pszLabel = nullptr) const;
    bool Asn12Bool(const char* pszLabel = nullptr) const;
    int32_t Asn12Int(const char* pszLabel = nullptr) const; // The low 32 bits.
    int32_t Asn12Enum(const char* pszLabel, std::span<const SIsdnText> names) const;
    std::string_view Asn12String(const char* pszLabel, size_t uCapacity) const;
    COid Asn12Oid(const char* pszLabel) const;

    void Fail(const char* pszWhy = nullptr) const;
    void UnexpectedTag(const char* pszLabel) const; // Fails too.
    bool HasFailed() const { return m_rbFailed; }

private:
    CAsn1Decoder(bool& rbFailed, const char* pszLabel, SDataElementTag stTag, std::span<const uint8_t> contents)
        : m_contents(contents), m_stTag(stTag), m_pszLabel(pszLabel), m_rbFailed(rbFailed)
    {
    }

    const char* Label(const char* pszLabel) const { return pszLabel != nullptr ? pszLabel : m_pszLabel; }
    bool Require(bool bValid, const char* pszLabel) const;

    CByteReader m_contents;
    const SDataElementTag m_stTag{};
    const char* const m_pszLabel = "";
    bool m_bFailed = false;
    bool& m_rbFailed; // That of the outermost decoder.
};

} // namespace JxTech
