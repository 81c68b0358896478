/*
 * Carries out the commands that insert rows or refresh registrations and subscriptions, and writes
 * the tables out as script lines that repeat those inserts. ExecuteCommand() picks the work by
 * command id. ExportTable() is its counterpart: it emits the same commands with the values now in
 * the tables, so a change to a command's arguments has to be made in both. MayExport() then
 * decides line by line whether the row that a line names still belongs to a gateway.
 */
#include "SipEp/CSipEpProvisionSupplier.h"

#include "Config/CVornConfigurable.h"
#include "Mix/CMixManager.h"
#include "Mix/MixTableUtilities.h"

namespace JxTech
{

using namespace MixObject;
using namespace SipEpRows;

namespace
{

constexpr SVornMsgInfo ms_stMAXIMUM_REGISTRATION_REACHED{"SipMaximumRegistrationReached", 40010, eSEV_WARNING};
constexpr uint16_t uTEXT_SIP_TO_CAUSE_NOTE = 50060;
constexpr uint16_t uTEXT_CAUSE_TO_SIP_NOTE = 50070;
constexpr size_t uMAX_GATEWAY_NAME = 16;
constexpr unsigned uMAX_AUTHENTICATIONS_AT_ONCE = 100; // What the command's argument allows.

bool IsNameCharacter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
}

// The model has held both arguments against their ranges.
template <typename TTable, typename TCell>
JxResult InsertErrorMapping(TTable& rTable, TCell pMapped, const CVector<CMixValue>& rvecArguments)
{
    // In both mapping tables the first argument is the key of the row and the second the value it
    // maps to, which is why one template serves both.
    const unsigned uFrom = rvecArguments[0]->GetUInt32();
    const unsigned uTo = rvecArguments[1]->GetUInt32();
    const JxResult res = InsertRow(rTable, ToKey(uFrom));
    // A second insert of the same key never changes the row. With 486 mapped to 17, inserting 486
    // to 17 again passes on the table's own duplicate result, while 486 to 21 contradicts the row
    // and gets resFE_DUPLICATE.
    if (res == resFE_MIX_DUPLICATE_ROW && (FindRow(rTable, uFrom)->*pMapped).Get() != uTo)
    {
        return resFE_DUPLICATE;
    }
    if (JxSucceeded(res))
    {
        (FindRow(rTable, uFrom)->*pMapped).Set(uTo, true);
    }
    return res;
}

} // namespace

JxResult CSipEpProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                                 CVornConfigRequestInfo& rReply)
{
    switch (uCommand)
    {
    case SipEpInsertGateway:
    {
        const JxResult res = InsertGateway(rArguments.GetValueVector()[0]->GetText());
        // Or-ed in, so that a restart already asked for in this reply is not taken back by an
        // insert that fails.
        rReply.m_bNeedRestart |= JxSucceeded(res);
        return res;
    }
    case SipEpInsertAuthentication:
        return InsertAuthentication(rArguments.GetValueVector()[0]->GetUInt32());
    case SipEpRegistrationInsertUser:
        return MixTableAppendRow(m_objects.m_registrationUsers);
    case SipEpErrorMappingInsertSipToCause:
        return InsertErrorMapping(m_objects.m_sipToCause, &CMixOwnerRow_SipEp_ErrorMappingSipToCause::m_Cause,
                                  rArguments.GetValueVector());
    case SipEpErrorMappingInsertCauseToSip:
        return InsertErrorMapping(m_objects.m_causeToSip, &CMixOwnerRow_SipEp_ErrorMappingCauseToSip::m_SipCode,
                                  rArguments.GetValueVector());
    case SipEpRegistrationRefresh:
        m_status->UpdateEpRegistrationFault();
        for (const CString& rstrGateway : m_gatewayProvision->GetGatewayNames())
        {
            m_rOwner.RefreshRegistration(rstrGateway);
        }
        // The limit only adds a warning to the reply. The refresh has been requested by then and
        // the command still succeeds.
        CheckMaximumRegistrations(rReply);
        return resS_OK;
    case SipEpMwiSubscriptionRefresh:
        // The owner's call returns nothing, so the command succeeds whatever becomes of the single
        // subscriptions.
        for (const CString& rstrGateway : m_gatewayProvision->GetGatewayNames())
        {
            m_rOwner.RefreshMwiSubscription(rstrGateway);
        }
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

JxResult CSipEpProvisionSupplier::InsertGateway(std::string_view name)
{
    // The empty name has to be caught here, as all_of() below is true for it. 16 characters pass,
    // 17 do not.
    if (name.empty() || name.size() > uMAX_GATEWAY_NAME)
    {
        return resFE_MIX_LENGTH_OUT_OF_RANGE;
    }
    if (!std::ranges::all_of(name, &IsNameCharacter))
    {
        return resFE_MIX_SYNTAX;
    }

    // Looked up before anything is inserted, so that it is a row that was there already and not
    // one that the loop below adds.
    const CMixOwnerRowBase* const pTransports = m_objects.m_transports.GetRowAt(0);
    const CMixKey key = ToKey(name);
    // The gateway's own row goes first: a name already in use fails here, before another table is
    // touched.
    if (const JxResult res = InsertRow(m_objects.m_gateways, key); JxFailed(res))
    {
        return res;
    }
    for (CMixOwnerTableBase* pTable : m_objects.GetGatewayTables())
    {
        // Where the insert fails, the loop moves on before the defaults, so a row that was left
        // behind keeps its settings.
        if (JxFailed(InsertRow(*pTable, key)))
        {
            continue; // A former gateway of that name has left one.
        }
        // One that the unit is shipped with comes back as it was then: a script of what is modified relies on it.
        for (const SUnalignedUInt16 uColumnar : pTable->GetInformation().GetColumnars())
        {
            CMixValue value;
            GetConfigurable()->GetConfigManager().GetDefaultValue(uColumnar, key, value);
            RestoreCell(*pTable->GetRow(&key), uColumnar, value);
        }
    }
    // Done last, so that no default restored above can overwrite what is copied.
    if (pTransports != nullptr)
    {
        CopyTransportRow(*pTransports);
    }
    return resS_OK;
}

// A table that becomes full keeps what it has got.
JxResult CSipEpProvisionSupplier::InsertAuthentication(unsigned uCount)
{
    // The caller learns only whether the first row went in. With a count of 5 and room for 3, the
    // fourth append ends the loop, three rows stay and the answer is success. The count is
    // expected to be at least 1, since this append does not look at it.
    const JxResult resFirst = MixTableAppendRow(m_objects.m_authentication);
    JxResult res = resFirst;
    for (unsigned u = 1; u < uCount && JxSucceeded(res); ++u)
    {
        res = MixTableAppendRow(m_objects.m_authentication);
    }
    return resFirst;
}

// Adds up the users of each gateway, so a user listed for two gateways counts twice. The warning
// comes on reaching the maximum, not only beyond it: with a maximum of 100, two gateways of 50
// users each give it, and 50 and 49 do not.
void CSipEpProvisionSupplier::CheckMaximumRegistrations(CVornConfigRequestInfo& rReply)
{
    size_t uRegistrations = 0;
    for (const auto* pRow : Rows(m_objects.m_gateways))
    {
        uRegistrations += m_gatewayProvision->GetRegistrationUsers(pRow->m_Name.Get()).size();
    }
    if (const unsigned uMaximum = m_gatewayProvision->GetNbSupportedRegistrations(); uRegistrations >= uMaximum)
    {
        BuildReply(rReply, ms_stMAXIMUM_REGISTRATION_REACHED, {uMaximum});
    }
}

void CSipEpProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines)
{
    // Held to the end, so that the row counts and the cells written are those of one state of the
    // tables.
    const CMutexLock lock(GetMutex());
    // Returns the line just appended, for the caller to add parameters to. Each caller is done
    // with it before it adds the next one.
    const auto add = [&](uint16_t uObject, const char* pszPrimitive = "") -> CVornConfigCommandId& {
        rvecLines.Append(CVornConfigCommandId::Command(GetConfigurable()->GetTextKey(),
                                                       CString(GetMixObject(uObject).GetIdentifier()), pszPrimitive));
        return *rvecLines[rvecLines.GetSize() - 1];
    };
    // An empty table gets no note, which leaves just its delete line.
    const auto addNote = [&](const CMixOwnerTableBase& rTable, uint16_t uTextId) {
        if (rTable.GetRowCount() != 0)
        {
            rvecLines.Append(CVornConfigCommandId::Text("# NOTE: " + GetUiText(*GetConfigurable(), uTextId)));
        }
    };

    // Comes before the inserts, so that a unit that runs the script ends up with the exported rows
    // and not with those plus its own.
    add(uTable, szMIX_PRIMITIVE_DELETEALLROWS);
    switch (uTable)
    {
    case SipEpGateway:
        for (const auto* pRow : Rows(m_objects.m_gateways))
        {
            add(SipEpInsertGateway).AddParam("Name", pRow->m_Name.Get());
        }
        break;
    case SipEpAuthentication:
        // Only the rows above the minimum need inserting, in portions that the command accepts.
        // With 250 rows above it the lines ask for 100, 100 and 50; at or below the minimum there
        // is no line, and the subtraction never goes below zero.
        for (unsigned uHave = uMIN_AUTHENTICATION_ROWS, uWanted = m_objects.m_authentication.GetRowCount();
             uHave < uWanted; uHave += uMAX_AUTHENTICATIONS_AT_ONCE)
        {
            add(SipEpInsertAuthentication).AddParam("Number", std::min(uWanted - uHave, uMAX_AUTHENTICATIONS_AT_ONCE));
        }
        break;
    case SipEpRegistrationUsers:
        // The command takes no count, hence one line for each row.
        for (unsigned u = 0; u < m_objects.m_registrationUsers.GetRowCount(); ++u)
        {
            add(SipEpRegistrationInsertUser);
        }
        break;
    case SipEpErrorMappingSipToCause:
        for (const auto* pRow : Rows(m_objects.m_sipToCause))
        {
            CVornConfigCommandId& rLine = add(SipEpErrorMappingInsertSipToCause);
            rLine.AddParam("SipCode", pRow->m_SipCode.Get());
            rLine.AddParam("Cause", pRow->m_Cause.Get());
        }
        addNote(m_objects.m_sipToCause, uTEXT_SIP_TO_CAUSE_NOTE);
        break;
    case SipEpErrorMappingCauseToSip:
        for (const auto* pRow : Rows(m_objects.m_causeToSip))
        {
            CVornConfigCommandId& rLine = add(SipEpErrorMappingInsertCauseToSip);
            rLine.AddParam("Cause", pRow->m_Cause.Get());
            rLine.AddParam("SipCode", pRow->m_SipCode.Get());
        }
        addNote(m_objects.m_causeToSip, uTEXT_CAUSE_TO_SIP_NOTE);
        break;
    default:
        JX_ASSERT_MSG(false, "Missing table exportation for SipEp");
    }
}

// What a deleted gateway has left stays until the next start.
bool CSipEpProvisionSupplier::MayExport(const CVornConfigCommandId& rLine)
{
    constexpr std::string_view ROW_OF_GATEWAY = "GatewayName=";
    const std::string_view row = rLine.GetObject().m_strKey;
    const CMutexLock lock(GetMutex());
    // Lines whose key does not begin with the gateway's name pass unexamined. For "GatewayName=a"
    // the rest, "a", has to be found among the present gateways.
    return !row.starts_with(ROW_OF_GATEWAY) ||
           FindRow(m_objects.m_gateways, row.substr(ROW_OF_GATEWAY.size())) != nullptr;
}

} // namespace JxTech
