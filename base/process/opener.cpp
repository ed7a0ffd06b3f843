#include "base/process/opener.h"

#include <cstdlib>
#include <memory>
#include <mutex>
#include <utility>

#include "base/files/path.h"
#include "base/net/url.h"
#include "base/process/child.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk {
namespace {

using Told = std::function<void(const std::string& target)>;

std::mutex told_mutex;
Told& told_of_nothing() {
    static Told told;
    return told;
}

// The desktop's opener says so at once; where it finds a program, it may stay as long as that.
constexpr int kSaysBy = 20'000;

}  // namespace

void when_nothing_opens(Told told) {
    const std::lock_guard lock(told_mutex);
    told_of_nothing() = std::move(told);
}

bool open_with_system(const std::string& wanted) {
    // Some desktops start what such a file names, which may be anything of a stranger's: it shows in its
    // folder.
    std::string file = wanted.starts_with('/') ? wanted : "", name = file;
    if (lower_ascii(wanted).starts_with("file:")) {
        file = wanted.substr(0, wanted.find_first_of("?#"));  // openers drop the rest
        name = percent_decode(file).value_or(file);
    }
    const bool starts = lower_ascii(file_ending(trim_white_space(name))) == "desktop";
    const std::string target = starts ? std::string(parent_path(file)) : wanted;
    // What it opens stays when we go, and nobody waits for it.
    using Stream = Command::Stream;
    auto opener = Child::start({.argv = {"xdg-open", target},
                                .in = Stream::null,
                                .out = Stream::null,
                                .err = Stream::null,
                                .new_session = true,
                                .at_exit = AtExit::leave});
    if (!opener) return false;
    const std::lock_guard lock(told_mutex);
    if (!told_of_nothing()) return true;
    auto child = std::make_shared<Child>(std::move(*opener));
    if (auto waits = Thread::start("opener", [child, target, told = told_of_nothing()] {
            const auto end = child->wait(Deadline::in_ms(kSaysBy));
            if (end && !end->ok()) told(target);
        }))
        waits->detach();
    return true;
}

bool open_page(const std::string& address) {
    return !address.empty() && !std::getenv("ZELK_NO_OPEN_BROWSER") && open_with_system(address);
}

void reveal_in_folder(const std::string& path) {
    const size_t slash = path.rfind('/');
    if (slash != path.npos) (void)open_with_system(slash == 0 ? "/" : path.substr(0, slash));
}

}  // namespace zelk
