/*
 * An element type for container tests that counts its living instances and keeps its own address.
 * Constructors and destructor adjust the count, and Value and the destructor compare the stored
 * address with the actual one, so a bytewise move or a second destruction shows up in the statics.
 * The number is held twice, as text and as integer, to expose damaged content.
 */
#pragma once

#include "Cap/CString.h"

#include <string>

namespace JxTech
{

// An element that shows when it was not built, not destroyed, or moved behind its back.
class CCounted
{
public:
    CCounted() : CCounted(0) {}
    CCounted(int nValue) : m_strText(std::to_string(nValue).c_str()), m_nValue(nValue) { ++ms_nAlive; }
    CCounted(const CCounted& rFrom) : m_strText(rFrom.m_strText), m_nValue(rFrom.Value()) { ++ms_nAlive; }
    CCounted(CCounted&& rFrom) noexcept : m_strText(std::move(rFrom.m_strText)), m_nValue(rFrom.m_nValue)
    {
        ++ms_nAlive;
    }
    ~CCounted()
    {
        Check();
        // A second destruction, or a use of the dead element while its memory is untouched, then
        // counts as a stray.
        m_pSelf = nullptr;
        --ms_nAlive;
    }
    CCounted& operator=(const CCounted& rFrom) = default;

    // Stale, moved-from or overwritten elements do not answer their number.
    int Value() const
    {
        Check();
        return m_strText == std::to_string(m_nValue).c_str() ? m_nValue : -1;
    }

    bool operator==(const CCounted& rOther) const { return Value() == rOther.Value(); }
    bool operator<(const CCounted& rOther) const { return Value() < rOther.Value(); }

    static inline int ms_nAlive = 0;
    static inline int ms_nStrays = 0;

private:
    struct CSelf
    {
        CSelf(const CCounted* pSelf) : m_p(pSelf) {}
        // Assigning an element copies text and number but must leave the target's own address
        // alone.
        CSelf& operator=(const CSelf&) { return *this; }
        CSelf& operator=(std::nullptr_t)
        {
            m_p = nullptr;
            return *this;
        }
        const CCounted* m_p;
    };
    void Check() const { ms_nStrays += m_pSelf.m_p != this; }

    CString m_strText;
    int m_nValue;
    // No constructor names this member, so a copied or moved element starts with its own address
    // too.
    CSelf m_pSelf = this;
};

} // namespace JxTech
