/*
 * Turns command lines into actions on calls, registrations, subscriptions and single requests, and
 * gives received packets an owner. A packet goes to the known dialogs first; a request that none
 * of them claims makes a new call or a new use, which then receives it. Commands for calls are
 * looked up in a table that also says how their argument is to be read, while the others are
 * handled directly in Do. The object owns whatever it makes, and removal is posted to the core
 * thread because it is asked for from within the events of the object that goes.
 */
#include "CUa.h"

#include "SipCore/SipCoreResults.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

namespace
{

// 0: it is none.
unsigned ParseNumber(const std::string& text)
{
    unsigned uNumber = 0;
    const auto [pcEnd, error] = std::from_chars(text.data(), text.data() + text.size(), uNumber);
    // The whole text has to be a number: "12a", "-1", an empty word and a value too large for
    // unsigned all give 0.
    return error == std::errc() && pcEnd == text.data() + text.size() ? uNumber : 0;
}

// Decides in Do whether a single number names a call or is the argument itself.
enum class EArgument
{
    eNONE,
    eURI,
    eCODE,
    eCALL
};

// What is done with a call.
struct SCallCommand
{
    std::string_view m_verb;
    EArgument m_eArgument;
    JxResult (*m_pfnDo)(CUa& rUa, CUaCall& rCall, const std::string& argument);
};

// Gives a member function without parameters the signature that the table needs; the unused
// parameters are dropped.
template <JxResult (CUaCall::*pfn)()>
JxResult Do(CUa&, CUaCall& rCall, const std::string&)
{
    return (rCall.*pfn)();
}

JxResult Refuse(CUa&, CUaCall& rCall, const std::string& argument)
{
    const unsigned uCode = ParseNumber(argument);
    // Only final codes that refuse are let through: "404" is sent as 404, while "200", "abc" or
    // nothing becomes 486. The range also keeps the cast from losing digits.
    return rCall.Refuse(uCode >= 300 && uCode < 700 ? static_cast<uint16_t>(uCode) : 486);
}

JxResult Refer(CUa&, CUaCall& rCall, const std::string& argument)
{
    const std::unique_ptr<IUri> pUri = ParseUri(argument);
    return pUri == nullptr ? resFE_INVALID_ARGUMENT : rCall.Refer(*pUri);
}

JxResult ReferReplace(CUa& rUa, CUaCall& rCall, const std::string& argument)
{
    const CUaCall* const pOther = rUa.FindCall(ParseNumber(argument));
    return pOther == nullptr || pOther == &rCall ? resFE_INVALID_ARGUMENT : rCall.ReferReplace(*pOther);
}

constexpr SCallCommand astCALL_COMMANDS[] = {
    {"ring", EArgument::eNONE, &Do<&CUaCall::Ring>},     {"progress", EArgument::eNONE, &Do<&CUaCall::Progress>},
    {"answer", EArgument::eNONE, &Do<&CUaCall::Answer>}, {"refuse", EArgument::eCODE, &Refuse},
    {"hold", EArgument::eNONE, &Do<&CUaCall::Hold>},     {"resume", EArgument::eNONE, &Do<&CUaCall::Resume>},
    {"update", EArgument::eNONE, &Do<&CUaCall::Update>}, {"refer", EArgument::eURI, &Refer},
    {"refer-replace", EArgument::eCALL, &ReferReplace},  {"bye", EArgument::eNONE, &Do<&CUaCall::Bye>},
};

} // namespace

// Received packets

void CUa::EvPacketReceived(const CSipPacket& rPacket)
{
    // The dialogs have seen the packet by now. What remains is a request that belongs to none;
    // stray responses end here, and so does an ACK, which must not be answered.
    if (m_dialogs.OnPacketReceived(rPacket) != resSW_SIPCORE_NO_MATCHING_DIALOG || !rPacket.IsRequest() ||
        rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_ACK)
    {
        return;
    }
    const CSipHeader* const pTo = rPacket.GetHeaderList().Get(eHDR_TO);
    // A To header without a tag means that the request is not meant for an existing dialog. An
    // INVITE with a tag is therefore not a new call and goes the way of the other requests below.
    const bool bNew = pTo != nullptr && pTo->GetParam("tag") == nullptr;
    if (bNew && rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_INVITE)
    {
        CUaCall& rCall = MakeCall();
        if (JxFailed(rCall.GetContext().ReceivePacket(rPacket)))
        {
            ForgetCall(rCall.GetNumber());
        }
        return;
    }
    m_vecpUses.push_back(std::make_unique<CUaRequest>(*this));
    CUaContext& rUse = *m_vecpUses.back();
    if (JxFailed(rUse.GetContext().ReceivePacket(rPacket)))
    {
        ForgetUse(rUse);
    }
}

void CUa::EvCommandResult(JxResult res, void*)
{
    m_onListening(JxSucceeded(res));
}

// Calls and others

CUaCall& CUa::MakeCall()
{
    // Numbers start at 1 and are not used again, so 0 can stand for "no call" elsewhere.
    const unsigned uNumber = ++m_uLastCall;
    return *(m_mapCalls[uNumber] = std::make_unique<CUaCall>(*this, uNumber));
}

CUaCall* CUa::FindCall(unsigned uNumber)
{
    const auto it = m_mapCalls.find(uNumber);
    return it == m_mapCalls.end() ? nullptr : it->second.get();
}

CUaCall* CUa::FindNewestCall(unsigned uOther)
{
    // The map is sorted by number, so the last entry is the newest call. With uOther 0 no entry is
    // left out.
    const auto it = std::ranges::find_if(m_mapCalls.rbegin(), m_mapCalls.rend(),
                                         [uOther](const auto& rEntry) { return rEntry.first != uOther; });
    return it == m_mapCalls.rend() ? nullptr : it->second.get();
}

void CUa::ForgetCall(unsigned uNumber)
{
    // The caller may be a method of this very call; erasing it at once would destroy the object
    // under it. If the call is gone by then, erasing does nothing.
    PostToCore([this, uNumber] { m_mapCalls.erase(uNumber); });
}

void CUa::ForgetUse(const CUaContext& rUse)
{
    // The pointer is merely compared with those in the list, not followed.
    PostToCore([this, pUse = &rUse] {
        std::erase_if(m_vecpUses, [pUse](const auto& rpOther) { return rpOther.get() == pUse; });
    });
}

void CUa::End()
{
    m_mapCalls.clear();
    m_vecpUses.clear();
    m_pRegistration.reset();
}

// Commands

JxResult CUa::Register(const std::string& address, uint32_t uExpirationSec)
{
    const std::unique_ptr<IUri> pAddress = ParseUri(address);
    if (pAddress == nullptr || CNameAddr(*pAddress).GetSipUri() == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    g_stUaSettings.m_address = address;
    m_pRegistration = std::make_unique<CUaRegistration>(*pAddress, uExpirationSec);
    return m_pRegistration->Register();
}

void CUa::Do(const std::string& command)
{
    std::string_view words = Trim(command, " \t\r");
    const std::string verb(TakeWord(words));
    const std::string argument(TakeWord(words));
    const std::string second(TakeWord(words));
    if (verb.empty())
    {
        return;
    }
    JxResult res = resFE_INVALID_ARGUMENT;
    if (verb == "register")
    {
        res = Register(argument, second.empty() ? 3600 : ParseNumber(second));
    }
    else if (verb == "unregister")
    {
        res = m_pRegistration == nullptr ? resFE_INVALID_STATE : m_pRegistration->Unregister();
    }
    else if (verb == "call")
    {
        const std::unique_ptr<IUri> pUri = ParseUri(argument);
        // A URI that cannot be parsed leaves the initial resFE_INVALID_ARGUMENT in place, as it
        // does in the branches below.
        res = pUri == nullptr ? res : MakeCall().Call(*pUri);
    }
    else if (verb == "subscribe")
    {
        if (const std::unique_ptr<IUri> pUri = ParseUri(second); pUri != nullptr)
        {
            auto pSubscription = std::make_unique<CUaSubscription>(*this, argument, *pUri);
            res = pSubscription->Subscribe();
            // Stored even if subscribing failed. A ForgetUse from within Subscribe is posted, so
            // it finds the entry once it runs.
            m_vecpUses.push_back(std::move(pSubscription));
        }
    }
    else if (verb == "options")
    {
        if (const std::unique_ptr<IUri> pUri = ParseUri(argument); pUri != nullptr)
        {
            auto pRequest = std::make_unique<CUaRequest>(*this);
            // Taken before the move, which empties pRequest. The request is in the list before it
            // is sent.
            CUaRequest& rRequest = *pRequest;
            m_vecpUses.push_back(std::move(pRequest));
            res = rRequest.Send("OPTIONS", *pUri);
        }
    }
    else
    {
        const auto pstCommand = std::ranges::find(astCALL_COMMANDS, verb, &SCallCommand::m_verb);
        if (pstCommand == std::end(astCALL_COMMANDS))
        {
            Say("error: unknown command %s", verb.c_str());
            return;
        }
        // A number in front of the argument is that of the call, else it is the newest; a call does not replace itself.
        const unsigned uFirst = ParseNumber(argument);
        const bool bTakesNumber =
            pstCommand->m_eArgument == EArgument::eCODE || pstCommand->m_eArgument == EArgument::eCALL;
        // "bye 2" names call 2, but "refuse 404" is a code for the newest call, and "refuse 2 404"
        // names both. "refer-replace 1" takes the newest call other than 1 and lets it replace 1;
        // "refer-replace 2 1" says which one does it.
        const bool bNamed = uFirst != 0 && (!bTakesNumber || !second.empty());
        CUaCall* const pCall =
            bNamed ? FindCall(uFirst) : FindNewestCall(pstCommand->m_eArgument == EArgument::eCALL ? uFirst : 0);
        if (pCall == nullptr)
        {
            Say("error: no such call");
            return;
        }
        res = pstCommand->m_pfnDo(*this, *pCall, bNamed ? second : argument);
    }
    if (JxFailed(res))
    {
        Say("error: %s 0x%08X", verb.c_str(), res);
    }
}

} // namespace JxTech
