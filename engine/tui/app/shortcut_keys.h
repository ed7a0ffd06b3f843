#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/files/watch.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/commands/shortcuts.h"

namespace zelk::tui {

struct Face;

// The keys that a person has bound, as their settings have them now. All of them hold, or none: who reads
// that one is wrong mends it, and those before go on until then.
class ShortcutKeys {
public:
    explicit ShortcutKeys(Face& face);

    const Shortcut* find(const Key& key) const { return find_shortcut(shortcuts_, key); }
    void watch();  // the settings file

private:
    void look();
    void take(std::string problem);

    Face& face_;
    std::vector<Shortcut> shortcuts_;
    std::string seen_;  // the setting, when it was last read
    std::optional<FileWatch> file_;
    Waker events_;
    Jobs jobs_;
};

std::unique_ptr<Feature> watch_shortcuts(Face& face);

}  // namespace zelk::tui
