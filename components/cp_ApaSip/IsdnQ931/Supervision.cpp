#include "IsdnQ931/Transitions.h"

namespace JxTech::Q931
{

namespace
{

template <EIsdnL3TimerId eTIMER>
void ReportExpiry(CIsdnStep& rStep)
{
    rStep.m_rSignaling.TimeoutIndication(rStep.m_rCall, eTIMER);
}

bool IsFirstSetup(const CIsdnStep& rStep)
{
    return !rStep.m_rCall.m_bSetupRepeated;
}

void RepeatSetup(CIsdnStep& rStep)
{
    rStep.m_rCall.m_bSetupRepeated = true;
    rStep.Send(eISDN_MSG_SETUP, rStep.m_rCall.m_setupIes);
}

void GiveUpSetupAsUser(CIsdnStep& rStep)
{
    rStep.Send(eISDN_MSG_RELEASE_COMPLETE, rStep.ExpiryCause(T303));
    rStep.End(eISDN_RELEASE_INDICATION, rStep.Cause(eISDN_CAUSE_NO_USER_RESPONDING));
}

void GiveUpSetupAsNetwork(CIsdnStep& rStep)
{
    rStep.SendDisconnect(rStep.ExpiryCause(T303));
    rStep.Up(eISDN_DISCONNECT_INDICATION, rStep.Cause(eISDN_CAUSE_NO_USER_RESPONDING));
}

void GiveUpOverlap(CIsdnStep& rStep)
{
    rStep.SendDisconnect(rStep.ExpiryCause(T304));
    rStep.m_rSignaling.TimeoutIndication(rStep.m_rCall, T304, rStep.ExpiryCause(T304));
}

void GiveUpProceeding(CIsdnStep& rStep)
{
    rStep.Up(eISDN_RELEASE_INDICATION, rStep.ExpiryCause(T310));
    rStep.SendDisconnect(rStep.ExpiryCause(T310));
}

void GiveUpConnect(CIsdnStep& rStep)
{
    ReportExpiry<T313>(rStep);
    rStep.SendDisconnect(rStep.Cause(eISDN_CAUSE_NORMAL_CLEARING));
}

// The RELEASE says why the call was cleared, and that its DISCONNECT got no answer.
template <EIsdnL3TimerId eTIMER>
void GiveUpDisconnect(CIsdnStep& rStep)
{
    const CIsdnIes expiry = eTIMER == T305 ? rStep.ExpiryCause(T305) : rStep.Cause(eISDN_CAUSE_TIMER_EXPIRY);
    CIsdnIes causes = rStep.m_rCall.m_discCauseIes;
    causes.Add(*expiry.GetIe<CIsdnIeCause>());
    rStep.SendRelease(causes);
    ReportExpiry<eTIMER>(rStep);
}

void RepeatRelease(CIsdnStep& rStep)
{
    if (std::exchange(rStep.m_rCall.m_bReleaseRepeated, true))
    {
        return rStep.End(eISDN_RELEASE_CONFIRM, {}, 1);
    }
    rStep.SendRelease(rStep.m_rCall.m_releaseCauseIes);
}

void RepeatEnquiry(CIsdnStep& rStep)
{
    if (rStep.m_rCall.m_nStatusEnquiries == nMAX_STATUS_ENQUIRIES)
    {
        rStep.SendRelease(rStep.Cause(eISDN_CAUSE_TEMPORARY_FAILURE));
        return rStep.Up(eISDN_RELEASE_INDICATION, rStep.Cause(eISDN_CAUSE_TEMPORARY_FAILURE));
    }
    ++rStep.m_rCall.m_nStatusEnquiries;
    rStep.Send(eISDN_MSG_STATUS_ENQUIRY);
    rStep.Start(T322);
}

void LoseCall(CIsdnStep& rStep)
{
    rStep.End(eISDN_RELEASE_INDICATION, rStep.Cause(eISDN_CAUSE_NETWORK_OUT_OF_ORDER));
}

// The peer releases an idle link, or lets the line rest, and has not seen the SETUP that crossed that.
bool HasMissedSetup(const CIsdnStep& rStep)
{
    return rStep.m_rCall.m_rIf.m_bLinkUp && !rStep.m_rCall.m_bLinkRequestRepeated;
}

void SendSetupOverNewLink(CIsdnStep& rStep)
{
    rStep.m_rCall.m_bLinkRequestRepeated = true;
    rStep.Send(eISDN_MSG_SETUP, rStep.m_rCall.m_setupIes);
}

bool AwaitsLink(const CIsdnStep& rStep)
{
    return rStep.IsRunning(T309);
}

// An active call outlasts one failure of its link. A request for the link that has found the line still down is part of
// that failure, and is repeated once. On a bus it is for the terminal to bring the link back.
void HoldOnWithoutLink(CIsdnStep& rStep)
{
    CIsdnCall& rCall = rStep.m_rCall;
    if (!AwaitsLink(rStep))
    {
        rCall.m_bLinkRequestRepeated = false;
        rStep.Start(T309);
    }
    else if (!rCall.m_rIf.m_bLineDown || std::exchange(rCall.m_bLinkRequestRepeated, true))
    {
        LoseCall(rStep);
    }
    if (!rStep.GetInfo().IsNetworkOfBus())
    {
        rStep.m_rSignaling.RequestLink(rStep.m_rCall);
    }
}

void TellState(CIsdnStep& rStep)
{
    rStep.SendStatus(rStep.Cause(eISDN_CAUSE_NORMAL_UNSPECIFIED));
}

void GiveUpLostDigits(CIsdnStep& rStep)
{
    rStep.SendDisconnect(rStep.Cause(eISDN_CAUSE_TEMPORARY_FAILURE));
}

constexpr CTransition aSUPERVISION[] = {
    On(T301).In(U4, N7).Do(ReportExpiry<T301>),
    On(T302).In(U25, N2).Do(ReportExpiry<T302>),
    On(T303).In(U1, N6).If(IsFirstSetup).Start(T303).Do(RepeatSetup),
    On(T303).In(U1).Do(GiveUpSetupAsUser),
    On(T303).In(N6).Do(GiveUpSetupAsNetwork),
    On(T304).In(U2).Do(GiveUpOverlap),
    On(T304).In(N25).Do(ReportExpiry<T304>),
    On(T305).In(U11, N12).Do(GiveUpDisconnect<T305>),
    On(T306).In(N12).Do(GiveUpDisconnect<T306>),
    On(T308).In(U19, N19).Do(RepeatRelease),
    On(T309).In(U10, N10).Do(LoseCall),
    On(T310).In(U3, N9).Do(GiveUpProceeding),
    On(T313).In(U8).Do(GiveUpConnect),
    On(T322).Do(RepeatEnquiry),

    // The call's link has failed.
    On(eDL_RELEASE_INDICATION).In(U0, N0),
    On(eDL_RELEASE_INDICATION).In(U10, N10).Do(HoldOnWithoutLink),
    On(eDL_RELEASE_INDICATION).In(U1, N6).If(HasMissedSetup).Stop(T303).Start(T303).Do(SendSetupOverNewLink),
    On(eDL_RELEASE_INDICATION).Do(LoseCall),

    // It is back: at this side's request, or at the peer's.
    On(eDL_ESTABLISH_CONFIRM).If(IsQsig).Stop(T309).Do(TellState),
    On(eDL_ESTABLISH_CONFIRM).In(U10, N10).Stop(T309).Do(TellState),
    On(eDL_ESTABLISH_INDICATION).In(U10, N10).If(AwaitsLink).Stop(T309).Do(TellState),
    On(eDL_ESTABLISH_INDICATION)
        .In(U2, U25, N2)
        .If(Not<IsQsig>)
        .Stop(T302, T304)
        .Up(eISDN_DISCONNECT_INDICATION)
        .Do(GiveUpLostDigits),
    On(eDL_ESTABLISH_INDICATION).In(N25).Up(eISDN_RELEASE_INDICATION).Do(GiveUpLostDigits),
};

} // namespace

const TTransitions g_supervision = aSUPERVISION;

} // namespace JxTech::Q931
