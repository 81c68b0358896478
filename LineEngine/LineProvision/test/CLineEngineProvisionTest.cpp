#include "LineProvision/testing/CPortsOnly.h"
#include "MediaTransport/testing/MediaBench.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using Provision = CLineEngineProvision;
using Words = std::vector<unsigned>;

class CLineEngineProvisionTest : public testing::Test
{
protected:
    Words GetRingStates(ERingType eType) const
    {
        Words vecWords;
        for (const auto& rstState : m_provision.GetRingProfile(eType).m_astStates)
        {
            if (rstState.m_uWord != 0)
            {
                vecWords.insert(vecWords.end(), {rstState.m_uWord, rstState.m_uDurationMs});
            }
        }
        return vecWords;
    }

    CAssertionCount m_assertions;
    CPortsOnly m_engine;
    Provision m_provision{&m_engine};
};

} // namespace

TEST_F(CLineEngineProvisionTest, ACadenceBecomesAProfileThatLoops)
{
    EXPECT_EQ(GetRingStates(RING_NORMAL), (Words{0x4250, 2000, 0x406A, 4000}));
    EXPECT_EQ(GetRingStates(RING_SPLASH), (Words{0x4250, 280, 0x446A, 10, 0x3EEA, 10}));

    m_provision.SetRingTempo(RING_BELLCORE_DR2, 1, 5, 3, 4, 5, 6, 7, 8);
    EXPECT_EQ(GetRingStates(RING_BELLCORE_DR2),
              (Words{0x4250, 1, 0x446A, 10, 0x4650, 3, 0x486A, 4, 0x4A50, 5, 0x4C6A, 6, 0x4E50, 7, 0x406A, 8}));

    m_provision.SetDefaultCountry(CCountryProperty::UK1);
    EXPECT_EQ(GetRingStates(RING_BELLCORE_DR2), (Words{0x4250, 400, 0x446A, 200, 0x4650, 400, 0x406A, 2000}));
}

TEST_F(CLineEngineProvisionTest, ACustomToneComesBackAsItWasSet)
{
    CVector<Provision::SCustomToneFrequency> vecFrequencies;
    CVector<Provision::SCustomToneState> vecStates;
    for (const uint16_t uHz : {400, 450, 0, 0})
    {
        vecFrequencies.Append({uHz, -15});
    }
    vecStates.Append({Provision::SCustomToneState::eON, {true, true}, false, 0, 3});
    vecStates.Append({Provision::SCustomToneState::eCALLER_ID, {}, true, 200, 1});
    m_provision.SetTone(CToneProfile::eTONE_HOLD, vecFrequencies, 3, vecStates);
    EXPECT_EQ(m_assertions.Take(), 1u);
    EXPECT_EQ(m_provision.GetToneProfile(CToneProfile::eTONE_HOLD).profile.hsxFreq[0], 0);

    while (vecStates.GetSize() < 8)
    {
        vecStates.Append({Provision::SCustomToneState::eOFF, {}, false, 10, 8});
    }
    m_provision.SetTone(CToneProfile::eTONE_HOLD, vecFrequencies, 3, vecStates);
    EXPECT_EQ(m_provision.GetToneProfile(CToneProfile::eTONE_HOLD).profile.m_astStates[0].m_uWord, 0x5841);

    CVector<Provision::SCustomToneState> vecGot;
    uint16_t uLoops = 0;
    m_provision.GetTone(CToneProfile::eTONE_HOLD, vecFrequencies, uLoops, vecGot);
    vecStates[0]->m_uNextState = 0; // A state without end has none.
    EXPECT_TRUE(vecGot == vecStates);
    EXPECT_EQ(uLoops, 3);

    // What is got can be set.
    m_provision.SetTone(CToneProfile::eTONE_DIAL, vecFrequencies, uLoops, vecGot);
    EXPECT_EQ(m_provision.GetToneProfile(CToneProfile::eTONE_DIAL).profile.hsxFreq,
              m_provision.GetToneProfile(CToneProfile::eTONE_HOLD).profile.hsxFreq);
}

TEST_F(CLineEngineProvisionTest, NumbersOutsideItsTablesChangeNothing)
{
    m_provision.SetDefaultCountry(CCountryProperty::COUNTRY_CODE_MAX);
    m_provision.SetCallerIdGenerationType(false, Provision::eCALLER_ID_NONE);
    m_provision.SetFxoToneDetectionService(DIALTONE, true, false, 400, nullptr, 3);
    m_provision.SetRingTempo(RING_MAX, 1, 1, 0, 0, 0, 0, 0, 0);
    m_provision.SetUserGain(0, 1, 1);
    m_provision.SetUserGain(4, 1, 1);
    EXPECT_EQ(m_assertions.Take(), 6u);

    const Provision::SLineSettings stLines = m_provision.GetLineSettings();
    EXPECT_EQ(stLines.m_eCountry, CCountryProperty::NORTH_AMERICA1);
    EXPECT_EQ(stLines.m_stCallerId.m_eModulation, CCallerIdInfo::eMODULATION_FSK_BELL);
    EXPECT_EQ(stLines.m_stDialTone.m_uFrequency1, 0);
    EXPECT_EQ(m_provision.GetEndPointSettings(4).m_stUserGains.m_dInput, 0);
}

TEST_F(CLineEngineProvisionTest, ALongLoopLowersTheCurrentOfAllLines)
{
    m_engine.m_bLongLoop = true;
    const Provision provision(&m_engine);
    EXPECT_EQ(provision.GetLineSettings().m_uLoopCurrentMa, 22);
    EXPECT_EQ(provision.GetEndPointSettings(1).m_eRingAmplitude, Provision::eRING_AMPLITUDE_HIGH);
}

TEST_F(CLineEngineProvisionTest, AConferenceChannelHasThePayloadTypesOfItsPort)
{
    m_provision.SetDynamicPayloadCodecsInfo(2, eALGORITHM_G726_32, {111, true, false});
    m_provision.SetConferencePair(1, 5);
    EXPECT_EQ(m_provision.GetDynamicPayloadCodecsInfo(5, eALGORITHM_G726_32).m_uPayloadType, 111);
    m_provision.SetConferencePair(-1, 5);
    EXPECT_EQ(m_provision.GetDynamicPayloadCodecsInfo(5, eALGORITHM_G726_32).m_uPayloadType, uRTP_NO_PAYLOAD_TYPE);
}

TEST_F(CLineEngineProvisionTest, DiagnosisIsAskedForInTheDspsTerms)
{
    m_provision.SetDspStats(true, 1000, 0xFFFF);
    EXPECT_EQ(m_provision.GetMediaSettings().m_uDspStatsMask, 0x5037u);

    const CSocketAddr destination("127.0.0.1", 0);
    m_provision.SetPcmCapture(1, true, &destination);
    EXPECT_TRUE(m_engine.m_bCapturing);
    m_provision.SetPcmCapture(1, true, nullptr);
    EXPECT_FALSE(m_engine.m_bCapturing);
}

} // namespace JxTech
