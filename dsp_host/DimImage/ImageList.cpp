#include "DimImage/ImageList.h"

#include "Cap/ByteCursor.h"
#include "DimApi/DimHost.h"
#include "DimOs/KitLock.h"
#include "DimOs/Memory.h"

#include <algorithm>
#include <optional>

namespace JxTech
{

struct SImageAccess
{
    bool m_bInUse = false;
    std::span<const uint8_t> m_rest;
};

namespace
{

using CBytes = std::span<const uint8_t>;

std::span<SImage> g_images;
std::span<SImageAccess> g_accesses;
uint32_t g_uExcluded; // Bit N hides image N.

// Its offsets count from its own start.
struct SHeader
{
    uint32_t m_uId, m_uSections, m_uSectionTable, m_uInfoPage, m_uMicroPage, m_uText, m_uNext;
};

CBytes From(CBytes bytes, size_t uOffset)
{
    return bytes.subspan(std::min(uOffset, bytes.size()));
}

unsigned long AddressOf(CBytes bytes)
{
    return reinterpret_cast<uintptr_t>(bytes.data());
}

// Where the first header stands, or nothing for a block that is refused.
std::optional<CBytes> Unwrap(CBytes block)
{
    constexpr uint32_t uBIG_ENDIAN = 0xFF544E49;
    constexpr uint32_t uLITTLE_ENDIAN = 0x494E54FF;
    constexpr uint32_t uCOMPRESSED = 1;
    constexpr uint32_t uDSP_IMAGE = 4;

    std::array<uint32_t, 9> auWrapper;
    CByteReader reader(block);
    std::ranges::generate(auWrapper, [&] { return reader.Read<uint32_t>(); });
    if (auWrapper[0] == uLITTLE_ENDIAN)
    {
        std::ranges::transform(auWrapper, auWrapper.begin(), [](uint32_t u) { return __builtin_bswap32(u); });
    }
    if (auWrapper[0] != uBIG_ENDIAN)
    {
        return block;
    }
    if ((auWrapper[8] & uCOMPRESSED) != 0)
    {
        XdbgPutS("Error: DSP Image is compressed\n");
        return std::nullopt;
    }
    if ((auWrapper[8] & 0xFE) != uDSP_IMAGE)
    {
        XdbgPutS("Warning: DSP Image is not marked as a DSP image\n");
    }
    return From(block, auWrapper[2]);
}

std::optional<SHeader> ReadHeader(CBytes image)
{
    constexpr uint32_t uMAGIC = 1072;

    CByteReader reader(image);
    SHeader st;
    if (reader.Read<uint32_t>() >> 16 != uMAGIC ||
        !reader.ReadInto(st.m_uId, st.m_uSections, st.m_uSectionTable, st.m_uInfoPage, st.m_uMicroPage, st.m_uText,
                         st.m_uNext))
    {
        return std::nullopt;
    }
    return st;
}

void ReportBadHeader(size_t uNumber, CBytes image)
{
    if (uNumber == 0)
    {
        XdbgPrintf("Error: DSP Image header does not appear correct addr=%8.8lX\n", AddressOf(image));
        return;
    }
    XdbgPrintf("Error: DSP Image header #%zu does not appear correct addr=%8.8lX\n", uNumber + 1, AddressOf(image));
}

// 0 when a header is wrong.
size_t CountImages(CBytes image)
{
    for (size_t uCount = 0;; ++uCount)
    {
        const std::optional<SHeader> stHeader = ReadHeader(image);
        if (!stHeader)
        {
            ReportBadHeader(uCount, image);
            return 0;
        }
        if (stHeader->m_uNext == 0)
        {
            return uCount + 1;
        }
        image = From(image, stHeader->m_uNext);
    }
}

template <class T>
std::span<T> Allocate(size_t uCount)
{
    T* pRecords = static_cast<T*>(gg_malloc(uCount * sizeof(T)));
    const std::span<T> records(pRecords, pRecords != nullptr ? uCount : 0);
    std::uninitialized_value_construct(records.begin(), records.end());
    return records;
}

bool BuildRecord(size_t uNumber, CBytes image, const SHeader& rstHeader, SImage& rstImage)
{
    rstImage.m_uId = rstHeader.m_uId;

    CByteReader page(rstHeader.m_uInfoPage != 0 ? From(image, rstHeader.m_uInfoPage) : CBytes());
    std::ranges::generate(rstImage.m_stInfo.m_auWords, [&] { return page.Read<uint16_t>(); });

    const CBytes text = From(image, rstHeader.m_uText);
    const std::string_view strText(reinterpret_cast<const char*>(text.data()), text.size());
    rstImage.m_strText = rstHeader.m_uText != 0 ? strText.substr(0, strText.find('\0')) : "(none)";

    rstImage.m_sections = Allocate<SImageSection>(rstHeader.m_uSections);
    if (rstImage.m_sections.size() != rstHeader.m_uSections)
    {
        XdbgPrintf("Error: Can't allocate space for %u overlay descriptiors for image 0x%8.8X\n", rstHeader.m_uSections,
                   rstHeader.m_uId);
        return false;
    }
    CByteReader table(From(image, rstHeader.m_uSectionTable));
    for (SImageSection& rstSection : rstImage.m_sections)
    {
        uint32_t uOffset, uLength;
        if (!table.ReadInto(rstSection.m_uKey, rstSection.m_uFormat, uOffset, uLength) ||
            uLength > From(image, uOffset).size())
        {
            ReportBadHeader(uNumber, image);
            return false;
        }
        rstSection.m_data = From(image, uOffset).first(uLength);
    }
    return true;
}

uint32_t ExclusionBit(const SImage& rstImage)
{
    const size_t uIndex = &rstImage - g_images.data();
    return uIndex < 32 ? 1u << uIndex : 0;
}

void Show(std::span<const std::string_view> arguments)
{
    if (arguments.empty())
    {
        XdbgPrintf("%zu dsp images\n", g_images.size());
        for (const SImage& rstImage : g_images)
        {
            dspi_display_image(rstImage, (g_uExcluded & ExclusionBit(rstImage)) != 0 ? 0 : 1);
        }
        return;
    }
    const uint32_t uId = ParseNumber(arguments[0], 16);
    const int nLevel = arguments.size() > 1 ? static_cast<int>(ParseNumber(arguments[1])) : 2;
    const SImage* pstImage = dspld_find_image(uId);
    if (pstImage == nullptr)
    {
        XdbgPrintf("DSP Image ID 0x%8.8X not found\n", uId);
        return;
    }
    XdbgPrintf("DSP Image ID 0x%8.8X, show level %d\n", uId, nLevel);
    dspi_display_image(*pstImage, nLevel);
}

void Select(std::span<const std::string_view> arguments)
{
    if (arguments.size() < 2)
    {
        XdbgPutS("dspi ctrl <image_id> <1:disable,0:enable>\n");
        return;
    }
    const auto it = std::ranges::find(g_images, ParseNumber(arguments[0]), &SImage::m_uId);
    if (it != g_images.end())
    {
        CKitLock lock;
        const uint32_t uBit = ExclusionBit(*it);
        g_uExcluded = ParseNumber(arguments[1]) != 0 ? g_uExcluded | uBit : g_uExcluded & ~uBit;
    }
}

} // namespace

const SImageSection* SImage::FindSection(uint32_t uKey) const
{
    const SImageSection* pstFound = nullptr;
    for (const SImageSection& rstSection : m_sections)
    {
        if (rstSection.m_uKey == uKey && (pstFound == nullptr || uKey == 0))
        {
            pstFound = &rstSection;
        }
    }
    return pstFound;
}

bool dspld_init_images(std::span<const uint8_t> block)
{
    g_images = {};
    if (block.empty())
    {
        XdbgPutS("Error: no DSP Image present\n");
        return false;
    }
    std::optional<CBytes> image = Unwrap(block);
    const size_t uCount = image ? CountImages(*image) : 0;
    if (uCount == 0)
    {
        return false;
    }
    const std::span<SImage> images = Allocate<SImage>(uCount);
    if (images.empty())
    {
        XdbgPrintf("Error: Can't allocate space for %zu DSP images\n", uCount);
        return false;
    }
    for (size_t uNumber = 0; uNumber < uCount; ++uNumber)
    {
        const SHeader stHeader = *ReadHeader(*image);
        if (!BuildRecord(uNumber, *image, stHeader, images[uNumber]))
        {
            return false;
        }
        image = From(*image, stHeader.m_uNext);
    }
    g_images = images;
    return true;
}

std::span<const SImage> dspld_image_list()
{
    return g_images;
}

void dspi_create(size_t uOpenImages)
{
    g_accesses = GgPermanent<SImageAccess>(uOpenImages, 263, "dspi_create - Cannot allocate permanent memory!");
}

void dspld_forget_images()
{
    g_images = {};
    g_accesses = {};
    g_uExcluded = 0;
}

const SImage* dspld_find_image(uint32_t uId)
{
    CKitLock lock;
    const auto it = std::ranges::find_if(g_images, [&](const SImage& rstImage) {
        return rstImage.m_uId == uId && (g_uExcluded & ExclusionBit(rstImage)) == 0;
    });
    return it != g_images.end() ? &*it : nullptr;
}

SImageAccess* dspi_image_open(uint32_t uImageId)
{
    return dspi_image_open_section(uImageId, 0);
}

SImageAccess* dspi_image_open_section(uint32_t uImageId, uint32_t uKey)
{
    const SImage* pstImage = dspld_find_image(uImageId);
    const SImageSection* pstSection = pstImage != nullptr ? pstImage->FindSection(uKey) : nullptr;
    const auto it = std::ranges::find(g_accesses, false, &SImageAccess::m_bInUse);
    if (pstSection == nullptr || it == g_accesses.end())
    {
        return nullptr;
    }
    *it = {true, pstSection->m_data};
    return &*it;
}

std::span<const uint8_t> dspi_image_read(SImageAccess* pImage, size_t uMaxBytes)
{
    const CBytes block = pImage->m_rest.first(std::min(uMaxBytes, pImage->m_rest.size()));
    pImage->m_rest = pImage->m_rest.subspan(block.size());
    return block;
}

void dspi_image_close(SImageAccess* pImage)
{
    pImage->m_bInUse = false;
}

void dspi_dbg_cmd(std::span<const std::string_view> words)
{
    if (words.size() < 2)
    {
        XdbgPutS("dspi show [<image_id> <level>]\n"
                 "     level is 1 for least info up to 4 for most\n"
                 "     levels at or above 4 produce several minutes worth of listings\n"
                 "dspi select <image_id> <1:disable,0:enable>\n"
                 "     1 to disable download of a image, 0 - to include in the download list\n");
        return;
    }
    if (words[1] != "show" && words[1] != "select")
    {
        XdbgPutS("unknown command use dspi for help\n");
        return;
    }
    (words[1] == "show" ? Show : Select)(words.subspan(2));
    XdbgPutS("OK\n");
}

} // namespace JxTech
