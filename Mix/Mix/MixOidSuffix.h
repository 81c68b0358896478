#pragma once

#include "Mix/CMixKey.h"

// A row's key as the arcs that follow a columnar's OID, by the rules of SNMP: a number is one arc, a text one arc for
// each byte, behind their count unless all texts of the column have the same length, an OID its arcs behind their
// count.
namespace JxTech
{

// resFE_MIX_OID_SUFFIX_RANGE: a value that its column does not allow, or too few values.
JxResult KeyToOIDSuffix(SUnalignedUInt16 uTable, CVector<uint32_t>* pvecArcs, const CMixKey* pKey);

// Takes all arcs, or answers resFE_MIX_OID_SUFFIX_INVALID. pstrText may be null; it receives "Name=value Other=value".
JxResult KeyFromOIDSuffix(SUnalignedUInt16 uTable, const uint32_t* puArcs, unsigned uCount, CMixKey* pKey,
                          CString* pstrText);

} // namespace JxTech
