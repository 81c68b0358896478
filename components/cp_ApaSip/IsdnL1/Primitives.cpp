#include "IsdnL1/Primitives.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnL1/CLapdInterface.h"

namespace JxTech
{

namespace
{

constexpr char szINVALID[] = "Invalid Primitive";

} // namespace

const char* CIsdnPhMessage::ConvertPrimitiveToText(EIsdnPhPrimitive ePrimitive)
{
    static constexpr SIsdnText astTEXTS[] = {
        {ePH_DATA_INDICATION, "PH Data Indication"},
        {ePH_DATA_REQUEST, "PH Data Request"},
        {ePH_ACTIVATE_INDICATION, "PH Activate Indication"},
        {ePH_ACTIVATE_REQUEST, "PH Activate Request"},
        {ePH_DEACTIVATE_INDICATION, "PH Deactivate Indication"},
        {ePH_FRAME_SLIP_INDICATION, "PH Frame Slip Indication"},
        {ePH_SENDING_YELLOW_ALARM_INDICATION, "PH Sending Yellow Alarm Indication"},
        {ePH_RECEIVING_YELLOW_ALARM_INDICATION, "PH Receiving Yellow Alarm Indication"},
    };
    return FindIsdnText(astTEXTS, static_cast<int>(ePrimitive), szINVALID);
}

const char* CIsdnMPhMessage::ConvertPrimitiveToText(EIsdnMPhPrimitive ePrimitive)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eMPH_ACTIVATE_INDICATION, "MPH Activate Indication"},
        {eMPH_DEACTIVATE_INDICATION, "MPH Deactivate Indication"},
        {eMPH_DEACTIVATE_REQUEST, "MPH Deactivate Request"},
        {eMPH_INFORMATION_INDICATION, "MPH Information Indication"},
    };
    return FindIsdnText(astTEXTS, ePrimitive, szINVALID);
}

const char* CLapdDlMessage::ConvertPrimitiveToText(ELapdDlPrimitive ePrimitive)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eDL_UNIT_DATA_INDICATION, "DL Unit Data Indication"}, {eDL_UNIT_DATA_REQUEST, "DL Unit Data Request"},
        {eDL_DATA_INDICATION, "DL Data Indication"},           {eDL_DATA_REQUEST, "DL Data Request"},
        {eDL_RELEASE_INDICATION, "DL Release Indication"},     {eDL_RELEASE_REQUEST, "DL Release Request"},
        {eDL_RELEASE_CONFIRM, "DL Release Confirm"},           {eDL_ESTABLISH_INDICATION, "DL Establish Indication"},
        {eDL_ESTABLISH_REQUEST, "DL Establish Request"},       {eDL_ESTABLISH_CONFIRM, "DL Establish Confirm"},
        {eDL_PHYSICAL_LINK_UP, "DL Physical Link Up"},         {eDL_PHYSICAL_LINK_DOWN, "DL Physical Link Down"},
    };
    return FindIsdnText(astTEXTS, ePrimitive, szINVALID);
}

CLapdDlMessage CLapdDlMessage::ForLink(CLapdInterface& rLink, ELapdDlPrimitive ePrimitive)
{
    return {rLink.GetIfNum(), ePrimitive, rLink.m_nTei, {}, &rLink};
}

const char* CLapdMDlMessage::ConvertPrimitiveToText(ELapdMDlPrimitive ePrimitive)
{
    static constexpr SIsdnText astTEXTS[] = {
        {eMDL_UNIT_DATA_INDICATION, "MDL Unit Data Indication"},
        {eMDL_UNIT_DATA_REQUEST, "MDL Unit Data Request"},
        {eMDL_REMOVE_REQUEST, "MDL Remove Request"},
        {eMDL_ERROR_RESPONSE, "MDL Error Response"},
        {eMDL_ERROR_INDICATION, "MDL Error Indication"},
        {eMDL_ASSIGN_INDICATION, "MDL Assign Indication"},
        {eMDL_ASSIGN_REQUEST, "MDL Assign Request"},
    };
    return FindIsdnText(astTEXTS, ePrimitive, szINVALID);
}

} // namespace JxTech
