#include "tests/temp_folder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace zelk::test {
namespace {

// Tests read what the program says in English, whatever the desktop of who runs them speaks.
const bool speaks_english = [] {
    for (const char* other : {"LC_ALL", "LC_MESSAGES", "LANGUAGE", "ZELK_LANG"}) unsetenv(other);
    return setenv("LANG", "C.UTF-8", 1) == 0;
}();

}  // namespace

TempFolder::TempFolder() {
    const char* base = std::getenv("TMPDIR");
    path_ = std::filesystem::canonical(base ? base : "/tmp").string() + "/zelk-test-XXXXXX";
    if (!mkdtemp(path_.data())) throw std::runtime_error("no folder for the test");
}

TempFolder::~TempFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}

std::string TempFolder::write(const std::string& name, const std::string& bytes) const {
    std::string path = path_ + "/" + name;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (fd < 0 || ::write(fd, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size()))
        throw std::runtime_error("can't write " + path);
    close(fd);
    return path;
}

std::string TempFolder::read(const std::string& name) const {
    std::ifstream in(path_ + "/" + name, std::ios::binary);
    std::ostringstream all;
    all << in.rdbuf();
    return all.str();
}

TempEnvironment::TempEnvironment(const char* name, const char* value) : name_(name) {
    const char* before = std::getenv(name);
    had_ = before != nullptr;
    if (had_) before_ = before;
    value ? setenv(name, value, 1) : unsetenv(name);
}

TempEnvironment::~TempEnvironment() {
    had_ ? setenv(name_.c_str(), before_.c_str(), 1) : unsetenv(name_.c_str());
}

}  // namespace zelk::test
