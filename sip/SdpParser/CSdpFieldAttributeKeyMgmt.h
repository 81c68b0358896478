#pragma once

#include "SdpParser/CSdpObjectList.h"

namespace JxTech
{

// What a level keeps beside each key-mgmt attribute, for the application to fill in. There is nothing to keep for a
// protocol that has no class of its own.
class CSdpKeyManagementParameter
{
public:
    static constexpr uint32_t uKIND_MIKEY = 0;
    static constexpr uint32_t uKIND_OTHER = 255;

    CSdpKeyManagementParameter() = default;
    CSdpKeyManagementParameter(const CSdpKeyManagementParameter&) = default;
    virtual ~CSdpKeyManagementParameter() = default;

    virtual std::unique_ptr<CSdpKeyManagementParameter> Clone() const
    {
        return std::make_unique<CSdpKeyManagementParameter>(*this);
    }

    bool operator==(const CSdpKeyManagementParameter& rOther) const
    {
        return m_uParameterKind == rOther.m_uParameterKind && HasContentOf(rOther);
    }

    const uint32_t m_uParameterKind = uKIND_OTHER;

protected:
    explicit CSdpKeyManagementParameter(uint32_t uKind) : m_uParameterKind(uKind) {}

private:
    virtual bool HasContentOf(const CSdpKeyManagementParameter&) const { return true; } // Of the same kind.
};

// a=key-mgmt: a key-management protocol and its data as text (RFC 4567). The data is secret: it is written
// into the description and nowhere else.
class CSdpFieldAttributeKeyMgmt : public CSdpParser
{
public:
    // Silent attributes need no data and are never written.
    enum EKeyManagementAttributeRole
    {
        eROLE_SILENT_OFFER,
        eROLE_OFFER,
        eROLE_SILENT_ANSWER,
        eROLE_ANSWER
    };

    CSdpFieldAttributeKeyMgmt() = default;
    CSdpFieldAttributeKeyMgmt(const CSdpFieldAttributeKeyMgmt&) = default;
    CSdpFieldAttributeKeyMgmt& operator=(const CSdpFieldAttributeKeyMgmt&) = default;
    virtual ~CSdpFieldAttributeKeyMgmt() = default;

    virtual std::unique_ptr<CSdpFieldAttributeKeyMgmt> Clone() const
    {
        return std::make_unique<CSdpFieldAttributeKeyMgmt>(*this);
    }
    virtual std::unique_ptr<CSdpKeyManagementParameter> CreateKeyManagementParameter() const
    {
        return std::make_unique<CSdpKeyManagementParameter>();
    }

    JxResult Parse(CSdpLine line);
    bool Validate() { return m_bIsValid = !m_strProtocolId.IsEmpty() && (IsSilent() || !m_strKeyMgmtData.IsEmpty()); }
    virtual void Reset(); // The role stays.
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldAttributeKeyMgmt& rOther) const
    {
        return m_strProtocolId == rOther.m_strProtocolId && m_strKeyMgmtData == rOther.m_strKeyMgmtData;
    }

    CString m_strProtocolId;
    CString m_strKeyMgmtData;
    EKeyManagementAttributeRole m_eRole = eROLE_ANSWER;

private:
    bool IsSilent() const { return m_eRole == eROLE_SILENT_OFFER || m_eRole == eROLE_SILENT_ANSWER; }
};

} // namespace JxTech
