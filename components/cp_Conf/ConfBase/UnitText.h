#pragma once

#include "FileTransfer/CTransferConfiguration.h"

// Texts that tell of this unit. Any thread may ask for them.

namespace JxTech
{

enum class EConfigHeader
{
    eIMAGE, // An XML comment.
    eSCRIPT
};

// The comment lines with which an image or an exported script begins.
CString GetUnitConfigHeader(EConfigHeader eKind);

// What stands behind the first "# Description:" of a script.
bool GetScriptDescription(std::string_view script, CString& rstrDescription);

// "%mac%", "%version%", "%productseries%" and "%product%", in any case. One whose value is unknown stays.
void ReplaceMacros(CString& rstrText);
void ReplaceMacros(CTransferConfiguration& rTransfer); // In its folder and its file name.

bool IsClockSynchronized();

} // namespace JxTech
