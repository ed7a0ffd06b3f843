#include <unistd.h>

#include <cstdint>
#include <cstdlib>

#include "base/files/file.h"
#include "base/git/config_text.h"
#include "base/git/ignore_rules.h"
#include "base/git/index.h"
#include "base/git/stamped_index.h"

using namespace zelk;
using namespace zelk::git;

// A repository comes from anywhere, and so do its files. The first byte chooses which of them this is.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] % 4 == 0) {
        parse_git_config(text);
    } else if (data[0] % 4 == 1) {  // ignore rules, and in the first line the path that they are for
        std::string_view path = text.substr(0, text.find('\n'));
        IgnoreRules above("", text.substr(path.size()), nullptr),
            rules("a/", text.substr(path.size()), &above);
        for (bool flag : {false, true}) IgnoreRules::ignores(&rules, "a/" + std::string(path), flag, flag);
    } else {
        char name[] = "/tmp/index_XXXXXX";  // links aren't followed: no file in memory
        Fd file(::mkstemp(name));
        if (!file || !write_all_at(file.get(), text, 0)) std::abort();
        auto tracked = TrackedPaths::read(name, data[0] % 4 == 3);
        if (auto stamped = read_stamped_index(name, data[0] % 4 == 3))
            for (const StampedEntry& entry : stamped->entries)
                if (entry.path.empty() || entry.path.size() > 4096) std::abort();
        ::unlink(name);
        if (!tracked && tracked.error().name.empty()) std::abort();
        if (tracked) tracked->has_file("a");
    }
    return 0;
}
