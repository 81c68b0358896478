#pragma once

#include "ECom/CEComPtr.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "SipCore/CCoreObject.h"
#include "SipCore/CoreThread.h"

namespace JxTech
{

// A trace of the SIP side that begins with the name of its gateway, which is that of a CStorage.
#define SipGatewayTrace(rStorage, eLevel, pszFormat, ...)                                                              \
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, (eLevel), "[%s] " pszFormat,                                              \
                        (rStorage).GetName().CStr() __VA_OPT__(, ) __VA_ARGS__)

// For traces that show a pointer as "0x%08zX".
inline size_t ToNumber(const void* p)
{
    return reinterpret_cast<size_t>(p);
}

// Null when the object does not offer the interface, or is null itself.
template <typename TInterface>
CEComPtr<TInterface> GetInterface(IEComUnknown* pObject)
{
    CEComPtr<TInterface> found;
    if (pObject != nullptr)
    {
        found.QueryFrom(pObject);
    }
    return found;
}

// The base of an ECom class of the core thread, with the interfaces that it offers.
template <typename... TInterfaces>
class CSipModule : public CCoreObject, public TInterfaces...
{
public:
    explicit CSipModule(IEComUnknown* pOuterIEComUnknown) : CCoreObject(pOuterIEComUnknown) {}

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<TInterfaces...>(this, riid, ppInterface) ? resS_OK
                                                                : CCoreObject::NonDelegatingQueryIf(riid, ppInterface);
    }

protected:
    CEComPtr<IEComUnknown> HoldSelf() const { return CEComPtr<IEComUnknown>::Share(GetOuterIEComUnknown()); }

    // Runs the call later on the core thread, and lives until then. From any thread.
    template <typename TCall>
    JxResult Post(TCall call) const
    {
        return PostToCore([self = HoldSelf(), call = std::move(call)]() mutable { call(); });
    }
};

} // namespace JxTech
