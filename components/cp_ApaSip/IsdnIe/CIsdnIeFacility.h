#pragma once

#include "IsdnIe/CIsdnIe.h"
#include "IsdnRose/RoseComponents.h"

namespace JxTech
{

// Tells the service, and the stack's handlers, what a Facility element means without their looking into it.
enum EIsdnFacilityTag
{
    eFACILITY_NONE = 0,
    eFACILITY_CONSUMED = 1, // The stack has dealt with it.
    eFACILITY_CALLING_NAME_IND = 2,
    eFACILITY_CALLING_NAME_REQ = 3,
    eFACILITY_CHARGING_REQUEST_IND = 4,
    eFACILITY_CHARGING_REQUEST_REQ = 5,
    eFACILITY_CHARGING_ACCEPTED = 6,
    eFACILITY_CHARGING_REFUSED = 7,
    eFACILITY_AOC_D_CURRENCY_IND = 10,
    eFACILITY_AOC_D_CURRENCY_REQ = 11,
    eFACILITY_AOC_E_CURRENCY_IND = 12,
    eFACILITY_AOC_E_CURRENCY_REQ = 13,
    eFACILITY_AOC_D_CHARGING_UNIT_IND = 16,
    eFACILITY_AOC_D_CHARGING_UNIT_REQ = 17,
    eFACILITY_AOC_E_CHARGING_UNIT_IND = 18,
    eFACILITY_AOC_E_CHARGING_UNIT_REQ = 19,
    eFACILITY_DIVERTING_LEG_INFO1_IND = 20,
    eFACILITY_DIVERTING_LEG_INFO1_REQ = 21,
    eFACILITY_DIVERTING_LEG_INFO2_IND = 22,
    eFACILITY_DIVERTING_LEG_INFO2_REQ = 23,
    eFACILITY_DIVERTING_LEG_INFO3_IND = 24,
    eFACILITY_DIVERTING_LEG_INFO3_REQ = 25,
    eFACILITY_CALL_REROUTEING_IND = 26,
    eFACILITY_CALL_REROUTEING_REQ = 27,
    eFACILITY_REROUTEING_ACCEPTED = 28,
    eFACILITY_REROUTEING_REFUSED = 29,
    eFACILITY_INFO_FOLLOWING_IND = 30
};

// Carries one component of a supplementary service. One that cannot be read is accepted all the same, with no tag.
class CIsdnIeFacility final : public CIsdnIeOf<CIsdnIeFacility, eISDN_IE_FACILITY>
{
public:
    static int GetNextInvokeId(); // From 1 to 0x7FFF, and round again. Any thread may call it.
    static const char* ConvertComponentType2Text(EIsdnRoseComponentType eType);

    EIsdnRoseOperation GetOperationValue() const; // None for an error or a reject.

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char*) const override {} // The component traces itself.

    EIsdnFacilityTag m_eTag = eFACILITY_NONE;
    EIsdnRoseComponentType m_eComponentType = eROSE_INVOKE; // Which of the four counts.
    CIsdnRoseInvoke m_invoke;
    CIsdnRoseResult m_result;
    CIsdnRoseError m_error;
    CIsdnRoseReject m_reject;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
    void ParseComponent(std::span<const uint8_t> octets, ESwitchType eSwitchType);
};

} // namespace JxTech
