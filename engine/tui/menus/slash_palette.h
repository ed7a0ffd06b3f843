#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/tui/menus/list_view.h"

namespace zelk::tui {

class Composer;
struct CommandEntry;

// A word that can follow a command, and the words that can follow it: a model, then its efforts.
struct PaletteWord {
    std::string name, detail;
    std::vector<std::string> aliases{};  // found by them too
    bool current{};                      // what holds now: selected while nothing is typed
    std::vector<PaletteWord> next{};
    bool goes_on{};  // more has to follow
    bool inert{};    // only told: "loading teams..."
};

// What can follow while a command is typed in the composer: the commands themselves, and after one of them
// its arguments. It stands under the composer.
class SlashPalette {
public:
    struct Source {  // what the command table knows only at each moment
        std::function<std::vector<PaletteWord>(const CommandEntry&)> words;  // that can follow it
        std::function<bool(const CommandEntry&)> offered{};                  // none: all are
        // Skills by such a name, with where they come from if that is wanted; none: there are none.
        std::function<std::vector<ListView::Item>(std::string_view typed, bool with_source)> skills{};
    };
    SlashPalette() = default;
    explicit SlashPalette(Source source) : source_(std::move(source)) {}

    void show_sections(bool show) { sections_ = show; }  // beside the commands
    void renew() { stale_ = true; }                      // the words may be others

    // After everything that may have changed the composer. Cheap when it hasn't.
    void update(const Composer& composer);
    bool open() const { return open_ && list_.size() > 0; }
    // What to say in the list's place where no word goes with what was typed; mostly empty.
    std::string_view remark() const { return open() ? std::string_view() : remark_; }

    // Gets keys before the composer: up and down choose, tab completes, left goes back to the word before,
    // escape closes.
    bool key(const Key& key, Composer& composer);

    const ListView::Item* selected() const { return open() ? list_.selected() : nullptr; }

    // What enter should run: the line as it was typed, or completed with the selected entry.
    std::string line(const Composer& composer) const;

    std::vector<Line> view(int columns, int rows, const Theme& theme) const;

private:
    void list_commands(std::string_view typed);
    void list_words(const std::vector<PaletteWord>& words, std::string_view typed);

    Source source_;
    ListView list_;
    std::string text_;    // of the composer, when the list was made for it
    std::string before_;  // the line up to the word that is chosen, with a blank; empty for commands
    std::vector<std::string> going_on_;  // the words of the list after which more has to follow
    std::string_view remark_;
    std::string meant_;  // the word that enter takes where nobody has gone to another; empty: as typed
    bool moved_{};
    bool open_{}, chosen_by_enter_{}, sections_{}, stale_{};
};

}  // namespace zelk::tui
