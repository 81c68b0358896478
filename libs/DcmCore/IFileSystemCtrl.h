#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The store of the users' files. QueryCtrl<IFileSystemCtrl>("Dcm").
class IFileSystemCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IFileSystemCtrl";

    virtual bool IsAllowed(uint32_t uSize) = 0; // One more file of this size.
};

class CFileSystemCtrlSerializer final : public CVornCtrlSerializer<IFileSystemCtrl>
{
public:
    bool IsAllowed(uint32_t uSize) override { return CallS(&IFileSystemCtrl::IsAllowed, uSize); }
};

} // namespace JxTech
