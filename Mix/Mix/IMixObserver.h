#pragma once

#include "Mix/CMixKey.h"

// Whoever wants to know of changes. The calls come on the manager's thread while the service that made the change
// waits with its lock held: an observer only notes what has changed. A request to a service, or a lock that a
// service's thread may hold, would stop both for good. Keys and values last as long as the call.
namespace JxTech
{

class IMixScalarObserver
{
public:
    virtual void EvScalarModified(SUnalignedUInt16 uScalar) = 0;
    virtual ~IMixScalarObserver() = default;
};

class IMixColumnarObserver
{
public:
    virtual void EvColumnarModified(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar) = 0;
    virtual ~IMixColumnarObserver() = default;
};

class IMixTableObserver
{
public:
    virtual void EvRowDeleted(SUnalignedUInt16 uTable, const CMixKey* pKey) = 0;
    virtual void EvRowInserted(SUnalignedUInt16 uTable, const CMixKey* pKey) = 0;
    virtual ~IMixTableObserver() = default;
};

// Hears of every change.
class IMixGenericObserver : public IMixColumnarObserver, public IMixScalarObserver, public IMixTableObserver
{
};

} // namespace JxTech
