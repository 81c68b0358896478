#pragma once

#include "Cap/CMap.h"
#include "Cap/CSingleton.h"
#include "Cap/CString.h"
#include "Csb/CVornCtrlSerializer.h"

namespace JxTech
{

// Where the parts of the process find each other by name. Any thread may use it.
//
// Control interfaces stand under "OWNER/INTERFACE", like "Pcm/IPcmCtrl", in any case.
class CVornRegistry : public CSingleton<CVornRegistry>
{
public:
    // resFE_DUPLICATE when the name is taken: the first one stays. Use CVornPublishedCtrl.
    JxResult RegisterCtrlInterface(const CString& rstrName, std::shared_ptr<IVornCtrl> spCtrl);
    void UnregisterCtrlInterface(const CString& rstrName);

    // Null when nobody offers it. What is found stays usable, but look it up anew each time: its owner may stop
    // and start again.
    std::shared_ptr<IVornCtrl> QueryCtrlInterface(const CString& rstrName) const;

    // The two names of a service. A pair that contradicts an earlier one is refused.
    void RegisterServiceKey(uint16_t uNumKey, const CString& rstrTextKey);
    bool GetTextKey(uint16_t uNumKey, CString& rstrTextKey) const; // Empty when unknown.

private:
    CMutex m_mutexCtrls;
    CMap<CString, std::shared_ptr<IVornCtrl>> m_mapCtrls; // By lower-case name.

    CMutex m_mutexKeys;
    CMap<uint16_t, CString> m_mapTextKeys;
};

// The way to another component or service: if (const auto spScm = QueryCtrl<IScmCtrl>("Scm")) ...
template <class TInterface>
std::shared_ptr<TInterface> QueryCtrl(const CString& rstrOwner)
{
    return std::static_pointer_cast<TInterface>(
        CVornRegistry::Instance()->QueryCtrlInterface(rstrOwner + '/' + TInterface::szINTERFACE));
}

// Offers an object's interface to all others, from Publish to Withdraw.
template <class TSerializer>
class CVornPublishedCtrl
{
    using TInterface = typename TSerializer::TCtrl;

public:
    CVornPublishedCtrl() = default;
    ~CVornPublishedCtrl() { Withdraw(); }
    CVornPublishedCtrl(const CVornPublishedCtrl&) = delete;
    CVornPublishedCtrl& operator=(const CVornPublishedCtrl&) = delete;

    // The listener is called on the thread that pOnThread lives on.
    JxResult Publish(const CString& rstrOwner, TInterface* pListener, const CEventDriven* pOnThread)
    {
        Withdraw();
        const CString strName = rstrOwner + '/' + TInterface::szINTERFACE;
        const auto spCtrl = std::make_shared<TSerializer>();
        spCtrl->AttachListener(pListener, pOnThread);
        const JxResult res = CVornRegistry::Instance()->RegisterCtrlInterface(strName, spCtrl);
        if (JxFailed(res))
        {
            spCtrl->DetachListener();
            return res;
        }
        m_strName = strName;
        m_spCtrl = spCtrl;
        return resS_OK;
    }

    // From the listener's own thread: no call reaches it any more.
    void Withdraw()
    {
        if (m_spCtrl != nullptr)
        {
            CVornRegistry::Instance()->UnregisterCtrlInterface(m_strName);
            m_spCtrl->DetachListener();
            m_spCtrl.reset();
        }
    }

private:
    CString m_strName;
    std::shared_ptr<TSerializer> m_spCtrl;
};

} // namespace JxTech
