#pragma once

#include "Cap/CBlob.h"
#include "Cap/CString.h"
#include "SipParser/SipParserResults.h"

namespace JxTech
{

// The lexical floor of the SIP grammar: white space and folds, quoted strings, escapes.
//
// Cursors run over text that ends with a NUL.
class CStringHelper
{
public:
    enum EAllowLws
    {
        eDISALLOW_LWS,
        eALLOW_LWS
    };

    static constexpr char ms_cCR = '\r';
    static constexpr char ms_cLF = '\n';
    static constexpr char ms_cSP = ' ';
    static constexpr char ms_cTAB = '\t';
    static constexpr char ms_cNUL = '\0';
    static constexpr const char* ms_pszCRLF = "\r\n";
    static constexpr const char* ms_pszDOUBLECRLF = "\r\n\r\n";
    static constexpr const char* ms_pszDASHBOUNDARY = "--";

    static bool IsBlank(char c) { return c == ms_cSP || c == ms_cTAB; }
    static bool IsDigitChar(char c) { return c >= '0' && c <= '9'; }
    static bool IsAlphaChar(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
    static bool IsAlphaNumChar(char c) { return IsDigitChar(c) || IsAlphaChar(c); }
    static bool IsHexDigitChar(char c) { return HexValue(c) >= 0; }
    static int HexValue(char c); // -1 for other characters.
    static char ToLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 0x20) : c; }

    // A run of blanks with at most one fold in it (CR LF and a blank).
    static JxResult SkipLWS(const char*& rpc)
    {
        // One blank or none is the usual.
        const char* pc = *rpc == ms_cSP ? rpc + 1 : rpc;
        if (static_cast<unsigned char>(*pc) > ' ') [[likely]]
        {
            rpc = pc;
            return resS_SIPPARSER_DATA_FOLLOWS;
        }
        return SkipLWSAndTell(rpc);
    }
    // Steps over the one character and the white space behind it.
    static JxResult SkipToData(const char*& rpc, char c);
    // A CR LF that does not begin a fold.
    static bool IsLineTerminator(const char* pc) { return pc[0] == ms_cCR && pc[1] == ms_cLF && !IsBlank(pc[2]); }

    static unsigned SkipBlanks(const char*& rpc); // How many.

    static bool Is7Bit(char c) { return static_cast<unsigned char>(c) < 0x80; }
    static bool IsAlpha(std::string_view text);
    static bool IsAlphaNum(std::string_view text);
    static bool IsDigit(std::string_view text);
    static bool IsNumeric(std::string_view text); // [sign] digits [. digits]
    static bool IsStringQdTextOrQuotedPair(std::string_view text);

    static bool IsEscaped(const char* pc) { return pc[0] == '%' && HexValue(pc[1]) >= 0 && HexValue(pc[2]) >= 0; }
    // The cursor stands on an escape.
    static char GetEscaped(const char*& rpc);
    static void EscapeChar(char c, char (&szEscaped)[4]);

    // Behind the closing quote of the quoted string at the cursor; null when it does not end.
    static const char* FindQuotedStringEnd(const char* pc);

    static void ConvertToHexAscii(const CBlob& rblob, CString& rstr);
    static JxResult ConvertFromHexAscii(const CString& rstr, CBlob& rblob);

    // On failure the text stays as it was.
    static JxResult QuotedStringToString(CString& rstr);
    static JxResult StringToQuotedString(CString& rstr);

    // Text with a line end of its own would add headers to the message: NULs and line ends other than folds
    // become blanks, from that place on.
    static void BlankLineEnds(CBlob& rblob, unsigned uFrom);

    // Puts a "." for each control character other than tabs and line ends.
    static void ReplaceUnprintable(CString& rstr);

    // The "(", ")", "-" and "." of telephone numbers.
    static void RemoveVisualSeparators(CString& rstr);

private:
    static JxResult SkipLWSAndTell(const char*& rpc);
    static size_t GetLwsLength(std::string_view text);
    static size_t GetQdTextLength(std::string_view text);
    static size_t GetQuotedPairLength(std::string_view text);
};

} // namespace JxTech
