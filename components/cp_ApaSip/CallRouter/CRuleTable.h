#pragma once

#include "Cap/CString.h"

#include <cstdio>
#include <vector>

namespace JxTech
{

// Rules in the order in which they are tried. Whoever uses a table of the router holds the router's lock.
template <typename TRule>
class CRuleTable
{
public:
    unsigned GetRuleCount() const { return static_cast<unsigned>(m_vecRules.size()); }
    const TRule* GetRule(unsigned uIndex) const { return uIndex < GetRuleCount() ? &m_vecRules[uIndex] : nullptr; }

    // Both answer false, and change nothing, for a place that the table does not have.
    bool InsertRule(unsigned uIndex, TRule rule = {})
    {
        if (uIndex > GetRuleCount())
        {
            return false;
        }
        m_vecRules.insert(m_vecRules.begin() + uIndex, std::move(rule));
        return true;
    }
    bool RemoveRule(unsigned uIndex)
    {
        if (uIndex >= GetRuleCount())
        {
            return false;
        }
        m_vecRules.erase(m_vecRules.begin() + uIndex);
        return true;
    }

    void AppendRule(TRule rule) { m_vecRules.push_back(std::move(rule)); }
    template <typename TPredicate>
    void RemoveRules(const TPredicate& isUnwanted)
    {
        std::erase_if(m_vecRules, isUnwanted);
    }
    void Clear() { m_vecRules.clear(); }

    auto begin() { return m_vecRules.begin(); }
    auto end() { return m_vecRules.end(); }
    auto begin() const { return m_vecRules.begin(); }
    auto end() const { return m_vecRules.end(); }

    void Print(const CString& rstrPrefix) const
    {
        std::printf("%s- %s:\n", rstrPrefix.CStr(), TRule::szTABLE_TITLE);
        for (unsigned u = 0; u < GetRuleCount(); ++u)
        {
            std::printf("%s  -%d\n", rstrPrefix.CStr(), u + 1);
            m_vecRules[u].Print(rstrPrefix + "    ");
        }
    }

protected:
    // The first of that name, in the same case; null when there is none.
    const TRule* FindRule(std::string_view name) const
    {
        for (const TRule& rRule : m_vecRules)
        {
            if (rRule.m_strName == name)
            {
                return &rRule;
            }
        }
        return nullptr;
    }

private:
    std::vector<TRule> m_vecRules;
};

} // namespace JxTech
