#pragma once

#include "Config/CVornConfigId.h"

#include <optional>
#include <string>

namespace JxTech
{

// One line of a script, its names as they are written.
struct SStatement
{
    enum class EKind
    {
        eASSIGNMENT,
        eEVALUATION, // Reads, or runs a command.
        eADD_ALIAS,
        eREMOVE_ALIAS
    };

    EKind m_eKind = EKind::eEVALUATION;
    CVornConfigObjectId m_object; // Also what an alias is to stand for.
    CString m_strText;            // Value, arguments, or name of the alias.
};

inline constexpr char szSTATEMENT_ADD_ALIAS[] = "alias";
inline constexpr char szSTATEMENT_REMOVE_ALIAS[] = "unalias";

// Without the comment and the blanks around it; "\n" within quotes is a line feed.
std::string CleanLine(std::string_view line);

// Nothing for a clean line that is malformed.
std::optional<SStatement> ParseStatement(std::string strLine);

} // namespace JxTech
