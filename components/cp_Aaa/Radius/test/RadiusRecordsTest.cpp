/*
 * Checks AreAttributesValid against a table of attribute numbers, one row for each way to pass or
 * fail.
 */
#include "Radius/RadiusRecords.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CRadiusReqInfo, JudgesAttributesByTheTablesOfTheStandard)
{
    using enum CRadiusReqInfo::ERequestType;
    const struct
    {
        // So {2, 3} fails for two kinds of password, {2, 64} for a number beyond the rules, and
        // {40, 44, 2} for a password in an accounting request.
        CRadiusReqInfo::ERequestType m_eType;
        std::vector<uint32_t> m_vecAttributes;
        bool m_bValid;
    } astCASES[] = {
        {eAUTHENTICATION, {1, 2}, true},      {eAUTHENTICATION, {1, 24}, true},      {eAUTHENTICATION, {1}, false},
        {eAUTHENTICATION, {2, 3}, false},     {eAUTHENTICATION, {1, 2, 44}, false},  {eAUTHENTICATION, {2, 64}, false},
        {eAUTHENTICATION, {2, 26, 26}, true}, {eACCOUNTING, {40, 44, 25, 25}, true}, {eACCOUNTING, {40, 44, 44}, false},
        {eACCOUNTING, {44}, false},           {eACCOUNTING, {40, 44, 2}, false}};
    for (const auto& rst : astCASES)
    {
        CRadiusReqInfo info;
        info.m_eType = rst.m_eType;
        for (const uint32_t u : rst.m_vecAttributes)
        {
            // The value is the same for all, since the rules look at numbers and not at values.
            info.m_vecAttributes.emplace_back(CRadiusPacketInfo::ERadiusAttribute(u), "1");
        }
        // The pointer difference prints the index of the failing row.
        EXPECT_EQ(info.AreAttributesValid(), rst.m_bValid) << &rst - astCASES;
    }
}

} // namespace JxTech
