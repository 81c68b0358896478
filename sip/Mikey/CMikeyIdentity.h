#pragma once

#include "Cap/CBlob.h"

namespace JxTech
{

class CString;

// The name of one side.
class CMikeyIdentity
{
public:
    enum EType : uint8_t
    {
        eNAI = 0,
        eURI = 1
    };

    bool operator==(const CMikeyIdentity&) const = default;

    void DumpToString(CString& rstrText, bool bIndent) const;

    uint8_t m_uType = eNAI; // The other side's may be any.
    CBlob m_blobIdentity;
};

} // namespace JxTech
