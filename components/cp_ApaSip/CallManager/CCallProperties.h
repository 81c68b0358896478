#pragma once

#include "CallManager/CallPropertyTypes.h"
#include "Cap/CString.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <utility>
#include <vector>

namespace JxTech
{

class CBlob;

// What is known about one side of a call: integers and texts, each under its uCP_ type.
//
// A type may have an integer and a text at the same time. An empty text is there; an absent one is not. Types of
// integer kind (IsIntProperties) have no text of their own: their text is the name of their value.
class CCallProperties
{
public:
    // The values that have names: those of Q.931, and of the supplementary services of QSIG.
    enum ENpi
    {
        eNPI_UNKNOWN = 0,
        eNPI_ISDN = 1,
        eNPI_DATA = 3,
        eNPI_TELEX = 4,
        eNPI_NATIONAL = 8,
        eNPI_PRIVATE = 9
    };
    enum ETon // Also the public type of number of a diversion.
    {
        eTON_UNKNOWN = 0,
        eTON_INTERNATIONAL = 1,
        eTON_NATIONAL = 2,
        eTON_NETWORK = 3,
        eTON_SUBSCRIBER = 4,
        eTON_ABBREVIATED = 6
    };
    enum EItc
    {
        eITC_SPEECH = 0,
        eITC_UNRESTRICTED = 8,
        eITC_RESTRICTED = 9,
        eITC_3_1_KHZ = 16,
        eITC_UDI_TA = 17,
        eITC_VIDEO = 24
    };
    enum EPi
    {
        ePI_ALLOWED = 0,
        ePI_RESTRICTED = 1,
        ePI_INTERWORKING = 2,
        ePI_RESTRICTED_ADDRESS = 3 // Only of a diversion.
    };
    enum ESi
    {
        eSI_NOT_SCREENED = 0,
        eSI_PASSED = 1,
        eSI_FAILED = 2,
        eSI_NETWORK = 3
    };
    enum EPrivacy
    {
        ePRIVACY_DISABLED = 0,
        ePRIVACY_NONE = 1,
        ePRIVACY_ID = 2,
        ePRIVACY_RPID = 3
    };
    enum EReason
    {
        eREASON_UNKNOWN = 0,
        eREASON_CFU = 1,
        eREASON_CFB = 2,
        eREASON_CFNR = 3
    };
    enum EPnt
    {
        ePNT_UNKNOWN = 0,
        ePNT_PUBLIC = 1,
        ePNT_PRIVATE = 5
    };

    // Texts that the router leaves in a property for the SIP side to fill in, with ReplaceMacro.
    static constexpr char szMACRO_DOMAIN[] = "\ndomain\n";
    static constexpr char szMACRO_LOCAL_IP[] = "\nlocal_ip\n";
    static constexpr char szMACRO_HOSTNAME[] = "\nhostname\n";
    static constexpr char szMACRO_SIP_EP_USERNAME[] = "\nsipepusername\n";

    // Getters answer false, and leave the value, when there is none.
    bool SetPropertyInt(unsigned uType, int nValue);
    bool GetPropertyInt(unsigned uType, int& rnValue) const;
    void ClearPropertyInt(unsigned uType);

    bool SetPropertyStr(unsigned uType, const CString& rstrText); // False: no value of the type has this name.
    bool GetPropertyStr(unsigned uType, CString& rstrText) const;
    void ClearPropertyStr(unsigned uType);

    // For whom absent is as good as a default, or as empty.
    int GetInt(unsigned uType, int nDefault = 0) const;
    CString GetStr(unsigned uType) const;

    void Clear() { *this = {}; }
    void ClearRecord(); // What the call's record is made of.
    void SwapAllButRecord(CCallProperties& rOther);
    void Merge(const CCallProperties& rOther); // The other's values win.
    // Does what has made one into the other, and keeps what has been written beside it.
    void Change(const CCallProperties& rFrom, const CCallProperties& rTo);
    // In every text that is wholly the macro. Traced when a package is given.
    void ReplaceMacro(const CString& rstrMacro, const CString& rstrValue, const EJxPackageId* pePackage = nullptr);

    bool operator==(const CCallProperties& rOther) const = default;
    bool operator<(const CCallProperties& rOther) const;

    void Print(const CString& rstrPrefix) const;
    void AppendTo(CBlob& rBlob) const; // "CP:npi=isdn,e164=1001,"
    CString ToString() const;          // "npi=isdn|e164=1001"

    static const char* ConvertTypeToStr(unsigned uType);
    static const char* ConvertDirectionToStr(unsigned uDirection);
    static bool IsIntProperties(unsigned uType);
    // A value's name, or a date or time as text; and a name, in any case, as its value. Neither reads or writes digits.
    static bool Convert(unsigned uType, int nValue, CString& rstrText);
    static bool Convert(unsigned uType, const char* pszText, int& rnValue);

private:
    static const char* FindTypeName(unsigned uType); // Null: it has none.

    // visit(uType, strText), for the integers and then for the texts.
    template <typename TVisit>
    void ForEachAsText(const TVisit& visit) const;

    // Both in the order of their types.
    std::vector<std::pair<unsigned, int>> m_vecInts;
    std::vector<std::pair<unsigned, CString>> m_vecTexts;
};

} // namespace JxTech
