#pragma once

#include "LanguageEngine/CLanguageEngineCallbacks.h"

#include <string>

namespace JxTech
{

// Runs scripts, line by line:
//
//     Hoc.HostName=gateway                                          # Gives an object a value.
//     Hoc.HostName                                                  # Reads it.
//     Bni.NetworkInterfaces[InterfaceName="Up link"].Priority = 10  # A row's column.
//     Bni.AddNetwork Name="Up link"                                 # Runs a command.
//     Bni.NetworkInterfaces.DeleteAllRows
//     alias Nets=Bni.NetworkInterfaces                              # From now on also Bni.Nets.
//     unalias Nets
//
// Within double quotes a backslash makes the next character ordinary, and "\n" is a line feed.
class CLanguageEngineCommands
{
public:
    explicit CLanguageEngineCommands(ILanguageEngineListener& rListener) : m_callbacks(rListener) {}

    // Runs all whole lines of what it was given so far, until the listener stops it. A script may come in pieces;
    // with bAppendLineEnd the last line is whole. What a line reads is in pResult when the listener hears of it.
    void ProcessText(std::string_view text, bool bAppendLineEnd, CMixValue* pResult = nullptr);
    void ProcessPendingLines() { ProcessText({}, false); } // Goes on after a stop.

    unsigned GetLineNumber() const { return m_uLine; } // Of the present line, from 1.
    bool IsLastLine() const
    {
        return IsBlank(std::string_view(m_strText).substr(m_uPosition));
    } // No statement follows.
    void Reset();

    static bool IsBlank(std::string_view text); // Holds no statement.

    // As a line writes it behind the service: NetworkInterfaces[InterfaceName="Up link"].Priority
    static CString BuildName(const CVornConfigObjectId& rObject);
    // The line that sets, runs or says the same again, with its CR LF.
    static void BuildAssignationLine(const CVornConfigCommandId& rCommand, CString& rstrLine);

private:
    CLanguageEngineCallbacks m_callbacks;
    std::string m_strText;
    size_t m_uPosition = 0; // Of the line after the present one.
    unsigned m_uLine = 0;
};

} // namespace JxTech
