#pragma once

#include "Cap/CString.h"

namespace JxTech
{

class CBlob;

// Names one call interface: a SIP gateway, a line, the call manager, or a destination that the router has yet to
// resolve.
class CCallInterfaceId
{
public:
    enum EType : int
    {
        nINT_TYPE_NONE = 0, // The destination of a call that is not routed yet.
        nINT_TYPE_CM = 1,
        nINT_TYPE_ROUTE = 2,
        nINT_TYPE_HUNT = 3,
        nINT_TYPE_SIP = 4,
        nINT_TYPE_ISDN = 5,
        nINT_TYPE_R2 = 6,
        nINT_TYPE_FXS = 7,
        nINT_TYPE_FXO = 8,
        nINT_TYPE_EM = 9,
        nINT_TYPE_SIPREDIRECT = 10
    };

    CCallInterfaceId() = default;
    CCallInterfaceId(const CString& rstrName, int nType) : m_strName(rstrName), m_nType(nType) {}

    const char* GetName() const { return m_strName.CStr(); }
    int GetType() const { return m_nType; }
    const char* GetTypeName() const; // "fxs"; empty for none.

    void SetName(const char* pszName);
    void SetType(int nType) { m_nType = nType; }
    void Reset() { *this = {}; }

    bool IsCaller() const { return m_nType >= nINT_TYPE_SIP && m_nType <= nINT_TYPE_EM; } // A gateway or a line.
    // Every line reaches SIP; only digital ones reach each other. For callers only.
    bool MayCall(const CCallInterfaceId& rDestination) const;

    bool operator==(const CCallInterfaceId& rOther) const = default;
    bool operator<(const CCallInterfaceId& rOther) const; // By type, then by name.

    CString ToString() const;          // "fxs-Port1"
    void AppendTo(CBlob& rBlob) const; // "IID:fxs-Port1"
    void Print(const CString& rstrPrefix) const;

private:
    CString m_strName;
    int m_nType = nINT_TYPE_NONE;
};

} // namespace JxTech
