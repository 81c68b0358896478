#pragma once

#include <cstddef>
#include <string_view>

namespace JxTech
{

// One attribute as written, a prefix in its name included.
struct SXmlAttribute
{
    const char* m_pszName;
    const char* m_pszValue;
};

// The attributes of an element in document order, namespace declarations among them. All texts are UTF-8
// and live as long as the callback that received them.
class CXmlAttributes
{
public:
    // Names and values in turn, then a null.
    explicit CXmlAttributes(const char* const* ppszPairs) : m_begin{ppszPairs} {}

    // The attribute's value; null when it is not there.
    const char* Find(std::string_view name) const
    {
        for (const SXmlAttribute& rstAttribute : *this)
        {
            if (name == rstAttribute.m_pszName)
            {
                return rstAttribute.m_pszValue;
            }
        }
        return nullptr;
    }

    struct SEnd
    {
    };
    struct SIterator
    {
        const char* const* m_ppszPair;

        SXmlAttribute operator*() const { return {m_ppszPair[0], m_ppszPair[1]}; }
        SIterator& operator++()
        {
            m_ppszPair += 2;
            return *this;
        }
        bool operator==(SEnd) const { return *m_ppszPair == nullptr; }
    };
    SIterator begin() const { return m_begin; }
    SEnd end() const { return {}; }

private:
    SIterator m_begin;
};

// Receives what CXmlParser finds, on the thread that parses.
//
// A byte index is the place of the tag's "<" in the parsed text.
class IXmlParserHandler
{
public:
    virtual void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes,
                                                size_t uByteIndex) = 0;
    virtual void EvXmlParserHandlerEndElement(const char* pszName, size_t uByteIndex) {}

    // One text may arrive in several pieces.
    virtual void EvXmlParserHandlerCharacterData(std::string_view text) {}
    virtual void EvXmlParserHandlerComment(const char* pszText) {}
    // The remaining markup: the declaration, processing instructions, references to entities.
    virtual void EvXmlParserHandlerDefault(std::string_view text) {}

    // What stands between the tags of an element whose content was skipped: a part of the parsed text itself.
    virtual void EvXmlParserHandlerSkippedContent(std::string_view content) {}

protected:
    ~IXmlParserHandler() = default;
};

} // namespace JxTech
