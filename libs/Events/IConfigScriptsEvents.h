#pragma once

#include "Csb/CVornEventDispatcher.h"
#include "Events/CResultsByRequester.h"

namespace JxTech
{

// Heard by CCwmpDownloads.
class IConfigScriptsEvents : public IVornEvents
{
public:
    enum EConfigScriptsResult : uint32_t
    {
        eSCRIPTS_SUCCESS = 1,
        eSCRIPTS_ENCRYPTION_FAILED = 2,
        eSCRIPTS_DECRYPTION_FAILED = 3,
        eSCRIPTS_MISSING_CRYPTO_PASSWORD = 4,
        eSCRIPTS_UNTRUSTED_CERTIFICATE = 5,
        eSCRIPTS_CERTIFICATE_HOST_NAME = 6,
        eSCRIPTS_FAILED = 7, // A script ran with errors, or the transfer failed for another reason.
        eSCRIPTS_ILLEGAL_FILE_PATH = 8,
        eSCRIPTS_INTERNAL_ERROR = 9,
        eSCRIPTS_COULD_NOT_RESOLVE_HOST = 10,
        eSCRIPTS_AUTHENTICATION_FAILED = 11,
        eSCRIPTS_TIMEOUT = 12,
        eSCRIPTS_FILE_NOT_FOUND = 13,
        eSCRIPTS_INVALID_CONFIGURATION = 14,
        eSCRIPTS_HOST_OR_PORT_UNREACHABLE = 15,
        eSCRIPTS_COULD_NOT_CONNECT = 16,
        eSCRIPTS_FILE_TOO_BIG = 17,
        eSCRIPTS_NOT_ENOUGH_SPACE = 18,
        eSCRIPTS_SCRIPT_FAILED = 19
    };

    virtual void EvConfigScriptsResultA(uint16_t uRequester, uint32_t uTransferId, EConfigScriptsResult eResult) {}
};

class CConfigScriptsEventDispatcher final : public CVornEventDispatcher<IConfigScriptsEvents>
{
public:
    void EvConfigScriptsResultA(uint16_t uRequester, uint32_t uTransferId, EConfigScriptsResult eResult) override
    {
        m_results.Set(uRequester, uTransferId, eResult);
        Raise(&IConfigScriptsEvents::EvConfigScriptsResultA, uRequester, uTransferId, eResult);
    }

    // False, and the outputs stay, when there has been none.
    bool GetLastConfigScriptsResult(uint16_t uRequester, uint32_t& ruTransferId, EConfigScriptsResult& reResult) const
    {
        return m_results.Get(uRequester, ruTransferId, reResult);
    }

private:
    CResultsByRequester<EConfigScriptsResult> m_results;
};

} // namespace JxTech
