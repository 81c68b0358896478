#pragma once

#include "ApaSip/CHardwareInfo.h"
#include "CallManager/CCallInterfaceId.h"
#include "Mix/CMixKey.h"

namespace JxTech
{

// What the suppliers of the telephony services share. For the rows of ordered tables see Mix/MixTableUtilities.h.
class CApaSipProvisionUtility
{
public:
    // "10-20". Answers resFE_MIX_VALUE_OUT_OF_RANGE beyond the limits, resFE_MIX_SYNTAX for whatever else is wrong.
    static JxResult ValidateUnsignedRange(const CString& rstrText, unsigned uMinLimit, unsigned uMaxLimit,
                                          unsigned* puMinRange = nullptr, unsigned* puMaxRange = nullptr);

    // The elements of a list, also the empty ones, without the blanks, tabs and line ends around them.
    static std::vector<std::string_view> SplitAtCommas(std::string_view list);

    // All three answer whether there is such a line. The first value of a key is the line's name.
    static bool LineNameToEpId(const CString& rstrLineName, CCallInterfaceId& rId);
    static bool MixKeyToLineId(const CMixKey* pIndex, unsigned* puLineId);
    static bool LineIdToMixKey(unsigned uLineId, CMixKey* pIndex);

    // The keys of a table's first rows: one for each line, or one for each number from the first to the last.
    static CVector<CMixKey> GenerateLineKeys(const std::vector<CHardwareInfo::SLine>& rvecLines);
    static void GenerateLinearIndexs(unsigned uFirst, unsigned uLast, CVector<CMixKey>& rvecKeys);
};

} // namespace JxTech
