#pragma once

#include "Cap/CVector.h"

namespace JxTech
{

// Calls a setter of one value, which travels as a number.
template <typename TTarget, typename TResult, typename TValue>
TResult CallSetter(TTarget& rTarget, TResult (TTarget::*pfnSet)(TValue), uint64_t uValue)
{
    return (rTarget.*pfnSet)(static_cast<TValue>(uValue));
}

// Settings that wait until there is something to apply them to. Each is the function that makes it, and its value.
template <typename TTarget>
class CRecordedOptions
{
public:
    using Setter = JxResult (*)(TTarget& rTarget, uint64_t uValue);

    // A later value takes the place of the former one.
    void Record(Setter pfnSet, uint64_t uValue)
    {
        for (SOption& rstOption : m_vecOptions)
        {
            if (rstOption.m_pfnSet == pfnSet)
            {
                rstOption.m_uValue = uValue;
                return;
            }
        }
        m_vecOptions.Append({pfnSet, uValue});
    }

    void Apply(TTarget& rTarget) const
    {
        for (const SOption& rstOption : m_vecOptions)
        {
            rstOption.m_pfnSet(rTarget, rstOption.m_uValue);
        }
    }

    void Clear() { m_vecOptions.EraseAll(); }

private:
    struct SOption
    {
        Setter m_pfnSet;
        uint64_t m_uValue;
    };
    CVector<SOption> m_vecOptions;
};

} // namespace JxTech
