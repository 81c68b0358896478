#pragma once

#include "ECom/CEComUnknown.h"

#include <new>

namespace JxTech
{

inline constexpr JxResult resFE_TAVIKFW_ECOM_NO_INTERFACE{0x80008457};
inline constexpr JxResult resFE_TAVIKFW_ECOM_CLASS_NOT_REGISTERED{0x80008459};

// Makes an object with one reference.
using EComCreator = JxResult (*)(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject);

// The creator of a class whose constructor takes the outer unknown.
template <typename TClass>
JxResult CreateEComObject(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject)
{
    *ppObject = new (std::nothrow) TClass(pOuterIEComUnknown);
    return *ppObject == nullptr ? resFE_OUT_OF_MEMORY : resS_OK;
}

// Modules register their classes when they are initialised. The name must live until it is unregistered.
JxResult RegisterECom(const SEComGuid& rclsid, EComCreator pfnCreator);
JxResult UnregisterECom(const SEComGuid& rclsid);

// Makes an object and answers one reference on the wanted interface; with an outer object only
// IEComUnknown may be wanted, and the answer is the private handle on the new part.
JxResult CreateEComInstance(const SEComGuid& rclsid, IEComUnknown* pOuterIEComUnknown, const SEComGuid& riid,
                            void** ppInterface);

template <typename TInterface>
JxResult CreateEComInstance(const SEComGuid& rclsid, IEComUnknown* pOuterIEComUnknown, TInterface** ppInterface)
{
    void* pInterface = nullptr;
    const JxResult res = CreateEComInstance(rclsid, pOuterIEComUnknown, TInterface::ms_iid, &pInterface);
    *ppInterface = static_cast<TInterface*>(pInterface);
    return res;
}

// Whether two interfaces belong to one object.
bool IsEqualECom(IEComUnknown* pA, IEComUnknown* pB);

JxResult InitializeECom();
void FinalizeECom();

} // namespace JxTech
