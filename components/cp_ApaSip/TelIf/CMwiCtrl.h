#pragma once

#include "Basic/CMutex.h"
#include "ECom/CEComUnknown.h"
#include "Interfaces/IMwiCtrl.h"

#include <map>

namespace JxTech
{

// The one IMwiCtrl. It and what it knows go with the last reference.
//
// Observers are called under its mutex: they only post.
class CMwiCtrl final : public IMwiCtrl, public CEComDelegatingUnknown
{
public:
    static JxResult InitializeCMwiCtrl();
    static void FinalizeCMwiCtrl();

    JX_ECOM_UNKNOWN

    void SetMwiUser(const CString& rstrEndpoint, const CString& rstrUser, bool bSet) override;
    bool UpdateMwiState(const CString& rstrUser, EState eState) override;
    void SetMwiObserver(const CString& rstrEndpoint, EActivation eActivation, IMwiObserver* pObserver,
                        bool bSet) override;

private:
    struct SMwiInfo
    {
        CString m_strUser; // The last one, also when there is none now.
        bool m_bHasUser = false;
        EActivation m_eActivation = eNO_OBSERVER;
        EState m_eState = eSTATE_UNKNOWN;
        IMwiObserver* m_pObserver = nullptr;
    };

    static JxResult Create(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject);
    static bool Show(const CString& rstrEndpoint, const SMwiInfo& rstInfo); // False: nobody shows it.

    using CEComDelegatingUnknown::CEComDelegatingUnknown;
    ~CMwiCtrl() override { ms_pInstance = nullptr; }

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    unsigned NonDelegatingReleaseIfRef() override;

    static constinit inline CMutex ms_mutex;
    static inline CMwiCtrl* ms_pInstance = nullptr;

    std::map<CString, SMwiInfo> m_mapMwiInfo; // By endpoint.
};

} // namespace JxTech
