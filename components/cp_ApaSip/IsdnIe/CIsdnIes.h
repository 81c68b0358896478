#pragma once

#include "IsdnIe/CIsdnIe.h"

#include <utility>
#include <vector>

namespace JxTech
{

// The elements of one message, in the order of their identifiers; those of one kind in the order of their arrival.
// It is a value: a copy has elements of its own.
//
//     CIsdnIes ies(CIsdnIeCause(eLocation, eISDN_CAUSE_USER_BUSY));
//     ies.Add<CIsdnIeDisplay>().m_strText = "Ann";
//     if (const auto* pCause = ies.GetIe<CIsdnIeCause>()) ...
class CIsdnIes
{
public:
    CIsdnIes() = default;
    template <std::derived_from<CIsdnIe>... IE>
    explicit CIsdnIes(IE... ies)
    {
        (Add(std::move(ies)), ...);
    }
    CIsdnIes(const CIsdnIes& rOther);
    CIsdnIes(CIsdnIes&&) noexcept = default;
    CIsdnIes& operator=(const CIsdnIes& rOther) { return *this = CIsdnIes(rOther); }
    CIsdnIes& operator=(CIsdnIes&&) noexcept = default;

    // Each answers the element as it stands in the list.
    CIsdnIe& Add(std::unique_ptr<CIsdnIe> pIe);
    template <std::derived_from<CIsdnIe> IE>
    IE& Add(IE ie = IE())
    {
        return static_cast<IE&>(Add(std::make_unique<IE>(std::move(ie))));
    }

    // The first of its kind, or null.
    const CIsdnIe* GetIe(EIsdnIeId eId) const;
    template <class IE>
    const IE* GetIe() const
    {
        return static_cast<const IE*>(GetIe(IE::ms_eIE_ID));
    }
    template <class IE>
    IE* GetIe()
    {
        return const_cast<IE*>(std::as_const(*this).GetIe<IE>());
    }

    // All of its kind.
    template <class IE>
    std::vector<const IE*> GetIes() const
    {
        return Collect<const IE>();
    }
    template <class IE>
    std::vector<IE*> GetIes()
    {
        return Collect<IE>();
    }

    bool IsEmpty() const { return m_vecpIes.empty(); }
    size_t GetSize() const { return m_vecpIes.size(); }
    auto begin() const { return m_vecpIes.begin(); }
    auto end() const { return m_vecpIes.end(); }

private:
    template <class IE>
    std::vector<IE*> Collect() const
    {
        std::vector<IE*> vecpFound;
        for (const std::unique_ptr<CIsdnIe>& rpIe : m_vecpIes)
        {
            if (rpIe->GetIeId() == IE::ms_eIE_ID)
            {
                vecpFound.push_back(static_cast<IE*>(rpIe.get()));
            }
        }
        return vecpFound;
    }

    std::vector<std::unique_ptr<CIsdnIe>> m_vecpIes;
};

} // namespace JxTech
