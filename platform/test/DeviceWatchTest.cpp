/*
 * Checks that CDeviceWatch makes its descriptor readable when a plain file is written or replaced,
 * but not when it is read. The board copy has to exist before the watch opens its path.
 */
#include "platform/CDeviceWatch.h"

#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <poll.h>

#include <filesystem>

using namespace JxTech;

TEST(CDeviceWatch, TellsWhoeverChangesAPlainFile)
{
    const char* const pszFile = "/dev/reset_button";
    const CBoardCopy board;
    CDeviceWatch watch;
    ASSERT_TRUE(watch.Open(pszFile));
    const auto hasChanged = [&] {
        pollfd device = {watch.GetDescriptor(), POLLIN, 0};
        const bool bChanged = poll(&device, 1, 0) == 1;
        // Clears all that has gathered, so three writes are told once and the next look finds
        // nothing.
        watch.Forget();
        return bChanged;
    };
    EXPECT_FALSE(hasChanged());
    board.Read(pszFile);
    EXPECT_FALSE(hasChanged());
    for (int i = 0; i < 3; ++i)
    {
        board.Write(pszFile, "state=on\n");
    }
    EXPECT_TRUE(hasChanged());
    EXPECT_FALSE(hasChanged());

    // As an editor does.
    board.Write("/dev/new", "state=off\n");
    std::filesystem::rename(RootedPath("/dev/new"), RootedPath(pszFile));
    EXPECT_TRUE(hasChanged());
    board.Write(pszFile, "state=on\n");
    // The file under this name is now another one, so the watch must follow the name and not the
    // file it first opened.
    EXPECT_TRUE(hasChanged());

    EXPECT_FALSE(watch.Open("/dev/absent"));
    EXPECT_EQ(-1, watch.GetDescriptor());
}
