/*
 * Does the bank code's few file operations, where a failed file system call gives no exception but
 * a return value or, on removal, nothing at all.
 */
#include "FpuBanks/FlashFiles.h"

#include "Basic/JxAssert.h"
#include "Config/ReplaceFile.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "platform/Root.h"

#include <filesystem>
#include <sys/stat.h>

namespace JxTech
{

bool IsOnFlash(const std::string& rstrPath)
{
    std::error_code error;
    // An error, such as a folder that may not be searched, also answers false.
    return std::filesystem::exists(RootedPath(rstrPath), error);
}

bool MakeFolderTree(const std::string& rstrFolder)
{
    std::error_code error;
    std::filesystem::create_directories(RootedPath(rstrFolder), error);
    return JX_ASSERT_MSG(!error, "Fpu Service - Failed to mkdir - Error creating dir");
}

void RemoveTree(const std::string& rstrPath)
{
    std::error_code error;
    // A path that does not exist is no error here; a caller that must know it is gone asks
    // IsOnFlash.
    std::filesystem::remove_all(RootedPath(rstrPath), error);
}

JxResult WritePrivateFile(const std::string& rstrPath, std::string_view content)
{
    if (JxFailed(ReplaceFile(rstrPath.c_str(), content)))
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Fpu Service - Failed to write the config file.");
        return resFE_FAIL;
    }
    if (chmod(RootedPath(rstrPath).c_str(), S_IRWXU) != 0)
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR,
                            "Fpu Service - Failed to change permissions for the config file");
        return resFE_FAIL;
    }
    return resS_OK;
}

} // namespace JxTech
