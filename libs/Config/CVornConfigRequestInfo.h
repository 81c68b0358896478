#pragma once

#include "Config/SVornMsgInfo.h"

namespace JxTech
{

// The reply to one configuration request, which it accompanies all the way: who asks, and what came of it.
struct CVornConfigRequestInfo
{
    CString m_strRequester;       // The user whose rights apply.
    bool m_bValidateOnly = false; // Nothing may change: neither a value nor the board.

    CString m_strKey; // Of the message, "CsbOkWritten" for one.
    uint16_t m_uId = 0;
    EVornMessageSeverity m_eSeverity = eSEV_UNDEFINED;
    CString m_strText;

    bool m_bSecret = false;          // Only administrators may read the value: no log shows it.
    bool m_bNeedRestart = false;     // The change takes effect when the service restarts.
    bool m_bSameAsPrevious = true;   // No value has changed.
    bool m_bRestartServices = false; // Services restart now: a script waits for them.
    bool m_bStop = false;            // The process ends: a script goes no further.

    // Adds what came of another request: the worse message stays.
    void Combine(const CVornConfigRequestInfo& rOther);
};

} // namespace JxTech
