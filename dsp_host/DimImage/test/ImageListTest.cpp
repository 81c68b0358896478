#include "DimImage/ImageList.h"

#include "DimApi/DimHost.h"
#include "DimOs/Memory.h"

#include <gtest/gtest.h>

namespace JxTech
{
namespace
{

class CImageList : public testing::Test
{
    void SetUp() override
    {
        gg_mem_init(4096);
        testing::internal::CaptureStdout();
    }
    void TearDown() override
    {
        testing::internal::GetCapturedStdout();
        dspld_forget_images();
        gg_mem_release();
    }
};

TEST_F(CImageList, TheProgramCarriesABootLoaderAndAnImage)
{
    ASSERT_TRUE(dspld_init_images());
    dspi_create(1);
    EXPECT_STREQ(dspld_find_image(0)->m_stInfo.GetBuildName().data(), "PLAY");
    EXPECT_EQ(dspi_image_open(1), nullptr);

    SImageAccess* pBootLoader = dspi_image_open(0xBABEFACE);
    ASSERT_NE(pBootLoader, nullptr);
    EXPECT_EQ(dspi_image_open(0), nullptr);
    EXPECT_EQ(dspi_image_read(pBootLoader, 4094).size(), 2u);
    EXPECT_TRUE(dspi_image_read(pBootLoader, 4094).empty());
    dspi_image_close(pBootLoader);
    EXPECT_NE(dspi_image_open(0), nullptr);

    dspi_dbg_cmd(std::to_array<std::string_view>({"dspi", "select", "0", "1"}));
    EXPECT_EQ(dspld_find_image(0), nullptr);
}

TEST_F(CImageList, ABlockThatIsCutShortIsRefused)
{
    constexpr size_t uPADDING = 2;

    const std::span<const uint8_t> block = gg_dsp_code_ptr();
    for (size_t uSize = 0; uSize < block.size() - uPADDING; ++uSize)
    {
        const std::vector<uint8_t> cut(block.begin(), block.begin() + uSize);
        EXPECT_FALSE(dspld_init_images(cut)) << uSize;
        EXPECT_TRUE(dspld_image_list().empty());
    }
}

TEST_F(CImageList, NoDamagedByteLeadsOutOfTheBlock)
{
    for (size_t uIndex = 0; uIndex < gg_dsp_code_ptr().size(); ++uIndex)
    {
        std::vector<uint8_t> block(gg_dsp_code_ptr().begin(), gg_dsp_code_ptr().end());
        block[uIndex] ^= 0xFF;
        dspld_init_images(block);
        for (const SImage& rstImage : dspld_image_list())
        {
            dspi_display_image(rstImage, 4);
            for (const SImageSection& rstSection : rstImage.m_sections)
            {
                EXPECT_LE(std::to_address(rstSection.m_data.end()), std::to_address(block.end())) << uIndex;
            }
        }
    }
}

} // namespace
} // namespace JxTech
