#pragma once

#include "Cap/CMap.h"
#include "Mix/CMixMibInformation.h"
#include "Mix/CMixRequest.h"
#include "Mix/CMixValueStore.h"
#include "Mix/IMixObserver.h"
#include "Mix/Owners/CMixOwnerCommand.h"
#include "ServicingThread/CallOnThread.h"

#include <memory>

namespace JxTech
{

// The one way to every configuration object: it checks a request against the description, and hands it to the
// service that owns the object. Objects without an owner keep their values in its store.
//
// Any thread may call. A request runs on the caller's thread under the mutex of the owning service, and a change
// with bNotify returns only after every observer has been told. Locks are taken in this order: the service's
// mutex, then the manager's, which is never held while a service is called.
//
// Everywhere: a table of 0 is the columnar's own. A key may hold symbols. bCheckAccess and bCheckRange apply what
// the description says of the object, bCheckRule what it says of rows made and deleted from outside.
// bSymbolic hands out symbols for the numbers of enumerated objects, and in keys. For the rest see IMixOwner.h.
class CMixManager : public CCallOnThread
{
public:
    // Null before CMixInitializer::Initialize and after Finalize.
    static CMixManager* Instance() { return ms_pInstance; }
    static JxResult Create(const SMixMibDescription& rstDescription);
    static void Destroy(); // No other thread uses it any more.

    // Begins the service on this thread, or on one of its own when it is null.
    JxResult Initialize(IEComUnknown* pServicingThread);

    CMixMibInformation& GetMibInformation() { return m_mibInformation; }
    const CMixMibInformation& GetMibInformation() const { return m_mibInformation; }

    // Scalars.
    JxResult GetScalar(SUnalignedUInt16 uScalar, CMixValue* pValue, bool bCheckAccess, bool bCheckRange,
                       bool bValidateOnly, void* pInfo, bool bSymbolic);
    JxResult GetScalarProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, CMixValue* pValue, bool bValidateOnly,
                               void* pInfo);
    JxResult SetScalar(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bCheckAccess, bool bCheckRange,
                       bool bNotify, bool bValidateOnly, void* pInfo)
    {
        return SetScalar(uScalar, pValue, bCheckAccess, bCheckRange, bNotify, false, bValidateOnly, pInfo);
    }

    // Cells.
    JxResult GetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, CMixValue* pValue,
                         bool bCheckAccess, bool bCheckRange, bool bValidateOnly, void* pInfo, bool bSymbolic);
    JxResult GetColumnarProperty(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                 uint16_t uProperty, CMixValue* pValue, bool bValidateOnly, void* pInfo);
    JxResult SetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                         const CMixValue* pValue, bool bCheckAccess, bool bCheckRange, bool bNotify, bool bValidateOnly,
                         void* pInfo)
    {
        return SetColumnar(uTable, pKey, uColumnar, pValue, bCheckAccess, bCheckRange, bNotify, false, bValidateOnly,
                           pInfo);
    }

    // Rows. bRefuseAugmenting: not in a table whose rows follow those of another one. bCheckReferences: rows of other
    // tables that the key names must exist.
    JxResult DeleteAllRows(SUnalignedUInt16 uTable, bool bRefuseAugmenting, bool bCheckRule, bool bNotify,
                           bool bValidateOnly, void* pInfo);
    JxResult DeleteRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bRefuseAugmenting, bool bCheckRule,
                       bool bNotify, bool bValidateOnly, void* pInfo);
    JxResult InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bRefuseAugmenting, bool bCheckReferences,
                       bool bCheckRule, bool bNotify, bool bValidateOnly, void* pInfo)
    {
        return InsertRow(uTable, pKey, bRefuseAugmenting, bCheckReferences, bCheckRule, bNotify, false, bValidateOnly,
                         pInfo);
    }
    // *pbEnd: there is no such row.
    JxResult GetFirstRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                         bool bSymbolic);
    JxResult GetLastRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                        bool bSymbolic);
    JxResult GetNextRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                        bool bSymbolic);
    JxResult GetPreviousRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                            bool bSymbolic);
    JxResult GetRowExistence(SUnalignedUInt16 uTable, const CMixKey* pKey, bool* pbExists, bool bValidateOnly,
                             void* pInfo);
    JxResult GetTableSize(SUnalignedUInt16 uTable, unsigned* puSize, bool bValidateOnly, void* pInfo);

    // The arguments are a value vector, in which checked symbols become numbers.
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, CMixValue* pArguments, bool bCheckArguments, bool bValidateOnly,
                            void* pInfo);

    // Values of objects without an owner.
    JxResult GetValueStoreScalar(SUnalignedUInt16 uScalar, CMixValue* pValue);
    JxResult SetValueStoreScalar(SUnalignedUInt16 uScalar, const CMixValue* pValue);
    JxResult GetValueStoreColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                   CMixValue* pValue);
    JxResult SetValueStoreColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                   const CMixValue* pValue);
    JxResult InsertValueStoreRow(SUnalignedUInt16 uTable, const CMixKey* pKey);
    JxResult GetValueStoreFirstRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd);
    JxResult GetValueStoreNextRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd);
    JxResult GetValueStoreRowExistence(SUnalignedUInt16 uTable, const CMixKey* pKey);
    JxResult GetValueStoreTableSize(SUnalignedUInt16 uTable, unsigned* puSize);

    // Enumerations: see CMixObjectInformation.
    JxResult ConvertEnumToSymbol(SUnalignedUInt16 uObject, CMixValue& rValue) const;
    JxResult ConvertEnumToNumerical(SUnalignedUInt16 uObject, CMixValue& rValue) const;
    JxResult GetEnumValues(SUnalignedUInt16 uObject, CMixValue& rValues, CMixValue& rSymbols) const;
    // The arguments of a command as texts: "Name", or "Action=Start" for each value of an enumerated one
    // ("Action=10" without bSymbols). resFE_INVALID_ARGUMENT when there are none.
    JxResult GetCmdArgs(SUnalignedUInt16 uCommand, bool bSymbols, CMixValue& rArguments) const;

    // For the owners, which hold their service's mutex: an object starts with its stored value or rows, or else with
    // its default. What the service refuses of the stored ones is lost. A failure leaves the object without an owner;
    // one that has an owner keeps it, and answers resFE_DUPLICATE.
    JxResult RegisterScalar(SUnalignedUInt16 uScalar, IMixOwner* pOwner, CMixOwnerScalar* pScalar);
    // Of the stored rows those among the initial ones; without initial ones all.
    JxResult RegisterTable(SUnalignedUInt16 uTable, IMixOwner* pOwner, CMixOwnerTable* pTable,
                           const CVector<CMixKey>* pvecInitialRows);
    JxResult RegisterCommand(SUnalignedUInt16 uCommand, IMixOwner* pOwner, CMixOwnerCommand* pCommand);
    JxResult RegisterColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey,
                              SUnalignedUInt16 uColumnar); // Of a new row.
    JxResult Unregister(SUnalignedUInt16 uObject);

    // For owners, and services that change values themselves: tell the observers, and wait until they know. Rows of
    // tables that depend on this one follow first.
    JxResult OnScalarModificationA(SUnalignedUInt16 uScalar);
    JxResult OnColumnarModificationA(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar);
    JxResult OnRowInsertionA(SUnalignedUInt16 uTable, const CMixKey* pKey);
    JxResult OnRowDeletionA(SUnalignedUInt16 uTable, const CMixKey* pKey);

    // Observers are told in the order in which they registered, those of all objects last. Who registers twice is
    // told twice. resFE_MIX_INVALID_OBJECT for a number without an object, and for who was not registered.
    JxResult RegisterScalarObserver(SUnalignedUInt16 uScalar, IMixScalarObserver* pObserver);
    JxResult RegisterColumnarObserver(SUnalignedUInt16 uColumnar, IMixColumnarObserver* pObserver);
    JxResult RegisterTableObserver(SUnalignedUInt16 uTable, IMixTableObserver* pObserver);
    JxResult RegisterGenericObserver(IMixGenericObserver* pObserver);
    JxResult UnregisterScalarObserver(SUnalignedUInt16 uScalar, IMixScalarObserver* pObserver);
    JxResult UnregisterColumnarObserver(SUnalignedUInt16 uColumnar, IMixColumnarObserver* pObserver);
    JxResult UnregisterTableObserver(SUnalignedUInt16 uTable, IMixTableObserver* pObserver);
    JxResult UnregisterGenericObserver(IMixGenericObserver* pObserver);

private:
    // Who answers for a scalar, table or command; columnars are reached through their table.
    struct SObject
    {
        IMixOwner* m_pOwner = nullptr;
        void* m_pOwned = nullptr; // The CMixOwnerScalar, CMixOwnerTable or CMixOwnerCommand.
    };
    // By object; those under uEVERY_OBJECT hear of all.
    template <class OBSERVER>
    using CObservers = CMap<SUnalignedUInt16, CVector<OBSERVER*>>;
    static constexpr SUnalignedUInt16 uEVERY_OBJECT = 0;

    explicit CMixManager(const SMixMibDescription& rstDescription);
    ~CMixManager() override = default;
    void DeleteThis() override { m_semReleased.Signal(); } // Destroy deletes it.

    // The caller holds the mutex.
    SObject GetObject(SUnalignedUInt16 uObject) const
    {
        return uObject <= m_mibInformation.GetLastObjectIndex() ? m_astObjects[uObject] : SObject();
    }
    bool HasNoOwner(SUnalignedUInt16 uObject) const { return GetObject(uObject).m_pOwner == nullptr; }

    JxResult SetOwner(SUnalignedUInt16 uObject, EMixObjectType eType, IMixOwner* pOwner, void* pOwned);
    template <class SET>
    JxResult SetInitialValue(SUnalignedUInt16 uObject, const CMixValue* pStored, const SET& set) const;

    // Hands a request to the object's owner.
    template <class REQUEST>
    JxResult Run(REQUEST request, JxResult (IMixOwner::*pfnHook)(REQUEST*)) const;
    template <class REQUEST>
    JxResult GetEndRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                       bool bSymbolic, JxResult (IMixOwner::*pfnHook)(REQUEST*)) const;
    template <class REQUEST>
    JxResult GetNeighbourRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                             bool bSymbolic, JxResult (IMixOwner::*pfnHook)(REQUEST*)) const;
    JxResult CheckTable(SUnalignedUInt16 uTable, bool bRefuseAugmenting) const;

    JxResult SetScalar(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bCheckAccess, bool bCheckRange,
                       bool bNotify, bool bRegistering, bool bValidateOnly, void* pInfo);
    JxResult SetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                         const CMixValue* pValue, bool bCheckAccess, bool bCheckRange, bool bNotify, bool bRegistering,
                         bool bValidateOnly, void* pInfo);
    JxResult InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bRefuseAugmenting, bool bCheckReferences,
                       bool bCheckRule, bool bNotify, bool bRegistering, bool bValidateOnly, void* pInfo);

    // The keys of those rows of another table that agree with this key in the columns that both tables share.
    JxResult GetRelatedRows(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uOther,
                            CVector<CMixKey>* pvecKeys);
    JxResult CheckReferences(const CMixObjectInformation& rTable, const CMixKey& rKey);
    void InsertDependentRow(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bCheckRule);

    template <class CALL>
    JxResult OnManagerThread(const CALL& call) const;
    template <class OBSERVER, class CALL>
    JxResult Tell(const CObservers<OBSERVER>& rmapObservers, SUnalignedUInt16 uObject, const CMixKey& rKey,
                  const CALL& call) const;
    template <class OBSERVER>
    JxResult AddObserver(CObservers<OBSERVER>& rmapObservers, SUnalignedUInt16 uObject, OBSERVER* pObserver);
    template <class OBSERVER>
    JxResult RemoveObserver(CObservers<OBSERVER>& rmapObservers, SUnalignedUInt16 uObject, OBSERVER* pObserver);

    static inline CMixManager* ms_pInstance = nullptr;

    CMixMibInformation m_mibInformation;
    CMutex m_mutex;                                // For the objects' owners and the store.
    const std::unique_ptr<SObject[]> m_astObjects; // By number.
    CMixValueStore m_valueStore;

    // Only the manager's thread touches these.
    CObservers<IMixScalarObserver> m_mapScalarObservers;
    CObservers<IMixColumnarObserver> m_mapColumnarObservers;
    CObservers<IMixTableObserver> m_mapTableObservers;

    CBinarySemaphore m_semReleased{0};
};

// An object as the model describes it; one without a type for a number that no object has.
inline CMixObjectInformation GetMixObject(SUnalignedUInt16 uObject)
{
    return CMixManager::Instance()->GetMibInformation().GetObjectInformation(uObject);
}

} // namespace JxTech
