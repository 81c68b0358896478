#pragma once

// The firmware images that the program carries, in one block of data.

#include "DimImage/InfoPage.h"

#include <span>
#include <string_view>

namespace JxTech
{

struct SImageSection
{
    uint32_t m_uKey; // 0 is the main code, any other an overlay.
    uint32_t m_uFormat;
    std::span<const uint8_t> m_data;
};

struct SImage
{
    uint32_t m_uId = 0;
    SInfoPage m_stInfo;
    std::string_view m_strText;
    std::span<SImageSection> m_sections;

    const SImageSection* FindSection(uint32_t uKey) const; // The last main code, the first overlay.
};

std::span<const uint8_t> gg_dsp_code_ptr();

// Builds the list in the kit's memory; the block must outlive it. False, with a line on the console and an empty list,
// when the block cannot be read.
bool dspld_init_images(std::span<const uint8_t> block = gg_dsp_code_ptr());
std::span<const SImage> dspld_image_list();

// Makes room for that many images to be open at once.
void dspi_create(size_t uOpenImages);

// Before the kit's memory goes.
void dspld_forget_images();

// The first image with the id that "dspi select" has not hidden, or null.
const SImage* dspld_find_image(uint32_t uId);

// On the console: level 1 is one line, 2 what the image can do, 3 its sections, 4 their words.
void dspi_display_image(const SImage& rstImage, int nLevel);
const char* dspld_codec_type_to_string(uint16_t uCodec);
const char* dspld_encap_to_string(uint16_t uEncap);

// The console command "dspi", which is word 0.
void dspi_dbg_cmd(std::span<const std::string_view> words);

} // namespace JxTech
