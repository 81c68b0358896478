#pragma once

#include "Cap/CBlob.h"
#include "Cap/CString.h"

namespace JxTech
{

// Hides passwords for a file, under a random key that is kept in another one and made when it is first needed.
class CCwmpPasswordVault
{
public:
    explicit CCwmpPasswordVault(const CString& rstrKeyPath) : m_strKeyPath(rstrKeyPath) {}

    // Without the key both answer an empty text. What was never hidden is revealed as it stands.
    CString Hide(const CString& rstrPassword) const;
    CString Reveal(const CString& rstrStored) const;

private:
    CBlob ReadKey() const; // Empty when there is none.
    CBlob MakeKey() const;

    const CString m_strKeyPath;
};

} // namespace JxTech
