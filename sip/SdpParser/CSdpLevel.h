#pragma once

#include "SdpParser/CSdpFieldAttributeKeyMgmt.h"
#include "SdpParser/SdpAttributes.h"

namespace JxTech
{

// What a session and a media description have in common.
class CSdpLevel : public CSdpParser
{
public:
    // eUNKNOWN_ATTRIBUTE_TYPE takes the direction away; any other one is also written from now on.
    void SetDirection(EAttributeType eDirection);

    // Each of these touches one of the two lists: whoever edits one keeps the other in step.
    void AddKeyMgmt(const CSdpFieldAttributeKeyMgmt& rKeyMgmt,
                    CSdpFieldAttributeKeyMgmt::EKeyManagementAttributeRole eRole);
    void RemoveKeyMgmt(uint16_t uIndex);
    void AddKeyMgmtParam(const CSdpKeyManagementParameter& rParam) { m_vecpKeyMgmtParam.push_back(rParam.Clone()); }
    void RemoveKeyMgmtParam(uint16_t uIndex);
    // These keep them in step.
    void CopyAllKeyMgmt(const CSdpLevel& rFrom);
    void RemoveAllKeyMgmt();
    template <typename TCondition>
    void RemoveKeyMgmtIf(TCondition condition);

    bool operator==(const CSdpLevel&) const = default;

    CString m_strInformation;
    std::vector<CString> m_vecstrBandwidths; // "AS:64"
    CString m_strEncryptionKey;
    CSdpObjectList<CSdpFieldAttributeKeyMgmt> m_vecpKeyMgmt;
    CSdpObjectList<CSdpKeyManagementParameter> m_vecpKeyMgmtParam; // One for each attribute, in their order.
    EAttributeType m_eDirection = eUNKNOWN_ATTRIBUTE_TYPE;
    bool m_bSendDirection = false; // Whether the direction is written.
    std::vector<CSdpFieldAttributeOther> m_vecOthers;

protected:
    JxResult ParseKeyMgmt(CSdpLine line);

    template <typename TList>
    static bool ValidateAll(TList& rList)
    {
        return std::all_of(rList.begin(), rList.end(), [](auto& rItem) { return Deref(rItem).Validate(); });
    }

    template <typename TList>
    static void SerializeAll(CBlob& rblob, const TList& rList)
    {
        for (const auto& rItem : rList)
        {
            Deref(rItem).Serialize(rblob);
        }
    }

    template <typename TList>
    static void SerializeValid(CBlob& rblob, const TList& rList)
    {
        for (const auto& rItem : rList)
        {
            SerializeIfValid(rblob, Deref(rItem));
        }
    }

    template <typename T>
    static void SerializeIfValid(CBlob& rblob, const T& rItem)
    {
        if (rItem.IsValid())
        {
            rItem.Serialize(rblob);
        }
    }

    static void SerializeText(CBlob& rblob, std::string_view type, std::string_view text); // Nothing when empty.
    static void SerializeTexts(CBlob& rblob, std::string_view type, const std::vector<CString>& rvecstr);
    void SerializeDirection(CBlob& rblob) const;

private:
    template <typename T>
    static T& Deref(T& rItem)
    {
        return rItem;
    }
    template <typename T>
    static T& Deref(const std::unique_ptr<T>& rpItem)
    {
        return *rpItem;
    }
    template <typename T>
    static T& Deref(std::unique_ptr<T>& rpItem)
    {
        return *rpItem;
    }
};

template <typename TCondition>
void CSdpLevel::RemoveKeyMgmtIf(TCondition condition)
{
    for (size_t uIndex = m_vecpKeyMgmt.size(); uIndex-- != 0;)
    {
        if (condition(m_vecpKeyMgmt[uIndex]))
        {
            m_vecpKeyMgmt.erase(m_vecpKeyMgmt.begin() + uIndex);
            if (uIndex < m_vecpKeyMgmtParam.size())
            {
                m_vecpKeyMgmtParam.erase(m_vecpKeyMgmtParam.begin() + uIndex);
            }
        }
    }
}

} // namespace JxTech
