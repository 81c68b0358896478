#include "Radius/CFreeRadiusRequest.h"

#include "Resolver/DnsLookups.h"
#include "platform/Root.h"

#include <algorithm>
#include <radcli/radcli.h>

namespace JxTech
{

namespace
{

constexpr uint16_t uAUTHENTICATION_PORT = 1812;
constexpr uint16_t uACCOUNTING_PORT = 1813;
constexpr uint64_t uRESOLVE_TIMEOUT_MS = 5000;

// The library's handle and its two lists of attributes.
class CLibrary
{
public:
    CLibrary() = default;
    CLibrary(const CLibrary&) = delete;
    CLibrary& operator=(const CLibrary&) = delete;

    ~CLibrary()
    {
        rc_avpair_free(m_pSent);
        rc_avpair_free(m_pReceived);
        if (m_pHandle != nullptr)
        {
            rc_destroy(m_pHandle);
        }
    }

    // Without its dictionary it would send a request without name and password, and believe the answer.
    bool Configure(const CRadiusReqInfo& rInfo, uint16_t uLoopbackPort)
    {
        m_pHandle = rc_new();
        if (m_pHandle == nullptr || (m_pHandle = rc_config_init(m_pHandle)) == nullptr)
        {
            return false;
        }
        const char* const pszServer = rInfo.m_eType == CRadiusReqInfo::eAUTHENTICATION ? "authserver" : "acctserver";
        const std::string strDictionary = RootedPath(rInfo.m_strDictionaryPath);
        const std::pair<const char*, std::string> aOptions[] = {
            {pszServer, "127.0.0.1:" + std::to_string(uLoopbackPort) + ":x"},
            {"radius_timeout", std::to_string(rInfo.m_uTimeoutS)},
            {"radius_retries", "1"},
            {"dictionary", strDictionary}};
        for (const auto& [pszName, strValue] : aOptions)
        {
            if (rc_add_config(m_pHandle, pszName, strValue.c_str(), "config", 0) != 0)
            {
                return false;
            }
        }

        // Within the server's text, a blank or a comma would end the secret.
        char*& rpszSecret = rc_conf_srv(m_pHandle, pszServer)->secret[0];
        free(rpszSecret);
        rpszSecret = strdup(rInfo.m_strSecret.CStr());
        return rpszSecret != nullptr && rc_apply_config(m_pHandle) == 0 &&
               rc_read_dictionary(m_pHandle, strDictionary.c_str()) == 0;
    }

    bool AddAttributes(const CRadiusReqInfo& rInfo, const CSocketAddr& rOwnAddress)
    {
        const uint32_t uEnterprise = htonl(rInfo.m_uPrivateEnterpriseNumber);
        uint8_t auVendor[sizeof uEnterprise + 1] = {};
        std::memcpy(auVendor, &uEnterprise, sizeof uEnterprise);
        return std::ranges::all_of(rInfo.m_vecAttributes,
                                   [this](const auto& rPair) { return AddText(rPair.first, rPair.second); }) &&
               Add(CRadiusPacketInfo::eVENDOR_SPECIFIC, auVendor, sizeof auVendor) != nullptr &&
               AddAddress(rOwnAddress.GetAddressFamily() == CSocketAddr::eINET ? PW_NAS_IP_ADDRESS
                                                                               : PW_NAS_IPV6_ADDRESS,
                          rOwnAddress);
    }

    int Exchange(CRadiusReqInfo::ERequestType eType)
    {
        return eType == CRadiusReqInfo::eAUTHENTICATION
                   ? rc_aaa(m_pHandle, 0, m_pSent, &m_pReceived, nullptr, 0, PW_ACCESS_REQUEST)
                   : rc_aaa(m_pHandle, 0, m_pSent, nullptr, nullptr, 0, PW_ACCOUNTING_REQUEST);
    }

    void ReadAttributes(CRadiusPacketInfo& rPacket) const
    {
        for (const VALUE_PAIR* p = m_pReceived; p != nullptr; p = p->next)
        {
            const auto eAttribute = CRadiusPacketInfo::ERadiusAttribute(p->attribute);
            const uint32_t uAddress = htonl(p->lvalue);
            switch (p->type)
            {
            case PW_TYPE_STRING:
                rPacket.m_vecAttributes.emplace_back(eAttribute, CString(std::string_view(p->strvalue, p->lvalue)));
                break;
            case PW_TYPE_INTEGER:
            case PW_TYPE_DATE:
                rPacket.m_vecAttributes.emplace_back(eAttribute, std::to_string(p->lvalue).c_str());
                break;
            case PW_TYPE_IPADDR:
                rPacket.m_vecAttributes.emplace_back(
                    eAttribute,
                    CSocketAddr(reinterpret_cast<const uint8_t*>(&uAddress), sizeof uAddress, CSocketAddr::eINET)
                        .GetAddress(false));
                break;
            default:
                break;
            }
        }
    }

private:
    VALUE_PAIR* Add(unsigned uAttribute, const void* pValue, size_t uSize)
    {
        return rc_avpair_add(m_pHandle, &m_pSent, static_cast<int>(uAttribute), pValue, static_cast<int>(uSize), 0);
    }

    bool AddText(unsigned uAttribute, const CString& rstrValue)
    {
        const DICT_ATTR* const pEntry = rc_dict_getattr(m_pHandle, static_cast<int>(uAttribute));
        CSocketAddr address;
        switch (pEntry == nullptr ? -1 : pEntry->type)
        {
        case PW_TYPE_STRING:
            return Add(uAttribute, rstrValue.CStr(), rstrValue.GetSize()) != nullptr;
        case PW_TYPE_INTEGER:
            return AddNumber(uAttribute, static_cast<uint32_t>(std::strtoul(rstrValue.CStr(), nullptr, 10)));
        case PW_TYPE_IPADDR:
            return JxSucceeded(address.SetAddress(rstrValue.CStr())) &&
                   address.GetAddressFamily() == CSocketAddr::eINET && AddAddress(uAttribute, address);
        default:
            return false;
        }
    }

    bool AddNumber(unsigned uAttribute, uint32_t uValue)
    {
        VALUE_PAIR* const pPair = Add(uAttribute, &uValue, sizeof uValue);
        if (pPair != nullptr && uAttribute == CRadiusPacketInfo::eSERVICE_TYPE)
        {
            // For the number 6 the library would sign with a secret of its own. As text the bytes are the same.
            const uint32_t uBytes = htonl(uValue);
            std::memcpy(pPair->strvalue, &uBytes, sizeof uBytes);
            pPair->type = PW_TYPE_STRING;
            pPair->lvalue = sizeof uBytes;
        }
        return pPair != nullptr;
    }

    bool AddAddress(unsigned uAttribute, const CSocketAddr& rAddress)
    {
        const std::span<const uint8_t> bytes = rAddress.GetBytes();
        if (rAddress.GetAddressFamily() == CSocketAddr::eINET6)
        {
            return Add(uAttribute, bytes.data(), bytes.size()) != nullptr;
        }
        uint32_t uAddress;
        std::memcpy(&uAddress, bytes.data(), sizeof uAddress);
        return AddNumber(uAttribute, ntohl(uAddress));
    }

    rc_handle* m_pHandle = nullptr;
    VALUE_PAIR* m_pSent = nullptr;
    VALUE_PAIR* m_pReceived = nullptr;
};

CRadiusRespInfo::EStatus ConvertResult(int nResult, bool bDroppedReply)
{
    switch (nResult)
    {
    case OK_RC:
        return CRadiusRespInfo::eACCEPTED;
    case REJECT_RC:
        return CRadiusRespInfo::eREJECTED;
    case TIMEOUT_RC:
        return bDroppedReply ? CRadiusRespInfo::eBAD_RESPONSE : CRadiusRespInfo::eTIMEOUT;
    case BADRESP_RC:
    case BADRESPID_RC:
    case CHALLENGE_RC:
        return CRadiusRespInfo::eBAD_RESPONSE;
    default:
        return CRadiusRespInfo::eERROR;
    }
}

} // namespace

CRadiusRespInfo CFreeRadiusRequest::Run()
{
    const CString* const pstrPassword = m_info.Find(CRadiusPacketInfo::eUSER_PASSWORD);
    const bool bFits = m_info.m_strSecret.GetSize() <= CRadiusReqInfo::uMAX_SECRET_SIZE &&
                       (pstrPassword == nullptr || pstrPassword->GetSize() <= CRadiusReqInfo::uMAX_PASSWORD_SIZE);

    CRadiusRespInfo response;
    CLibrary library;
    if (bFits && OpenGate() && library.Configure(m_info, m_gate.GetLoopbackPort()) &&
        library.AddAttributes(m_info, m_gate.GetOwnAddress()))
    {
        const int nResult = library.Exchange(m_info.m_eType);
        response.m_eStatus = ConvertResult(nResult, m_gate.HasDroppedReply());
        library.ReadAttributes(response);
    }
    return response;
}

bool CFreeRadiusRequest::OpenGate()
{
    const CString& rstrHost = m_info.m_server.GetHost();
    CSocketAddr server;
    if (JxFailed(server.SetAddress(rstrHost.CStr())) &&
        !GetHostByName(rstrHost.CStr(), server, CSocketAddr::eINET, uRESOLVE_TIMEOUT_MS) &&
        !GetHostByName(rstrHost.CStr(), server, CSocketAddr::eINET6, uRESOLVE_TIMEOUT_MS))
    {
        return false;
    }
    const uint16_t uUsualPort =
        m_info.m_eType == CRadiusReqInfo::eAUTHENTICATION ? uAUTHENTICATION_PORT : uACCOUNTING_PORT;
    server.SetPort(m_info.m_server.GetPort() != 0 ? m_info.m_server.GetPort() : uUsualPort);
    return m_gate.Open(server);
}

} // namespace JxTech
