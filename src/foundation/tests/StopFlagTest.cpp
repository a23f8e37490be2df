#include "foundation/StopFlag.h"

#include "foundation/Parallel.h"

#include <gtest/gtest.h>

#include <atomic>

namespace osmara {

TEST(StopScope, AlsoAppliesToTheThreadsOfRunParallel)
{
    std::atomic<bool> isOver = false;
    EXPECT_FALSE(IsStopped());
    {
        const StopScope outer([&] { return isOver.load(); });
        const StopScope inner(NeverStop);
        EXPECT_FALSE(IsStopped());
        std::atomic<int> stopped = 0;
        RunParallel(64, [&](size_t) {
            isOver = true;
            stopped += IsStopped();
        });
        EXPECT_EQ(stopped, 64);
    }
    EXPECT_FALSE(IsStopped());
}

}
