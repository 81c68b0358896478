#pragma once

#include "ConfImages/CLockingJob.h"
#include "ConfImages/ConfigImage.h"
#include "ConfImages/UnitParts.h"

namespace JxTech
{

// Builds the image, lets the unit go, and only then uploads.
class CBackupJob final : public CLockingJob<SBackupRequest>
{
public:
    explicit CBackupJob(CConfService& rService);

private:
    bool Work() override;
    void OnFailed() override;
    void OnUnlocked(bool bSuccess) override { bSuccess ? TransitionTo(m_transferring) : End(); }
    void OnTransferred(bool bSuccess);

    CTransferState m_transferring;
};

// Downloads and reads the image with nothing locked. Once a setting has been replaced the unit restarts, with all of
// the image's settings or with all of its own, and until then nobody changes another.
class CRestoreJob final : public CLockingJob<SRestoreRequest>
{
public:
    explicit CRestoreJob(CConfService& rService);

private:
    using CConversions = std::map<CString, CString>; // A line of the script for each component.

    void EntryAction() override;
    void ExitAction() override;
    bool Work() override;
    bool StaysLocked() const override { return m_bApplied; }
    void OnFailed() override;
    void OnUnlocked(bool bSuccess) override;
    void OnTransferred(bool bSuccess);
    // Each tells the operator why not.
    bool Fits(const std::vector<SUnitPart>& rvecParts) const;
    bool KeepPresentSettings() const;
    bool IsReadable(const SUnitPart& rstPart) const; // False for settings of newer firmware.
    bool Apply(const SUnitPart& rstPart, CConversions& rmapConversions);
    // The component's version in the image, where its service may have belonged to another one. 0: it was not there
    // yet.
    uint32_t GetFormerVersion(const CString& rstrComponent, const SRestoreData& rstService) const;

    CTransferState m_transferring;
    SConfigImage m_stImage;
    std::atomic<bool> m_bApplied{false}; // Settings may have been replaced.
};

} // namespace JxTech
