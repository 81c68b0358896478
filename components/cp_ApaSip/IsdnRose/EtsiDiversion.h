/*
 * Holds the data of the call diversion operations: the request to reroute a call, and the three
 * messages that tell the parties about a diversion. The classes are plain holders whose members
 * are filled by DecodeInvokeArg and sent by EncodeInvokeArg. An empty optional stands for an
 * element that is left out of the message.
 */
#pragma once

#include "IsdnRose/CIsdnRose.h"
#include "IsdnRose/RoseAddress.h"

namespace JxTech
{

// Call diversion (ETSI EN 300 207-1).

enum EIsdnSubscriptionOption : int
{
    // This and the next two are the values 0 to 2 as they are sent, so their order matters.
    eSUBSCRIPTION_NO_NOTIFICATION,
    eSUBSCRIPTION_NOTIFICATION_WITHOUT_NUMBER,
    eSUBSCRIPTION_NOTIFICATION_WITH_NUMBER,
    // Lies outside the values that are sent, so it can tell "nothing received" from a received 0.
    eSUBSCRIPTION_NOT_GIVEN = 255
};

class CIsdnEtsiCallRerouteing final : public CIsdnRoseOf<CIsdnEtsiCallRerouteing, eROSE_CALL_REROUTEING>
{
public:
    const char* GetOperationName() const override { return "ETSI - CallRerouteing"; }
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;
    bool HasResultSequence() const override { return false; }

    // The number as sent; the table of reasons in the source file names 0 to 4 and 7.
    int m_nReason = 0;
    SIsdnRoseAddress m_stCalledAddress;
    int m_nCounter = 0;
    // Sent even when it is empty, as an element without content.
    CIsdnRoseText<255> m_q931InfoElement;
    SIsdnRosePresentedNumberUnscreened m_stLastRerouteingNumber;
    EIsdnSubscriptionOption m_eSubscriptionOption = eSUBSCRIPTION_NOT_GIVEN; // Which is sent as "no notification".
    std::optional<SIsdnRosePartySubAddress> m_stCallingSubAddress;

private:
    // Reads the part after the fixed elements, so it must be called last, on the same sequence.
    void DecodeOptions(CAsn1Decoder& rSequence);
};

class CIsdnEtsiDivertingLegInfo1 final : public CIsdnRoseOf<CIsdnEtsiDivertingLegInfo1, eROSE_DIVERTING_LEG_INFO1>
{
public:
    const char* GetOperationName() const override { return "ETSI - DivertingLegInformation1"; }
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;

    int m_nReason = 0;
    // Keeps this value after decoding if the element in its place is not an ENUMERATED.
    EIsdnSubscriptionOption m_eSubscriptionOption = eSUBSCRIPTION_NOT_GIVEN;
    std::optional<SIsdnRosePresentedNumberUnscreened> m_stDivertedToNumber;
};

class CIsdnEtsiDivertingLegInfo2 final : public CIsdnRoseOf<CIsdnEtsiDivertingLegInfo2, eROSE_DIVERTING_LEG_INFO2>
{
public:
    const char* GetOperationName() const override { return "ETSI - DivertingLegInformation2"; }
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;

    int m_nCounter = 0;
    int m_nReason = 0;
    // Sent with tag [1] and the one below with [2]; each may be there without the other.
    std::optional<SIsdnRosePresentedNumberUnscreened> m_stDivertingNumber;
    std::optional<SIsdnRosePresentedNumberUnscreened> m_stOriginalCalledNumber;
};

class CIsdnEtsiDivertingLegInfo3 final : public CIsdnRoseOf<CIsdnEtsiDivertingLegInfo3, eROSE_DIVERTING_LEG_INFO3>
{
public:
    const char* GetOperationName() const override { return "ETSI - DivertingLegInformation3"; }
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;

    // False until a BOOLEAN has been decoded or the sender sets it.
    bool m_bPresentationAllowed = false;
};

} // namespace JxTech
