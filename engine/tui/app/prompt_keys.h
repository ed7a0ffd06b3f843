#pragma once
#include <cstdint>
#include <string_view>

#include "engine/tui/app/shortcut_keys.h"
#include "engine/tui/render/notice_rows.h"
#include "engine/tui/view/footer.h"

namespace zelk::tui {

struct Face;
struct Key;
class PromptArea;

// What escape does now when it is pressed twice. Hints to it ask here, too.
enum class EscapeUse { nothing, stop_hooks, clear, stop_turn };
EscapeUse escape_use(Face& face);

// What keys do in the composer of the agent that shows.
class PromptKeys {
public:
    explicit PromptKeys(Face& face);

    void take(const Key& key);
    // What a second key does yet that the first one announced.
    Footer::Armed armed() const;

private:
    void enter();
    void escape();
    void interrupt();
    void use(const Shortcut& shortcut);
    void say(std::string_view about, std::string_view text, Notice::Tone tone = Notice::Tone::info);
    void say_remark();
    PromptArea& prompt() const;

    Face& face_;
    const ShortcutKeys& shortcuts_;
    int64_t exit_armed_until_ = 0, clear_armed_until_ = 0, cancel_armed_until_ = 0;
};

}  // namespace zelk::tui
