#pragma once

#include "cp_Cwmp/CCwmpParameters.h"

#include <span>

namespace JxTech
{

// One row of the data model, which stands for a parameter under one root or both, or for one of each phone.
struct SCwmpRow
{
    enum EFlag : unsigned
    {
        eDEVICE = 0x001,
        eGATEWAY = 0x002,
        eREADABLE = 0x004, // These two by the server.
        eWRITABLE = 0x008,
        eASKED_FOR = 0x010, // The client does not rely on the value that it started with.
        ePASSIVE = 0x020,   // A change is told in the next session,
        eACTIVE = 0x040,    // at once,
        eFORCED = 0x080,    // or the value in every session.
        eEVER_CHANGING = 0x100
    };

    const char* m_pszName; // Below the root.
    unsigned m_uFlags;
    ICwmpClientCtrl::SParameterValue (*m_pfnRead)(const SCwmpParameter&) = nullptr; // Null: an object.
    bool (*m_pfnWrite)(const SCwmpParameter&, const ICwmpClientCtrl::SParameterValue&) = nullptr;
    const char* m_pszArgument = nullptr; // For these two: a constant, or the name of an object or a column.

    bool Has(unsigned uFlag) const { return (m_uFlags & uFlag) != 0; }
};

std::span<const SCwmpRow> GetCwmpRows();

inline constexpr char szCWMP_LINE_URI[] = "Services.VoiceService.1.VoiceProfile.1.Line.%NbFxsLine%.SIP.URI";

} // namespace JxTech
