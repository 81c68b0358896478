#pragma once

#include "ConfImages/CLockingJob.h"
#include "ConfImages/UnitParts.h"

namespace JxTech
{

// Writes the settings as a script that makes them anew, lets the unit go, and uploads the script.
class CExportJob final : public CLockingJob<SExportRequest>
{
public:
    explicit CExportJob(CConfService& rService);

private:
    void EntryAction() override;
    void ExitAction() override;
    bool Work() override;
    void OnFailed() override;
    void OnUnlocked(bool bSuccess) override;
    void OnTransferred(bool bSuccess);

    bool IsWanted(const SUnitPart& rstPart) const;
    bool AppendSections(const std::vector<SUnitPart>& rvecParts, bool bBoards, std::string& rstrDeferred);
    CString MakeTrailer(uint16_t uText, const char* pszCommand) const;

    CTransferState m_transferring;
};

} // namespace JxTech
