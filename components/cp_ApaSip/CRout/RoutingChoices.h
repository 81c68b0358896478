/*
 * Pairs the numbers stored in the configuration with the properties, sides and modes that the
 * router uses, one constant table per enumeration. ToMeaning searches a table by number, ToValue
 * by meaning, and both take the first match. A table therefore has to name each number and each
 * meaning once if a value is to survive the way there and back. The first row has a second job as
 * the fallback for whatever is not found, so its place matters, while the order of the other rows
 * does not. MakeRule and Check in CRoutingTables use the same tables, so a row is checked for the
 * same property that its rule gets.
 */
#pragma once

#include "Basic/JxAssert.h"
#include "CallRouter/CCallRouter.h"
#include "GeneratedDefs/CRout.h"

// What the enumerations of the routing configuration mean to the router. The apply reads them forwards, the status
// tables and the rollback backwards.
namespace JxTech::RoutingChoices
{

// One row of a table. It is a plain aggregate, which lets the tables be written as nested braces
// and be built at compile time. The meaning may be a single number, an enumerator or a property
// with its side.
template <typename TMeaning>
struct SChoice
{
    // A plain integer and not the enumeration type, so that one template serves the columns of all
    // tables. The compiler thus cannot tell when a number is looked up in the table of another
    // column; the caller has to pair them correctly.
    int32_t m_nValue;
    TMeaning m_meaning;
};

// What is not in a table counts as its first row.
template <typename TMeaning, size_t uSIZE>
TMeaning ToMeaning(const SChoice<TMeaning> (&rastChoices)[uSIZE], int32_t nValue)
{
    // The array is taken by reference, so its size is part of the type and the search covers
    // exactly its rows. No end marker or count has to be kept up to date when a row is added.
    const auto it = std::ranges::find(rastChoices, nValue, &SChoice<TMeaning>::m_nValue);
    // The assertion also yields its condition, so the lookup has a result even where execution
    // goes on after a failure. The array then stands for a pointer to its first row: an unknown
    // route criterion becomes uCP_NONE with eDIRECTION_NONE.
    return (JX_ASSERT(it != std::end(rastChoices)) ? it : rastChoices)->m_meaning;
}

// The type_identity_t keeps the second argument out of template deduction, so TMeaning comes from
// the table alone. An argument of another type is converted to it, where otherwise the two
// deductions could conflict and the call would not compile.
template <typename TMeaning, size_t uSIZE>
int32_t ToValue(const SChoice<TMeaning> (&rastChoices)[uSIZE], const std::type_identity_t<TMeaning>& rMeaning)
{
    // Compares the whole meaning. For a property with a side, both parts must match: uCP_E164 with
    // eDIRECTION_BOTH is found in the mapping tables but not among the route criteria.
    const auto it = std::ranges::find(rastChoices, rMeaning, &SChoice<TMeaning>::m_meaning);
    // The fallback is again the first row, so a meaning that the table lacks is shown as that
    // row's number, after the assertion has failed.
    return (JX_ASSERT(it != std::end(rastChoices)) ? it : rastChoices)->m_nValue;
}

using CRouteCriteria = CMixOwnerColumnar_CRout_Route_PropertiesCriteria;
// A route tests one side of the call, so no row has eDIRECTION_BOTH. Check uses only the property
// type from here, while the rule keeps the side as well: eCalledTon and eCallingTon give the same
// complaint about a bad expression but test different parties. The first row means no test, which
// is what an unknown number falls back to.
inline constexpr SChoice<SSidedProperty> astROUTE_CRITERIA[] = {
    {CRouteCriteria::eNone, {uCP_NONE, eDIRECTION_NONE}},
    {CRouteCriteria::eCalledE164, {uCP_E164, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingE164, {uCP_E164, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledName, {uCP_NAME, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingName, {uCP_NAME, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledTon, {uCP_TON, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingTon, {uCP_TON, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledNpi, {uCP_NPI, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingNpi, {uCP_NPI, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledHost, {uCP_HOST, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingHost, {uCP_HOST, eDIRECTION_CALLING}},
    {CRouteCriteria::eCallingPi, {uCP_PI, eDIRECTION_CALLING}},
    {CRouteCriteria::eCallingSi, {uCP_SI, eDIRECTION_CALLING}},
    {CRouteCriteria::eCallingItc, {uCP_ITC, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledUri, {uCP_URI, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingUri, {uCP_URI, eDIRECTION_CALLING}},
    {CRouteCriteria::eDateTime, {uCP_TIME, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledPhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingPhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledSipUsername, {uCP_USER, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingSipUsername, {uCP_USER, eDIRECTION_CALLING}},
    {CRouteCriteria::eCalledBearerChannel, {uCP_B_CHANNEL, eDIRECTION_CALLED}},
    {CRouteCriteria::eCallingBearerChannel, {uCP_B_CHANNEL, eDIRECTION_CALLING}},
};

using CRouteOrigin = CMixOwnerColumnar_CRout_RouteStatus_Type;
// The numbers belong to a column of the route status, not to one that is configured, so the way
// from meaning to number is the one that matters: eAUTO is shown as eAuto. An origin that is not
// listed would be shown as eUser.
inline constexpr SChoice<CCallRouteRule::EOrigin> astROUTE_ORIGINS[] = {
    {CRouteOrigin::eUser, CCallRouteRule::eCONFIGURED},
    {CRouteOrigin::eAuto, CCallRouteRule::eAUTO},
};

using CMappingCriteria = CMixOwnerColumnar_CRout_MappingType_Criteria;
// What a mapping may test. Unlike a route, it can name a property without choosing a side, which
// gives eDIRECTION_BOTH: eE164 becomes uCP_E164 for both, eCalledE164 for the called side only.
// The diverting properties are offered here but not as route criteria, and they are tied to the
// calling side.
inline constexpr SChoice<SSidedProperty> astMAPPING_CRITERIA[] = {
    {CMappingCriteria::eNone, {uCP_NONE, eDIRECTION_NONE}},
    {CMappingCriteria::eE164, {uCP_E164, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledE164, {uCP_E164, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingE164, {uCP_E164, eDIRECTION_CALLING}},
    {CMappingCriteria::eName, {uCP_NAME, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledName, {uCP_NAME, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingName, {uCP_NAME, eDIRECTION_CALLING}},
    {CMappingCriteria::eTon, {uCP_TON, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledTon, {uCP_TON, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingTon, {uCP_TON, eDIRECTION_CALLING}},
    {CMappingCriteria::eNpi, {uCP_NPI, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledNpi, {uCP_NPI, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingNpi, {uCP_NPI, eDIRECTION_CALLING}},
    {CMappingCriteria::eHost, {uCP_HOST, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledHost, {uCP_HOST, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingHost, {uCP_HOST, eDIRECTION_CALLING}},
    {CMappingCriteria::eCallingPi, {uCP_PI, eDIRECTION_CALLING}},
    {CMappingCriteria::eCallingSi, {uCP_SI, eDIRECTION_CALLING}},
    {CMappingCriteria::eCallingItc, {uCP_ITC, eDIRECTION_CALLING}},
    {CMappingCriteria::eUri, {uCP_URI, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledUri, {uCP_URI, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingUri, {uCP_URI, eDIRECTION_CALLING}},
    {CMappingCriteria::eDateTime, {uCP_TIME, eDIRECTION_CALLING}},
    {CMappingCriteria::ePhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledPhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingPhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_CALLING}},
    {CMappingCriteria::eSipUsername, {uCP_USER, eDIRECTION_BOTH}},
    {CMappingCriteria::eCalledSipUsername, {uCP_USER, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingSipUsername, {uCP_USER, eDIRECTION_CALLING}},
    {CMappingCriteria::eLastDivertingReason, {uCP_LAST_DIV_REASON, eDIRECTION_CALLING}},
    {CMappingCriteria::eLastDivertingE164, {uCP_LAST_DIV_E164, eDIRECTION_CALLING}},
    {CMappingCriteria::eLastDivertingPartyNumberType, {uCP_LAST_DIV_PNT, eDIRECTION_CALLING}},
    {CMappingCriteria::eLastDivertingPublicTypeOfNumber, {uCP_LAST_DIV_PUBLIC_TON, eDIRECTION_CALLING}},
    {CMappingCriteria::eLastDivertingPrivateTypeOfNumber, {uCP_LAST_DIV_PRIVATE_TON, eDIRECTION_CALLING}},
    {CMappingCriteria::eLastDivertingNumberPresentation, {uCP_LAST_DIV_PRESENTATION, eDIRECTION_CALLING}},
    {CMappingCriteria::eOriginalDivertingReason, {uCP_ORIG_DIV_REASON, eDIRECTION_CALLING}},
    {CMappingCriteria::eOriginalDivertingE164, {uCP_ORIG_DIV_E164, eDIRECTION_CALLING}},
    {CMappingCriteria::eOriginalDivertingPartyNumberType, {uCP_ORIG_DIV_PNT, eDIRECTION_CALLING}},
    {CMappingCriteria::eOriginalDivertingPublicTypeOfNumber, {uCP_ORIG_DIV_PUBLIC_TON, eDIRECTION_CALLING}},
    {CMappingCriteria::eOriginalDivertingPrivateTypeOfNumber, {uCP_ORIG_DIV_PRIVATE_TON, eDIRECTION_CALLING}},
    {CMappingCriteria::eOriginalDivertingNumberPresentation, {uCP_ORIG_DIV_PRESENTATION, eDIRECTION_CALLING}},
    {CMappingCriteria::eCalledBearerChannel, {uCP_B_CHANNEL, eDIRECTION_CALLED}},
    {CMappingCriteria::eCallingBearerChannel, {uCP_B_CHANNEL, eDIRECTION_CALLING}},
};

using CMappingTarget = CMixOwnerColumnar_CRout_MappingType_Transformation;
// What a mapping may write. It differs from the criteria in two rows: the date and time is
// missing, since it can be tested but not set, and eDebug is added. The numbers come from an
// enumeration of their own, so the two tables must not be exchanged even where their rows look
// alike. MakeRule looks up both, and AddExpressions later applies the tested type to the criteria
// of each expression.
inline constexpr SChoice<SSidedProperty> astMAPPING_TARGETS[] = {
    {CMappingTarget::eNone, {uCP_NONE, eDIRECTION_NONE}},
    {CMappingTarget::eE164, {uCP_E164, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledE164, {uCP_E164, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingE164, {uCP_E164, eDIRECTION_CALLING}},
    {CMappingTarget::eName, {uCP_NAME, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledName, {uCP_NAME, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingName, {uCP_NAME, eDIRECTION_CALLING}},
    {CMappingTarget::eTon, {uCP_TON, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledTon, {uCP_TON, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingTon, {uCP_TON, eDIRECTION_CALLING}},
    {CMappingTarget::eNpi, {uCP_NPI, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledNpi, {uCP_NPI, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingNpi, {uCP_NPI, eDIRECTION_CALLING}},
    {CMappingTarget::eHost, {uCP_HOST, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledHost, {uCP_HOST, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingHost, {uCP_HOST, eDIRECTION_CALLING}},
    {CMappingTarget::eCallingPi, {uCP_PI, eDIRECTION_CALLING}},
    {CMappingTarget::eCallingSi, {uCP_SI, eDIRECTION_CALLING}},
    {CMappingTarget::eCallingItc, {uCP_ITC, eDIRECTION_CALLING}},
    {CMappingTarget::eUri, {uCP_URI, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledUri, {uCP_URI, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingUri, {uCP_URI, eDIRECTION_CALLING}},
    {CMappingTarget::ePhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledPhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingPhoneContext, {uCP_PHONE_CONTEXT, eDIRECTION_CALLING}},
    {CMappingTarget::eSipUsername, {uCP_USER, eDIRECTION_BOTH}},
    {CMappingTarget::eCalledSipUsername, {uCP_USER, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingSipUsername, {uCP_USER, eDIRECTION_CALLING}},
    {CMappingTarget::eLastDivertingReason, {uCP_LAST_DIV_REASON, eDIRECTION_CALLING}},
    {CMappingTarget::eLastDivertingE164, {uCP_LAST_DIV_E164, eDIRECTION_CALLING}},
    {CMappingTarget::eLastDivertingPartyNumberType, {uCP_LAST_DIV_PNT, eDIRECTION_CALLING}},
    {CMappingTarget::eLastDivertingPublicTypeOfNumber, {uCP_LAST_DIV_PUBLIC_TON, eDIRECTION_CALLING}},
    {CMappingTarget::eLastDivertingPrivateTypeOfNumber, {uCP_LAST_DIV_PRIVATE_TON, eDIRECTION_CALLING}},
    {CMappingTarget::eLastDivertingNumberPresentation, {uCP_LAST_DIV_PRESENTATION, eDIRECTION_CALLING}},
    {CMappingTarget::eOriginalDivertingReason, {uCP_ORIG_DIV_REASON, eDIRECTION_CALLING}},
    {CMappingTarget::eOriginalDivertingE164, {uCP_ORIG_DIV_E164, eDIRECTION_CALLING}},
    {CMappingTarget::eOriginalDivertingPartyNumberType, {uCP_ORIG_DIV_PNT, eDIRECTION_CALLING}},
    {CMappingTarget::eOriginalDivertingPublicTypeOfNumber, {uCP_ORIG_DIV_PUBLIC_TON, eDIRECTION_CALLING}},
    {CMappingTarget::eOriginalDivertingPrivateTypeOfNumber, {uCP_ORIG_DIV_PRIVATE_TON, eDIRECTION_CALLING}},
    {CMappingTarget::eOriginalDivertingNumberPresentation, {uCP_ORIG_DIV_PRESENTATION, eDIRECTION_CALLING}},
    {CMappingTarget::eCalledBearerChannel, {uCP_B_CHANNEL, eDIRECTION_CALLED}},
    {CMappingTarget::eCallingBearerChannel, {uCP_B_CHANNEL, eDIRECTION_CALLING}},
    {CMappingTarget::eDebug, {uCP_DEBUG, eDIRECTION_CALLING}},
};

using CHuntAlgorithm = CMixOwnerColumnar_CRout_Hunt_SelectionAlgorithm;
// The choice also decides how a hunt is checked: eSIMULTANEOUS is tested for unsupported
// destinations and needs no causes, while the other two need causes and have their destinations
// looked up. An unknown number counts as sequential and thus gets the stricter check for causes.
inline constexpr SChoice<CCallHuntRule::EAlgorithm> astHUNT_ALGORITHMS[] = {
    {CHuntAlgorithm::eSequential, CCallHuntRule::eSEQUENTIAL},
    {CHuntAlgorithm::eCyclic, CCallHuntRule::eCYCLIC},
    {CHuntAlgorithm::eSimultaneous, CCallHuntRule::eSIMULTANEOUS},
};

using CPrivacy = CMixOwnerColumnar_CRout_SignalingProperties_Privacy;
// The meaning is an int because MakeRule stores it with SetPropertyInt. Disabled and none are
// separate settings with separate values, so they must not be merged; the fallback is disabled,
// not none.
inline constexpr SChoice<int> astPRIVACIES[] = {
    {CPrivacy::eDisable, CCallProperties::ePRIVACY_DISABLED},
    {CPrivacy::eNone, CCallProperties::ePRIVACY_NONE},
    {CPrivacy::eId, CCallProperties::ePRIVACY_ID},
    {CPrivacy::eRpid, CCallProperties::ePRIVACY_RPID},
};

using CHeaderPart = CMixOwnerColumnar_CRout_SipHeadersTranslation_SipHeader;
// The parts of a SIP message that a translation can write. The meaning is a bare property number,
// as the part itself says where the value goes and no side is needed. There is no row for no
// header, so an unknown number falls back to the host part of the From header.
inline constexpr SChoice<unsigned> astSIP_HEADERS[] = {
    {CHeaderPart::eFromHeaderHostPart, uCP_SIP_FROM_HOST},
    {CHeaderPart::eFromHeaderUserPart, uCP_SIP_FROM_USER},
    {CHeaderPart::eIdentityHeaderHostPart, uCP_SIP_ID_HOST},
    {CHeaderPart::eIdentityHeaderUserPart, uCP_SIP_ID_USER},
    {CHeaderPart::eIdentityHeaderPhoneNumber, uCP_SIP_ID_TEL},
    {CHeaderPart::eIdentityHeaderFriendlyName, uCP_SIP_ID_NAME},
    {CHeaderPart::eRequestLineHostPart, uCP_SIP_REQUEST_HOST},
    {CHeaderPart::eRequestLineUserPart, uCP_SIP_REQUEST_USER},
    {CHeaderPart::eToHeaderHostPart, uCP_SIP_TO_HOST},
    {CHeaderPart::eToHeaderUserPart, uCP_SIP_TO_USER},
};

using CHeaderSource = CMixOwnerColumnar_CRout_SipHeadersTranslation_BuiltFrom;
// Where the value of a header part comes from. The meaning carries no side, although some choices
// imply one: uCP_E164 stands for the called number, whereas the calling number has its own
// property, uCP_ORIG_CALLING_E164. If both used uCP_E164, ToValue would show the calling number as
// the called one. With uCP_FIX the value is the text from the row.
inline constexpr SChoice<unsigned> astSIP_HEADER_SOURCES[] = {
    {CHeaderSource::eCalledE164, uCP_E164},
    {CHeaderSource::eDestinationHost, uCP_HOST},
    {CHeaderSource::eDomain, uCP_DOMAIN},
    {CHeaderSource::eFixValue, uCP_FIX},
    {CHeaderSource::eHostName, uCP_HOSTNAME},
    {CHeaderSource::eLocalIp, uCP_LOCAL_IP},
    {CHeaderSource::eCallingBearerChannel, uCP_B_CHANNEL},
    {CHeaderSource::eSipEndpointUsername, uCP_SIP_ENDPOINT_USERNAME},
    {CHeaderSource::eCallingName, uCP_NAME},
    {CHeaderSource::eCallingE164, uCP_ORIG_CALLING_E164},
};

using CProperty = CMixOwnerColumnar_CRout_CallPropertiesTranslation_CallProperty;
// The call properties that a translation can write, here with the side, because the same property
// exists for both parties. Neither an empty choice nor eDIRECTION_BOTH is offered, so an unknown
// number falls back to the called E164. The bearer channel can be set for the called side only.
inline constexpr SChoice<SSidedProperty> astCALL_PROPERTIES[] = {
    {CProperty::eCalledE164, {uCP_E164, eDIRECTION_CALLED}},
    {CProperty::eCallingE164, {uCP_E164, eDIRECTION_CALLING}},
    {CProperty::eCalledName, {uCP_NAME, eDIRECTION_CALLED}},
    {CProperty::eCallingName, {uCP_NAME, eDIRECTION_CALLING}},
    {CProperty::eCalledUri, {uCP_URI, eDIRECTION_CALLED}},
    {CProperty::eCallingUri, {uCP_URI, eDIRECTION_CALLING}},
    {CProperty::eCalledBearerChannel, {uCP_B_CHANNEL, eDIRECTION_CALLED}},
};

using CPropertySource = CMixOwnerColumnar_CRout_CallPropertiesTranslation_BuiltFrom;
// The opposite direction to the header tables: here parts of the SIP message are what is read.
// Numbers such as uCP_SIP_FROM_USER also appear in astSIP_HEADERS, but there as the target. Whole
// URIs and the friendly names of From and To can be read though they cannot be written, and no
// host part is offered. The fallback is the domain.
inline constexpr SChoice<unsigned> astPROPERTY_SOURCES[] = {
    {CPropertySource::eDomain, uCP_DOMAIN},
    {CPropertySource::eFixValue, uCP_FIX},
    {CPropertySource::eFromHeaderUri, uCP_SIP_FROM},
    {CPropertySource::eFromHeaderFriendlyName, uCP_SIP_FROM_NAME},
    {CPropertySource::eFromHeaderUserPart, uCP_SIP_FROM_USER},
    {CPropertySource::eIdentityHeaderUri, uCP_SIP_ID},
    {CPropertySource::eIdentityHeaderUserPart, uCP_SIP_ID_USER},
    {CPropertySource::eIdentityHeaderPhoneNumber, uCP_SIP_ID_TEL},
    {CPropertySource::eIdentityHeaderFriendlyName, uCP_SIP_ID_NAME},
    {CPropertySource::eLocalIp, uCP_LOCAL_IP},
    {CPropertySource::eRequestLineUri, uCP_SIP_REQUEST},
    {CPropertySource::eRequestLineUserPart, uCP_SIP_REQUEST_USER},
    {CPropertySource::eToHeaderUri, uCP_SIP_TO},
    {CPropertySource::eToHeaderFriendlyName, uCP_SIP_TO_NAME},
    {CPropertySource::eToHeaderUserPart, uCP_SIP_TO_USER},
};

} // namespace JxTech::RoutingChoices
