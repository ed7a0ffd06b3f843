#include "base/process/opener.h"

#include "base/process/child.h"

namespace zelk {

bool open_with_system(const std::string& target) {
    // What it opens stays when we go, and nobody waits for it.
    using Stream = Command::Stream;
    auto opener = Child::start({.argv = {"xdg-open", target},
                                .in = Stream::null,
                                .out = Stream::null,
                                .err = Stream::null,
                                .new_session = true,
                                .at_exit = AtExit::leave});
    return opener.has_value();
}

void reveal_in_folder(const std::string& path) {
    const size_t slash = path.rfind('/');
    if (slash != path.npos) (void)open_with_system(slash == 0 ? "/" : path.substr(0, slash));
}

}  // namespace zelk
