#pragma once

#include "cp_Cwmp/ICwmpClientMgr.h"

#include <optional>

// What the bridge and the daemon say to each other. A record begins with its length (16 bits, the header counted), its
// type and a sequence number. Its fixed fields follow, then the texts, which the fields name by their offsets from
// there. A response has the request's type plus one, and its sequence number.
namespace JxTech::CwmpRecords
{

inline constexpr size_t uHEADER_SIZE = 4;
inline constexpr size_t uMAX_SIZE = 2048;

enum ERequest : uint8_t
{
    eGET_VALUE = 1,
    eSET_VALUE = 3,
    eREBOOT = 5,
    eDOWNLOAD = 7,
    eTRANSFER_STATUS = 9,
    eSESSION_STATUS = 11,
    eDAEMON_STOPPING = 15,
    eCLIENT_ERROR = 17,
    eSET_ATTRIBUTES = 19,
    eCONNECTION_REQUEST_URL = 21
};

// Both take a whole record.
inline ERequest GetRequest(const CBlob& rblobRecord)
{
    return static_cast<ERequest>(rblobRecord.Span()[2]);
}
// The response; empty for what is no request. A reboot and the daemon's end are the caller's to act on, afterwards.
CBlob Answer(const CBlob& rblobRecord, ICwmpClientMgr& rMgr);

// Control records, which get no response.
CBlob MakeValueUpdate(const CString& rstrName, const ICwmpClientCtrl::SParameterValue& rstValue); // Empty: too long.
CBlob MakeTraceLevel(int nLevel);
CBlob MakeQuit();

// The daemon's file of parameters, one on each line; none when one has no name or no known type.
std::optional<std::string> MakeParameterFile(const ICwmpClientCtrl::CParameterMap& rmapParameters);

} // namespace JxTech::CwmpRecords
