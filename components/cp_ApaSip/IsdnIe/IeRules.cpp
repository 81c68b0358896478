/*
 * Answers which information elements a message may carry, by looking the message type up in
 * constant tables, one or more per switch type. FindIeRules picks the table from the protocol
 * discriminator and the switch type, Find picks the row in it, and the caller questions the
 * returned row through Allows. A message without a row gets an empty rule set whose places are all
 * 0, so Allows refuses whatever it is asked. The tables are constant and last as long as the
 * program, so the returned references stay valid and need no lock.
 */
#include "IsdnIe/IeRules.h"

#include <algorithm>
#include <span>

namespace JxTech
{

namespace
{

// The marks are single bits above the low byte, so a rule is an identifier with a mark laid over
// it: 0x08 | M is 0x108, and masking with 0xFF gives 0x08 back. The SETUP rows of DSS1, NI2 and
// DMS-100 already fill the 19 places of m_auIes; one more identifier there needs a larger array.
constexpr uint16_t M = SIsdnIeRules::uMANDATORY;
constexpr uint16_t W = SIsdnIeRules::uEXPECTED;

// Beside those of EIsdnIeId: 0C Connected Address, 10 Call Identity, 20 Network-Specific Facilities, 29 Date/Time,
// 4D, 6D and 71 the subaddresses, 78 Transit Network Selection, 7C and 7D Low and High Layer Compatibility.

// clang-format off
constexpr SIsdnIeRules astDSS1[] = {
    {eISDN_MSG_ALERTING, {0x04, 0x18, 0x1E, 0x28, 0x1C, 0x34, 0x7D}},
    {eISDN_MSG_CALL_PROCEEDING, {0x04, 0x18, 0x1C, 0x1E, 0x28, 0x7D}},
    {eISDN_MSG_CONNECT, {0x04, 0x18, 0x1C, 0x1E, 0x28, 0x29, 0x7C, 0x7D, 0x34, 0x7E, 0x4C, 0x4D}},
    {eISDN_MSG_CONNECT_ACKNOWLEDGE, {0x28, 0x34}},
    {eISDN_MSG_DISCONNECT, {0x08 | M, 0x28, 0x1C, 0x1E, 0x34}},
    {eISDN_MSG_HOLD, {0x28}},
    {eISDN_MSG_HOLD_ACKNOWLEDGE, {0x28}},
    {eISDN_MSG_HOLD_REJECT, {0x08 | M, 0x28}},
    {eISDN_MSG_FACILITY, {0x1C | M}},
    {eISDN_MSG_INFORMATION, {0xA1, 0x28, 0x2C, 0x70, 0x34}},
    {eISDN_MSG_NOTIFY, {0x04, 0x27 | M, 0x28, 0x0C}},
    {eISDN_MSG_PROGRESS, {0x04, 0x08, 0x1C, 0x1E | W, 0x28, 0x7D}},
    {eISDN_MSG_RELEASE, {0x08, 0x28, 0x1C, 0x34}},
    {eISDN_MSG_RELEASE_COMPLETE, {0x08, 0x28, 0x1C, 0x34}},
    {eISDN_MSG_RESTART, {0x79 | M, 0x18, 0x28}},
    {eISDN_MSG_RESTART_ACKNOWLEDGE, {0x79 | M, 0x18, 0x28}},
    {eISDN_MSG_RESUME, {0x10}},
    {eISDN_MSG_RESUME_ACKNOWLEDGE, {0x18 | M, 0x28}},
    {eISDN_MSG_RESUME_REJECT, {0x08 | M, 0x28}},
    {eISDN_MSG_RETRIEVE, {0x18, 0x28}},
    {eISDN_MSG_RETRIEVE_ACKNOWLEDGE, {0x18, 0x28}},
    {eISDN_MSG_RETRIEVE_REJECT, {0x08 | M, 0x28}},
    {eISDN_MSG_SETUP, {0xA1, 0xD0, 0x04 | M, 0x18, 0x1E, 0x20, 0x28, 0x29, 0x2C, 0x34, 0x6C,
                       0x6D, 0x70, 0x71, 0x78, 0x7C, 0x7D, 0x7E, 0x1C}},
    {eISDN_MSG_SETUP_ACKNOWLEDGE, {0x18, 0x1C, 0x1E, 0x28, 0x34}},
    {eISDN_MSG_STATUS, {0x08 | M, 0x14 | M, 0x28}},
    {eISDN_MSG_STATUS_ENQUIRY, {0x28}},
    {eISDN_MSG_SUSPEND, {0x10}},
    {eISDN_MSG_SUSPEND_ACKNOWLEDGE, {0x28}},
    {eISDN_MSG_SUSPEND_REJECT, {0x08 | M, 0x28}},
};

// The hold and retrieve messages have no rows here, so under NI2 they may carry nothing. Several
// rows mark 0x34 with W where DSS1 leaves it unmarked, and 0x1C is accepted in FACILITY and SETUP
// alone.
constexpr SIsdnIeRules astNI2[] = {
    {eISDN_MSG_ALERTING, {0x04, 0x18, 0x1E, 0x28, 0x34 | W, 0x7D, 0x7E}},
    {eISDN_MSG_CALL_PROCEEDING, {0x04, 0x18, 0x1E, 0x28, 0x7D, 0x34}},
    {eISDN_MSG_CONNECT, {0x04, 0x18, 0x1E, 0x28, 0x29, 0x7C, 0x7D, 0x7E, 0x34 | W, 0x4C, 0x4D}},
    {eISDN_MSG_CONNECT_ACKNOWLEDGE, {0x28, 0x34 | W}},
    {eISDN_MSG_DISCONNECT, {0x08 | M, 0x1E, 0x28, 0x7E, 0x34 | W}},
    {eISDN_MSG_FACILITY, {0x1C | M}},
    {eISDN_MSG_INFORMATION, {0xA1, 0x28, 0x2C, 0x70, 0x34}},
    {eISDN_MSG_NOTIFY, {0x27 | M, 0x28, 0x0C}},
    {eISDN_MSG_PROGRESS, {0x04, 0x08, 0x1E | W, 0x28, 0x7D, 0x7E}},
    {eISDN_MSG_RELEASE, {0x08, 0x28, 0x7E, 0x34}},
    {eISDN_MSG_RELEASE_COMPLETE, {0x08, 0x28, 0x7E, 0x34 | W}},
    {eISDN_MSG_RESTART, {0x79 | M, 0x18, 0x28}},
    {eISDN_MSG_RESTART_ACKNOWLEDGE, {0x79 | M, 0x18, 0x28}},
    {eISDN_MSG_RESUME, {0x10}},
    {eISDN_MSG_RESUME_ACKNOWLEDGE, {0x18 | M, 0x28}},
    {eISDN_MSG_RESUME_REJECT, {0x08 | M, 0x28}},
    {eISDN_MSG_SETUP, {0xA1, 0xD0, 0x04 | M, 0x18, 0x1E, 0x20, 0x28, 0x2C, 0x6C,
                       0x6D, 0x70, 0x71, 0x78, 0x7C, 0x7D, 0x29, 0x7E, 0x34 | W, 0x1C}},
    {eISDN_MSG_SETUP_ACKNOWLEDGE, {0x18, 0x1E, 0x28, 0x34 | W}},
    {eISDN_MSG_STATUS, {0x08 | M, 0x14 | M, 0x28}},
    {eISDN_MSG_STATUS_ENQUIRY, {0x28}},
    {eISDN_MSG_SUSPEND, {0x10}},
    {eISDN_MSG_SUSPEND_ACKNOWLEDGE, {0x28}},
    {eISDN_MSG_SUSPEND_REJECT, {0x08 | M, 0x28}},
};

// It also serves the 5ESS, except for NOTIFY and SETUP, so a change to another row changes both
// switches. Those two are also the rows that accept 0x28.
constexpr SIsdnIeRules astDMS100[] = {
    {eISDN_MSG_ALERTING, {0x04, 0x18, 0x1E, 0x34, 0x7D, 0x7E}},
    {eISDN_MSG_CALL_PROCEEDING, {0x04, 0x18, 0x1E, 0x7D}},
    {eISDN_MSG_CONNECT, {0x04, 0x18, 0x1E, 0x29, 0x7C, 0x7D, 0x34, 0x7E, 0x4C, 0x4D}},
    {eISDN_MSG_CONNECT_ACKNOWLEDGE, {0x34}},
    {eISDN_MSG_DISCONNECT, {0x08 | M, 0x1E, 0x34, 0x7E}},
    {eISDN_MSG_FACILITY, {0x1C | M}},
    {eISDN_MSG_INFORMATION, {0xA1, 0x2C, 0x70, 0x34}},
    {eISDN_MSG_NOTIFY, {0x27 | M, 0x28, 0x0C}},
    {eISDN_MSG_PROGRESS, {0x04, 0x08, 0x1E | W, 0x7D, 0x7E}},
    {eISDN_MSG_RELEASE, {0x08, 0x34, 0x7E}},
    {eISDN_MSG_RELEASE_COMPLETE, {0x08, 0x34, 0x7E}},
    {eISDN_MSG_RESTART, {0x79 | M, 0x18}},
    {eISDN_MSG_RESTART_ACKNOWLEDGE, {0x79 | M, 0x18}},
    {eISDN_MSG_SETUP, {0xA1, 0xD0, 0x04 | M, 0x18, 0x1E, 0x20, 0x28, 0x29, 0x2C, 0x34, 0x6C,
                       0x6D, 0x70, 0x71, 0x78, 0x7C, 0x7D, 0x7E, 0x1C}},
    {eISDN_MSG_SETUP_ACKNOWLEDGE, {0x18, 0x1E, 0x34}},
    {eISDN_MSG_STATUS, {0x08 | M, 0x14 | M}},
};

// Where it differs from the DMS-100.
constexpr SIsdnIeRules ast5ESS[] = {
    {eISDN_MSG_NOTIFY, {0x27 | M, 0x0C}},
    {eISDN_MSG_SETUP, {0xA1, 0xD0, 0x04 | M, 0x18, 0x1E, 0x20, 0x29, 0x2C, 0x34, 0x6C,
                       0x6D, 0x70, 0x71, 0x78, 0x7C, 0x7D, 0x7E, 0x1C}},
};

// PROGRESS demands 0x1E with M, where DSS1, NI2 and DMS-100 mark it with W, and SETUP demands 0x18
// and 0x70 beside 0x04. Neither 0x28 nor 0x34 occurs in this table, so both are refused
// throughout.
constexpr SIsdnIeRules astQSIG[] = {
    {eISDN_MSG_ALERTING, {0x18, 0x1E}},
    {eISDN_MSG_CALL_PROCEEDING, {0x18}},
    {eISDN_MSG_CONNECT, {0x18, 0x1E, 0x4C, 0x4D, 0x7C}},
    {eISDN_MSG_DISCONNECT, {0x08 | M}},
    {eISDN_MSG_FACILITY, {0x1C | M}},
    {eISDN_MSG_INFORMATION, {0xA1, 0x70}},
    {eISDN_MSG_PROGRESS, {0x1E | M, 0x08}},
    {eISDN_MSG_RELEASE, {0x08}},
    {eISDN_MSG_RELEASE_COMPLETE, {0x08}},
    {eISDN_MSG_RESTART, {0x79 | M, 0x18}},
    {eISDN_MSG_RESTART_ACKNOWLEDGE, {0x79 | M, 0x18}},
    {eISDN_MSG_SETUP, {0xA1, 0x04 | M, 0x18 | M, 0x1E, 0x6C, 0x6D, 0x70 | M, 0x71, 0x1C, 0x7C, 0x7D}},
    {eISDN_MSG_SETUP_ACKNOWLEDGE, {0x18 | M}},
    {eISDN_MSG_STATUS, {0x08 | M, 0x14 | M}},
};

// Of the three North American protocols.
constexpr SIsdnIeRules astMAINTENANCE[] = {
    {eISDN_MSG_SERVICE, {0x01 | M, 0x18 | M}},
    {eISDN_MSG_SERVICE_ACKNOWLEDGE, {0x01 | M, 0x18 | M}},
};
// clang-format on

constexpr SIsdnIeRules stNONE{};

// The result is a reference to the row in the table or to rstOtherwise itself, not a copy.
// Whatever is passed as rstOtherwise must therefore outlive the result; a temporary would leave it
// dangling.
const SIsdnIeRules& Find(std::span<const SIsdnIeRules> table, EIsdnMsgType eType,
                         const SIsdnIeRules& rstOtherwise = stNONE)
{
    // The first row of a type wins, so a second row for the same message in one table would never
    // be seen.
    const auto it = std::ranges::find(table, eType, &SIsdnIeRules::m_eType);
    return it == table.end() ? rstOtherwise : *it;
}

} // namespace

// The marks are masked off, so 0x108 allows 0x08 just as an unmarked entry would. The low byte
// must match exactly: the repeat indicator has to be asked for as 0xD0, since 0xD2, with its value
// included, matches no rule.
bool SIsdnIeRules::Allows(uint8_t uId) const
{
    // Unused places hold 0 and would match an identifier of 0, hence the test ahead of the search.
    return uId != 0 && std::ranges::any_of(m_auIes, [uId](uint16_t uRule) { return (uRule & 0xFF) == uId; });
}

const SIsdnIeRules& FindIeRules(ESwitchType eSwitchType, EIsdnMsgType eType, EIsdnProtocolDiscriminator ePd)
{
    // The maintenance messages are found under a discriminator other than Q.931 and nowhere else:
    // SERVICE has no row in the Q.931 tables, and SETUP has none in the maintenance table.
    if (ePd != eISDN_PD_Q931)
    {
        const bool bHasMaintenance =
            eSwitchType == eSWITCH_NI2 || eSwitchType == eSWITCH_DMS100 || eSwitchType == eSWITCH_5ESS;
        return bHasMaintenance ? Find(astMAINTENANCE, eType) : stNONE;
    }
    switch (eSwitchType)
    {
    case eSWITCH_NI2:
        return Find(astNI2, eType);
    case eSWITCH_DMS100:
        return Find(astDMS100, eType);
    case eSWITCH_5ESS:
        // The inner Find supplies the fallback of the outer one. ALERTING is not in ast5ESS and
        // gets the DMS-100 row; NOTIFY is, and so loses 0x28. A row replaces the other one whole,
        // they are not merged.
        return Find(ast5ESS, eType, Find(astDMS100, eType));
    case eSWITCH_QSIG:
        return Find(astQSIG, eType);
    // A switch type without a case of its own is treated as DSS1.
    default:
        return Find(astDSS1, eType);
    }
}

} // namespace JxTech
