#pragma once

#include "CallRouter/CTranslationTable.h"

namespace JxTech
{

// Writes fixed properties into a call that has been routed, and then runs translations on it.
class CCallSignalingPropertiesRule
{
public:
    static constexpr char szTABLE_TITLE[] = "Signaling properties";

    // One entry for each type, where it was first set. Without one the getters give zeros, and answer false.
    void SetPropertyInt(unsigned uType, unsigned uDirection, int nValue);
    bool GetPropertyInt(unsigned uType, unsigned& ruDirection, int& rnValue) const;
    void SetPropertyStr(unsigned uType, unsigned uDirection, const CString& rstrValue);
    bool GetPropertyStr(unsigned uType, unsigned& ruDirection, CString& rstrValue) const;

    void HandleCall(CCall& rCall, const CSipHeadersTranslationTable& rSipHeaders,
                    const CCallPropertiesTranslationTable& rCallProperties) const;
    void Print(const CString& rstrPrefix) const;

    CString m_strName;
    std::vector<CString> m_vecSipHeadersTranslations; // These run first.
    std::vector<CString> m_vecCallPropertiesTranslations;

private:
    template <typename TValue>
    struct SProperty
    {
        unsigned m_uType = uCP_NONE;
        unsigned m_uDirection = eDIRECTION_NONE;
        TValue m_value = {};
    };

    std::vector<SProperty<int>> m_vecInts;
    std::vector<SProperty<CString>> m_vecTexts;
};

class CCallSignalingPropertiesTable : public CRuleTable<CCallSignalingPropertiesRule>
{
public:
    void HandleCall(const CString& rstrName, CCall& rCall, const CSipHeadersTranslationTable& rSipHeaders,
                    const CCallPropertiesTranslationTable& rCallProperties) const;
};

} // namespace JxTech
