#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// The files that users keep on the unit.
// Heard by CFileService.
class IFileSystemEvents : public IVornEvents
{
public:
    virtual void EvFileAddedA(const CString& rstrFile) {}
    virtual void EvFileRemovedA(const CString& rstrFile) {}
};

class CFileSystemEventDispatcher final : public CVornEventDispatcher<IFileSystemEvents>
{
public:
    void EvFileAddedA(const CString& rstrFile) override { Raise(&IFileSystemEvents::EvFileAddedA, rstrFile); }
    void EvFileRemovedA(const CString& rstrFile) override { Raise(&IFileSystemEvents::EvFileRemovedA, rstrFile); }
};

} // namespace JxTech
