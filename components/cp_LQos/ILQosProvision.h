#pragma once

#include "Services/ILQosCtrl.h"

#include <optional>

namespace JxTech
{

// The group "LQos", as its service reads it.
class ILQosProvision
{
public:
    struct STagging
    {
        bool m_bEnable;
        uint32_t m_uUserPriority;

        bool operator==(const STagging&) const = default;
    };

    virtual ~ILQosProvision() = default;

    virtual uint8_t GetDefaultDiffServ() const = 0;
    virtual uint8_t GetDefaultTrafficClass() const = 0;

    virtual std::optional<STagging> GetLinkTagging(const CString& rstrLink) const = 0; // None: it has no row.
    virtual void AddLink(const CString& rstrLink) = 0;                                 // A row that is there stays.
    virtual void RemoveLink(const CString& rstrLink) = 0;

    virtual CVector<uint32_t> GetServiceClassIds() const = 0;
    virtual std::optional<ILQosCtrl::SServiceClass> GetServiceClassInfo(uint32_t uId) const = 0;
};

} // namespace JxTech
