/*
 * Runs whole calls through a router and compares the destination and the properties that come out.
 * A test collects rules with AddRoute and AddMapping or directly in the pending set, hands them
 * over with Apply, and then sends calls with Route or Destination. The fixture also receives the
 * router's events, so a refusal can be checked together with its cause. The caller's properties
 * survive from one routed call to the next, which some tests use and others must keep in mind.
 */
#include "CallRouter/CCallRouter.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using enum CCallInterfaceId::EType;
using CNames = std::vector<CString>;

const CCallInterfaceId ms_gateway("gw", nINT_TYPE_SIP);
const CCallInterfaceId ms_phone("Port1", nINT_TYPE_FXS);
constexpr SSidedProperty ms_stCALLED_NUMBER{uCP_E164, eDIRECTION_CALLED};

class CCallRouterTest : public testing::Test, private ICallRouterEvent
{
protected:
    // Puts a foreign source before the wanted one, so each route also shows that a source is found
    // when it isn't the first of the list.
    void AddRoute(const CCallInterfaceId& rFrom, const char* pszNumber, const CCallInterfaceId& rTo,
                  const CNames& rMappings = {})
    {
        CCallRouteRule rule;
        rule.m_vecSources = {{"other", nINT_TYPE_ISDN}, rFrom};
        rule.m_stTested = ms_stCALLED_NUMBER;
        rule.m_criteria.SetExpression(uCP_E164, pszNumber);
        rule.m_destination = rTo;
        rule.m_vecMappings = rMappings;
        // Named by each route though just one test defines it: elsewhere the name leads nowhere
        // and the call must still be routed.
        rule.m_strSignalingProperties = "props";
        m_stRules.m_routes.AppendRule(std::move(rule));
    }
    // Makes a rule with a single expression. Calling it twice with one name appends two rules of
    // that name, tried in order.
    void AddMapping(const char* pszName, const char* pszFrom, const char* pszTo, const CNames& rSubMappings = {},
                    SSidedProperty stTested = ms_stCALLED_NUMBER, SSidedProperty stWritten = ms_stCALLED_NUMBER)
    {
        CCallMappingRule rule{pszName, stTested, stWritten, {}};
        rule.m_vecExpressions.push_back({{}, {pszTo}, rSubMappings});
        rule.m_vecExpressions.back().m_criteria.SetExpression(stTested.m_uType, pszFrom);
        m_stRules.m_mappings.AppendRule(std::move(rule));
    }
    // Leaves an empty set behind, so rules added later don't include those already handed over.
    void Apply() { m_router.ReplaceRules(std::exchange(m_stRules, {})); }

    // All passes of one call: "fxs-Port1 e164=1", or "refused".
    std::string Route(const CCallInterfaceId& rFrom, const CString& rstrCalled, unsigned uType = uCP_E164)
    {
        CCall call;
        call.GetSrcCallPeer()->SetInterfaceId(rFrom);
        call.GetSrcCallPeer()->SetProperties(m_caller);
        call.GetDstCallPeer()->GetProperties().SetPropertyStr(uType, rstrCalled);
        // One HandleCall need not finish the routing, so it is repeated until the call has no
        // further destination.
        do
        {
            if (!m_router.HandleCall(&call))
            {
                // The event names the call by its two ids, source first, joined by a hyphen.
                EXPECT_EQ(m_strEventCall,
                          std::to_string(call.GetSrcCallId()) + '-' + std::to_string(call.GetDstCallId()));
                return "refused";
            }
        }
        while (call.UseNextDst());
        // Not reached after a refusal, so m_caller then stays as it was before the call.
        m_caller = call.GetSrcCallPeer()->GetProperties();
        const CCallPeer& rDst = *call.GetDstCallPeer();
        return (rDst.GetInterfaceId().ToString() + ' ' + rDst.GetProperties().ToString()).CStr();
    }
    std::string Destination(const CCallInterfaceId& rFrom, const CString& rstrCalled, unsigned uType = uCP_E164)
    {
        const std::string strRouted = Route(rFrom, rstrCalled, uType);
        // "sip-gw e164=49" becomes "sip-gw". "refused" has no blank, so find gives npos and the
        // whole word is returned.
        return strRouted.substr(0, strRouted.find(' '));
    }

    void OnRouterEvent(EEvent eEvent, const CString& rstrCall) override
    {
        m_vecEvents.push_back(eEvent);
        m_strEventCall = rstrCall.CStr();
    }

    // Pending rules, unknown to the router until Apply.
    SRoutingRules m_stRules;
    CCallRouter m_router{this};
    // Goes into each call made by Route and is read back from it, with whatever the mappings
    // wrote.
    CCallProperties m_caller;
    std::vector<int> m_vecEvents;
    std::string m_strEventCall;
};

TEST_F(CCallRouterTest, TakesTheFirstRouteThatFitsAndFollowsNamedRoutes)
{
    AddRoute(ms_phone, "0", {"out", nINT_TYPE_ROUTE}, {"strip"});
    AddRoute({"out", nINT_TYPE_ROUTE}, "00", {"abroad", nINT_TYPE_SIP});
    AddRoute({"out", nINT_TYPE_ROUTE}, "", {"home", nINT_TYPE_SIP});
    AddRoute(ms_phone, "", ms_gateway);
    AddRoute(ms_gateway, "", {"loop", nINT_TYPE_ROUTE});
    AddRoute({"loop", nINT_TYPE_ROUTE}, "", {"loop", nINT_TYPE_ROUTE});
    AddMapping("strip", "0(.*)", "\\1");
    Apply();

    EXPECT_EQ(Route(ms_phone, "00049"), "sip-abroad e164=0049");
    EXPECT_EQ(Route(ms_phone, "0049"), "sip-home e164=049");
    EXPECT_EQ(Route(ms_phone, "49"), "sip-gw e164=49");
    // Names differ by case, so no route fits "port1". Such a call is not refused; it just ends
    // without a destination.
    EXPECT_EQ(Route({"port1", nINT_TYPE_FXS}, "49"), "- e164=49");
    // "loop" leads to itself. The router gives up, refuses the call and reports it once.
    EXPECT_EQ(Route(ms_gateway, "49"), "refused");
    EXPECT_EQ(m_vecEvents, std::vector{10});
}

TEST_F(CCallRouterTest, NestsMappingsFourDeep)
{
    AddRoute(ms_phone, "1", ms_gateway, {"b", "unknown", "z"});
    AddRoute(ms_phone, "2", ms_gateway, {"a"});
    AddMapping("a", ".*", "\\0a", {"b"});
    AddMapping("b", "no match", "lost");
    AddMapping("b", ".*", "\\0b", {"c"});
    AddMapping("c", "<default>", "\\0c\\1", {"d"});
    AddMapping("d", "(.)(.*)", "\\1\\2\\9d", {"e"});
    AddMapping("e", ".*", "\\0\\e");
    AddMapping("z", ".*", "\\0z\\");
    Apply();

    // The number grows 1, 1b, 1bc, 1bcd, 1bcd\e, 1bcd\ez\. The first "b" doesn't fit, so the
    // second is taken, and "unknown" is passed over. An empty or absent group adds nothing, and a
    // backslash without a digit after it stays as it is.
    EXPECT_EQ(Route(ms_phone, "1"), "sip-gw e164=1bcd\\ez\\");
    // Starting from "a" the chain is a, b, c, d, e, one deeper than the four that are allowed.
    EXPECT_EQ(Route(ms_phone, "2"), "refused");
    EXPECT_EQ(m_vecEvents, std::vector{20});
}

TEST_F(CCallRouterTest, MapsEachSideByItselfAndWritesNamedValues)
{
    AddRoute(ms_phone, "", ms_gateway, {"plus", "ton"});
    // Tested and written on both sides, each with its own groups: 0033 gives +33 for the caller
    // and 0049 gives +49 for the called party.
    AddMapping("plus", "00(.*)", "+\\1", {}, {uCP_E164, eDIRECTION_BOTH}, {uCP_E164, eDIRECTION_BOTH});
    // Tests the called number alone but writes the type to both sides. It relies on "plus" having
    // run before it, since it looks for the "+".
    AddMapping("ton", "\\+", "international", {}, ms_stCALLED_NUMBER, {uCP_TON, eDIRECTION_BOTH});
    Apply();

    m_caller.SetPropertyStr(uCP_E164, "0033");
    EXPECT_EQ(Route(ms_phone, "0049"), "sip-gw ton=international|e164=+49");
    EXPECT_EQ(m_caller.ToString().View(), "ton=international|e164=+33");
}

TEST_F(CCallRouterTest, GivesEachMemberOfAHuntTheCallerAsHeWas)
{
    constexpr SSidedProperty stCALLER{uCP_E164, eDIRECTION_CALLING};
    const CCallInterfaceId second("Port2", nINT_TYPE_FXS);
    AddMapping("zero", ".*", "0\\0", {}, stCALLER, stCALLER);
    AddMapping("abroad", ".*", "49\\0", {"ton"}, stCALLER, stCALLER);
    AddMapping("ton", ".*", "international", {}, stCALLER, {uCP_TON, eDIRECTION_CALLING});
    AddRoute(ms_gateway, "", {"all", nINT_TYPE_HUNT}, {"zero"});
    AddRoute({"first", nINT_TYPE_ROUTE}, "", {"next", nINT_TYPE_ROUTE}, {"abroad"});
    AddRoute({"next", nINT_TYPE_ROUTE}, "", ms_phone, {"zero"});
    AddRoute({"last", nINT_TYPE_ROUTE}, "", ms_phone, {"zero"});
    CCallHuntRule hunt;
    hunt.m_strName = "all";
    hunt.m_vecDestinations = {{"first", nINT_TYPE_ROUTE}, second, {"last", nINT_TYPE_ROUTE}};
    m_stRules.m_hunts.AppendRule(std::move(hunt));
    Apply();

    CCall call;
    call.GetSrcCallPeer()->SetInterfaceId(ms_gateway);
    CCallProperties& rCaller = call.GetSrcCallPeer()->GetProperties();
    rCaller.SetPropertyStr(uCP_E164, "555");
    call.GetDstCallPeer()->GetProperties().SetPropertyStr(uCP_E164, "1001");
    std::string strOffered;
    do
    {
        ASSERT_TRUE(m_router.HandleCall(&call));
        if (call.GetDstCallPeer()->GetInterfaceId().GetType() == nINT_TYPE_FXS)
        {
            // The hunt's own "zero" makes 555 into 0555, the state each member starts from. The
            // first adds 49 and another 0 and sets the type; the second gets 0555 untouched; the
            // last gets 00555 without the type left by the first.
            strOffered += (rCaller.ToString() + "  ").CStr();
            rCaller.SetPropertyInt(uCP_CHANNEL_ID, rCaller.GetInt(uCP_CHANNEL_ID) + 1); // As an interface does.
            // Members put off come round again after the last one, and their mappings start afresh
            // from 0555 instead of piling up. The channel id, written from outside, is kept.
            call.PutOffDst(call.GetDstCallId());
        }
    }
    while (call.UseNextDst());
    EXPECT_EQ(strOffered, "ton=international|e164=0490555  CID=1|e164=0555  CID=2|e164=00555  "
                          "ton=international|CID=3|e164=0490555  CID=4|e164=0555  ");
}

TEST_F(CCallRouterTest, WritesSignalingPropertiesAndThenTranslates)
{
    AddRoute(ms_phone, "", ms_gateway);
    AddRoute(ms_gateway, "", ms_phone);
    CCallSignalingPropertiesRule rule;
    rule.m_strName = "props";
    rule.SetPropertyInt(uCP_SIP_PRIVACY, eDIRECTION_CALLED, CCallProperties::ePRIVACY_NONE);
    // Written after the line above, so for the called side it replaces ePRIVACY_NONE.
    rule.SetPropertyInt(uCP_SIP_PRIVACY, eDIRECTION_BOTH, CCallProperties::ePRIVACY_ID);
    rule.SetPropertyStr(uCP_HOST, eDIRECTION_CALLED, "far");
    rule.m_vecSipHeadersTranslations = {"from", "to", "id", "unknown"};
    rule.m_vecCallPropertiesTranslations = {"number"};
    m_stRules.m_signalingProperties.AppendRule(rule);
    m_stRules.m_sipHeadersTranslations.AppendRule({{"from", uCP_ORIG_CALLING_E164, ""}, uCP_SIP_FROM_USER});
    // The first rule of a name wins, so this text must not show up in the result.
    m_stRules.m_sipHeadersTranslations.AppendRule({{"from", uCP_FIX, "second of its name"}, uCP_SIP_FROM_USER});
    m_stRules.m_sipHeadersTranslations.AppendRule({{"to", uCP_HOST, ""}, uCP_SIP_TO_HOST});
    m_stRules.m_sipHeadersTranslations.AppendRule({{"id", uCP_DOMAIN, ""}, uCP_SIP_ID_HOST});
    m_stRules.m_callPropertiesTranslations.AppendRule(
        {{"number", uCP_SIP_TO_USER, ""}, {uCP_E164, eDIRECTION_CALLING}});
    Apply();

    m_caller.SetPropertyStr(uCP_E164, "555");
    m_caller.SetPropertyStr(uCP_NAME, "Ann");
    m_caller.SetPropertyStr(uCP_SIP_TO_USER, "777");
    // The host "far" reaches siptohst because the properties are written before the translations.
    // sipfromusr still holds 555 although the caller's number ends as 777, so the headers are
    // translated before the call properties.
    EXPECT_EQ(Route(ms_phone, "1"),
              "sip-gw sippriv=id|e164=1|host=far|sipfromusr=555|sipidhst=\ndomain\n|siptohst=far");
    EXPECT_EQ(m_caller.ToString().View(), "sippriv=id|e164=777|name=Ann|siptousr=777");
    // The caller still carries sippriv=id from the first call. Coming from SIP, that now restricts
    // the presentation and empties the name.
    Route(ms_gateway, "1");
    EXPECT_EQ(m_caller.ToString().View(), "pi=restricted|sippriv=id|e164=777|name=|siptousr=777");
}

TEST_F(CCallRouterTest, RedirectsOnlyCallsFromSip)
{
    m_stRules.m_sipRedirects.AppendRule({"r1", "far"});
    Apply();
    CCall call;
    // The destination is set by hand, so no route is needed to reach the redirect.
    call.GetDstCallPeer()->SetInterfaceId({"r1", nINT_TYPE_SIPREDIRECT});
    call.GetSrcCallPeer()->SetInterfaceId(ms_phone);
    EXPECT_FALSE(m_router.HandleCall(&call));
    call.GetSrcCallPeer()->SetInterfaceId(ms_gateway);
    EXPECT_TRUE(m_router.HandleCall(&call));
}

TEST_F(CCallRouterTest, AnAutomaticRouteTakesItsUserAndNoOther)
{
    ICallRouter::SAutoRouteData stData;
    stData.m_nCriteriaType = ICallRouter::eCRITERIA_SIP_USERNAME;
    stData.m_vecGatewayIds = {ms_gateway};
    // The names are full of characters with a meaning in expressions. Each must be taken literally
    // and as a whole, so an "x" before or after it spoils the match.
    for (const CString strUser : {"o'brien", "<a>`b", "+1 (555) #2", ".*[|]{1}^$\\?", "w_b\xC3\xA9"})
    {
        stData.m_strSipUsername = strUser;
        m_router.AddAutoRoute(ms_phone, stData);
        EXPECT_EQ(Destination(ms_gateway, strUser, uCP_USER), "fxs-Port1") << strUser.CStr();
        EXPECT_EQ(Destination(ms_gateway, strUser + 'x', uCP_USER), "-");
        EXPECT_EQ(Destination(ms_gateway, 'x' + strUser, uCP_USER), "-");
    }
    // Five additions for one phone leave two rules, so each addition replaces the former.
    EXPECT_EQ(CCallRouterLock(m_router)->GetRules().m_routes.GetRuleCount(), 2u);
}

TEST_F(CCallRouterTest, AutomaticRoutesOutliveNewRulesAndStandBehindThem)
{
    const CCallInterfaceId trunk("Port3", nINT_TYPE_FXO);
    ICallRouter::SAutoRouteData stData;
    stData.m_strE164 = "1001";
    stData.m_vecGatewayIds = {ms_gateway};
    stData.m_destinationId = trunk;
    m_router.AddAutoRoute(ms_phone, stData);
    AddRoute(ms_phone, "9", ms_gateway);
    Apply();
    // The automatic route would take any number from the phone, yet the rule for "9" is asked
    // first although it was added later.
    EXPECT_EQ(Destination(ms_phone, "9"), "sip-gw");
    EXPECT_EQ(Destination(ms_phone, "8"), "fxo-Port3");

    // An automatic route can be removed by its destination as well as by the interface it was
    // added for.
    m_router.RemoveAutoRoute(trunk);
    EXPECT_EQ(Destination(ms_phone, "8"), "-");
    m_router.AddAutoRoute(ms_phone, stData);
    EXPECT_EQ(Destination(ms_phone, "8"), "fxo-Port3");

    m_router.RemoveAutoRoute(ms_phone);
    EXPECT_EQ(Destination(ms_gateway, "1001"), "-");
    EXPECT_EQ(Destination(ms_phone, "9"), "sip-gw");
}

TEST_F(CCallRouterTest, RoutesAUserOfSixtyThousandCharacters)
{
    AddRoute(ms_gateway, "911|.*112", {"police", nINT_TYPE_SIP});
    AddRoute(ms_gateway, "", ms_phone, {"twice"});
    AddMapping("twice", "(.*)", "\\1\\1");
    Apply();
    EXPECT_EQ(Destination(ms_gateway, CString(std::string(60000, '1'))), "fxs-Port1");
    // The number holds "\1" itself. Text that was put in for a group is not expanded again, so it
    // simply appears twice.
    EXPECT_EQ(Route(ms_gateway, "(*[\\1"), "fxs-Port1 e164=(*[\\1(*[\\1");
}

} // namespace

} // namespace JxTech
