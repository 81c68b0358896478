#pragma once

#include "SipCore/CSipContextSvc.h"

namespace JxTech
{

// A module of the stack as its start-up sees it: SipStartup/SipModules.h.
struct SSipModule
{
    const char* m_pszName;
    JxResult (*m_pfnInitialize)() = nullptr; // Null: nothing to do.
    void (*m_pfnFinalize)() = nullptr;
};

// The module of a class that only has to be known by its name.
template <typename TClass, EComCreator pfnCREATOR>
constexpr SSipModule MakeSipEComModule(const char* pszName)
{
    return {pszName,
            []() -> JxResult {
                if (JxFailed(RegisterECom(TClass::ms_clsid, pfnCREATOR)))
                {
                    const char* const pszClass = TClass::ms_clsid.m_pszName;
                    JxTrace2(nullptr, g_stSipFeatureEComNode<TClass>,
                             "%s(static)::Initialize%s-unable to register to ECOM mechanism", pszClass, pszClass);
                    return resFE_FAIL;
                }
                return resS_OK;
            },
            [] { UnregisterECom(TClass::ms_clsid); }};
}

template <typename TService>
constexpr SSipModule MakeSipServiceModule(const char* pszName = TService::ms_clsid.m_pszName)
{
    return MakeSipEComModule<TService, &CreateSipContextSvc<TService>>(pszName);
}

} // namespace JxTech
