#pragma once

#include "Cap/CString.h"

#include <vector>

namespace JxTech
{

// Rewrites a dialled number. In its text x stands for the number; what stands before it works on the number's start,
// what stands after it on its end, all in the order of the text:
//
//     9x      adds 9        {9}x    removes 9, if it is there        x(2)    removes two keys
//
// A text without x replaces the number, and the empty one changes nothing.
class CDtmfTransformation
{
public:
    bool Parse(const CString& rstrText); // After a failure it changes nothing.

    // False when there are fewer keys than are to be removed; the steps before that one have been made.
    bool Apply(CString& rstrNumber) const;

private:
    struct SElement
    {
        enum EKind
        {
            eADD,
            eREMOVE_KEYS,
            eREMOVE_COUNT,
            eREPLACE
        };

        bool Apply(CString& rstrNumber) const;

        EKind m_eKind;
        bool m_bAtStart;
        CString m_strKeys = {};
        uint8_t m_uCount = 0;
    };

    bool ParseSide(std::string_view text, bool bAtStart);

    std::vector<SElement> m_vecElements;
};

} // namespace JxTech
