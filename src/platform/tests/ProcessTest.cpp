#include "platform/Process.h"

#include <gtest/gtest.h>

#include <csignal>

#include <unistd.h>

using namespace osmara;

TEST(ProcessDeathTest, AHangingEndIsCutShort)
{
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto hang = [] {
        OnTermination([] { EndWithin(1); });
        raise(SIGTERM);
        EndWithin(1000);   // puts nothing off
        sleep(60);
    };
    EXPECT_EXIT(hang(), testing::KilledBySignal(SIGALRM), "");
}
