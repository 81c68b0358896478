#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// Why a connection has failed, for traces: "NET_SOCK_CONNREFUSED", or "Unknown Error".
CString GetResultName(JxResult res);

} // namespace JxTech
