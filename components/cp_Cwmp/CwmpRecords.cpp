#include "cp_Cwmp/CwmpRecords.h"

#include "Cap/ByteCursor.h"
#include "cp_Cwmp/CwmpBase.h"

#include <algorithm>

namespace JxTech::CwmpRecords
{

namespace
{

using enum ICwmpClientCtrl::ECommandResult;
using enum ICwmpClientCtrl::EParameterType;
using enum ICwmpClientCtrl::EAccess;
using ECommandResult = ICwmpClientCtrl::ECommandResult;
using SParameterValue = ICwmpClientCtrl::SParameterValue;
using SParameterInfo = ICwmpClientCtrl::SParameterInfo;

enum EControl : uint8_t
{
    eVALUE_UPDATE = 3,
    eTRACE_LEVEL = 13,
    eQUIT = 14
};

constexpr uint8_t auTYPE_CODES[] = {6, 7, 9, 11, 18, 98}; // By EParameterType.
constexpr uint8_t uSTATUS_CONTACTED = 1;
constexpr uint8_t uERROR_LISTENING_PORT = 1;
constexpr uint16_t uFIRST = 0; // As an offset.

// Reading

// A request's fields in order, then what they point at. Once something is not there, the request is broken.
class CRequest
{
public:
    explicit CRequest(std::span<const uint8_t> body) : m_reader(body) {}

    template <typename... TNumbers>
    std::tuple<TNumbers...> ReadFields()
    {
        return {m_reader.Read<TNumbers>()...};
    }
    CString GetText(uint16_t uOffset)
    {
        const std::span<const uint8_t> rest = From(uOffset).GetRest();
        const auto itEnd = std::ranges::find(rest, 0);
        m_bBroken |= itEnd == rest.end();
        return m_bBroken ? CString() : CString(reinterpret_cast<const char*>(rest.data()));
    }
    uint32_t GetNumber(uint16_t uOffset)
    {
        uint32_t uNumber = 0;
        m_bBroken |= !From(uOffset).ReadInto(uNumber);
        return uNumber;
    }
    bool IsBroken() const { return m_bBroken; }

private:
    CByteReader From(uint16_t uOffset) const
    {
        CByteReader reader = m_reader;
        reader.ReadBytes(uOffset);
        return reader;
    }

    CByteReader m_reader;
    bool m_bBroken = false;
};

// Writing

template <typename... TNumbers>
CBlob Fields(TNumbers... numbers)
{
    CBlob blob;
    (CByteWriter(blob).Write(numbers), ...);
    return blob;
}

CBlob Fault(ECommandResult eFault)
{
    return Fields(uint16_t{eFault});
}

CBlob WithText(CBlob blob, const CString& rstrText)
{
    blob.Append(rstrText.CStr(), strlen(rstrText.CStr()) + 1);
    return blob;
}

CBlob WithValue(CBlob blob, const SParameterValue& rstValue)
{
    if (rstValue.IsText())
    {
        return WithText(std::move(blob), rstValue.m_strValue);
    }
    if (JX_ASSERT(rstValue.m_eType != eTYPE_OBJECT))
    {
        CByteWriter(blob).Write(rstValue.m_uValue);
    }
    return blob;
}

bool Fits(const CBlob& rblobBody)
{
    return uHEADER_SIZE + rblobBody.GetSize() <= uMAX_SIZE;
}

CBlob MakeRecord(uint8_t uType, uint8_t uSequence, const CBlob& rblobBody)
{
    CBlob blob = Fields(static_cast<uint16_t>(uHEADER_SIZE + rblobBody.GetSize()), uType, uSequence);
    CByteWriter(blob).WriteBytes(rblobBody.Span());
    return blob;
}

uint8_t GetTypeCode(const SParameterValue& rstValue)
{
    return JX_ASSERT(rstValue.m_eType < std::size(auTYPE_CODES)) ? auTYPE_CODES[rstValue.m_eType] : 0;
}

// The requests: each answers the body of its response

CBlob GetValue(CRequest& rRequest, ICwmpClientMgr& rMgr)
{
    const auto [uName] = rRequest.ReadFields<uint16_t>();
    const CString strName = rRequest.GetText(uName);
    SParameterValue stValue;
    ECommandResult eFault = strName.IsEmpty() ? eINTERNAL_ERROR : rMgr.GetParameterValueS(strName, stValue);
    if (eFault == eSUCCESS)
    {
        CBlob blob = WithValue(Fields(uint16_t{eSUCCESS}, GetTypeCode(stValue), uFIRST), stValue);
        if (Fits(blob))
        {
            return blob;
        }
        eFault = eINTERNAL_ERROR;
    }
    return Fields(uint16_t{eFault}, auTYPE_CODES[eTYPE_STRING], uFIRST);
}

CBlob SetValue(CRequest& rRequest, ICwmpClientMgr& rMgr)
{
    const auto [uCode, uName, uValue] = rRequest.ReadFields<uint8_t, uint16_t, uint16_t>();
    const CString strName = rRequest.GetText(uName);
    SParameterValue stValue{
        static_cast<ICwmpClientCtrl::EParameterType>(std::ranges::find(auTYPE_CODES, uCode) - auTYPE_CODES)};
    if (stValue.IsText())
    {
        stValue.m_strValue = rRequest.GetText(uValue);
    }
    else
    {
        stValue.m_uValue = rRequest.GetNumber(uValue);
    }
    const bool bSound = !rRequest.IsBroken() && !strName.IsEmpty() && stValue.m_eType < eTYPE_OBJECT;
    return Fault(bSound ? rMgr.SetParameterValueS(strName, stValue) : eINTERNAL_ERROR);
}

CBlob SetAttributes(CRequest& rRequest, ICwmpClientMgr& rMgr)
{
    const auto [uUnused, uNotification, uName] = rRequest.ReadFields<uint8_t, uint8_t, uint16_t>();
    const CString strName = rRequest.GetText(uName);
    return Fault(strName.IsEmpty() ? eINTERNAL_ERROR : rMgr.SetParameterAttributesS(strName, uNotification));
}

CBlob Download(CRequest& rRequest, ICwmpClientMgr& rMgr)
{
    const auto [uKey, uType, uUrl, uUsername, uPassword] =
        rRequest.ReadFields<uint16_t, uint16_t, uint16_t, uint16_t, uint16_t>();
    const CString strKey = rRequest.GetText(uKey);
    const CString strType = rRequest.GetText(uType);
    const bool bFirmware = IsEqualNoCase(strType, "1 Firmware Upgrade Image");
    const ICwmpClientMgr::SDownloadRequest stDownload{
        bFirmware ? ICwmpClientMgr::eFILE_FIRMWARE : ICwmpClientMgr::eFILE_CONFIGURATION, rRequest.GetText(uUrl),
        rRequest.GetText(uUsername), rRequest.GetText(uPassword)};
    if (rRequest.IsBroken())
    {
        return Fault(eINTERNAL_ERROR);
    }
    if (!bFirmware && !IsEqualNoCase(strType, "3 Vendor Configuration File"))
    {
        return Fault(eDOWNLOAD_FAILURE);
    }
    rMgr.EvDownloadRequestedA(strKey, stDownload);
    return Fault(eSUCCESS);
}

CBlob TransferStatus(CRequest& rRequest, ICwmpClientMgr& rMgr)
{
    const auto [uKey] = rRequest.ReadFields<uint16_t>();
    const CString strKey = rRequest.GetText(uKey);
    const auto stStatus = rRequest.IsBroken() ? ICwmpClientMgr::STransferStatus() : rMgr.GetTransferStatusS(strKey);
    return Fields(uint8_t{stStatus.m_eState}, uint16_t{stStatus.m_eFault});
}

CBlob SessionStatus(CRequest& rRequest, ICwmpClientMgr& rMgr)
{
    const auto [uStatus, uUrl] = rRequest.ReadFields<uint8_t, uint16_t>();
    const CString strUrl = rRequest.GetText(uUrl);
    if (!rRequest.IsBroken())
    {
        rMgr.EvAcsSessionStatusA(uStatus != uSTATUS_CONTACTED, strUrl);
    }
    return {};
}

CBlob ClientError(CRequest& rRequest, ICwmpClientMgr& rMgr)
{
    const auto [uError] = rRequest.ReadFields<uint8_t>();
    if (uError == uERROR_LISTENING_PORT)
    {
        rMgr.EvClientErrorA();
    }
    else
    {
        CwmpTrace(eTRACE_WARNING, "CCwmpDimarkClient - Unknown error code %u.", uError);
    }
    return {};
}

CBlob ConnectionRequestUrl(CRequest&, ICwmpClientMgr& rMgr)
{
    return WithText(Fields(uFIRST), rMgr.GetConnectionRequestAddressS());
}

CBlob Acknowledge(CRequest&, ICwmpClientMgr&)
{
    return {};
}

constexpr struct SHandler
{
    ERequest m_eRequest;
    CBlob (*m_pfnServe)(CRequest&, ICwmpClientMgr&);
} astHANDLERS[] = {
    {eGET_VALUE, GetValue},
    {eSET_VALUE, SetValue},
    {eREBOOT, Acknowledge},
    {eDOWNLOAD, Download},
    {eTRANSFER_STATUS, TransferStatus},
    {eSESSION_STATUS, SessionStatus},
    {eDAEMON_STOPPING, Acknowledge},
    {eCLIENT_ERROR, ClientError},
    {eSET_ATTRIBUTES, SetAttributes},
    {eCONNECTION_REQUEST_URL, ConnectionRequestUrl},
};

// The parameter file

// Who serves a read or a write.
enum EMode : int
{
    eNOBODY = -1,
    eDAEMON = 0,
    eBRIDGE = 2
};

EMode GetReadMode(const SParameterInfo& rst)
{
    if (rst.m_bGetByCallback)
    {
        return rst.m_eAccess == eACCESS_WRITE ? eNOBODY : eBRIDGE;
    }
    return (rst.m_eAccess & eACCESS_READ) != 0 ? eDAEMON : eNOBODY;
}

EMode GetWriteMode(const SParameterInfo& rst)
{
    return rst.m_bSetByCallback ? eBRIDGE : (rst.m_eAccess & eACCESS_WRITE) != 0 ? eDAEMON : eNOBODY;
}

std::string ToFileValue(const CString& rstrName, const SParameterValue& rst)
{
    if (!rst.IsText())
    {
        return rst.m_eType == eTYPE_OBJECT         ? ""
               : rst.m_eType == eTYPE_UNSIGNED_INT ? std::to_string(rst.m_uValue)
                                                   : std::to_string(static_cast<int32_t>(rst.m_uValue));
    }
    // Behind a line feed would stand another parameter, of a stranger's choice.
    if (std::ranges::any_of(rst.m_strValue.View(), [](unsigned char c) { return c < ' ' || c == 0x7F; }))
    {
        CwmpTrace(eTRACE_WARNING, "CCwmpDimarkClient - The value of %s has a control character.", rstrName.CStr());
        return "";
    }
    return rst.m_strValue.CStr();
}

} // namespace

CBlob Answer(const CBlob& rblobRecord, ICwmpClientMgr& rMgr)
{
    CRequest request(rblobRecord.Span());
    const auto [uLength, uType, uSequence] = request.ReadFields<uint16_t, uint8_t, uint8_t>();
    const auto pHandler = std::ranges::find(astHANDLERS, uType, &SHandler::m_eRequest);
    if (pHandler == std::end(astHANDLERS))
    {
        CwmpTrace(eTRACE_WARNING, "CCwmpDimarkClient - Unknown request %u.", uType);
        return {};
    }
    return MakeRecord(uType + 1, uSequence, pHandler->m_pfnServe(request, rMgr));
}

CBlob MakeValueUpdate(const CString& rstrName, const SParameterValue& rstValue)
{
    const CBlob blobFields = Fields(GetTypeCode(rstValue), uFIRST, static_cast<uint16_t>(rstrName.GetSize() + 1));
    const CBlob blobBody = WithValue(WithText(blobFields, rstrName), rstValue);
    return Fits(blobBody) ? MakeRecord(eVALUE_UPDATE, 0, blobBody) : CBlob();
}

CBlob MakeTraceLevel(int nLevel)
{
    return MakeRecord(eTRACE_LEVEL, 0, Fields(static_cast<uint8_t>(nLevel)));
}

CBlob MakeQuit()
{
    return MakeRecord(eQUIT, 0, {});
}

std::optional<std::string> MakeParameterFile(const ICwmpClientCtrl::CParameterMap& rmapParameters)
{
    std::string strFile;
    for (const auto& [strName, st] : rmapParameters)
    {
        if (strName.IsEmpty() || st.m_eType > eTYPE_OBJECT)
        {
            CwmpTrace(eTRACE_ERROR, "CCwmpDimarkClient - Invalid parameter %s", strName.IsEmpty() ? "path" : "type");
            return std::nullopt;
        }
        CString strLine;
        strLine.Format(0, "%s;%u;0;%u;%u;1;-1;%d;%d;;", strName.CStr(), GetTypeCode(st), st.m_uNotification,
                       st.m_uDefaultNotification, GetReadMode(st), GetWriteMode(st));
        strFile += strLine.CStr() + ToFileValue(strName, st) + '\n';
    }
    return strFile;
}

} // namespace JxTech::CwmpRecords
