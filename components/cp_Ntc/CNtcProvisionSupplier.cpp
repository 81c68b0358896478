#include "cp_Ntc/CNtcProvisionSupplier.h"

#include "Mix/MixTableUtilities.h"
#include "Mix/NamedRows.h"
#include "cp_Ntc/CNtcService.h"

namespace JxTech
{

int32_t CNtcProvisionSupplier::GetEgressLimit(const CString& rstrLink) const
{
    const auto* const pRow = FindRow(m_links, rstrLink);
    return pRow != nullptr ? pRow->m_EgressLimit.Get() : 0;
}

void CNtcProvisionSupplier::UpdateLinks(const CVector<CString>& rvecLinks)
{
    UpdateTable(m_links, ToRows(rvecLinks));
}

void CNtcProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                          const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo&,
                                          bool bRegistering, bool)
{
    if (!bRegistering && JX_ASSERT(uColumnar == MixObject::NtcLinkBandwidthControlEgressLimit))
    {
        m_rService.SetEgressBandwidthLimit(GetRowName(rKey), rNew.GetInt32());
    }
}

} // namespace JxTech
