#pragma once

namespace JxTech
{

class CSipConnectionBlacklist;
class CSipDialogMatcherList;
class CSipNetworkInterfaceList;
class CSipPersistentConnectionList;

// The central objects of the running stack, for the services. CSipCoreConfig owns the first three, the application the
// last; null while there are none. They belong to the core thread.
inline CSipNetworkInterfaceList* g_pSipNetworkInterfaceList = nullptr;
inline CSipPersistentConnectionList* g_pSipPersistentConnectionList = nullptr;
inline CSipConnectionBlacklist* g_pSipConnectionBlacklist = nullptr;
inline CSipDialogMatcherList* g_pSipDefaultDialogMatcherList = nullptr;

} // namespace JxTech
