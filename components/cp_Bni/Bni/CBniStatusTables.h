#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "NetLink/CNetLinkManager.h"

#include <map>

namespace JxTech
{

class CBniService;

// Works out the cells of "NetworkInterfacesStatus", a row for each network, whenever they are read.
class CNetworkStatusTable final : public IVornMixTableImplementer
{
public:
    explicit CNetworkStatusTable(const CBniService& rService) : m_rService(rService) {}

    void SetDefaultRouter(const CString& rstrInterface, const CString& rstrRouter);

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool bRegistering,
                              bool, CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

private:
    int32_t GetStatus(const CString& rstrNetwork) const;
    CString GetLink(const CString& rstrNetwork) const;
    CString GetAddress(const CString& rstrNetwork) const;

    const CBniService& m_rService;
    std::map<CString, CString> m_mapDefaultRouterStatus; // By interface.
};

// And those of "InterfaceStatistics": what each link has carried since its last reset, or else since the boot.
class CLinkStatisticsTable final : public IVornMixTableImplementer
{
public:
    void Forget(const CString& rstrLink) { m_mapLinkStats.erase(rstrLink); }

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                              CVornConfigRequestInfo* pReply) override;

private:
    struct SLinkStats : CNetLinkManager::SLinkStats
    {
        uint64_t m_uResetTimeMs = 0;
    };

    std::map<CString, SLinkStats> m_mapLinkStats; // At the last reset.
};

} // namespace JxTech
