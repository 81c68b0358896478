#include "cp_Snmp/SendTrap.h"

#include "Network/LocalAddresses.h"

#include <algorithm>
#include <string>

// The library's configuration must come before its other headers.
#include <net-snmp/net-snmp-config.h>

#include <net-snmp/net-snmp-includes.h>

namespace JxTech
{

namespace
{

constexpr oid auENTERPRISE[] = {1, 3, 6, 1, 4, 1, 32473};

enum EInterfaceColumn : oid
{
    eIF_INDEX = 1,
    eIF_DESCR = 2,
    eIF_ADMIN_STATUS = 7
};

// An endpoint has no index in the table of interfaces: its instance is 0.
void AddLink(netsnmp_pdu* pPdu, const SNlmSnmpMsg& rstRecord)
{
    const long nIndex = std::max(static_cast<int32_t>(rstRecord.m_auValues[0]), 0);
    const long nAdminStatus = rstRecord.m_auValues[2];
    const auto add = [&](EInterfaceColumn eColumn, u_char uType, const void* pValue, size_t uSize) {
        const oid auName[] = {1, 3, 6, 1, 2, 1, 2, 2, 1, eColumn, static_cast<oid>(nIndex)};
        snmp_pdu_add_variable(pPdu, auName, std::size(auName), uType, pValue, uSize);
    };

    if (nIndex != 0)
    {
        add(eIF_INDEX, ASN_INTEGER, &nIndex, sizeof nIndex);
    }
    add(eIF_DESCR, ASN_OCTET_STR, rstRecord.m_strText.CStr(), rstRecord.m_strText.GetSize());
    if (nAdminStatus == 1 || nAdminStatus == 2)
    {
        add(eIF_ADMIN_STATUS, ASN_INTEGER, &nAdminStatus, sizeof nAdminStatus);
    }
}

netsnmp_pdu* CreateTrap(const SNlmSnmpMsg& rstRecord, uint64_t uTimeMs, const CSocketAddr& rReceiver)
{
    netsnmp_pdu* const pPdu = snmp_pdu_create(SNMP_MSG_TRAP);
    pPdu->enterprise = snmp_duplicate_objid(auENTERPRISE, std::size(auENTERPRISE));
    pPdu->enterprise_length = std::size(auENTERPRISE);
    pPdu->trap_type = rstRecord.m_eKind - SNlmSnmpMsg::eCOLD_START;
    pPdu->specific_type = 0;
    pPdu->time = static_cast<uint32_t>(uTimeMs / 10);
    if (rReceiver.GetAddressFamily() == CSocketAddr::eINET)
    {
        const CSocketAddr own = GetLocalIPAddr(rReceiver);
        std::ranges::copy(own.GetBytes().first(sizeof pPdu->agent_addr), pPdu->agent_addr);
    }
    if (rstRecord.m_eKind == SNlmSnmpMsg::eLINK_DOWN || rstRecord.m_eKind == SNlmSnmpMsg::eLINK_UP)
    {
        AddLink(pPdu, rstRecord);
    }
    return pPdu;
}

} // namespace

// Without init_snmp, which would read and make files of the machine.
bool SendTrap(const SNlmSnmpMsg& rstRecord, uint64_t uTimeMs, const CSocketAddr& rReceiver,
              const CString& rstrCommunity)
{
    const std::string strAddress(rReceiver.GetAddress(true).View());
    std::string strPeer =
        rReceiver.GetAddressFamily() == CSocketAddr::eINET ? "udp:" + strAddress : "udp6:[" + strAddress + ']';
    strPeer += ':' + std::to_string(rReceiver.GetPort());
    std::string strCommunity(rstrCommunity.View());

    netsnmp_session stSettings;
    snmp_sess_init(&stSettings);
    stSettings.version = SNMP_VERSION_1;
    stSettings.peername = strPeer.data();
    stSettings.community = reinterpret_cast<u_char*>(strCommunity.data());
    stSettings.community_len = strCommunity.size();
    auto* const pSession = snmp_sess_open(&stSettings);
    if (pSession == nullptr)
    {
        return false;
    }

    netsnmp_pdu* const pPdu = CreateTrap(rstRecord, uTimeMs, rReceiver);
    const bool bSent = snmp_sess_send(pSession, pPdu) != 0;
    if (!bSent)
    {
        snmp_free_pdu(pPdu); // Otherwise the library has.
    }
    snmp_sess_close(pSession);
    return bSent;
}

} // namespace JxTech
