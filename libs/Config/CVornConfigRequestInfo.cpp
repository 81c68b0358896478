#include "Config/CVornConfigRequestInfo.h"

namespace JxTech
{

void CVornConfigRequestInfo::Combine(const CVornConfigRequestInfo& rOther)
{
    if (rOther.m_eSeverity < m_eSeverity)
    {
        m_strKey = rOther.m_strKey;
        m_uId = rOther.m_uId;
        m_eSeverity = rOther.m_eSeverity;
        m_strText = rOther.m_strText;
    }
    m_bSecret |= rOther.m_bSecret;
    m_bNeedRestart |= rOther.m_bNeedRestart;
    m_bSameAsPrevious &= rOther.m_bSameAsPrevious;
    m_bRestartServices |= rOther.m_bRestartServices;
    m_bStop |= rOther.m_bStop;
}

} // namespace JxTech
