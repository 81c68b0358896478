#include "SipCore/testing/SSipCoreBed.h"

namespace JxTech
{

namespace
{

TEST(CSipRequestContext, SendsARequestAndReportsItsResponsesInOrder)
{
    SSipCoreBed bed;
    bed.MakeContext({"CTestConnectionSvc", "CTestSvc"});
    EXPECT_EQ(resS_OK, bed.Send(MakePacket({})));
    bed.Respond(180);
    bed.Respond(200);
    EXPECT_EQ("INVITE arrived event:180 event:200 ", bed.Take());
}

} // namespace

} // namespace JxTech
