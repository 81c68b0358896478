#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"

#include <span>

namespace JxTech
{

// The texts that describe a socket from its top layer down to its transport, as the socket's own copies.
class CSocketDescription
{
public:
    explicit CSocketDescription(std::span<const char* const> type)
    {
        Set(type.data(), static_cast<unsigned>(type.size()));
    }

    // Refuses an empty description.
    JxResult Set(const char* const* ppszType, unsigned uSize);

    const char* const* Get() const { return m_vecpszType.begin(); }
    unsigned GetSize() const { return m_vecpszType.GetSize(); }

private:
    CVector<CString> m_vecstrType;
    CVector<const char*> m_vecpszType; // Into the strings.
};

} // namespace JxTech
