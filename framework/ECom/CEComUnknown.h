#pragma once

#include "ECom/IEComUnknown.h"

#include <atomic>

namespace JxTech
{

// Base of every component object: its references, its birth and its end.
//
// An object may be part of an outer one: it then delegates identity and references to it, and only the
// outer object holds the non-delegating side.
class CEComUnknown
{
public:
    virtual JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface);
    virtual unsigned NonDelegatingAddIfRef();
    virtual unsigned NonDelegatingReleaseIfRef();

    // Runs once after construction; a failure ends the creation.
    virtual JxResult InitializeInstance() { return resS_OK; }

    // Runs once, when the last reference is gone: references taken and dropped in here end nothing. Derived
    // classes that finish elsewhere clear the flag and delete the object themselves; every override calls its base.
    virtual void UninitializeInstance(bool* pbDeleteThis) {}

    unsigned GetReferenceCount() const { return m_uReferences.load(std::memory_order_acquire); }

    CEComUnknown(const CEComUnknown&) = delete;
    CEComUnknown& operator=(const CEComUnknown&) = delete;

protected:
    CEComUnknown() = default;
    virtual ~CEComUnknown() = default;

    std::atomic<unsigned> m_uReferences{1};
};

// What every ECom class derives from. The class writes JX_ECOM_UNKNOWN in its body, and its
// NonDelegatingQueryIf reads
//     return OfferIf<IOne, ITwo>(this, riid, ppInterface) ? resS_OK : Base::NonDelegatingQueryIf(riid, ppInterface);
class CEComDelegatingUnknown : public CEComUnknown
{
protected:
    explicit CEComDelegatingUnknown(IEComUnknown* pOuterIEComUnknown);

    // The object's own identity, or that of the outer object.
    IEComUnknown* GetOuterIEComUnknown() const { return m_pOuterIEComUnknown; }

    template <typename... TInterfaces, typename TObject>
    static bool OfferIf(TObject* pObject, const SEComGuid& riid, void** ppInterface)
    {
        return (... || OfferOneIf<TInterfaces>(pObject, riid, ppInterface));
    }

private:
    // Lets the object's non-delegating side stand where an IEComUnknown is expected.
    class CIdentity final : public IEComUnknown
    {
    public:
        explicit CIdentity(CEComUnknown& rObject) : m_rObject(rObject) {}
        JxResult QueryIf(const SEComGuid& riid, void** ppInterface) override
        {
            return m_rObject.NonDelegatingQueryIf(riid, ppInterface);
        }
        unsigned AddIfRef() override { return m_rObject.NonDelegatingAddIfRef(); }
        unsigned ReleaseIfRef() override { return m_rObject.NonDelegatingReleaseIfRef(); }

    private:
        CEComUnknown& m_rObject;
    };

    template <typename TInterface, typename TObject>
    static bool OfferOneIf(TObject* pObject, const SEComGuid& riid, void** ppInterface)
    {
        if (ppInterface == nullptr || !(riid == TInterface::ms_iid))
        {
            return false;
        }
        TInterface* pInterface = pObject;
        pInterface->AddIfRef();
        *ppInterface = pInterface;
        return true;
    }

    CIdentity m_identity;
    IEComUnknown* m_pOuterIEComUnknown;

public:
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    // What the creator of an aggregated object keeps as its private handle.
    IEComUnknown* GetIdentity() { return &m_identity; }
};

} // namespace JxTech

// The three operations of IEComUnknown, for all interfaces of a class at once.
#define JX_ECOM_UNKNOWN                                                                                                \
    ::JxTech::JxResult QueryIf(const ::JxTech::SEComGuid& riid, void** ppInterface) override                           \
    {                                                                                                                  \
        return GetOuterIEComUnknown()->QueryIf(riid, ppInterface);                                                     \
    }                                                                                                                  \
    unsigned AddIfRef() override                                                                                       \
    {                                                                                                                  \
        return GetOuterIEComUnknown()->AddIfRef();                                                                     \
    }                                                                                                                  \
    unsigned ReleaseIfRef() override                                                                                   \
    {                                                                                                                  \
        return GetOuterIEComUnknown()->ReleaseIfRef();                                                                 \
    }
