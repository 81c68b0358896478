#pragma once

#include "Cap/CString.h"
#include "LineControl/LineTypes.h"

#include <span>

namespace JxTech
{

// One caller identity or message-waiting indication: what it says, how it is sent, and its forms on the line.
//
// Setting a text, the time, the status or the raw data makes it valid. A setter never fails: it cuts what is too long.
class CCallerIdInfo
{
public:
    // Where the data stand between alerting and ringing. The three defaults are replaced by the provision's kinds.
    enum ETransmissionType : uint32_t
    {
        eONHOOK_RING_DEFAULT,
        eONHOOK_ADDED_RING_PULSE, // What eONHOOK_FIRST_RING becomes when the first pause is too short.
        eONHOOK_RING_PULSE,
        eONHOOK_LINE_REVERSAL_RING_PULSE,
        eONHOOK_FIRST_RING,
        eONHOOK_DT_AS,
        eONHOOK_LINE_REVERSAL_DT_AS,
        eONHOOK_NO_RING_PULSE,
        eLAST_ONHOOK_RING_TYPE,
        eONHOOK_NO_RING_DEFAULT,
        eONHOOK_NO_RING_RING_PULSE,
        eONHOOK_NO_RING_DT_AS,
        eONHOOK_NO_RING_QUIET,
        eONHOOK_NO_RING_LINE_REVERSAL_DT_AS,
        eONHOOK_NO_RING_QUIET_SHORT,
        eLAST_ONHOOK_NO_RING_TYPE,
        eOFFHOOK_DEFAULT,
        eOFFHOOK_TYPE_1,
        eOFFHOOK_TYPE_2,
        eLAST_OFFHOOK_TYPE,
        eUNDEFINED
    };

    enum EModulationType : uint32_t
    {
        eMODULATION_DEFAULT,
        eMODULATION_FSK_ETSI,
        eMODULATION_FSK_BELL,
        eMODULATION_DTMF_ETSI,  // "D" number "C"
        eMODULATION_DTMF_A1_C,  // "A1" number "C"
        eMODULATION_DTMF_A_HASH // "A" number "#"
    };

    enum EDtmfDecoding
    {
        eDTMF_INVALID,
        eDTMF_INCOMPLETE,
        eDTMF_COMPLETE
    };

    static constexpr unsigned CALLERID_TIME_STR_LENGTH = 8;

    // All but the time.
    void InvalidateCallerIdInfo();

    // In place of a name or a number: "P" is private, "O" unavailable.
    static bool IsAbsenceCode(std::string_view text) { return text == "P" || text == "O"; }

    // A number ends before its first character that none can have.
    bool SetName(const CString& rstrName);
    bool SetNumber(const CString& rstrNumber);
    bool SetTime(unsigned unMonth, unsigned unDay, unsigned unHour, unsigned unMinute);
    bool SetTime(const CString& rstrTime); // "MMDDhhmm", or empty.
    bool SetTime(const CString& rstrMonth, const CString& rstrDay, const CString& rstrHour, const CString& rstrMinute);
    bool SetNetworkMessageSystemStatus(int16_t nWaitingMessages); // Below 0: none is sent.
    // A message of ETSI EN 300 659-3 in hexadecimal.
    bool SetRawData(const CString& rstrRawData);
    // The same with its frame checked or mended, and its checksum.
    bool SetRawData(const CString& rstrRawData, bool bHasChecksum, bool bRecomputeLength);

    // On a valid record only.
    bool SetTransmissionType(ETransmissionType eTransmissionType);
    bool SetModulationType(EModulationType eModulationType);

    bool IsValid() const { return m_bIsValid; }
    const CString& GetName() const { return m_strName; }
    const CString& GetNumber() const { return m_strNumber; }
    const CString& GetTime() const { return m_strTime; }
    const CString& GetRawData() const { return m_strRawData; }
    int16_t GetNetworkMessageSystemStatus() const { return m_nNetworkMessageSystemStatus; }
    ETransmissionType GetTransmissionType() const { return m_eTransmissionType; }
    EModulationType GetModulationType() const { return m_eModulationType; }
    ERingType GetRingTypeAfterCID() const { return m_eRingTypeAfterCid; }

    static bool IsModulationDtmfBased(EModulationType eModulationType);
    bool IsModulationDtmfBased() const { return IsModulationDtmfBased(m_eModulationType); }
    bool TransmissionTypeIsOnHookWithRing() const;
    bool TransmissionTypeIsOnHookWithoutRing() const;
    bool TransmissionTypeIsOffHook() const;

    uint16_t GetDelayBetweenAlertingAndData() const; // In ms.
    uint16_t GetCallerIdLengthMs(uint16_t uDtmfOnMs, uint16_t uDtmfOffMs) const;
    bool ValidateDtmfDuration(uint16_t uDtmfOnMs, uint16_t uDtmfOffMs) const;

    // These three replace the raw data.
    void ConvertCallerIdDataToRawData();
    void CreateVMWIRawData(bool bOn, bool bWithCallerId);
    const CString& GetDtmfData();
    // Takes as much off the name as the raw data have too many bytes.
    void ShortenRawData(size_t uMaxBytes);
    // Answers the number of bytes; 0 unless the buffer is longer than that.
    size_t GetRawDataByte(std::span<uint8_t> buffer) const;

    // Digits that were heard so far, in the record's modulation. When they are complete the number is set.
    EDtmfDecoding ConvertDtmfCallerIdToNumber(std::string_view received);

    bool m_bIsVmwi = false;
    // The endpoint's own, while it sends.
    bool m_bDataSent = false;
    ERingType m_eRingTypeAfterCid = RING_NOT_DEFINED;

private:
    CString BuildParameters() const;
    CString BuildDtmfDigits() const;

    bool m_bIsValid = false;
    CString m_strName;
    CString m_strNumber;
    CString m_strTime;
    CString m_strRawData;
    int16_t m_nNetworkMessageSystemStatus = -1;
    ETransmissionType m_eTransmissionType = eUNDEFINED;
    EModulationType m_eModulationType = eMODULATION_DEFAULT;
};

} // namespace JxTech
