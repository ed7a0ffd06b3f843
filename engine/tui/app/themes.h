#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/files/watch.h"
#include "engine/config/themes/find_theme.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {

struct Face;

// The colours that show, in all agents: those that the setting names, as their file is now.
class Themes {
public:
    explicit Themes(Face& face);

    const Theme& shown();  // for the terminal as it is; made anew only when something has changed
    // Once for each change: all that is drawn must be laid out anew.
    bool changed() { return std::exchange(changed_, false); }

    void watch();  // the theme's files, and what others choose in the settings
    void look();   // for themes that came or went, beside the loop
    std::vector<PaletteWord> words();
    const config::themes::Catalogue& catalogue() const { return catalogue_; }
    bool is_unusable() const;                    // the chosen one doesn't load: the program's own show
    std::string refusal(std::string_view name);  // why that one can't be chosen; empty: it can

private:
    struct Wish {
        std::string name;
        bool dark{}, bands{};
        Colour background;
        uint64_t version{};
        bool operator==(const Wish&) const = default;
    };
    std::optional<config::themes::Colours> colours_of(const Wish& wish);
    void watch_files(const std::string& name, const config::themes::NamedTheme& theme);
    void take_changes();
    void follow_settings();

    Face& face_;
    std::optional<Wish> made_for_;
    config::themes::Colours colours_;
    Theme theme_;
    uint64_t version_{};
    bool changed_{}, broken_{}, told_{};
    std::optional<FileWatch> files_;
    std::string settings_file_;
    std::vector<std::string> watched_;
    Waker events_;
    config::themes::Catalogue catalogue_;
    Jobs jobs_;
};

std::unique_ptr<Feature> watch_themes(Face& face);

}  // namespace zelk::tui
