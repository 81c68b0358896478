#pragma once

#include "SipCore/CoreThread.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"

#include <list>

namespace JxTech
{

// The phones of a gateway and the servers of its provider:
//
//     A phone registers with the first server that takes it, and calls there. Who has failed lately is asked last.
//
// Other servers may not know a phone, so each phone has a server of its own. Which servers are bad is known to all
// phones: one list, in the order in which they have failed.
//
// On the core thread. The requests share it, as they may outlive the gateway.
class CServerChooser final : public ISipServerChooser
{
public:
    using STarget = CServerLocator::STarget;

    // Why a phone should register before its time.
    enum ENews
    {
        eLEFT,       // Its server keeps silent, the DNS would rather have it elsewhere, or all register anew.
        eIN_TROUBLE, // Its server refuses calls.
        eFORGOTTEN,  // Its server may have lost the registration.
        eUNKNOWN,    // There is a server that it has not asked the last time.
        eANSWERED    // Some server has answered something.
    };
    struct SPhone
    {
        std::function<void(ENews)> m_onNews;
        CString m_strUser{};
        CString m_strContactHost{};             // Empty: it is not registered, nor about to be.
        CHostPort m_name{};                     // Of its registrar.
        STarget m_stServer{};                   // That has granted its registration, if any.
        uint64_t m_uGrant = 0;                  // The number of its last grant, among those of all phones.
        STarget m_stUnheard{};                  // That has left it without an answer.
        uint64_t m_uGrantBefore = 0;            // The last of anybody before the request that was not answered.
        uint64_t m_uForbidden = UINT64_MAX;     // And before the last 403 of its server to a call.
        std::vector<STarget> m_vecstRefusers{}; // Of its last attempt to register.
        CCoreTimer m_fresh{[] {}};              // So long the DNS need not name it.
        uint64_t m_uFreshMs = 0;                // Longer each time when its name always leads elsewhere.
        bool m_bWelcome = false;                // By that server's last answer to OPTIONS.
        // Its turn when all register anew: their renewals are to stay apart.
        CCoreTimer m_turn{[this] { m_onNews(eLEFT); }};

        bool HasServer() const { return m_stServer.m_address.IsValidAddress(); }
    };

    SPhone& AddPhone(std::function<void(ENews)> onNews);
    void RemovePhone(const SPhone& rstPhone);
    // It gives back what it has, if anything. False: another phone with the same number goes on with that.
    bool Leave(SPhone& rstPhone);
    // Whose last grant is the oldest. Empty: nobody is registered.
    CString GetUser() const;

    void OnGranted(SPhone& rstPhone, const CSipPacket& rRegister);
    void OnRefused(SPhone& rstPhone, const CSipPacket& rRegister, uint16_t uStatus);
    void OnCallRefused(const CSipPacket& rInvite, uint16_t uStatus);
    void OnKeptAlive(const CSipPacket& rOptions, bool bForbidden);

    bool Arrange(const CSipPacket& rRequest, const std::vector<STarget>& rvecstFound,
                 std::vector<STarget>& rvecstTargets) override;
    void OnAnswered(const CSipPacket& rRequest) override;
    void OnFailed(const CSipPacket& rRequest, bool bSilent) override;

private:
    struct SFailure
    {
        STarget m_stServer;
        bool m_bSilent; // It has answered nothing since.
        CCoreTimer m_end{[] {}};
    };

    // The sender's, if it is one of those that are wanted, or else the first of them. Null: there is none.
    const SPhone* FindPhone(const CSipPacket& rRequest, const std::function<bool(const SPhone&)>& isWanted) const;
    bool HasPhones(const CHostPort& rName) const; // Also when they are not registered at the moment.
    void Tell(ENews eNews, const std::function<bool(SPhone&)>& isConcerned);
    void ReturnAll();
    // Some servers never answer OPTIONS, and some no SUBSCRIBE.
    bool IsUsualSilence(const CSipPacket& rRequest);
    // False: the server will forbid the call all the same.
    bool RegisterAnew(const CSipPacket& rForbidden);
    std::list<SFailure>::iterator FindFailure(const STarget& rstServer);
    size_t GetRank(const STarget& rstServer); // 0: it has not failed.
    bool IsSilent(const STarget& rstServer);

    bool IsLeft(const SPhone& rstPhone, const CHostPort& rName, const std::vector<STarget>& rvecstFound);
    // Within each transport, the failed ones last.
    void Sort(std::vector<STarget>& rvecstTargets, const STarget& rstFirst, bool bOnlySilent = false);

    std::list<SPhone> m_lststPhones; // In the order of their grants.
    uint64_t m_uGrants = 0;
    std::list<SFailure> m_lststFailures;
    CCoreTimer m_return{[this] { ReturnAll(); }}; // All register anew: where the DNS says, and also who was forgotten.
    std::vector<STarget> m_vecstKeptAlive;        // They answer OPTIONS.
};

} // namespace JxTech
