#include "IsdnIe/CIsdnIes.h"

#include <algorithm>

namespace JxTech
{

CIsdnIes::CIsdnIes(const CIsdnIes& rOther)
{
    m_vecpIes.reserve(rOther.GetSize());
    for (const std::unique_ptr<CIsdnIe>& rpIe : rOther)
    {
        m_vecpIes.push_back(rpIe->Clone());
    }
}

CIsdnIe& CIsdnIes::Add(std::unique_ptr<CIsdnIe> pIe)
{
    const auto itGreater = std::ranges::upper_bound(m_vecpIes, pIe->GetIeId(), {}, &CIsdnIe::GetIeId);
    return **m_vecpIes.insert(itGreater, std::move(pIe));
}

const CIsdnIe* CIsdnIes::GetIe(EIsdnIeId eId) const
{
    const auto it = std::ranges::find(m_vecpIes, eId, &CIsdnIe::GetIeId);
    return it == m_vecpIes.end() ? nullptr : it->get();
}

} // namespace JxTech
