/*
 * Checks a byte buffer that can also be written and read bit by bit. Small cases pin down the
 * bounds of inserting, erasing and reading, and how bit fields and whole bytes share the content.
 * A random test then compares the written bits with a plain list of them and reads the fields
 * back. The last test sends blobs through a marshaler.
 */
#include "Cap/CBlob.h"

#include "Cap/CMarshaler.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

using namespace JxTech;

TEST(CBlob, InsertsWithinItsBounds)
{
    CBlob blob("abcdef", 6);
    const CBlob blobOther("XYZ", 3);
    // From index 1 to the end of "XYZ" is "YZ", which goes in before the "d".
    EXPECT_EQ(blob.Insert(3, blobOther, 1, CBlob::uTO_END), resS_OK);
    EXPECT_EQ(blob.View(), "abcYZdef");
    EXPECT_EQ(blob.Insert(3, blobOther, 4, CBlob::uTO_END), resFE_INVALID_ARGUMENT);
    // In 32 bits 2 + 0xFFFFFFFE wraps to 0, so a test of the sum against the size would let this
    // pass.
    EXPECT_EQ(blob.Insert(3, blobOther, 2, 0xFFFFFFFE), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(blob.Insert(9, "x", 1), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(blob.View(), "abcYZdef");

    // With the capacity down to the 8 bytes in use, the next insertion has to grow while its
    // source is the blob itself.
    blob.ReduceCapacity(0);
    EXPECT_EQ(blob.GetCapacity(), 8u);
    EXPECT_EQ(blob.Insert(1, blob, 0, CBlob::uTO_END), resS_OK);
    EXPECT_EQ(blob.View(), "aabcYZdefbcYZdef");
    // The count is cut at the end: of 16 bytes only the 2 from index 14 go.
    blob.Erase(14, 100);
    EXPECT_EQ(blob.View(), "aabcYZdefbcYZd");
}

TEST(CBlob, ReadsOnlyWhatIsThere)
{
    CBlob blob("abcd", 4);
    char sz[8] = {};
    EXPECT_EQ(blob.Read(sz, 0), nullptr);
    EXPECT_EQ(blob.Read(sz, 5), nullptr);
    EXPECT_EQ(blob.Read(sz, 3), sz);
    EXPECT_STREQ(sz, "abc");
    // The size itself is no valid index here. The refusal leaves the read position at 3, so 'd'
    // comes next.
    EXPECT_EQ(blob.SetReadIndex(4), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(*blob.ReadNoCopy(1), 'd');
    EXPECT_EQ(blob.ReadNoCopy(0), nullptr);

    // The content may shrink behind the reader's back.
    blob.Erase(1, 3);
    // The reader stood at 4 and 1 byte is left. The answer has to be 0, not the wrapped
    // difference.
    EXPECT_EQ(blob.GetUnreadBits(), 0u);
    EXPECT_EQ(blob.Read(sz, 1), nullptr);
    EXPECT_EQ(blob.ReadNoCopy(1), nullptr);
    blob.EraseAll();
    // An empty blob does accept 0, although that equals its size.
    EXPECT_EQ(blob.SetReadIndex(0), resS_OK);
}

TEST(CBlob, KeepsBitsApartFromBytes)
{
    CBlob blob;
    const uint8_t uOneZeroOne = 0xA0;
    const uint8_t uOnes = 0xFF;
    // The bits 101 are followed by six ones: 10111111 is 0xBF, and the last one opens a new byte,
    // 0x80.
    blob.AppendBits(&uOneZeroOne, 3, 0);
    blob.AppendBits(&uOnes, 6, 1);
    EXPECT_EQ(blob.View(), "\xBF\x80");

    // Whole bytes start after the partly filled one, whose free bits stay zero.
    blob.Append("x");
    blob.AppendBits(&uOnes, 8, 0);
    blob.Append("y");
    blob.AppendBits(&uOnes, 1, 0); // Not into the "y", though that byte is the last.
    EXPECT_EQ(blob.View(), "\xBF\x80x\xFFy\x80");
    blob.RealignAppendBits(8);
    // The end is already on a byte boundary after the first call, so the second adds nothing.
    blob.RealignAppendBits(8);
    EXPECT_EQ(blob.GetSize(), 6u);
    blob.AppendBits(&uOnes, 1, 0);
    // The single bit opened a seventh byte; filling up to a multiple of 32 bits makes it 8.
    blob.RealignAppendBits(32);
    EXPECT_EQ(blob.GetSize(), 8u);

    CBlob blobMixed;
    blobMixed.AppendBits(&uOnes, 3, 0);
    blobMixed.Append("x");
    blobMixed.RealignAppendBits(8); // In a new byte, up to its end.
    blobMixed.AppendBits(&uOnes, 8, 0);
    // The explicit length keeps the zero byte from ending the expected text.
    EXPECT_EQ(blobMixed.View(), std::string_view("\xE0x\0\xFF", 4));

    uint8_t u = 0x80;
    // The bits 101 land behind the first bit of u, which is kept: 11010000 is 0xD0. Of 64 bits 61
    // remain.
    blob.ReadBits(&u, 3, 1);
    EXPECT_EQ(u, 0xD0);
    EXPECT_EQ(blob.GetUnreadBits(), 61u);
    char c = 0;
    // Reading a whole byte drops the 5 unread bits of the first one and takes the second.
    blob.Read(&c, 1);
    EXPECT_EQ(c, '\x80');
    // One bit into the third byte, realigning moves on to the next boundary, index 3.
    blob.SkipReadBits(1);
    blob.RealignReadBits(8);
    EXPECT_EQ(blob.GetReadIndex(), 3u);
}

TEST(CBlob, ReadsBackRandomBitFields)
{
    std::mt19937 random(3);
    CBlob blob;
    std::vector<bool> bits;
    struct SField
    {
        unsigned uBits;
        unsigned uStart;
        uint8_t au[10];
    };
    std::vector<SField> fields;
    for (unsigned u = 0; u < 2000; ++u)
    {
        // At most 69 bits from bit 7 on reach bit 76, which fits the 80 bits of au.
        SField field{static_cast<unsigned>(random() % 70), static_cast<unsigned>(random() % 8), {}};
        for (uint8_t& ru : field.au)
        {
            ru = static_cast<uint8_t>(random());
        }
        blob.AppendBits(field.au, field.uBits, field.uStart);
        for (unsigned v = field.uStart; v < field.uStart + field.uBits; ++v)
        {
            // Bit 0 is the highest of its byte, hence 7 - v % 8.
            bits.push_back(field.au[v / 8] >> (7 - v % 8) & 1);
        }
        fields.push_back(field);
    }
    ASSERT_EQ(blob.GetSize(), (bits.size() + 7) / 8);
    for (size_t u = 0; u < bits.size(); ++u)
    {
        ASSERT_EQ(blob.Span()[u / 8] >> (7 - u % 8) & 1, bits[u]);
    }
    for (const SField& rField : fields)
    {
        uint8_t au[10] = {};
        blob.ReadBits(au, rField.uBits, rField.uStart);
        for (unsigned v = 0; v < 80; ++v)
        {
            // Bits outside the field must keep the zeros that au started with.
            const bool bWithin = v >= rField.uStart && v < rField.uStart + rField.uBits;
            ASSERT_EQ(au[v / 8] >> (7 - v % 8) & 1, bWithin && (rField.au[v / 8] >> (7 - v % 8) & 1));
        }
    }
}

TEST(CBlob, TravelsThroughAMarshaler)
{
    InitializeCMarshaler();
    {
        const std::string strLong(5000, 'l');
        CMarshaler marshaler;
        marshaler << CBlob() << CBlob(strLong.data(), 5000) << CBlob("ab", 2);
        // Old content must be replaced by each extraction, even by that of an empty blob.
        CBlob blob("former", 6);
        for (std::string_view text : {std::string_view(), std::string_view(strLong), std::string_view("ab")})
        {
            marshaler >> blob;
            EXPECT_EQ(blob.View(), text);
        }
    }
    FinalizeCMarshaler();
}
