/*
 * Gives a test a folder and environment variables that last as long as an object does. TempFolder
 * makes its folder when built, and `write` and `read` take names relative to it. TempEnvironment
 * notes the old value, sets or removes the variable, and puts the old state back at its end, so
 * two objects for the same variable must end in the reverse order of their making.
 */
#include "tests/temp_folder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace zelk::test {
namespace {

// Without a value it is removed. Threads may read the environment at any time, also those of libraries, and
// `setenv` would free what they read: here all that ever was stays.
void set_variable(const std::string& name, const char* value) {
    // The deque is never destroyed and doesn't move its elements when it grows, so each array that
    // `environ` once pointed to stays where it was.
    static auto& lists = *new std::deque<std::vector<char*>>;
    std::vector<char*>& all = lists.emplace_back();
    for (char** each = environ; each && *each; ++each)
        if (!std::string_view(*each).starts_with(name + "=")) all.push_back(*each);
    if (value) all.push_back(::strdup((name + "=" + value).c_str()));
    all.push_back(nullptr);
    environ = all.data();
}

}  // namespace

TempFolder::TempFolder() {
    const char* base = std::getenv("TMPDIR");
    // Links are resolved first, so the path equals what a program started in the folder gets from
    // getcwd. mkdtemp then replaces the six X in place.
    path_ = std::filesystem::canonical(base ? base : "/tmp").string() + "/zelk-test-XXXXXX";
    if (!mkdtemp(path_.data())) throw std::runtime_error("no folder for the test");
}

TempFolder::~TempFolder() {
    // With an error code remove_all reports instead of throwing; an exception out of a destructor
    // would end the whole test program.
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
    // Tells an empty variable from a missing one: the first comes back as "NAME=", the second is
    // removed again.
    had_ = before != nullptr;
    if (had_) before_ = before;
    set_variable(name_, value);
}

TempEnvironment::~TempEnvironment() { set_variable(name_, had_ ? before_.c_str() : nullptr); }

}  // namespace zelk::test
