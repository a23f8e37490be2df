#include <filesystem>
#include <gtest/gtest.h>
#include <unistd.h>

// Logs and data files go below the current folder, so each test process gets an empty one of its own.
int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();

    std::string folder = (std::filesystem::temp_directory_path() / "osmara-test-XXXXXX").string();
    if (!mkdtemp(folder.data()))
        return 1;
    std::filesystem::current_path(folder);
    const int result = RUN_ALL_TESTS();
    std::filesystem::current_path("/");
    std::filesystem::remove_all(folder);
    return result;
}
