#pragma once

#include "Cap/CString.h"

// What "LQos" asks of the kernel about a link. A failure is traced.
namespace JxTech::LinkRequests
{

bool SetDefaultTos(const CString& rstrLink, uint8_t uTos);
bool SetDefaultTrafficClass(const CString& rstrLink, uint8_t uTrafficClass);
bool SetDefaultUserPriority(const CString& rstrLink, int nPriority); // Or nNO_PRIORITY_TAG.

bool IsVlan(const CString& rstrLink);

} // namespace JxTech::LinkRequests
