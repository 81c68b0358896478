#pragma once

#include "ECom/IEComUnknown.h"
#include "Network/CSocketAddr.h"
#include "Pki/CCertificate.h"

#include <map>
#include <memory>

namespace JxTech
{

class ICwmpClientMgr;

inline constexpr SEComGuid CLSID_CCwmpDimarkClient{"CCwmpDimarkClient"};

// A TR-069 client, which speaks to the auto-configuration server (ACS). One serves from one start to one stop. Any
// thread may call it, and never waits.
class ICwmpClientCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ICwmpClientCtrl"};

    // The fault codes of TR-069.
    enum ECommandResult : uint16_t
    {
        eSUCCESS = 0,
        eREQUEST_DENIED = 9001,
        eINTERNAL_ERROR = 9002,
        eINVALID_ARGUMENTS = 9003,
        eINVALID_PARAMETER_NAME = 9005,
        eINVALID_PARAMETER_VALUE = 9007,
        eDOWNLOAD_FAILURE = 9010,
        eUNSUPPORTED_PROTOCOL = 9013,
        eCANNOT_CONTACT_FILE_SERVER = 9015,
        eCANNOT_ACCESS_FILE = 9016,
        eCANNOT_COMPLETE_DOWNLOAD = 9017,
        eFILE_CORRUPTED = 9018,
        eFILE_AUTHENTICATION_FAILURE = 9019
    };

    enum EParameterType : uint32_t
    {
        eTYPE_STRING,
        eTYPE_INT,
        eTYPE_UNSIGNED_INT,
        eTYPE_DATE_TIME,
        eTYPE_BOOLEAN,
        eTYPE_OBJECT // Has no value.
    };

    struct SParameterValue
    {
        EParameterType m_eType = eTYPE_STRING;
        CString m_strValue = {}; // Of a string or a date.
        uint32_t m_uValue = 0;

        bool IsText() const { return m_eType == eTYPE_STRING || m_eType == eTYPE_DATE_TIME; }
    };

    enum EAccess : uint32_t
    {
        eACCESS_NONE,
        eACCESS_READ,
        eACCESS_WRITE,
        eACCESS_READ_WRITE
    };

    struct SParameterInfo : SParameterValue
    {
        uint32_t m_uNotification = 0;
        uint32_t m_uDefaultNotification = 0;
        EAccess m_eAccess = eACCESS_NONE;
        bool m_bGetByCallback = false; // The client asks its manager each time.
        bool m_bSetByCallback = false;
    };
    using CParameterMap = std::map<CString, SParameterInfo>;

    struct SStart
    {
        std::shared_ptr<ICwmpClientMgr> m_spMgr; // Is called on the client's own thread.
        bool m_bGateway = false;                 // The root is "InternetGatewayDevice", not "Device".
        CSocketAddr m_listeningAddress;
        CParameterMap m_mapParameters;
        int m_nTraceLevel = -1;
        CVector<CCertificate> m_vecAuthorities;
        bool m_bEraseEvents = false; // Those that wait for a former server.
        bool m_bStrictTypes = false;
    };

    virtual void StartA(const SStart& rstStart) = 0;
    virtual void StopA() = 0;
    virtual void UpdateParameterValueA(const CString& rstrName, const SParameterValue& rstValue) = 0;
    virtual void SetTraceLevelA(int nLevel) = 0; // A severity of syslog; -1: none.
};

} // namespace JxTech
