#pragma once

#include "ConfBase/ConfRequests.h"

namespace JxTech
{

// The settings of "Conf" as its jobs see them, from any thread. How the jobs have ended stands in CConfDatabase.
class IConfProvision
{
public:
    // Each brings its configuration objects.
    enum EFeature : uint32_t
    {
        eFEATURE_SCRIPTS = 1,
        eFEATURE_SCRIPT_EXPORT = 2,
        eFEATURE_DHCP_DOWNLOAD = 4,
        eFEATURE_IMAGES = 8,
        eFEATURE_IMAGE_BACKUP_CONTENT = 16,
        eFEATURE_REBOOT = 32
    };

    enum EJobState : int32_t
    {
        eJOB_IDLE = 100,
        eJOB_TRANSFERRING = 200,
        eJOB_RUNNING = 300 // Or exporting.
    };

    // When scripts are fetched without anybody asking.
    struct SSchedule
    {
        enum ETimeUnit : int32_t
        {
            eMINUTES = 100,
            eHOURS = 200,
            eDAYS = 300
        };

        bool m_bOnRestart = false;
        bool m_bOnDhcpOption = false;
        bool m_bPeriodic = false;
        ETimeUnit m_eTimeUnit = eHOURS;
        uint32_t m_uInterval = 1;
        int32_t m_nTimeOfDay = -1; // The hour of a daily run; -1: any.
        int32_t m_nRetries = -1;   // -1: without end.
    };

    virtual SSchedule GetScriptsSchedule() const = 0;
    virtual bool GetScriptsAllowRepeatedExecution() const = 0;
    virtual bool IsImageBackupWithCertificates() const = 0;

    // What the settings ask for, in this user's name.
    virtual CConfScriptsConfiguration GetScriptsConfiguration(const CString& rstrUser) const = 0;
    virtual SExportRequest GetScriptExportRequest(const CString& rstrUser) const = 0;
    virtual CTransferConfiguration GetImageTransferConfiguration() const = 0;

    virtual void SetScriptsCurrentTransferState(EJobState eState) = 0;
    virtual void SetScriptsCurrentExportState(EJobState eState) = 0;

protected:
    ~IConfProvision() = default;
};

} // namespace JxTech
