#pragma once

#include "Cap/CString.h"

// Where the system keeps its files: one folder for each owner and class of data, for example
// "/vorn/persistent/Services/Bni/var/". Paths are as the system names them; RootedPath makes them openable.
namespace JxTech
{

inline constexpr JxResult resFE_STORAGE_NO_ROOT{0x8005C408};
inline constexpr JxResult resFE_STORAGE_NO_FOLDER{0x8005C409};

enum EVornStorageType : uint32_t
{
    eSTORAGE_TYPE_PERSISTENT = 0,
    eSTORAGE_TYPE_VOLATILE = 1,
    eSTORAGE_TYPE_EXTERNAL = 2
};

enum EVornStorageEntity : uint32_t
{
    eSTORAGE_ENTITY_SERVICES = 0,
    eSTORAGE_ENTITY_COMPONENTS = 1,
    eSTORAGE_ENTITY_LIBRARIES = 2,
    eSTORAGE_ENTITY_USER = 3,
    eSTORAGE_ENTITY_HW_COMPONENTS = 4,
    eSTORAGE_ENTITY_PROFILE = 5
};

enum EVornStorageClass : uint32_t
{
    eSTORAGE_CLASS_USER = 0,
    eSTORAGE_CLASS_INSTALL = 1,
    eSTORAGE_CLASS_VARIABLE = 2
};

// Finds out how the unit was booted. Once, before any other call.
void InitializeVornStorage(bool bPersistenceInFlash, bool bProfileInRunningRoot);
bool VornIsExecutedFromFlash();
bool VornIsRunningInNfs();

// The owner's folder, with the file name behind it when there is one.
CString VornGetRepositoryPath(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity,
                              const char* pszTextKey, const char* pszFileName = nullptr);

// For file names from outside: false, and an empty path, when the file would lie elsewhere, through ".." or a link.
bool VornGetValidatedRepositoryPath(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity,
                                    const char* pszTextKey, const char* pszFileName, CString& rstrPath);

JxResult VornMakeRepositoryDir(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity,
                               const char* pszTextKey);

// The shell command that erases all settings and user files, in each firmware bank.
CString VornFactorySettingsCommand();
void VornFactorySettings(); // Runs it.

// From the making of this file on, nobody gets the old settings back: a start after a power cut erases what is left.
inline constexpr char szFACTORY_SETTINGS_BEGUN[] = "/flash/.factory_settings_begun";
void VornCompleteFactorySettings(); // At the start, before anybody reads a setting.

} // namespace JxTech
