#pragma once

#include "Basic/CMutex.h"
#include "Mix/CMixKey.h"

#include <memory>
#include <optional>

// What stands between the manager, which receives all requests, and the services, which own the objects.
//
// Everywhere: bNotify tells the observers of the change; bRegistering marks the value or row that an object starts
// with; bValidateOnly asks whether a change would be accepted, and changes nothing; pInfo is the requester's own
// record, null for changes from within, and goes through to the service's checks untouched.
namespace JxTech
{

struct CMixGetScalarRequest;
struct CMixGetScalarPropertyRequest;
struct CMixSetScalarRequest;
struct CMixGetColumnarRequest;
struct CMixGetColumnarPropertyRequest;
struct CMixSetColumnarRequest;
struct CMixDeleteAllRowsRequest;
struct CMixDeleteRowRequest;
struct CMixInsertRowRequest;
struct CMixGetFirstRowRequest;
struct CMixGetLastRowRequest;
struct CMixGetNextRowRequest;
struct CMixGetPreviousRowRequest;
struct CMixGetRowExistenceRequest;
struct CMixGetTableSizeRequest;
struct CMixExecuteCommandRequest;

// Receives the requests for the objects of one service: runs a request and answers its result, or refuses it.
//
// The manager holds the mutex around every request, and whoever registers, unregisters or changes the objects takes
// it first, before any other lock of the configuration model.
class IMixOwner
{
public:
    virtual JxResult OnGetScalarRequest(CMixGetScalarRequest* pRequest) = 0;
    virtual JxResult OnGetScalarPropertyRequest(CMixGetScalarPropertyRequest* pRequest) = 0;
    virtual JxResult OnSetScalarRequest(CMixSetScalarRequest* pRequest) = 0;
    virtual JxResult OnGetColumnarRequest(CMixGetColumnarRequest* pRequest) = 0;
    virtual JxResult OnGetColumnarPropertyRequest(CMixGetColumnarPropertyRequest* pRequest) = 0;
    virtual JxResult OnSetColumnarRequest(CMixSetColumnarRequest* pRequest) = 0;
    virtual JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest) = 0;
    virtual JxResult OnDeleteRowRequest(CMixDeleteRowRequest* pRequest) = 0;
    virtual JxResult OnInsertRowRequest(CMixInsertRowRequest* pRequest) = 0;
    virtual JxResult OnGetFirstRowRequest(CMixGetFirstRowRequest* pRequest) = 0;
    virtual JxResult OnGetLastRowRequest(CMixGetLastRowRequest* pRequest) = 0;
    virtual JxResult OnGetNextRowRequest(CMixGetNextRowRequest* pRequest) = 0;
    virtual JxResult OnGetPreviousRowRequest(CMixGetPreviousRowRequest* pRequest) = 0;
    virtual JxResult OnGetRowExistenceRequest(CMixGetRowExistenceRequest* pRequest) = 0;
    virtual JxResult OnGetTableSizeRequest(CMixGetTableSizeRequest* pRequest) = 0;
    virtual JxResult OnExecuteCommandRequest(CMixExecuteCommandRequest* pRequest) = 0;
    virtual ~IMixOwner() = default;

    const CMutex& GetMutex() const { return *m_pMutex; }
    // For requests: they may still wait for the mutex when the service has gone.
    std::shared_ptr<const CMutex> ShareMutex() const { return m_pMutex; }

private:
    const std::shared_ptr<const CMutex> m_pMutex = std::make_shared<const CMutex>();
};

// Holds the mutex of an owner, or nothing when there is no owner.
class [[nodiscard]] CMixOwnerLock
{
public:
    explicit CMixOwnerLock(const IMixOwner* pOwner)
    {
        if (pOwner != nullptr)
        {
            m_lock.emplace(pOwner->GetMutex());
        }
    }

private:
    std::optional<CMutexLock> m_lock;
};

// The service's say in every change of its objects: before it, where a failure refuses it and another value may take
// the place of the new one, and after it.
//
// All calls come with the service's mutex held. Values have their object's type; while an object registers, the old
// value is the new one.
class IMixOwnerValidator : public IMixOwner
{
public:
    virtual JxResult OnValidateCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) = 0;
    virtual void OnCommandValidated(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                    void* pInfo) = 0; // It has run.

    virtual JxResult OnValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew, void* pInfo,
                                      bool bRegistering) = 0;
    virtual void OnScalarModified(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew, void* pInfo,
                                  bool bRegistering) = 0;

    virtual JxResult OnValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                        const CMixValue& rOld, CMixValue& rNew, void* pInfo, bool bRegistering) = 0;
    virtual void OnColumnarModified(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                    const CMixValue& rOld, const CMixValue& rNew, void* pInfo, bool bRegistering) = 0;

    virtual JxResult OnValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                            void* pInfo) = 0;
    virtual void OnRowInserted(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering, void* pInfo) = 0;

    virtual JxResult OnValidateAllRowsDeletion(SUnalignedUInt16 uTable, void* pInfo) = 0;
    virtual void OnAllRowsDeleted(SUnalignedUInt16 uTable, void* pInfo) = 0;

    virtual JxResult OnValidateRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo) = 0;
    virtual void OnRowDeleted(SUnalignedUInt16 uTable, const CMixKey& rKey, void* pInfo) = 0;

    // Runs a command that has no function of its own.
    virtual JxResult OnExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) = 0;
};

// Holds, or computes, the value of one scalar.
class CMixOwnerScalar
{
public:
    // Property 0 is the persistence: 1 saved, 2 volatile.
    virtual JxResult GetProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, bool bValidateOnly, void* pInfo,
                                 CMixValue* pValue) = 0;
    virtual JxResult GetValue(SUnalignedUInt16 uScalar, bool bValidateOnly, void* pInfo, CMixValue* pValue) = 0;
    virtual JxResult SetValue(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                              bool bValidateOnly, void* pInfo) = 0;
    virtual ~CMixOwnerScalar() = default;
};

// Holds, or computes, the rows of one table.
class CMixOwnerTable
{
public:
    virtual JxResult GetProperty(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                 uint16_t uProperty, bool bValidateOnly, void* pInfo, CMixValue* pValue) = 0;
    virtual JxResult GetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                              bool bValidateOnly, void* pInfo, CMixValue* pValue) = 0;
    virtual JxResult SetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                              const CMixValue* pValue, bool bNotify, bool bRegistering, bool bValidateOnly,
                              void* pInfo) = 0;

    virtual JxResult DeleteAllRows(SUnalignedUInt16 uTable, bool bNotify, bool bValidateOnly, void* pInfo) = 0;
    virtual JxResult DeleteRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bValidateOnly,
                               void* pInfo) = 0;
    virtual JxResult InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bRegistering,
                               bool bValidateOnly, void* pInfo) = 0;

    // *pbEnd: there is no such row, and the key stays.
    virtual JxResult GetFirstRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey,
                                 bool* pbEnd) = 0;
    virtual JxResult GetLastRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey,
                                bool* pbEnd) = 0;
    virtual JxResult GetNextRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey,
                                bool* pbEnd) = 0;
    virtual JxResult GetPreviousRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey,
                                    bool* pbEnd) = 0;
    virtual JxResult GetRowExistence(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bValidateOnly, void* pInfo,
                                     bool* pbExists) = 0;
    virtual JxResult GetTableSize(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, unsigned* puSize) = 0;
    virtual ~CMixOwnerTable() = default;
};

} // namespace JxTech
