#include "Dim/Channel/Security.h"

#include "Dim/Channel/Converters.h"

namespace JxTech
{
namespace
{

using enum ESecurityError;

// Both count from 0 here and from 1 in a message.
enum EKind
{
    eRTP,
    eRTCP
};

enum EWay
{
    eSEND,
    eRECEIVE
};

// A bit for each index that is taken.
struct SAccepted
{
    uint16_t m_uCipherMacs;
    uint16_t m_uKeys;
};

constexpr SAccepted stSRTP{0x0077, 0x1};
constexpr SAccepted astPACKET_CABLE[] = {{0x0C09, 0x3}, {0x0399, 0xC}};

class CSecurityConverter
{
public:
    explicit CSecurityConverter(CCompound& rMessage)
        : m_rMessage(rMessage), m_rstState(dim_mcb.m_tcids[rMessage.m_uTcid].m_stSecurity),
          m_uProfileType(m_rstState.m_uProfileType)
    {
    }

    int Convert(const DIM_SECURITY_CONFIG& rst)
    {
        const int nTcid = m_rMessage.m_uTcid;
        bool bNewProfile = HasBit(rst.valid_params, 0);
        if (bNewProfile && m_uProfileType != 0)
        {
            if (m_uProfileType != rst.profile_type)
            {
                return DimRefuse(
                    DIM_ERR_REFUSED, 4,
                    "DIM: %d, Err. Cannot send SECURITY_PROF: unable to change the profile type during a call", nTcid);
            }
            DimSpy(4, "DIM: %d, Err. SECURITY_PROF is ignored because it has already been sent.", nTcid);
            bNewProfile = false;
        }
        m_uProfileType = bNewProfile ? rst.profile_type : m_uProfileType;

        if (const ESecurityError eError = ConvertBlocks(rst, bNewProfile); eError != eNONE)
        {
            msu_util_display_error_message(m_rMessage.m_uTcid, eError);
            return DIM_ERR_REFUSED;
        }
        // Only now, or a second attempt would leave out a profile that the DSP has never got.
        m_rstState.m_uProfileType = m_uProfileType;
        return DIM_OK;
    }

private:
    bool IsSrtp() const { return m_uProfileType == DIM_SECURITY_CONFIG::SRTP; }

    ESecurityError ConvertBlocks(const DIM_SECURITY_CONFIG& rst, bool bNewProfile)
    {
        if ((rst.valid_params & 7) != 0 && !IsSrtp() && m_uProfileType != DIM_SECURITY_CONFIG::PACKET_CABLE)
        {
            return ePROFILE_TYPE;
        }
        if (bNewProfile)
        {
            const int nVariant = HasBit(m_rMessage.m_rDsp.GetInfo(SInfoPage::uFEATURES), 11) ? 3 : 1;
            m_rMessage.Put(eMSG_SECURITY_PROF, IsSrtp() ? nVariant : nVariant << 2);
        }
        const ESecurityError eError = HasBit(rst.valid_params, 1) ? msu_util_conv_security_ctrl(rst.control) : eNONE;
        return eError == eNONE && HasBit(rst.valid_params, 2) ? msu_util_conv_security_key(rst.keys) : eError;
    }

    ESecurityError msu_util_conv_security_ctrl(const DIM_SECURITY_CTRL& rst)
    {
        const auto w = m_rMessage.Add(eMSG_SECURITY_CTRL, 13);
        w[0] = rst.valid_params & 3;
        const ESecurityError eError = HasBit(w[0], eRTP) ? ConvertStream(w.subspan(1), eRTP, rst.rtp) : eNONE;
        return eError == eNONE && HasBit(w[0], eRTCP) ? ConvertStream(w.subspan(7), eRTCP, rst.rtcp) : eError;
    }

    ESecurityError ConvertStream(std::span<uint16_t> w, EKind eKind, const DIM_SECURITY_STREAM_CTRL& rst)
    {
        w[0] = rst.valid_params & 7;
        w[1] = HasBit(w[0], 0) ? rst.tx_rx_ctrl : 0;
        if (w[1] > 7)
        {
            return eTX_RX_CTRL;
        }
        const ESecurityError eError = HasBit(w[0], 1) ? ConvertAlgorithms(w.subspan(2), eKind, eSEND, rst.tx) : eNONE;
        return eError == eNONE && HasBit(w[0], 2) ? ConvertAlgorithms(w.subspan(4), eKind, eRECEIVE, rst.rx) : eError;
    }

    ESecurityError ConvertAlgorithms(std::span<uint16_t> w, EKind eKind, EWay eWay, const DIM_SECURITY_ALGORITHMS& rst)
    {
        // By authentication and cipher.
        constexpr uint8_t uNONE = 15;
        constexpr uint8_t aauINDEXES[4][4] = {{0, 1, 2, 3}, {4, 5, 6, 7}, {10, uNONE, uNONE, 11}, {8, uNONE, uNONE, 9}};

        const SAccepted& rstAccepted = IsSrtp() ? stSRTP : astPACKET_CABLE[eKind];
        const bool bGiven = (rst.valid_params & 3) == 3 && rst.cipher < 4 && rst.authentication < 4;
        w[0] = bGiven ? aauINDEXES[rst.authentication][rst.cipher] : uNONE;
        if (!HasBit(rstAccepted.m_uCipherMacs, w[0]))
        {
            return eCIPHER_MAC_INDEX;
        }
        if (HasBit(rst.valid_params, 2) && HasBit(rst.key_valid_params, 0))
        {
            if (rst.key_index > 3 || !HasBit(rstAccepted.m_uKeys, rst.key_index))
            {
                return eKEY_INDEX;
            }
            w[1] = m_rstState.m_aauKeyIndexes[eKind][eWay] = rst.key_index;
        }
        return eNONE;
    }

    ESecurityError msu_util_conv_security_key(const DIM_SECURITY_KEYS& rst)
    {
        ESecurityError eError = (rst.valid_params & 3) != 0 ? eNONE : eNO_KEYS;
        for (const auto& [eKind, pstSet] : {std::pair{eRTP, &rst.rtp}, std::pair{eRTCP, &rst.rtcp}})
        {
            for (const auto& [eWay, pstKey] : {std::pair{eSEND, &pstSet->tx}, std::pair{eRECEIVE, &pstSet->rx}})
            {
                if (eError == eNONE && HasBit(rst.valid_params, eKind) && HasBit(pstSet->valid_params, eWay))
                {
                    eError =
                        IsSrtp() ? ConvertSrtpKey(eKind, eWay, *pstKey) : ConvertPacketCableKey(eKind, eWay, *pstKey);
                }
            }
        }
        return eError;
    }

    ESecurityError ConvertSrtpKey(EKind eKind, EWay eWay, const DIM_SECURITY_KEY& rst)
    {
        const uint16_t uValid = rst.valid_params;
        const auto& [uFirst, uSecond, uThird] = rst.max_key_lifetime;
        if ((HasBit(uValid, 0) && rst.master_key.size() != 16) || (HasBit(uValid, 1) && rst.master_salt.size() != 14))
        {
            return eKEY_SIZE;
        }
        if (HasBit(uValid, 3) && uSecond == 0 && uThird == 0 && (uFirst == 0 || eKind == eRTCP))
        {
            return eLIFETIME;
        }

        const auto w = m_rMessage.Add(eMSG_SECURITY_KEY_CTRL, 30);
        const auto PutIf = [&](uint16_t uBits, size_t uWord, std::span<const uint16_t> words) {
            if ((uValid & uBits) != 0)
            {
                std::ranges::copy(words, &w[uWord]);
            }
        };
        std::ranges::copy(Words(eKind + 1, eWay + 1, uValid), w.begin());
        dimp_pack_8to16_be(w.subspan(3, HasBit(uValid, 0) ? 8 : 0), rst.master_key);
        dimp_pack_8to16_be(w.subspan(11, HasBit(uValid, 1) ? 7 : 0), rst.master_salt);
        PutIf(0x04, 18, Words(rst.key_derivation_rate));
        PutIf(0x08, 19, rst.max_key_lifetime);
        PutIf(0x18, 22, Words(High(rst.lifetime_word), rst.lifetime_word));
        PutIf(0x20, 24, Words(rst.mki_length, rst.mki_value));
        PutIf(0x40, 24, rst.from_to);
        return eNONE;
    }

    ESecurityError ConvertPacketCableKey(EKind eKind, EWay eWay, const DIM_SECURITY_KEY& rst)
    {
        // By key index: the sizes of cipher key, authentication key and initialisation vector.
        constexpr size_t aauSIZES[4][3] = {{16, 318, 16}, {16, 318, 16}, {16, 16, 0}, {16, 20, 0}};

        const std::span<const uint8_t> aParts[] = {rst.cipher_key, rst.auth_key, rst.init_vector};
        for (unsigned uPart = 0; uPart < std::size(aParts); ++uPart)
        {
            if (!HasBit(rst.valid_params, uPart))
            {
                continue;
            }
            const size_t uSize = aauSIZES[m_rstState.m_aauKeyIndexes[eKind][eWay]][uPart];
            const bool bMayBeShorter = uPart == 1 && eKind == eRTP;
            if (bMayBeShorter ? aParts[uPart].size() > uSize : aParts[uPart].size() != uSize)
            {
                return eKEY_SIZE;
            }
            PutInPieces(Words(eKind + 1, eWay + 1, uPart + 1), aParts[uPart]);
        }
        return eNONE;
    }

    void PutInPieces(const std::array<uint16_t, 3>& rauWhich, std::span<const uint8_t> key)
    {
        constexpr size_t uMAX_PIECE = 106;

        for (size_t uOffset = 0; uOffset == 0 || uOffset < key.size(); uOffset += uMAX_PIECE)
        {
            const std::span<const uint8_t> piece = key.subspan(uOffset, std::min(uMAX_PIECE, key.size() - uOffset));
            const auto w = m_rMessage.Add(eMSG_SECURITY_KEY_CTRL, 6 + (piece.size() + 1) / 2);
            std::ranges::copy(rauWhich, w.begin());
            std::ranges::copy(Words(key.size(), piece.size(), uOffset / uMAX_PIECE), &w[3]);
            dimp_pack_8to16_be(w.subspan(6), piece);
        }
    }

    CCompound& m_rMessage;
    SSecurityState& m_rstState;
    uint16_t m_uProfileType;
};

} // namespace

int dim_api_conv(CCompound& rMessage, const DIM_SECURITY_CONFIG& rst)
{
    return CSecurityConverter(rMessage).Convert(rst);
}

void msu_util_display_error_message(uint16_t uTcid, ESecurityError eError)
{
    constexpr const char* apszTEXTS[] = {"General error.",
                                         "Invalid security profile type.",
                                         "Invalid tx_rx_ctrl.",
                                         "Invalid cipher MAC index.",
                                         "Invalid key sizes index.",
                                         "Invalid key size.",
                                         "Invalid max_key_lifetime.",
                                         "Missing security keys."};
    DimSpy(3, "DIM: %d, Err. %s", uTcid, apszTEXTS[static_cast<size_t>(eError)]);
}

} // namespace JxTech
