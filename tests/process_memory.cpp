/*
 * Reads memory use and thread switches from the text files below /proc. One helper finds a label
 * and takes the number behind it, another names the process's folder, and the public functions
 * build on both.
 */
#include "tests/process_memory.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/files/file.h"

namespace zelk::test {
namespace {

// A label that isn't there gives 0, as does a file that can't be read.
double value_of(const std::string& file, std::string_view what) {
    const std::string text = read_file(file, 1 << 16).value_or("");
    const size_t at = text.find(std::string(what) + ':');
    return at == text.npos ? 0 : std::atof(text.c_str() + at + what.size() + 1);
}

std::string folder_of(pid_t process) {
    return "/proc/" + (process ? std::to_string(process) : std::string("self"));
}

}  // namespace

double memory_mib(std::string_view what, pid_t process) {
    return value_of(folder_of(process) + (what.starts_with("Vm") ? "/status" : "/smaps_rollup"), what) / 1024;
}

MoreMemory::MoreMemory() {
    std::ofstream("/proc/self/clear_refs") << "5";  // the most is counted anew
    before_ = memory_mib("VmRSS");
}

double most_mib_of(const Command& command) {
    const Deadline soon = Deadline::in_ms(100);  // what ends within a few milliseconds runs again and again
    double most = 0;
    do {
        auto child = Child::start(command);
        if (!child) return 0;
        // Read before each wait, since the figure goes with the process: without a pause in the
        // first 100 ms, then every 10 ms.
        do most = std::max(most, memory_mib("VmHWM", child->pid()));
        while (!child->wait(Deadline::in_ms(soon.passed() ? 10 : 0)));
    } while (!soon.passed());
    return most;
}

int64_t wakeups(pid_t process) {
    double all = 0;
    // The newline before the label keeps it from matching inside "nonvoluntary_ctxt_switches".
    for (const auto& task : std::filesystem::directory_iterator(folder_of(process) + "/task"))
        all += value_of(task.path() / "status", "\nvoluntary_ctxt_switches");
    return static_cast<int64_t>(all);
}

}  // namespace zelk::test
