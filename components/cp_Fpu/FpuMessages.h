/*
 * Gives each message of the update a name, a number and a severity that are fixed at compile time.
 * The numbers rise down the list and none occurs twice; the gaps leave room for more. Being
 * inline, the constants are one object each however many sources include them.
 */
#pragma once

#include "Config/SVornMsgInfo.h"

namespace JxTech::FpuMessage
{

// The only critical one in the list.
inline constexpr SVornMsgInfo ms_stRECOVERY_BOOT{"RecoveryBoot", 1000, eSEV_CRITICAL};
inline constexpr SVornMsgInfo ms_stINSTALL_RETRY{"InstallRetry", 1300, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stINSTALL_ERROR{"InstallError", 1400, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stINSTALLATION_COMPLETE{"InstallationComplete", 1500, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stINSTALLATION_IN_PROGRESS{"InstallationInProgress", 1600, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stINSTALLATION_STARTING{"InstallationStarting", 1700, eSEV_INFO};
// Here and in the next line the text begins with "File", which the constant's name lacks; a search
// for one does not find the other.
inline constexpr SVornMsgInfo ms_stPARSING_SUCCEEDED{"FileParsingSucceeded", 2000, eSEV_DEBUG};
inline constexpr SVornMsgInfo ms_stPARSING_FAILED{"FileParsingFailed", 2100, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stMAJOR_UPDATE_RESTART{"MajorUpdateRestart", 2900, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stWAITING_MANUAL_RESTART{"WaitingManualRestart", 3000, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stRECOVERY_RESTART{"RecoveryRestart", 3100, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stDATABASE_RESET{"DatabaseReset", 3500, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stERASING_BACKUP{"ErasingBackup", 3700, eSEV_DEBUG};
inline constexpr SVornMsgInfo ms_stBUTTON_DEFAULT_RESET{"ButtonDefaultReset", 3800, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stDEFAULT_RESET_IGNORED{"DefaultResetIgnored", 3900, eSEV_WARNING};
// The messages from here to RollbackComplete have the severities of their installation
// counterparts: retry and progress are warnings, error is an error, start and completion are
// information.
inline constexpr SVornMsgInfo ms_stROLLBACK_STARTING{"RollbackStarting", 4000, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stROLLBACK_IN_PROGRESS{"RollbackInProgress", 4100, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stROLLBACK_ERROR{"RollbackError", 4200, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stROLLBACK_RETRY{"RollbackRetry", 4300, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stROLLBACK_COMPLETE{"RollbackComplete", 4400, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stROLLBACK_RESTART{"RollbackRestart", 4500, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stNO_ROLLBACK_AVAILABLE{"NoRollbackAvailable", 4600, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stGRACEFUL_RESTART_STARTED{"GracefulRestartStarted", 4700, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stGRACEFUL_RESTART_EXPIRED{"GracefulRestartExpired", 4800, eSEV_WARNING};
// From here the numbers stand apart from those above: they begin at 40000 and go up by 10 instead
// of 100 or more.
inline constexpr SVornMsgInfo ms_stNO_SERVER_CONFIG{"NoServerConfig", 40000, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stNO_MFP_SPECIFIED{"NoMfpSpecified", 40010, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stNO_VERSION_SPECIFIED{"NoVersionSpecified", 40020, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stBUSY_INSTALLING{"BusyInstalling", 40030, eSEV_ERROR};
// The one warning from 40000 on; the others there are errors.
inline constexpr SVornMsgInfo ms_stUSELESS_CANCEL{"UselessCancel", 40040, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stWAITING_SYSTEM_READY{"WaitingSystemReady", 40050, eSEV_ERROR};

} // namespace JxTech::FpuMessage
