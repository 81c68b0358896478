#pragma once

#include "GeneratedDefs/SipEp.h"
#include "Network/CFqdn.h"

#include <map>
#include <ranges>

namespace JxTech
{

// The values of the "SipEp" group. The supplier registers them, and those who provision the SIP side read them.
//
// Any thread may read a scalar. Who reads a table holds the mutex.
class CSipEpObjects
{
public:
    // A scalar whose number is told when it is made.
    template <typename TOwner>
    class CScalar final : public TOwner
    {
    public:
        explicit CScalar(uint16_t uScalar) : m_uScalar(uScalar) {}
        ~CScalar() override { TOwner::Uninitialize(); }
        JxResult Initialize(IMixOwnerValidator* pValidator) { return TOwner::Initialize(m_uScalar, pValidator); }

    private:
        const uint16_t m_uScalar;
    };

    explicit CSipEpObjects(const CMutex& rMutex) : m_rMutex(rMutex) {}

    // Each by its MixObject number. One that this unit does not have reads as 0.
    unsigned GetNumber(uint16_t uScalar) const;
    bool IsOn(uint16_t uScalar) const { return GetNumber(uScalar) != 0; }
    CString GetText(uint16_t uScalar) const { return m_mapTexts.at(uScalar).Get(); }
    template <typename TEnum>
    TEnum GetSymbol(uint16_t uScalar, unsigned uFirst = uSYMBOL_STEP) const
    {
        return ToEnum<TEnum>(std::max(GetNumber(uScalar), uFirst), uFirst);
    }

    // The symbols of an enumeration go in hundreds, and the code lists them in the same order.
    template <typename TEnum>
    static TEnum ToEnum(unsigned uSymbol, unsigned uFirst = uSYMBOL_STEP)
    {
        return static_cast<TEnum>((uSymbol - uFirst) / uSYMBOL_STEP);
    }

    // These have one row for each gateway, in the order in which they are made.
    std::array<CMixOwnerTableBase*, 8> GetGatewayTables()
    {
        return {&m_proxies,       &m_registrations,         &m_mwi,       &m_conferences, &m_diversions,
                &m_eventHandling, &m_keepAliveDestinations, &m_transports};
    }

    const CMutex& m_rMutex;

    std::map<uint16_t, CScalar<CMixOwnerInt32Scalar>> m_mapSigned;
    std::map<uint16_t, CScalar<CMixOwnerUInt32Scalar>> m_mapUnsigned;
    std::map<uint16_t, CScalar<CMixOwnerStringScalar>> m_mapTexts;

    CMixOwnerTable_SipEp_Gateway m_gateways;
    CMixOwnerTable_SipEp_UserAgent m_userAgents;
    CMixOwnerTable_SipEp_Authentication m_authentication;
    CMixOwnerTable_SipEp_RegistrationUsers m_registrationUsers;
    CMixOwnerTable_SipEp_ErrorMappingSipToCause m_sipToCause;
    CMixOwnerTable_SipEp_ErrorMappingCauseToSip m_causeToSip;
    CMixOwnerTable_SipEp_BehaviorOnT38InviteNotAccepted m_t38NotAccepted;

    CMixOwnerTable_SipEp_GwSpecificProxy m_proxies;
    CMixOwnerTable_SipEp_GwSpecificRegistration m_registrations;
    CMixOwnerTable_SipEp_GwSpecificMwi m_mwi;
    CMixOwnerTable_SipEp_GwSpecificConference m_conferences;
    CMixOwnerTable_SipEp_DiversionConfig m_diversions;
    CMixOwnerTable_SipEp_GwEventHandling m_eventHandling;
    CMixOwnerTable_SipEp_GwKeepAliveAlternateDestination m_keepAliveDestinations;
    CMixOwnerTable_SipEp_TransportConfig m_transports; // All rows are alike.

private:
    static constexpr unsigned uSYMBOL_STEP = 100;
};

namespace SipEpRows
{

CMixValue ToValue(std::string_view text);
CMixValue ToValue(unsigned uNumber);

// Every table of the group has one key column.
template <typename TKey>
CMixKey ToKey(const TKey& rKey)
{
    return CMixKey(CVector<CMixValue>{ToValue(rKey)});
}

// Null when there is none.
template <typename TTable, typename TKey>
auto* FindRow(const TTable& rTable, const TKey& rKey)
{
    const CMixKey key = ToKey(rKey);
    return rTable.GetRow(&key);
}

// As pointers, in the order of their keys.
template <typename TTable>
auto Rows(const TTable& rTable)
{
    return std::views::iota(0u, rTable.GetRowCount()) |
           std::views::transform([&rTable](unsigned u) { return rTable.GetRowAt(u); });
}

// The observers hear of these two, the supplier's checks do not. A new row has its defaults.
JxResult InsertRow(CMixOwnerTableBase& rTable, const CMixKey& rKey);
JxResult DeleteRow(CMixOwnerTableBase& rTable, const CMixKey& rKey);
// As a value that was saved: it has been judged where it comes from.
void RestoreCell(CMixOwnerRowBase& rRow, uint16_t uColumnar, const CMixValue& rValue);

// "host", "host:port" or "[address]:port".
CFqdn ToHost(const CString& rstrText);

} // namespace SipEpRows

} // namespace JxTech
