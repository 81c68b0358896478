#pragma once

#include "DcmCore/IDcmCtrl.h"

namespace JxTech
{

struct SUnitIdentity
{
    CString m_strMac; // 12 hexadecimal digits.
    CString m_strProduct;
};

inline SUnitIdentity GetUnitIdentity()
{
    SUnitIdentity st;
    if (const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm"))
    {
        CVornHwComponent::SInstance stMainboard;
        spDcm->GetMainboardInstance(stMainboard);
        spDcm->GetMacAddress(st.m_strMac);
        st.m_strProduct = stMainboard.m_strProductName;
    }
    return st;
}

} // namespace JxTech
