#pragma once

#include "Cap/CString.h"
#include "Mikey/MikeyResults.h"

namespace JxTech
{

class CBlob;
class CMikeyMessage;
struct SMikeySettings;

// Shows what is sent, received and refused in the trace of the node "Mikey", at level 8.
//
// Every object describes itself by DumpToString(), without a key or anything that one can be made from. The marks at
// its first and its last line become the indentation once the outermost object's text is whole.
class CMikeyMessageTracer
{
public:
    // At the start of a line: from here on a level more, or one less.
    static constexpr char ms_cIncrementIndentToken = '>';
    static constexpr char ms_cDecrementIndentToken = '<';

    static void Indent(CString& rstrText);

    static void DumpToString(unsigned uPayloadType, size_t uPayloadSize, CString& rstrText);
    static void DumpToString(const SMikeySettings& rstCrypto, CString& rstrText); // Only its algorithms.
    static void DumpToString(const CBlob& rblob, CString& rstrText);

    // With its policies and errors.
    static void TraceMessage(const char* pszTitle, const CMikeyMessage& rMessage);

    template <typename TObject>
    static void Trace(const char* pszTitle, const TObject& rObject)
    {
        if (g_stMikey.IsOn(uLEVEL))
        {
            CString strText;
            rObject.DumpToString(strText, true);
            TraceLines(pszTitle, strText);
        }
    }

private:
    static constexpr uint32_t uLEVEL = 0x100;

    static void TraceLines(const char* pszTitle, std::string_view text);
};

} // namespace JxTech
