/*
 * Turns the numeric values of information elements into English texts for traces. The overloads of
 * ToText share one pattern: the type of the argument selects the function, the function owns a
 * constant table of value and text, and FindIsdnText does the search. No state is shared between
 * them, and the order of calls does not matter. The tables are not tied to the enums by a switch,
 * so a new enumerator compiles without a row and has to be added here by hand. Received fields are
 * often stored without a check, so values that have no row do arrive here.
 */
#include "IsdnIe/IsdnIeValues.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

// The overload follows from the enum type. Masking such a value with & makes it an int, which fits
// none of the overloads in this file, so a masked value has to be cast back to its enum before the
// call.
const char* ToText(EIsdnIeTypeOfNumber eValue)
{
    // Being static and constexpr, the table is constant data that no call has to build. A row
    // names its own value, so a gap in the numbering needs no filler. The texts are string
    // literals, which last as long as the program and are not to be freed.
    static constexpr SIsdnText astTEXTS[] = {
        {eTON_UNKNOWN, "Unknown"},       {eTON_INTERNATIONAL, "International"},
        {eTON_NATIONAL, "National"},     {eTON_NETWORK_SPECIFIC, "Network specific"},
        {eTON_SUBSCRIBER, "Subscriber"}, {eTON_ABBREVIATED, "Abbreviated"},
        {eTON_RESERVED, "Reserved"},
    };
    // The table is handed over as an array without a separate count, so adding a row needs no
    // second change.
    return FindIsdnText(astTEXTS, eValue);
}

// "Unknown", "National" and "Reserved" or close variants also occur among the types of number, so
// a trace line has to say which of the two fields it is printing.
const char* ToText(EIsdnIeNumberingPlan eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eNPI_UNKNOWN, "Unknown"},   {eNPI_ISDN_TELEPHONY, "ISDN Telephony"},       {eNPI_DATA, "Data"},
        {eNPI_TELEX, "Telex"},       {eNPI_NATIONAL_STANDARD, "National standard"}, {eNPI_PRIVATE, "Private"},
        {eNPI_RESERVED, "Reserved"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// Q.931 gives this field two bits, hence four patterns, and three of them have a row. The fourth
// reaches FindIsdnText without a match in the table.
const char* ToText(EIsdnIePresentation eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {ePRESENTATION_ALLOWED, "Presentation allowed"},
        {ePRESENTATION_RESTRICTED, "Presentation restricted"},
        {ePRESENTATION_NOT_AVAILABLE, "Not available"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// A text tells two things at once: who supplied the number, and how its check ended. "Network
// provided" is the one row in which the number does not come from the user, so it mentions no
// check.
const char* ToText(EIsdnIeScreening eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eSCREENING_NOT_SCREENED, "User provided, not screened"},
        {eSCREENING_PASSED, "User provided, verified and passed"},
        {eSCREENING_FAILED, "User provided, verified and failed"},
        {eSCREENING_NETWORK_PROVIDED, "Network provided"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// The discriminator fills a whole octet in Q.931, and the table has eight rows, so a peer can
// easily send a value without one. The texts name the protocol of the user data; they do not say
// whether the data really follows it.
const char* ToText(EIsdnIeUuProtocolDiscriminator eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eUU_USER_SPECIFIC, "User Specific Protocol"},
        {eUU_OSI, "OSI High Layer Protocols"},
        {eUU_X244, "X244"},
        {eUU_CONVERGENCE, "Convergence Function"},
        {eUU_IA5, "IA5 Characters"},
        {eUU_X208, "X208 X209 Coded User Info"},
        {eUU_V120, "V120 Rate Adaptation"},
        {eUU_Q931, "Q931 I451 User Network"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// Serves the cause, the call state and the progress indicator alike. They cut the field to two
// bits when they read it, and the four rows cover its four patterns.
const char* ToText(EIsdnIeCodingStandard eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eCODING_CCITT, "CCITT"},
        {eCODING_RESERVED, "Reserved"},
        {eCODING_NATIONAL, "National"},
        {eCODING_SPECIFIC, "Specific"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// Q.931 uses five bits here, so most patterns have no row. "Unrestricted Digital" and
// "Unrestricted digital with tones" are different capabilities whose texts begin almost alike; a
// search in a trace should use the longer one where it is meant.
const char* ToText(EIsdnIeTransferCapability eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eTRANSFER_SPEECH, "Speech"},
        {eTRANSFER_UNRESTRICTED_DIGITAL, "Unrestricted Digital"},
        {eTRANSFER_RESTRICTED_DIGITAL, "Restricted Digital"},
        {eTRANSFER_AUDIO_3_1_KHZ, "3.1 kHz audio"},
        {eTRANSFER_DIGITAL_WITH_TONES, "Unrestricted digital with tones"},
        {eTRANSFER_VIDEO, "Video"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// The two rows do not exhaust the two-bit field of Q.931, so a received mode can be neither
// circuit nor packet.
const char* ToText(EIsdnIeTransferMode eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eTRANSFER_MODE_CIRCUIT, "Circuit"},
        {eTRANSFER_MODE_PACKET, "Packet"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// "Packet" stands among the rates because a packet mode bearer has no circuit rate to state.
// "Multirate" does not give the speed: that is a multiple of 64 kbps, and its factor is carried
// outside this value, so a caller who wants the speed in the trace has to print the factor as
// well.
const char* ToText(EIsdnIeTransferRate eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eTRANSFER_RATE_PACKET, "Packet"},       {eTRANSFER_RATE_64, "64 kbps"},
        {eTRANSFER_RATE_2X64, "2 x 64 kbps"},    {eTRANSFER_RATE_384, "384 kbps"},
        {eTRANSFER_RATE_1536, "1536 kbps"},      {eTRANSFER_RATE_1920, "1920 kbps"},
        {eTRANSFER_RATE_MULTIRATE, "Multirate"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// G.711 has two rows because its two companding laws are not interchangeable: audio coded by one
// and decoded by the other is distorted. The text keeps the law, so that a mismatch between two
// sides shows up in a trace.
const char* ToText(EIsdnIeLayer1Protocol eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eLAYER1_UNUSED, "Unused"},
        {eLAYER1_V110, "v.110"},
        {eLAYER1_G711_ULAW, "g.711 u-law"},
        {eLAYER1_G711_ALAW, "g.711 a-law"},
        {eLAYER1_G721, "g.721"},
        {eLAYER1_G722, "g.722"},
        {eLAYER1_G7XX_VIDEO, "g.7xx video"},
        {eLAYER1_NON_CCITT, "Non-CCITT"},
        {eLAYER1_V120, "v.120"},
        {eLAYER1_X31, "x.31"},
        {eLAYER1_G728, "g.728"},
        {eLAYER1_G729, "g.729"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// "Unused" and "X.25" are also texts of the layer 3 table, so the text alone does not tell the
// layer. The caller's format string has to.
const char* ToText(EIsdnIeLayer2Protocol eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eLAYER2_UNUSED, "Unused"},
        {eLAYER2_Q921, "Q.921"},
        {eLAYER2_X25, "X.25"},
        {eLAYER2_LAN_LLC, "Lan LLC"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// TR 9577 is a scheme for identifying protocols rather than a protocol that carries data, so this
// text leaves open which layer 3 protocol is actually in use.
const char* ToText(EIsdnIeLayer3Protocol eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eLAYER3_UNUSED, "Unused"},
        {eLAYER3_Q931, "Q.931"},
        {eLAYER3_X25, "X.25"},
        {eLAYER3_TR9577, "ISO IEC TR 9577"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// The interface type is a single bit in Q.931, so the two rows cover whatever a peer can send.
const char* ToText(EIsdnIeChanIdInterfaceType eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eCHANNEL_ID_BASIC, "Basic"},
        {eCHANNEL_ID_PRIMARY, "Primary"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// CIsdnIeCause::Parse keeps seven bits of the octet without comparing them with the enum, so any
// number from 0 to 127 can be looked up. A received 0x91 becomes 17 and is printed as "User busy".
// The rows marked "unspecified" belong to their own numbers; the table does not link a cause
// without a row to one of them.
const char* ToText(EIsdnIeCauseValue eValue)
{
    // "Message not compatible with call state" is a row of its own and also the start of the
    // longer text for eISDN_CAUSE_WRONG_OR_UNKNOWN_MESSAGE. A search for the short text therefore
    // finds both causes, and the number that Dump prints behind it tells them apart.
    static constexpr SIsdnText astTEXTS[] = {
        {eISDN_CAUSE_UNALLOCATED_NUMBER, "Unallocated"},
        {eISDN_CAUSE_NO_ROUTE_TO_TRANSIT_NETWORK, "No route to specified transit network"},
        {eISDN_CAUSE_NO_ROUTE_TO_DESTINATION, "No route to destination"},
        {eISDN_CAUSE_CHANNEL_UNACCEPTABLE, "Channel unacceptable"},
        {eISDN_CAUSE_CALL_AWARDED, "Call awarded and being delivered in an established channel"},
        {eISDN_CAUSE_PREEMPTION, "Preemption"},
        {eISDN_CAUSE_PREEMPTION_RESERVED, "Preemption circuit reserved for reuse"},
        {eISDN_CAUSE_NORMAL_CLEARING, "Normal call clearing"},
        {eISDN_CAUSE_USER_BUSY, "User busy"},
        {eISDN_CAUSE_NO_USER_RESPONDING, "No user responding"},
        {eISDN_CAUSE_NO_ANSWER, "No answer from user (user alerted)"},
        {eISDN_CAUSE_SUBSCRIBER_ABSENT, "Subscriber absent"},
        {eISDN_CAUSE_CALL_REJECTED, "Call rejected"},
        {eISDN_CAUSE_NUMBER_CHANGED, "Number changed"},
        {eISDN_CAUSE_REDIRECTION, "Redirection to new destination"},
        {eISDN_CAUSE_REJECTED_BY_ACR, "Call rejected due to ACR"},
        {eISDN_CAUSE_EXCHANGE_ROUTING_ERROR, "Exchange routing error"},
        {eISDN_CAUSE_NON_SELECTED_USER_CLEARING, "Non-selected user clearing"},
        {eISDN_CAUSE_DESTINATION_OUT_OF_ORDER, "Destination out of order"},
        {eISDN_CAUSE_INVALID_NUMBER_FORMAT, "Invalid number format"},
        {eISDN_CAUSE_FACILITY_REJECTED, "Facility rejected"},
        {eISDN_CAUSE_STATUS_ENQUIRY_RESPONSE, "Response to STATUS ENQUIRY"},
        {eISDN_CAUSE_NORMAL_UNSPECIFIED, "Normal, unspecified"},
        {eISDN_CAUSE_NO_CHANNEL_AVAILABLE, "No circuit/channel available"},
        {eISDN_CAUSE_NETWORK_OUT_OF_ORDER, "Network out of order"},
        {eISDN_CAUSE_TEMPORARY_FAILURE, "Temporary failure"},
        {eISDN_CAUSE_CONGESTION, "Switching equipment congestion"},
        {eISDN_CAUSE_ACCESS_INFORMATION_DISCARDED, "Access information discarded"},
        {eISDN_CAUSE_CHANNEL_NOT_AVAILABLE, "Requested circuit/channel not available"},
        {eISDN_CAUSE_RESOURCES_UNAVAILABLE, "Resources unavailable, unspecified"},
        {eISDN_CAUSE_QOS_UNAVAILABLE, "Quality of service unavailable"},
        {eISDN_CAUSE_FACILITY_NOT_SUBSCRIBED, "Requested facility not subscribed"},
        {eISDN_CAUSE_BARRED_WITHIN_CUG, "Incoming calls barred within CUG"},
        {eISDN_CAUSE_BEARER_NOT_AUTHORIZED, "Bearer capability not authorized"},
        {eISDN_CAUSE_BEARER_NOT_AVAILABLE, "Bearer capability not presently available"},
        {eISDN_CAUSE_SERVICE_NOT_AVAILABLE, "Service or option not available, unspecified"},
        {eISDN_CAUSE_BEARER_NOT_IMPLEMENTED, "Bearer capability not implemented"},
        {eISDN_CAUSE_CHANNEL_TYPE_NOT_IMPLEMENTED, "Channel type not implemented"},
        {eISDN_CAUSE_FACILITY_NOT_IMPLEMENTED, "Requested facility not implemented"},
        {eISDN_CAUSE_ONLY_RESTRICTED_DIGITAL, "Only restricted digital information bearer capability is available"},
        {eISDN_CAUSE_SERVICE_NOT_IMPLEMENTED, "Service or option not implemented, unspecified"},
        {eISDN_CAUSE_INVALID_CALL_REFERENCE, "Invalid call reference value"},
        {eISDN_CAUSE_NO_SUCH_CHANNEL, "Identified channel does not exist"},
        {eISDN_CAUSE_NO_SUCH_CALL_IDENTITY, "A suspended call exists, but this call identity does not"},
        {eISDN_CAUSE_CALL_IDENTITY_IN_USE, "Call identity in use"},
        {eISDN_CAUSE_NO_CALL_SUSPENDED, "No call suspended"},
        {eISDN_CAUSE_CALL_IDENTITY_CLEARED, "Call having the requested identity has been cleared"},
        {eISDN_CAUSE_USER_NOT_MEMBER_OF_CUG, "User not member of CUG"},
        {eISDN_CAUSE_INCOMPATIBLE_DESTINATION, "Incompatible destination"},
        {eISDN_CAUSE_INVALID_TRANSIT_NETWORK, "Invalid transit network selection"},
        {eISDN_CAUSE_INVALID_MESSAGE, "Invalid message, unspecified"},
        {eISDN_CAUSE_MANDATORY_IE_MISSING, "Mandatory information element is missing"},
        {eISDN_CAUSE_UNKNOWN_MESSAGE, "Message type non-existent or not implemented"},
        {eISDN_CAUSE_WRONG_OR_UNKNOWN_MESSAGE,
         "Message not compatible with call state or message type non-existent or not implemented"},
        {eISDN_CAUSE_UNKNOWN_IE, "Information element non-existent or not implemented"},
        {eISDN_CAUSE_INVALID_IE_CONTENTS, "Invalid information element contents"},
        {eISDN_CAUSE_WRONG_CALL_STATE, "Message not compatible with call state"},
        {eISDN_CAUSE_TIMER_EXPIRY, "Recovery on timer expiry"},
        {eISDN_CAUSE_PROTOCOL_ERROR, "Protocol error, unspecified"},
        {eISDN_CAUSE_INTERWORKING, "Interworking, unspecified"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// Most texts begin with the number of the state, the same number that the pairs in
// CIsdnIeCallState::IsCompatibleCallState use. "10_ACTIVE" is the 10 of {10, 8}, so a refused pair
// can be compared with a trace directly. If a state is ever renumbered, the text has to be changed
// along with the enum, since nothing derives one from the other.
const char* ToText(EIsdnIeCsValue eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eCALL_STATE_NULL, "0_NULL_STATE"},
        {eCALL_STATE_CALL_INITIATED, "1_CALL_INITIATED"},
        {eCALL_STATE_OVERLAP_SENDING, "2_OVERLAP_SENDING"},
        {eCALL_STATE_OUTGOING_CALL_PROCEEDING, "3_OUTGOING_CALL_PROCEEDING"},
        {eCALL_STATE_CALL_DELIVERED, "4_CALL_DELIVERED"},
        {eCALL_STATE_CALL_PRESENT, "6_CALL_PRESENT"},
        {eCALL_STATE_CALL_RECEIVED, "7_CALL_RECEIVED"},
        {eCALL_STATE_CONNECT_REQ, "8_CONNECT_REQ"},
        {eCALL_STATE_INCOMING_CALL_PROCEEDING, "9_INCOMING_CALL_PROCEEDING"},
        {eCALL_STATE_ACTIVE, "10_ACTIVE"},
        {eCALL_STATE_DISCONNECT_REQ, "11_DISCONNECT_REQ"},
        {eCALL_STATE_DISCONNECT_IND, "12_DISCONNECT_IND"},
        {eCALL_STATE_SUSPEND_REQ, "15_SUSPEND_REQ"},
        {eCALL_STATE_RESUME_REQ, "17_RESUME_REQ"},
        {eCALL_STATE_RELEASE_REQ, "19_RELEASE_REQ"},
        {eCALL_STATE_CALL_ABORT, "22_CALL_ABORT"},
        {eCALL_STATE_OVERLAP_RECEIVING, "25_OVERLAP_RECEIVING"},
        {eCALL_STATE_RESTART_REQ, "REST0"},
        {eCALL_STATE_RESTART, "REST0"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// Parse keeps seven bits of the octet and checks none of the values, so a description outside
// these five rows is possible. In Q.931 the numbers are not consecutive: the row for in-band
// information is 8, which arrives as 0x88 with the extension bit.
const char* ToText(EIsdnIePiProgressDescription eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {ePROGRESS_NOT_END_TO_END, "Call is not end-to-end"},
        {ePROGRESS_DESTINATION_NOT_ISDN, "Destination address is non-ISDN"},
        {ePROGRESS_ORIGIN_NOT_ISDN, "Origination address is non-ISDN"},
        {ePROGRESS_RETURNED_TO_ISDN, "Call has returned to the ISDN"},
        {ePROGRESS_IN_BAND, "In-band information or appropriate pattern now available"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// Several groups stand side by side here: suspension of the user, conferences, diversion,
// transfer, charging and hold. The rows for an extension name no event; they say that an encoded
// component carries the actual notification, so a trace that shows one of them does not yet tell
// what happened.
const char* ToText(EIsdnIeNiNotificationDescription eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eNOTIFICATION_USER_SUSPENDED, "User suspended"},
        {eNOTIFICATION_USER_RESUMED, "User resumed"},
        {eNOTIFICATION_BEARER_SERVICE_CHANGE, "Bearer service change"},
        {eNOTIFICATION_ASN1_EXTENSION, "Discriminator for extension to ANS.1 encoded component"},
        {eNOTIFICATION_CALL_COMPLETION_DELAY, "Call completion delay"},
        {eNOTIFICATION_ASN1_EXTENSION_ISO, "Discriminator for extension to ANS.1 encoded component for ISO"},
        {eNOTIFICATION_CONFERENCE_ESTABLISHED, "Conference established"},
        {eNOTIFICATION_CONFERENCE_DISCONNECTED, "Conference disconnected"},
        {eNOTIFICATION_OTHER_PARTY_ADDED, "Other party added"},
        {eNOTIFICATION_ISOLATED, "Isolated"},
        {eNOTIFICATION_REATTACHED, "Reattached"},
        {eNOTIFICATION_OTHER_PARTY_ISOLATED, "Other party isolated"},
        {eNOTIFICATION_OTHER_PARTY_REATTACHED, "Other party reattached"},
        {eNOTIFICATION_OTHER_PARTY_SPLIT, "Other party split"},
        {eNOTIFICATION_OTHER_PARTY_DISCONNECTED, "Other party disconnected"},
        {eNOTIFICATION_CONFERENCE_FLOATING, "Conference floating"},
        {eNOTIFICATION_CONFERENCE_PREEMPTED, "Conference disconnected, pre-emption"},
        {eNOTIFICATION_SERVED_USER_PREEMPTED, "Conference disconnected, server user pre-empted"},
        {eNOTIFICATION_WAITING_CALL, "Call is a waiting call"},
        {eNOTIFICATION_DIVERSION_ACTIVATED, "Diversion activated"},
        {eNOTIFICATION_CALL_TRANSFERRED_ALERTING, "Call transferred, alerting"},
        {eNOTIFICATION_CALL_TRANSFERRED_ANSWERED, "Call transferred, answered"},
        {eNOTIFICATION_REVERSE_CHARGING, "Reverse charging (whole call)"},
        {eNOTIFICATION_REVERSE_CHARGING_REST, "Reverse charging (for the reste of the call)"},
        {eNOTIFICATION_SERVICE_PROFILE_UPDATE, "Service profile update"},
        {eNOTIFICATION_REMOTE_HOLD, "Remote hold"},
        {eNOTIFICATION_REMOTE_RETRIEVAL, "Remote retrieval"},
        {eNOTIFICATION_CALL_IS_DIVERTING, "Remote call is diverting"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// CIsdnIeSignal::Parse accepts all eight bits, so many values have no row among these twenty.
// Tones and alerting are switched off by different values: "Tones off" ends a tone such as the
// dial tone, while "Alerting off" ends one of the eight alerting patterns.
const char* ToText(EIsdnIeSignalValue eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eISDN_SIGNAL_DIAL_TONE, "Dial tone on"},
        {eISDN_SIGNAL_RING_BACK_TONE, "Ring back tone on"},
        {eISDN_SIGNAL_INTERCEPT_TONE, "Intercept tone on"},
        {eISDN_SIGNAL_NETWORK_CONGESTION_TONE, "Network congestion tone on"},
        {eISDN_SIGNAL_BUSY_TONE, "Busy tone on"},
        {eISDN_SIGNAL_CONFIRM_TONE, "Confirm tone on"},
        {eISDN_SIGNAL_ANSWER_TONE, "Answer tone on"},
        {eISDN_SIGNAL_CALL_WAITING_TONE, "Call waiting tone"},
        {eISDN_SIGNAL_OFF_HOOK_WARNING_TONE, "Off-hook warning tone"},
        {eISDN_SIGNAL_PRE_EMPTION_TONE, "Pre-emption tone on"},
        {eISDN_SIGNAL_TONES_OFF, "Tones off"},
        {eISDN_SIGNAL_ALERTING_PATTERN_0, "Alerting on - pattern 0"},
        {eISDN_SIGNAL_ALERTING_PATTERN_1, "Alerting on - pattern 1"},
        {eISDN_SIGNAL_ALERTING_PATTERN_2, "Alerting on - pattern 2"},
        {eISDN_SIGNAL_ALERTING_PATTERN_3, "Alerting on - pattern 3"},
        {eISDN_SIGNAL_ALERTING_PATTERN_4, "Alerting on - pattern 4"},
        {eISDN_SIGNAL_ALERTING_PATTERN_5, "Alerting on - pattern 5"},
        {eISDN_SIGNAL_ALERTING_PATTERN_6, "Alerting on - pattern 6"},
        {eISDN_SIGNAL_ALERTING_PATTERN_7, "Alerting on - pattern 7"},
        {eISDN_SIGNAL_ALERTING_OFF, "Alerting off"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// CIsdnIeRestartIndicator::Parse refuses the classes between the first two rows, so with the
// values of Q.931 a received class has its text here. A class assigned directly by a caller has no
// such guarantee.
const char* ToText(EIsdnIeRiRestartClass eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eRESTART_INDICATED, "Indicated"},
        {eRESTART_SINGLE_INTERFACE, "Single interface"},
        {eRESTART_ALL_INTERFACES, "All interfaces"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// The status is three bits wide when it is received, which allows eight patterns for three rows.
// CIsdnIeChangeStatus::Parse stores the others as they come, so they can turn up here.
const char* ToText(EIsdnIeChannelStatus eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eCHANNEL_STATUS_IN_SERVICE, "In Service"},
        {eCHANNEL_STATUS_MAINTENANCE, "Maintenance"},
        {eCHANNEL_STATUS_OUT_OF_SERVICE, "Out of service"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// The preference is sent as a single bit, and these two rows are its two values.
const char* ToText(EIsdnIeStatusPreference eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {ePREFERENCE_RESERVED, "Reserved"},
        {ePREFERENCE_CHANNEL, "Channel"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

// Used for the cause and for the progress indicator, whose Parse methods mask the location to four
// bits. That leaves sixteen patterns for eight rows, so a location without a text is possible, and
// the number printed beside it is then the only clue. "Local" and "remote" occur in both the
// private and the public rows, so neither word identifies a location by itself.
const char* ToText(EIsdnLocation eValue)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eLOCATION_USER, "User"},
        {eLOCATION_PRIVATE_LOCAL, "Private network serving local user"},
        {eLOCATION_PUBLIC_LOCAL, "Public network serving local user"},
        {eLOCATION_TRANSIT, "Transit network"},
        {eLOCATION_PUBLIC_REMOTE, "Public network serving remote user"},
        {eLOCATION_PRIVATE_REMOTE, "Private network serving remote user"},
        {eLOCATION_INTERNATIONAL, "International network"},
        {eLOCATION_BEYOND_INTERWORKING, "Network beyond internetworking point"},
    };
    return FindIsdnText(astTEXTS, eValue);
}

} // namespace JxTech
