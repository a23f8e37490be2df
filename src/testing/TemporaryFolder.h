#pragma once

#include <stdlib.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <system_error>

namespace osmara {

// An empty folder for a test or a benchmark, deleted with everything in it.
class TemporaryFolder {
public:
    TemporaryFolder()
    {
        if (!mkdtemp(path.data()))
            throw std::system_error(errno, std::generic_category(), path);
    }
    ~TemporaryFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(path, ignored);
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    const std::string& Path() const { return path; }

private:
    std::string path = std::filesystem::temp_directory_path() / "osmara-XXXXXX";   // the system fills in the last six
};

}
