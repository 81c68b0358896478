#pragma once

#include "FileTransfer/CTransferConfiguration.h"

namespace JxTech
{

// One script job: where its two scripts come from, and for whom they run. The base's file name is that of the generic
// script, which all units share; the specific one is this unit's own.
class CConfScriptsConfiguration : public CTransferConfiguration
{
public:
    // Whether a script runs that is the same as the one before.
    enum ERepeatedExecution : uint32_t
    {
        eREPEAT_AS_CONFIGURED = 100,
        eREPEAT_ENABLE = 200,
        eREPEAT_DISABLE = 300
    };

    // Who has named the scripts. What has run is remembered for each.
    enum ESource : uint32_t
    {
        eSETTINGS = 0,
        eCOMMAND = 1,           // Also that of a management server.
        eDHCP_SERVER_NAME = 66, // The numbers of the options.
        eDHCP_FILE_NAME = 67
    };

    void Clear() override;

    bool IsNamedByDhcp() const { return m_eSource == eDHCP_SERVER_NAME || m_eSource == eDHCP_FILE_NAME; }
    bool IsTriedAgain() const { return m_eSource == eSETTINGS || m_bResumed; } // After a failed download.

    // What a job needs to go on after a restart of the unit; its secrets are enciphered. Load fails unless all is
    // there.
    JxResult Save(const CString& rstrPath) const;
    JxResult Load(const CString& rstrPath);

    uint16_t m_uOriginatorSvcNumKey = 0; // The service that waits for the outcome, if any.
    uint32_t m_uOriginatorRequestId = 0;
    ERepeatedExecution m_eAllowRepeatedExecution = eREPEAT_ENABLE;
    CString m_strSpecificScriptFileName;
    CString m_strCredentials;

    ESource m_eSource = eSETTINGS;
    bool m_bRoutine = false;   // Nobody has asked for it: the schedule has.
    bool m_bRanBefore = false; // At the start before this one, which a script has ended.
    bool m_bResumed = false;   // A restart of the unit has interrupted it once.
};

} // namespace JxTech
