#pragma once

#include "CallManager/CCallProperties.h"
#include "IsdnIe/CIsdnIeFacility.h"
#include "IsdnIe/CIsdnIes.h"

namespace JxTech
{

// The operations of the supplementary services, from and to call properties.
namespace IsdnFacilities
{

// Each adds its element, unless a property that it needs is missing.
void AddCallingName(CIsdnIes& rIes, std::string_view name);
void AddAocE(CIsdnIes& rIes, const CCallProperties& rAoc);
void AddCallRerouteing(CIsdnIes& rIes, const CCallProperties& rFrom);
void AddDivertingLegInfo1(CIsdnIes& rIes, const CCallProperties& rFrom);
void AddDivertingLegInfo2(CIsdnIes& rIes, const CCallProperties& rFrom);
void AddDivertingLegInfo3(CIsdnIes& rIes, const CCallProperties& rFrom);

// False, and nothing is stored, when the invoke has no argument of that operation.
bool CheckFacCallingName(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);
bool CheckFacCallRerouteing(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);
bool CheckFacAocECurrency(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);
bool CheckFacAocEChargingUnit(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);
bool CheckFacDivertLegInfo1(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);
bool CheckFacDivertLegInfo2(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);
bool CheckFacDivertLegInfo3(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);
bool CheckFacInformationFollowing(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo);

// Makes a request for rerouteing the diversion of a new call.
void HandleRerouteingCallProperties(const CCallProperties& rRerouteing, CCallProperties& rDiversion,
                                    CCallProperties& rDestination);

} // namespace IsdnFacilities

} // namespace JxTech
