#include "CUa.h"

#include "SipCore/SipCoreResults.h"

#include <algorithm>
#include <sstream>

namespace JxTech
{

// Received packets

void CUa::EvPacketReceived(const CSipPacket& rPacket)
{
    if (m_dialogs.OnPacketReceived(rPacket) != resSW_SIPCORE_NO_MATCHING_DIALOG || !rPacket.IsRequest()
        || rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_ACK)
    {
        return;
    }
    const CSipHeader* const pTo = rPacket.GetHeaderList().Get(eHDR_TO);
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
    const SUaSettings& rst = g_stUaSettings;
    if (JxFailed(res))
    {
        Say("error: cannot listen on %s:%u", rst.m_listenAddr.GetAddress(false).CStr(), rst.m_listenAddr.GetPort());
        return;
    }
    Say("listening %s:%u", rst.m_listenAddr.GetAddress(false).CStr(), rst.m_listenAddr.GetPort());
}

// Calls and others

CUaCall& CUa::MakeCall()
{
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
    const auto it = std::ranges::find_if(m_mapCalls.rbegin(), m_mapCalls.rend(), [uOther](const auto& rEntry) { return rEntry.first != uOther; });
    return it == m_mapCalls.rend() ? nullptr : it->second.get();
}

void CUa::ForgetCall(unsigned uNumber)
{
    PostToCore([this, uNumber] { m_mapCalls.erase(uNumber); });
}

void CUa::ForgetUse(const CUaContext& rUse)
{
    PostToCore([this, pUse = &rUse] { std::erase_if(m_vecpUses, [pUse](const auto& rpOther) { return rpOther.get() == pUse; }); });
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
    if (pAddress == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    g_stUaSettings.m_address = address;
    m_pRegistration = std::make_unique<CUaRegistration>(*pAddress, uExpirationSec);
    return m_pRegistration->Register();
}

JxResult CUa::DoWithCall(CUaCall& rCall, const std::string& verb, std::istringstream& rArguments)
{
    std::string argument;
    rArguments >> argument;
    const std::unique_ptr<IUri> pUri = ParseUri(argument);
    const unsigned uNumber = static_cast<unsigned>(std::strtoul(argument.c_str(), nullptr, 10));

    if (verb == "ring") { return rCall.Ring(); }
    if (verb == "progress") { return rCall.Progress(); }
    if (verb == "answer") { return rCall.Answer(); }
    if (verb == "refuse") { return rCall.Refuse(uNumber >= 300 && uNumber < 700 ? static_cast<uint16_t>(uNumber) : 486); }
    if (verb == "hold") { return rCall.Change("sendonly"); }
    if (verb == "resume") { return rCall.Change("sendrecv"); }
    if (verb == "update") { return rCall.Update(); }
    if (verb == "bye") { return rCall.Bye(); }
    if (verb == "refer") { return pUri == nullptr ? resFE_INVALID_ARGUMENT : rCall.Refer(*pUri); }
    if (verb == "refer-replace")
    {
        const CUaCall* const pOther = FindCall(uNumber);
        return pOther == nullptr || pOther == &rCall ? resFE_INVALID_ARGUMENT : rCall.ReferReplace(*pOther);
    }
    return resFE_NOT_IMPLEMENTED;
}

void CUa::Do(const std::string& command)
{
    std::istringstream words(command);
    std::string verb, argument;
    if (!(words >> verb))
    {
        return;
    }
    JxResult res = resFE_INVALID_ARGUMENT;
    if (verb == "register")
    {
        uint32_t uExpirationSec = 3600;
        words >> argument >> uExpirationSec;
        res = Register(argument, words.fail() ? 3600 : uExpirationSec);
    }
    else if (verb == "unregister")
    {
        res = m_pRegistration == nullptr ? resFE_INVALID_STATE : m_pRegistration->Unregister();
    }
    else if (verb == "call")
    {
        words >> argument;
        const std::unique_ptr<IUri> pUri = ParseUri(argument);
        res = pUri == nullptr ? res : MakeCall().Call(*pUri);
    }
    else if (verb == "subscribe")
    {
        std::string event;
        words >> event >> argument;
        if (const std::unique_ptr<IUri> pUri = ParseUri(argument); pUri != nullptr)
        {
            auto pSubscription = std::make_unique<CUaSubscription>(*this, event, *pUri);
            res = pSubscription->Subscribe();
            m_vecpUses.push_back(std::move(pSubscription));
        }
    }
    else if (verb == "options")
    {
        words >> argument;
        if (const std::unique_ptr<IUri> pUri = ParseUri(argument); pUri != nullptr)
        {
            auto pRequest = std::make_unique<CUaRequest>(*this);
            CUaRequest& rRequest = *pRequest;
            m_vecpUses.push_back(std::move(pRequest));
            res = rRequest.Send("OPTIONS", *pUri);
        }
    }
    else
    {
        // A number in front of the argument that the verb takes is that of the call, else it is the newest.
        std::string rest;
        std::getline(words, rest);
        std::istringstream arguments(rest);
        const bool bTakesNumber = verb == "refuse" || verb == "refer-replace";
        unsigned uCall = 0;
        unsigned uSecond = 0;
        const bool bNamed = static_cast<bool>(arguments >> uCall) && (!bTakesNumber || static_cast<bool>(arguments >> uSecond));
        arguments = std::istringstream(bNamed ? rest.substr(rest.find(std::to_string(uCall)) + std::to_string(uCall).size()) : rest);
        const unsigned uOther = verb == "refer-replace" && !bNamed ? uCall : 0;
        CUaCall* const pCall = bNamed ? FindCall(uCall) : FindNewestCall(uOther);
        if (pCall == nullptr)
        {
            Say("error: no such call");
            return;
        }
        res = DoWithCall(*pCall, verb, arguments);
    }
    if (JxFailed(res))
    {
        Say("error: %s 0x%08X", verb.c_str(), res);
    }
}

} // namespace JxTech
