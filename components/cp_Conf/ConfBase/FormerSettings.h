#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// A restore replaces the settings of one service after the other. Until it is through, the former ones are kept: else a
// power cut in its midst would leave a unit with some of the old settings and some of the new ones.

bool KeepFormerSettings(); // False when there is no room for them.
bool ForgetFormerSettings();
CString GetForgettingCommand(); // The same, as a line for a shell.

// At the start of the process, before anybody reads a setting: after a restore that was cut off all are the former
// ones.
void BringBackFormerSettings();
bool WereFormerSettingsBroughtBack(); // Answers true once.

} // namespace JxTech
