/*
 * Answers table queries of the configuration framework from the live SIP status. A reader walks a
 * binding table by row key through CBindingRows, whose four walking methods come down to MoveTo()
 * and Step(), and fetches cell values through GetColumnarValue(). The service, the provision and
 * the status are kept as references, so they have to outlive the object.
 */
#pragma once

#include "Config/Stubs/CVornMixStatusTableStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "SipEp/CSipEpStatus.h"

namespace JxTech
{

class CVornConfigurable;

// A text of the service's catalog.
CString GetUiText(const CVornConfigurable& rService, uint16_t uTextId);

// Shows the status to the operator, as the cells of four tables. On the service's thread.
class CSipEpStatusTables final : public IVornMixTableImplementer
{
public:
    // One row for each binding, numbered from 1.
    class CBindingRows final : public IVornMixStatusTableImplementer
    {
    public:
        explicit CBindingRows(const CSipEpStatus::CBindings& rmapBindings) : m_rmapBindings(rmapBindings) {}

        const CSipEpStatus::CBindings::value_type* Find(unsigned uRow) const;

    private:
        JxResult GetFirstRowKey(CMixKey& rKey, bool& rbEnd) override { return MoveTo(1, rKey, rbEnd); }
        // The number of the last row is the count itself, 3 for three bindings. An empty map asks
        // for row 0, which Has() refuses.
        JxResult GetLastRowKey(CMixKey& rKey, bool& rbEnd) override { return MoveTo(GetCount(), rKey, rbEnd); }
        JxResult GetNextRowKey(CMixKey& rKey, bool& rbEnd) override { return Step(1, rKey, rbEnd); }
        JxResult GetPreviousRowKey(CMixKey& rKey, bool& rbEnd) override { return Step(-1, rKey, rbEnd); }
        JxResult GetRowExistence(const CMixKey& rKey, bool& rbExists) override;
        JxResult GetTableSize(unsigned& ruSize) override;

        JxResult MoveTo(unsigned uRow, CMixKey& rKey, bool& rbEnd) const;
        JxResult Step(int nStep, CMixKey& rKey, bool& rbEnd) const;
        unsigned GetCount() const { return static_cast<unsigned>(m_rmapBindings.size()); }
        bool Has(unsigned uRow) const { return uRow >= 1 && uRow <= GetCount(); }

        // Counted anew at each call, so a binding that comes or goes between two steps of a walk
        // changes which rows exist.
        const CSipEpStatus::CBindings& m_rmapBindings;
    };

    // The rows are set up from the parameter and not from m_rStatus, which is declared after them
    // and so is not bound yet at that point.
    CSipEpStatusTables(const CVornConfigurable& rService, const CSipGatewayProvision& rProvision,
                       const CSipEpStatus& rStatus)
        : m_registrationRows(rStatus.GetRegistrations()), m_mwiRows(rStatus.GetMwiSubscriptions()),
          m_rService(rService), m_rProvision(rProvision), m_rStatus(rStatus)
    {
    }

    CBindingRows m_registrationRows;
    CBindingRows m_mwiRows;

private:
    using CCell = std::optional<CMixValue>; // None: there is no such row.

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    // A write stores nothing and still answers success: these cells only show status.
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    CCell GetGatewayCell(const CString& rstrGateway, uint16_t uColumnar) const;
    CCell GetTlsConnectionCell(unsigned uId, uint16_t uColumnar) const;
    static CCell GetBindingCell(const CBindingRows& rRows, unsigned uRow, uint16_t uColumnar);

    const CVornConfigurable& m_rService;
    const CSipGatewayProvision& m_rProvision;
    const CSipEpStatus& m_rStatus;
};

} // namespace JxTech
