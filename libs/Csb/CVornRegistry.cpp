#include "Csb/CVornRegistry.h"

namespace JxTech
{

namespace
{

CString ToLowerCase(CString strText)
{
    strText.ToLowerCase();
    return strText;
}

} // namespace

JxResult CVornRegistry::RegisterCtrlInterface(const CString& rstrName, std::shared_ptr<IVornCtrl> spCtrl)
{
    CMutexLock lock(m_mutexCtrls);
    return m_mapCtrls.Insert(ToLowerCase(rstrName), std::move(spCtrl));
}

void CVornRegistry::UnregisterCtrlInterface(const CString& rstrName)
{
    CMutexLock lock(m_mutexCtrls);
    m_mapCtrls.EraseElement(ToLowerCase(rstrName));
}

std::shared_ptr<IVornCtrl> CVornRegistry::QueryCtrlInterface(const CString& rstrName) const
{
    const CString strName = ToLowerCase(rstrName);
    CMutexLock lock(m_mutexCtrls);
    const std::shared_ptr<IVornCtrl>* pspCtrl = m_mapCtrls.FindPtr(strName);
    return pspCtrl == nullptr ? nullptr : *pspCtrl;
}

void CVornRegistry::RegisterServiceKey(uint16_t uNumKey, const CString& rstrTextKey)
{
    CMutexLock lock(m_mutexKeys);
    for (const auto& [uKnownKey, rstrKnownText] : m_mapTextKeys)
    {
        if (uKnownKey == uNumKey || rstrKnownText == rstrTextKey)
        {
            JX_ASSERT(uKnownKey == uNumKey && rstrKnownText == rstrTextKey);
            return;
        }
    }
    m_mapTextKeys.Insert(uNumKey, rstrTextKey);
}

bool CVornRegistry::GetTextKey(uint16_t uNumKey, CString& rstrTextKey) const
{
    CMutexLock lock(m_mutexKeys);
    const CString* pstrTextKey = m_mapTextKeys.FindPtr(uNumKey);
    rstrTextKey = pstrTextKey == nullptr ? CString() : *pstrTextKey;
    return pstrTextKey != nullptr;
}

} // namespace JxTech
