/*
 * Keeps a registry of component classes and creates objects from it. RegisterECom files a creator
 * under its class identifier; CreateEComInstance looks it up, builds the object, initializes it
 * and queries the wanted interface. The registry exists between InitializeECom and FinalizeECom,
 * and its mutex guards the sorted list that registration, removal and lookup share.
 */
#include "ECom/ECom.h"

#include "Basic/CMutex.h"
#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Cap/CVector.h"
#include "ECom/CEComPtr.h"

namespace JxTech
{

namespace
{

// Only the address of the identifier is kept, so the SEComGuid given at registration must outlive
// the entry.
struct SEComClsInfo
{
    const SEComGuid* m_pclsid;
    EComCreator m_pfnCreator;
};

// Shorter identifiers come first, and only equal sizes are compared by their bytes. A name of size
// 3 thus precedes one of size 4 whatever its letters, and memcmp never reads past the shorter one.
// Insertion and search must use this same order.
struct SClassOrder
{
    int operator()(const SEComClsInfo& rstInfo, const SEComGuid& rclsid) const
    {
        const SEComGuid& rOwn = *rstInfo.m_pclsid;
        if (rOwn.m_uSize != rclsid.m_uSize)
        {
            return rOwn.m_uSize < rclsid.m_uSize ? -1 : 1;
        }
        return std::memcmp(rOwn.m_pszName, rclsid.m_pszName, rclsid.m_uSize);
    }
};

struct SRegistry
{
    CMutex m_mutex;
    CVector<SEComClsInfo> m_vecClasses; // Sorted.
};

SRegistry* g_pRegistry = nullptr;

EComCreator FindCreator(const SEComGuid& rclsid)
{
    if (!JX_ASSERT(g_pRegistry != nullptr))
    {
        return nullptr;
    }
    CMutexLock lock(g_pRegistry->m_mutex);
    const CVector<SEComClsInfo>& rvecClasses = g_pRegistry->m_vecClasses;
    // For an unknown class FindSorted returns the size of the list, and the element access then
    // gives a null pointer, which the next line turns into "no creator".
    const SEComClsInfo* pstInfo = rvecClasses[rvecClasses.FindSorted(rclsid, SClassOrder())];
    // The lock ends with this function, so the creator runs without it and may itself create other
    // components.
    return pstInfo == nullptr ? nullptr : pstInfo->m_pfnCreator;
}

} // namespace

JxResult RegisterECom(const SEComGuid& rclsid, EComCreator pfnCreator)
{
    if (pfnCreator == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkECom, "EComFactory::RegisterECom-Invalid argument.");
        return resFE_INVALID_ARGUMENT;
    }
    if (!JX_ASSERT(g_pRegistry != nullptr))
    {
        return resFE_INVALID_STATE;
    }

    CMutexLock lock(g_pRegistry->m_mutex);
    SEComClsInfo* pstInfo = nullptr;
    // The new entry is filled in before the lock is released, so no lookup can see it empty. A
    // duplicate leaves the first registration in force.
    const JxResult res = g_pRegistry->m_vecClasses.AllocateSorted(rclsid, &pstInfo, SClassOrder());
    if (JxSucceeded(res))
    {
        *pstInfo = {&rclsid, pfnCreator};
    }
    else if (res == resFE_DUPLICATE)
    {
        JxTrace2(nullptr, g_stFrameworkECom, "EComFactory::RegisterECom-Duplicated ECOM class registration.");
    }
    return res;
}

JxResult UnregisterECom(const SEComGuid& rclsid)
{
    if (!JX_ASSERT(g_pRegistry != nullptr))
    {
        return resFE_INVALID_STATE;
    }

    CMutexLock lock(g_pRegistry->m_mutex);
    CVector<SEComClsInfo>& rvecClasses = g_pRegistry->m_vecClasses;
    const unsigned uIndex = rvecClasses.FindSorted(rclsid, SClassOrder());
    // The size of the list as index means that nothing was found.
    if (uIndex == rvecClasses.GetSize())
    {
        JxTrace2(nullptr, g_stFrameworkECom, "EComFactory::UnregisterECom-ECOM class not registred.");
        return resFE_INVALID_STATE;
    }
    rvecClasses.Erase(uIndex);
    return resS_OK;
}

JxResult CreateEComInstance(const SEComGuid& rclsid, IEComUnknown* pOuterIEComUnknown, const SEComGuid& riid,
                            void** ppInterface)
{
    if (ppInterface == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkECom, "EComFactory::CreateEComInstance-Invalid argument.");
        return resFE_INVALID_ARGUMENT;
    }
    *ppInterface = nullptr;
    // An object inside an outer one must be handed over by its own identity. Any other interface
    // would pass its references to the outer object, and the creator would have no handle on the
    // part itself.
    if (pOuterIEComUnknown != nullptr && !(riid == IEComUnknown::ms_iid))
    {
        JxTrace2(nullptr, g_stFrameworkECom,
                 "EComFactory::CreateEComInstance-Outer unknown presence mandates IEComUnknown IID.");
        return resFE_TAVIKFW_ECOM_NO_INTERFACE;
    }

    const EComCreator pfnCreator = FindCreator(rclsid);
    if (pfnCreator == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkECom, "EComFactory::CreateEComInstance-ECOM class %s not registered.",
                 rclsid.m_pszName);
        return resFE_TAVIKFW_ECOM_CLASS_NOT_REGISTERED;
    }

    CEComDelegatingUnknown* pObject = nullptr;
    JxResult res = pfnCreator(pOuterIEComUnknown, &pObject);
    if (JxFailed(res))
    {
        // Without an object there is nothing to initialize or release.
        return res;
    }

    // The creation reference goes when the caller's stands, or ends the object that came to nothing.
    res = pObject->InitializeInstance();
    if (JxSucceeded(res))
    {
        res = pObject->NonDelegatingQueryIf(riid, ppInterface);
    }
    // A new object starts with one reference. After a successful query the count goes from 2 to 1
    // and the caller's reference remains; after a failure it goes from 1 to 0 and the object ends,
    // with UninitializeInstance called even if InitializeInstance failed. The non-delegating call
    // is needed because the ordinary one would release the outer object.
    pObject->NonDelegatingReleaseIfRef();
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stFrameworkECom,
                 "EComFactory::CreateEComInstance-Error while initializing the ECOM class instance.");
    }
    return res;
}

bool IsEqualECom(IEComUnknown* pA, IEComUnknown* pB)
{
    if (pA == nullptr || pB == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkECom, "EComUtils::IsEqualECom-Invalid argument.");
        JX_ASSERT(pA != nullptr && pB != nullptr);
        return false;
    }
    // Pointers to two interfaces of one object may differ, so only equality is decided here;
    // inequality needs the queries below.
    if (pA == pB)
    {
        return true;
    }

    // Every object answers the query for IEComUnknown with one and the same pointer.
    CEComPtr<IEComUnknown> identityA;
    CEComPtr<IEComUnknown> identityB;
    // A failed query counts as not equal. Both identities stay referenced until the comparison is
    // done and are released on return.
    return JX_ASSERT(JxSucceeded(identityA.QueryFrom(pA))) && JX_ASSERT(JxSucceeded(identityB.QueryFrom(pB))) &&
           identityA.Get() == identityB.Get();
}

JxResult InitializeECom()
{
    // A repeated call keeps the registry and the classes already in it.
    if (g_pRegistry == nullptr)
    {
        g_pRegistry = new SRegistry;
    }
    return resS_OK;
}

void FinalizeECom()
{
    // The mutex goes with the registry and can't guard its deletion, so no other thread may be
    // using these functions now. Setting the pointer to null lets later calls notice that the
    // registry is gone, and lets InitializeECom start afresh.
    delete g_pRegistry;
    g_pRegistry = nullptr;
}

} // namespace JxTech
