#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// The text of one header value as it was received or given, not yet parsed.
//
// All values of a received message are places in one shared text. Behind a value stands a NUL, or the comma
// in front of the next value of its line.
class CRawHeader
{
public:
    explicit CRawHeader(const CString& rstrText)
        : m_strText(rstrText), m_uSize(static_cast<uint16_t>(rstrText.GetSize()))
    {
    }
    // From a received line: its folds are whole, and no other line ends are in it.
    CRawHeader(const CString& rstrBlock, unsigned uStart, unsigned uSize)
        : m_strText(rstrBlock), m_uStart(static_cast<uint16_t>(uStart)), m_uSize(static_cast<uint16_t>(uSize)),
          m_bReceived(true)
    {
    }

    std::string_view View() const { return m_strText.View().substr(m_uStart, m_uSize); }
    const char* Begin() const { return m_strText.CStr() + m_uStart; }
    const char* End() const { return Begin() + m_uSize; }
    bool IsReceived() const { return m_bReceived; }

    // Cuts this text in front of pcComma and answers the text that begins at pcNext.
    CRawHeader SplitAt(const char* pcComma, const char* pcNext)
    {
        CRawHeader next(*this);
        next.m_uStart = static_cast<uint16_t>(pcNext - m_strText.CStr());
        next.m_uSize = static_cast<uint16_t>(End() - pcNext);
        m_uSize = static_cast<uint16_t>(pcComma - Begin());
        return next;
    }

private:
    CString m_strText;
    uint16_t m_uStart = 0;
    uint16_t m_uSize = 0;
    bool m_bReceived = false;
};

} // namespace JxTech
