#pragma once

#include <cstdint>

namespace JxTech
{

// Watches the sequence numbers of a secure session for what its DSP channel cannot go on from.
//
// Only the DSP counts how often they have rolled over. It does so from 0 whenever it is given a key, and nobody can
// tell it the count.
class CRolloverWatch
{
public:
    // The DSP numbers on while the peer holds the call and hears nothing.
    void FollowSent(uint16_t uNumber, bool bReachesPeer);
    // A stream with another SSRC begins.
    void ForgetSent()
    {
        m_stSent = {};
        m_uUnheard = 0;
    }
    // IRtpCtrl tells what these two mean.
    bool MustBeginAnew(bool bKeysDue) const;
    bool HasLostPeer() const { return m_bLostPeer; }

    void FollowReceived(uint32_t uSsrc, uint16_t uNumber);
    void ForgetReceived(); // The peer has changed its key.
    // The DSP channel has been another's.
    void LoseChannel() { m_bLostPeer |= m_stReceived.m_bRolledOver; }

private:
    struct SNumbers
    {
        void Follow(uint16_t uNumber);

        uint16_t m_uLast = 0;
        bool m_bRolledOver = false; // Or about to.
    };

    SNumbers m_stSent;
    unsigned m_uUnheard = 0; // So many of them the peer has not heard.
    SNumbers m_stReceived;
    uint32_t m_uPeerSsrc = 0;
    bool m_bLostPeer = false;
};

} // namespace JxTech
