#pragma once

#include "Cap/CString.h"

// The files of the daemons that the component runs. Paths are plain, as the system names them.
namespace JxTech::DaemonFiles
{

void MakeFolders();

CString GetProgramPath(const char* pszName = ""); // Without a name: the folder.
CString GetRunPath(const CString& rstrName);      // Gone with the power.

// The path as another program must be told it.
CString Rooted(const CString& rstrPath);

// For nobody else to read. A failure is traced.
bool Write(const CString& rstrPath, std::string_view content);
void Remove(const CString& rstrPath);
bool Exists(const CString& rstrPath);

// Between double quotes and without line breaks: whatever the value is, it adds no statement to a file.
CString Quote(std::string_view value);

// The address that a link had last, also before a restart of the unit; empty when there is none.
CString ReadLastIpAddress(const CString& rstrLink, bool bIpv6);
void WriteLastIpAddress(const CString& rstrLink, const CString& rstrAddress, bool bIpv6);

} // namespace JxTech::DaemonFiles
