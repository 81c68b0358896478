/*
 * Feeds text lines through a pipe to mpParse and compares the name and the values it delivers.
 * Name, values and pipe belong to the fixture and carry over from one call to the next, so a test
 * must take out the values of one line before it parses another.
 */
#include "Config/StreamParser.h"

#include "Cap/CBlob.h"

#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

namespace JxTech
{

class StreamParser : public testing::Test
{
protected:
    StreamParser() { EXPECT_EQ(pipe(m_anPipe), 0); }
    ~StreamParser() override
    {
        close(m_anPipe[0]);
        close(m_anPipe[1]);
        m_values.Clear();
    }
    // Writing and parsing share one thread, so the text must fit into the pipe's buffer; otherwise
    // write would block with nobody reading.
    void Write(const std::string& rstrText)
    {
        EXPECT_EQ(write(m_anPipe[1], rstrText.data(), rstrText.size()), static_cast<ssize_t>(rstrText.size()));
    }
    // Takes raw bytes, so T must have the width the value was parsed with; a wrong one would shift
    // everything after it.
    template <typename T>
    T Take()
    {
        T value{};
        m_values.Extract(&value, sizeof value);
        return value;
    }

    int m_anPipe[2];
    CString m_strName;
    CMarshaler m_values;
};

TEST_F(StreamParser, ReadsEveryKindOfValue)
{
    // A number without suffix is an int32_t. A doubled quote stands for one, and "#" or ")" inside
    // quotes is plain text. The lone quote in the comment must not open a string.
    Write("  ev_1 ( -12, 200u8,\t-5s64, 7u, 1.5e-3, .5, \"say \"\"#)\"\"\", {0aFF}, {} ) # comment \"\n"
          "next()\n");
    ASSERT_TRUE(mpParse(m_anPipe[0], m_strName, m_values));
    EXPECT_STREQ(m_strName.CStr(), "ev_1");
    EXPECT_EQ(Take<int32_t>(), -12);
    EXPECT_EQ(Take<uint8_t>(), 200);
    EXPECT_EQ(Take<int64_t>(), -5);
    EXPECT_EQ(Take<uint32_t>(), 7u);
    EXPECT_EQ(Take<double>(), 0.0015);
    EXPECT_EQ(Take<double>(), 0.5);
    CString strText;
    CBlob blobBytes;
    CBlob blobNone;
    m_values >> strText >> blobBytes >> blobNone;
    EXPECT_STREQ(strText.CStr(), "say \"#)\"");
    EXPECT_EQ(blobBytes, CBlob("\x0a\xff", 2));
    EXPECT_TRUE(blobNone.IsEmpty());
    EXPECT_TRUE(m_values.IsEmpty());

    // Shows that the first call stopped at its own line end.
    ASSERT_TRUE(mpParse(m_anPipe[0], m_strName, m_values));
    EXPECT_STREQ(m_strName.CStr(), "next");
}

TEST_F(StreamParser, RefusesWhatIsWrongAndGoesOn)
{
    // Several cases sit just past a limit: 256 for u8, 2147483648 for int32_t, and one hex digit
    // where a byte needs two.
    for (const char* pszLine : {"",       "name",    "1name()",  "a(",       "a(1",           "a(1,)",  "a(,1)",
                                "a(1 2)", "a() b",   "a(256u8)", "a(-1u)",   "a(2147483648)", "a(1s9)", "a(\"open)",
                                "a({0})", "a({0g})", "a(--1)",   "a(1.2.3)", "a(-)",          "a(1, x)"})
    {
        Write(std::string(pszLine) + "\nnext(1)\n");
        EXPECT_FALSE(mpParse(m_anPipe[0], m_strName, m_values)) << pszLine;
        // In "a(1," a good value comes before the error; it must not stay behind.
        EXPECT_TRUE(m_values.IsEmpty()) << pszLine;
        // The bad line must be used up to its end, or its rest would spoil this one.
        ASSERT_TRUE(mpParse(m_anPipe[0], m_strName, m_values)) << "after " << pszLine;
        EXPECT_EQ(Take<int32_t>(), 1);
    }
}

} // namespace JxTech
