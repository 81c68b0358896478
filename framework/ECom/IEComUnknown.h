#pragma once

#include "Basic/Result.h"

#include <cstring>

namespace JxTech
{

// The name of an ECom class or interface. Equal names are equal, wherever they stand.
struct SEComGuid
{
    uint32_t m_uSize; // The name's length with its NUL.
    const char* m_pszName;

    template <size_t uSIZE>
    constexpr SEComGuid(const char (&szName)[uSIZE]) : m_uSize(uSIZE), m_pszName(szName)
    {
    }

    bool operator==(const SEComGuid& rOther) const
    {
        return m_uSize == rOther.m_uSize &&
               (m_pszName == rOther.m_pszName || std::memcmp(m_pszName, rOther.m_pszName, m_uSize) == 0);
    }
};

// Base of every component interface. Each interface names itself in its static ms_iid.
//
// An object lives as long as references are held; it is never deleted directly.
class IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IEComUnknown"};

    // On success the caller receives a reference.
    virtual JxResult QueryIf(const SEComGuid& riid, void** ppInterface) = 0;
    virtual unsigned AddIfRef() = 0;
    virtual unsigned ReleaseIfRef() = 0;

protected:
    ~IEComUnknown() = default;
};

// Queries an interface by its type: IMessageService* p = nullptr; QueryIf(pUnknown, &p);
template <typename TInterface>
JxResult QueryIf(IEComUnknown* pFrom, TInterface** ppInterface)
{
    void* pInterface = nullptr;
    const JxResult res = pFrom->QueryIf(TInterface::ms_iid, &pInterface);
    *ppInterface = static_cast<TInterface*>(pInterface);
    return res;
}

// Gives a held reference back and forgets it.
template <typename TInterface>
void ReleaseIf(TInterface*& rpInterface)
{
    if (rpInterface != nullptr)
    {
        TInterface* pInterface = rpInterface;
        rpInterface = nullptr;
        pInterface->ReleaseIfRef();
    }
}

} // namespace JxTech
