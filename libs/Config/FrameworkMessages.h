#pragma once

#include "Config/SVornMsgInfo.h"

// The configuration's own messages. Their words stand in the catalog "Csb".
namespace JxTech
{

inline constexpr SVornMsgInfo ms_stOK_WRITTEN{"CsbOkWritten", 62010, eSEV_SUCCESS};
inline constexpr SVornMsgInfo ms_stOK_EXECUTED{"CsbOkExecuted", 62020, eSEV_SUCCESS};
inline constexpr SVornMsgInfo ms_stERR_FAILED{"CsbErrFailed", 62040, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stERR_SYNTAX{"CsbErrSyntax", 62050, eSEV_ERROR}; // Scripts know it by its number.
inline constexpr SVornMsgInfo ms_stERR_ARGUMENT_MISSING{"CsbErrArgumentMissing", 62055, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stERR_RANGE{"CsbErrRange", 62060, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stERR_EXISTS{"CsbErrExists", 62070, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stSAME_EXISTS{"CsbErrExists", 62070, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stERR_TABLE_FULL{"CsbErrTableFull", 62080, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stERR_ROWS_FIXED{"CsbErrRowsFixed", 62090, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stERR_NOT_FOUND{"CsbErrNotFound", 62100, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stERR_WRITE_FORBIDDEN{"CsbErrWriteForbidden", 62120, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stERR_LOCKED{"CsbErrLocked", 62130, eSEV_ERROR};

inline constexpr SVornMsgInfo ms_stCONFIG_FILE_BROKEN{"CsbConfigFileBroken", 62200, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stCONFIG_NOT_SAVED{"CsbConfigNotSaved", 62210, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stCONFIG_VALUE_REFUSED{"CsbConfigValueRefused", 62220, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stCONFIG_ROW_REFUSED{"CsbConfigRowRefused", 62230, eSEV_ERROR};

} // namespace JxTech
