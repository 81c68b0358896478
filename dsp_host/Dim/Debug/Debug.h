#pragma once

// The parts of the console command "dim". Each gets the words behind its own.

#include "Dim/Core/Instance.h"

namespace JxTech
{

using CArguments = std::span<const std::string_view>;

inline constexpr char szBAD_PARAMETERS[] = "Invalid or insufficient parameters\n";

void ShowVersions(CArguments arguments);
void ShowStatistics(CArguments arguments);
void ShowConfiguration(CArguments arguments);
void ShowProcessorTree(CArguments arguments);
void ShowTcids(CArguments arguments);
void ShowPollPeriods(CArguments arguments);
void ShowProfile(CArguments arguments);
void ShowLimits(CArguments arguments);
void ShowLayout(CArguments arguments);

} // namespace JxTech
