#include "DcmCore/CDriverParser.h"

#include "platform/Device.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szFILE[] = "/dev/userport/userport1";

std::string GetScalar(CDriverParser& rParser, const char* pszKey, bool bUseCache = false)
{
    CString strValue = "untouched";
    const bool bFound = rParser.GetScalarValue(pszKey, strValue, bUseCache);
    return bFound ? std::string(strValue.View()) : "none, " + std::string(strValue.View());
}

} // namespace

TEST(CDriverParser, FindsValuesByTheWholeKeyAtTheStartOfALine)
{
    const CBoardCopy board;
    board.Write(szFILE, "xtype=7\ntype=101\r\ntype=102\n=4\nname\nempty=\nmode=a=b c ");
    CDriverParser parser(szFILE);
    struct SCase
    {
        const char* pszKey;
        const char* pszValue;
    };
    constexpr SCase astCASES[] = {
        {"type", "101\r"}, {"ype", "none, untouched"}, {"typ", "none, untouched"},    {"name", "none, untouched"},
        {"empty", ""},     {"mode", "a=b c "},         {"absent", "none, untouched"},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(rstCase.pszValue, GetScalar(parser, rstCase.pszKey)) << rstCase.pszKey;
    }
}

TEST(CDriverParser, ReadsAListInTheOrderOfItsLines)
{
    const CBoardCopy board;
    board.Write(szFILE, "port[1].device=/dev/b\nport[0].device=/dev/"
                        "a\nport[2].name=x\nport[\nport[3]\n.device=no\nsport[0].device=no\nport[4].devices=no");
    CDriverParser parser(szFILE);
    CVector<CString> vecValues{"old"};
    EXPECT_TRUE(parser.GetVectorValue("port", "device", vecValues, false));
    EXPECT_EQ((CVector<CString>{"/dev/b", "/dev/a"}), vecValues);
    EXPECT_FALSE(parser.GetVectorValue("port", "speed", vecValues, true));
    EXPECT_TRUE(vecValues.IsEmpty());
}

TEST(CDriverParser, KeepsTheTextForThoseWhoWantTheCache)
{
    const CBoardCopy board;
    CDriverParser parser(szFILE);
    EXPECT_EQ("none, untouched", GetScalar(parser, "state", true)) << "no such file";
    board.Write(szFILE, "state=on\n");
    EXPECT_EQ("none, untouched", GetScalar(parser, "state", true));
    EXPECT_EQ("on", GetScalar(parser, "state"));

    EXPECT_TRUE(parser.SetScalarValue("state", "up"));
    EXPECT_EQ("on", GetScalar(parser, "state", true));
    parser.ClearCache();
    EXPECT_EQ("up", GetScalar(parser, "state", true));
}

TEST(CDriverParser, AWrittenLineLeavesNothingOfTheOldOne)
{
    struct SCase
    {
        const char* pszBefore;
        const char* pszAfter;
    };
    constexpr SCase astCASES[] = {
        {"state=off\nkey=1\n", "state=on\n\nkey=1\n"},
        {"state=on\nkey=1\n", "state=on\nkey=1\n"},
        {"a=1\nlonger=1\nkey=1\n", "state=on\n\n\n\n\nkey=1\n"},
        {"state=off", "state=on\n"},
        {"", "state=on"},
    };
    const CBoardCopy board;
    for (const SCase& rstCase : astCASES)
    {
        board.Write(szFILE, rstCase.pszBefore);
        EXPECT_TRUE(CDriverParser(szFILE).SetScalarValue("state", "on"));
        EXPECT_EQ(rstCase.pszAfter, board.Read(szFILE)) << rstCase.pszBefore;
    }
    EXPECT_FALSE(CDriverParser("/dev/absent").SetScalarValue("state", "on"));
    EXPECT_EQ("", board.Read("/dev/absent"));
}

// Drivers report no size, and send as much at a time as they like.
TEST(CDriverParser, ReadsADriverToItsEnd)
{
    struct CDriver : IPlayedDevice
    {
        std::optional<int> Open(int) override
        {
            constexpr char acTEXT[] = "state=on\nlast=1\0rest of the page";
            int anPipe[2];
            EXPECT_EQ(0, pipe(anPipe));
            EXPECT_EQ(ssize_t{sizeof acTEXT}, write(anPipe[1], acTEXT, sizeof acTEXT));
            close(anPipe[1]);
            return anPipe[0];
        }
    };
    PlayDevice("/dev/driver", std::make_shared<CDriver>());
    CDriverParser parser("/dev/driver");
    EXPECT_EQ("on", GetScalar(parser, "state"));
    EXPECT_EQ("1", GetScalar(parser, "last"));
    PlayDevice("/dev/driver", nullptr);
}

TEST(CDriverParser, RefusesTextsBeyondMeasure)
{
    const CBoardCopy board;
    board.Write(szFILE, "long=" + std::string(100'000, 'x') + "\nstate=on\n");
    CDriverParser parser(szFILE);
    EXPECT_EQ("none, untouched", GetScalar(parser, "long"));
    EXPECT_EQ("on", GetScalar(parser, "state"));

    parser.Initialize("/dev/zero");
    std::string strEndless(5'000'000, '\n');
    board.Write("/dev/zero", strEndless += "state=on\n");
    EXPECT_EQ("none, untouched", GetScalar(parser, "state"));
}

} // namespace JxTech
