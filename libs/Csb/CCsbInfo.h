#pragma once

#include "Cap/CString.h"

#include <memory>

namespace JxTech
{

// Name and version of the application that stands on these libraries: there between Initialize and Finalize.
class CCsbInfo
{
public:
    static constexpr char szVERSION[] = "2.0.23.358";

    static void Initialize(const CString& rstrApplicationName)
    {
        ms_pstrApplicationName = std::make_unique<const CString>(rstrApplicationName);
        ms_pstrVersion = std::make_unique<const CString>(szVERSION);
    }
    static void Finalize()
    {
        ms_pstrApplicationName.reset();
        ms_pstrVersion.reset();
    }

    static const CString& GetApplicationName() { return *ms_pstrApplicationName; }
    static const CString& GetVersion() { return *ms_pstrVersion; }

private:
    static inline std::unique_ptr<const CString> ms_pstrApplicationName;
    static inline std::unique_ptr<const CString> ms_pstrVersion;
};

} // namespace JxTech
