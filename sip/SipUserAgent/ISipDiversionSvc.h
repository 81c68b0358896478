#pragma once

#include "ECom/IEComUnknown.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipDiversionSvc{"CSipDiversionSvc"};

// Says in redirections who has diverted a call, and why, and takes it over into the call that follows one (RFC 5806).
class ISipDiversionSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipDiversionSvc"};

    virtual void SetDiversionReason(const char* pszReason) = 0; // Null: say nothing.
    virtual void SetCounter(const char* pszCounter) = 0;        // Null: none.

protected:
    ~ISipDiversionSvc() = default;
};

} // namespace JxTech
