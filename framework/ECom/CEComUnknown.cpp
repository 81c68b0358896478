/*
 * Counts the references on a component object and ends it when the last one goes. The delegating
 * class adds the identity: calls through the interfaces go to the outer object if there is one,
 * otherwise to the object's own m_identity, which leads back to the functions here.
 */
#include "ECom/CEComUnknown.h"

#include "Basic/FrameworkTraceNodes.h"
#include "ECom/ECom.h"

namespace JxTech
{

JxResult CEComUnknown::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    if (ppInterface == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkEComCEComUnknown, "CEComUnknown(%p)::NonDelegatingQueryIf-Invalid argument.",
                 static_cast<void*>(this));
        return resFE_INVALID_ARGUMENT;
    }
    *ppInterface = nullptr;
    return resFE_TAVIKFW_ECOM_NO_INTERFACE;
}

unsigned CEComUnknown::NonDelegatingAddIfRef()
{
    // Relaxed order is enough, because whoever adds a reference already has one that keeps the
    // object alive.
    return m_uReferences.fetch_add(1, std::memory_order_relaxed) + 1;
}

unsigned CEComUnknown::NonDelegatingReleaseIfRef()
{
    // The thread that ends the object must see everything other threads wrote before they dropped
    // their references.
    const unsigned uReferences = m_uReferences.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (uReferences == 0)
    {
        // The object ends with a reference of its own, so that whatever its end takes and drops cannot end it again.
        m_uReferences.store(1, std::memory_order_relaxed);
        bool bDeleteThis = true;
        UninitializeInstance(&bDeleteThis);
        if (bDeleteThis)
        {
            delete this;
        }
    }
    // The local value is returned because the object may be gone by now.
    return uReferences;
}

CEComDelegatingUnknown::CEComDelegatingUnknown(IEComUnknown* pOuterIEComUnknown)
    : m_identity(*this), m_pOuterIEComUnknown(pOuterIEComUnknown == nullptr ? &m_identity : pOuterIEComUnknown)
{
}

JxResult CEComDelegatingUnknown::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    if (ppInterface == nullptr || !(riid == IEComUnknown::ms_iid))
    {
        return CEComUnknown::NonDelegatingQueryIf(riid, ppInterface);
    }
    // Counts on this object even when it is part of an outer one, so the creator's private handle
    // controls the life of the part.
    NonDelegatingAddIfRef();
    *ppInterface = GetIdentity();
    return resS_OK;
}

} // namespace JxTech
