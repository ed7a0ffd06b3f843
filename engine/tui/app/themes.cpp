/*
 * Works out the colours that the interface shows and keeps them in step with the settings, the
 * terminal and the theme files. shown() gathers what the result depends on into a Wish and makes
 * the theme anew only when that differs from the last one. Watched files feed this through
 * take_changes(): a theme file raises version_, while the settings file is read again by a job.
 * Files are followed only after watch(); shown() works without it. The rest lists themes for the
 * palette and explains why one can't be chosen.
 */
#include "engine/tui/app/themes.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {
namespace {

using namespace config::themes;
using Outcome = NamedTheme::Outcome;
using Tone = Notice::Tone;

bool is_pinned() { return !trim(environment_variable("ZELK_THEME")).empty(); }

}  // namespace

Themes::Themes(Face& face)
    : face_(face),
      colours_(own_colours(false)),
      events_(face.loop, [this] { take_changes(); }),
      jobs_(face.loop) {}

const Theme& Themes::shown() {
    // version_ is there to make two otherwise equal wishes differ, so an edited theme file is read
    // again though its name is the same.
    Wish wish{.name = face_.settings->now()->settings.theme,
              .dark = face_.screen.dark(),
              .bands = face_.settings->now()->settings.message_background,
              .background = face_.screen.background(),
              .version = version_};
    if (made_for_ == wish) return theme_;
    // colours_of() compares with made_for_, so this must come before the new wish replaces it. On
    // nullopt colours_ stays as it was.
    if (auto colours = colours_of(wish)) colours_ = *std::move(colours);
    made_for_ = std::move(wish);
    theme_ = make_theme(colours_, made_for_->background);
    if (!made_for_->bands) theme_.card = {};
    if (environment_variable("NO_COLOR").empty())
        face_.screen.set_colours(theme_.foreground, theme_.background);
    return theme_;
}

// Nothing where those that show are better than none: their file has just been broken.
std::optional<Colours> Themes::colours_of(const Wish& wish) {
    const std::string_view word = reserved_word(wish.name);
    // Where the name doesn't set a mode the terminal decides; "light" and "dark" hold whatever its
    // background is.
    const bool light = word.empty() || word == "zelk" || word == "off" ? !wish.dark : word == "light";
    // True if the same theme showed properly until now: colours_ still holds its colours, which
    // can then outlive a broken or deleted file. broken_ must be read here, before it is reset.
    const bool was_shown = made_for_ && made_for_->name == wish.name && !broken_;
    broken_ = false;
    if (word == "off") return terminal_colours(light);
    if (!word.empty() || wish.name.empty()) return own_colours(light);

    const NamedTheme theme = find_theme(wish.name, light);
    watch_files(wish.name, theme);
    if (theme.colours) return theme.colours;
    if (was_shown && theme.outcome != Outcome::other_mode) {
        const std::string name = printable(wish.name);
        const std::string why =
            theme.outcome == Outcome::problem ? problem_text(theme.problem) : name + "'s file is gone";
        say(face_.agents.shown(), Tone::warning, "theme",
            fmt::format("{}, so zelk keeps {}'s colors · fix the file, or pick another with /theme", why,
                        name));
        // broken_ stays false here, so a second bad save also keeps the old colours.
        return std::nullopt;
    }
    broken_ = true;
    // told_ is never set back, so this warning comes once in the life of the object, while the one
    // above comes with each failed reload.
    if (!std::exchange(told_, true)) {
        const std::string why = theme.outcome == Outcome::other_mode
                                    ? fmt::format("{} has no {} theme, so zelk uses its own colors",
                                                  wish.name, light ? "light" : "dark")
                                    : unusable_text(wish.name, is_pinned(), theme);
        say(face_.agents.shown(), Tone::warning, "theme", why);
    }
    return own_colours(light);
}

void Themes::watch_files(const std::string& name, const NamedTheme& theme) {
    // Before watch() there is nothing to add to; it calls this again for the theme that shows by
    // then.
    if (!files_) return;
    std::vector<std::string> wanted;
    if (!theme.folder.empty())
        for (const std::string& each : names_of(name, theme))
            wanted.push_back(join_path(theme.folder, each + ".json"));
    // One's own file counts before all others, also when it comes later.
    std::string own = state_path("themes/" + name + ".json");
    if (config::is_theme_name(name) && !own.empty() && !contains(wanted, own))
        wanted.push_back(std::move(own));
    if (wanted == watched_) return;
    for (const std::string& path : watched_) files_->remove(path);
    for (const std::string& path : wanted) files_->add(path);
    watched_ = std::move(wanted);
}

void Themes::watch() {
    auto files = FileWatch::open();
    if (!files) return trace("theme", "files aren't watched: {}", files.error().name);
    files_ = *std::move(files);
    settings_file_ = state_path("settings.json");
    if (!settings_file_.empty() && !is_pinned()) files_->add(settings_file_);
    events_.watch(files_->fd());
    // shown() may have run before files_ existed, and then its watch_files() did nothing. Reserved
    // words have no file to watch.
    if (made_for_ && !made_for_->name.empty() && reserved_word(made_for_->name).empty())
        watch_files(made_for_->name, find_theme(made_for_->name, !made_for_->dark));
}

void Themes::take_changes() {
    for (const std::string& path : files_->changed()) {
        if (path == settings_file_) {
            follow_settings();
        } else {
            ++version_;
            changed_ = true;
        }
    }
}

// Another window, or somebody's editor. All else that they change counts for later sessions.
void Themes::follow_settings() {
    (void)jobs_.start("theme", [this, settings = face_.settings](const Cancel&) -> Jobs::Done {
        // The job itself deals only with the settings; face_ and its agents are touched by the
        // function that it returns.
        const std::string before = settings->now()->settings.theme;
        if (auto read = settings->reload({"theme"}); !read) {
            trace("theme", "the settings aren't followed: {}", read.error().name);
            return [] {};
        }
        const std::string now = settings->now()->settings.theme;
        if (now == before) return [] {};
        return [this, now] {
            say(face_.agents.shown(), Tone::info, "theme",
                printable(now.empty() ? "zelk" : now) + " · from settings.json");
        };
    });
}

void Themes::look() {
    if (jobs_.running()) return;
    (void)jobs_.start("themes", [this, before = catalogue_](const Cancel&) -> Jobs::Done {
        // The job lists from a copy, and the returned function swaps the result in. The palette is
        // renewed only if the list differs.
        return [this, now = list_themes(before)] {
            if (std::exchange(catalogue_, now).themes != now.themes)
                face_.agents.shown().prompt().renew_list();
        };
    });
}

std::vector<PaletteWord> Themes::words() {
    if (catalogue_.themes.empty()) catalogue_ = list_themes();
    const std::string now = face_.settings->now()->settings.theme;
    // The two modes go in at the third place, the later one before the earlier: [a, b, c] becomes
    // [a, b, dark, light, c]. So the catalogue must hold at least two themes.
    std::vector<PaletteWord> words;
    for (const Listed& theme : catalogue_.themes)
        words.push_back({.name = theme.name,
                         .detail = theme.about,
                         .current = !theme.problem && theme.name == (now.empty() ? "zelk" : now)});
    // They aren't listed as themes: they are the program's own, one way or the other.
    for (const char* mode : {"light", "dark"})
        words.insert(words.begin() + 2,
                     {.name = mode, .detail = "zelk's own colors", .current = now == mode});
    return words;
}

// A theme that merely lacks the terminal's mode isn't unusable, though broken_ is set for it too.
// While broken_ holds, each call looks the theme up again.
bool Themes::is_unusable() const {
    return broken_ && find_theme(face_.settings->now()->settings.theme, !face_.screen.dark()).outcome !=
                          Outcome::other_mode;
}

std::string Themes::refusal(std::string_view name) {
    if (!reserved_word(name).empty()) return {};
    const NamedTheme theme = find_theme(name, !face_.screen.dark());
    if (theme.outcome == Outcome::problem) {
        const std::string now = face_.settings->now()->settings.theme;
        const bool is_own = broken_ || now.empty() || now == "zelk";
        return fmt::format("{}, so zelk {} · fix the file, or pick another with /theme",
                           problem_text(theme.problem),
                           is_own ? "uses its own colors" : "keeps " + printable(now));
    }
    if (theme.outcome == Outcome::missing)
        return fmt::format("no theme named {}; choose {}", printable(name), choices(list_themes(catalogue_)));
    // A theme that exists only for the other mode is no reason to refuse.
    return {};
}

std::unique_ptr<Feature> watch_themes(Face& face) {
    face.kept<Themes>().watch();
    return nullptr;
}

}  // namespace zelk::tui
