/*
 * Finds theme files by name, reads them and lists what can be chosen. A name is looked for in the
 * user's own folder, then in the enabled mods, then among the built-in themes. find_theme and
 * list_themes each carry out that order and must agree, or the list would show another theme than
 * the one that loads. Both read through read_theme_file, which sorts failures into the kinds that
 * problem_text puts into words. list_themes passes its Seen from one catalogue to the next, so
 * files with an unchanged stamp aren't read again.
 */
#include "engine/config/themes/find_theme.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <tuple>
#include <utility>

#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/mods/contents.h"
#include "engine/config/mods/installed.h"
#include "engine/config/words.h"

namespace zelk::config::themes {
namespace {

using Kind = Problem::Kind;
using Origin = Listed::Origin;
using Outcome = NamedTheme::Outcome;
using Source = NamedTheme::Source;
using std::string, std::string_view;

// kMostBytes is the limit that the "is over 1 MB" sentence below speaks of, so the two change
// together.
constexpr size_t kMostBytes = 1 << 20, kMostListed = 500;
constexpr string_view kEnding = ".json";

// Indexed by the value of Problem::Kind, so the rows must stand in the order of that enum. The
// sentences are written to follow a file's name or owner.
constexpr std::pair<string_view, string_view> kProblems[] = {
    {"not_json", "is not valid JSON"},
    {"not_a_theme", "is not a theme zelk can read"},
    {"too_large", "is over 1 MB"},
    {"not_a_file", "is not a file"},
    {"unreadable", "can't be read"},
    {"dangling_link", "links to a file that is gone"},
    {"in_two_mods", "more than one mod has it"},
    {"reserved_name", "has a name zelk keeps for its own values"},
    {"bad_name", "has a name /theme can't take"},
    {"missing_file", "is not there"}};

string own_folder() { return state_path("themes"); }

// An empty mod means the user's own folder. That also decides on links: files in mods may be
// links, the user's own may not.
struct Place {
    string mod, folder;
};
std::vector<Place> places_of_mods() {
    std::vector<Place> places;
    const auto enabled = mods::enabled_mods();
    for (const mods::ModRef& mod : enabled->mods)
        places.push_back({mod->name, join_path(mod->folder, mods::kThemes)});
    return places;
}

string file_of(string_view name) { return string(name) + string(kEnding); }

// Looks at the entry itself, not at what a link leads to, and takes errors other than a missing
// path as a yes. So a dangling link or a file that can't be reached gets reported, instead of a
// theme from elsewhere quietly standing in for it.
bool is_there(const string& folder, string_view name) {
    struct stat status;
    return ::lstat(join_path(folder, file_of(name)).c_str(), &status) == 0 ||
           (errno != ENOENT && errno != ENOTDIR);
}

// Fills in what comes of that folder's files.
void load_from(NamedTheme& theme, string_view name, bool light) {
    // Each call overwrites file and findings, and a failed one problem and outcome too, so after a
    // second call theme speaks of the sibling.
    auto take = [&](string_view wanted) {
        ReadFile file = read_theme_file(theme.folder, file_of(wanted), !theme.mod.empty());
        theme.file = shown_file(theme.folder, file_of(wanted));
        theme.findings = std::move(file.findings);
        if (file.problem) {
            theme.problem = {.kind = *file.problem,
                             .detail = theme.findings.first_error(),
                             .name = string(wanted),
                             .mod = theme.mod};
            theme.outcome = file.problem == Kind::missing_file ? Outcome::missing : Outcome::problem;
            return std::optional<Colours>();
        }
        return std::move(file.colours);
    };
    auto first = take(name);
    if (!first) return;
    theme.outcome = Outcome::found;
    if (first->light == light) {
        theme.colours = std::move(first);
        return;
    }
    // Kept to be put back if the sibling turns out to be of no use.
    const string file = theme.file;
    Findings findings = theme.findings;
    // Asked for nord-dark on a light terminal, this reads nord-light.json from the same folder.
    if (const string sibling = other_mode(name, light); !sibling.empty()) {
        auto other = take(sibling);
        if (other && other->light == light) {
            theme.colours = std::move(other);
            return;
        }
        // A sibling that is there but broken is reported. If it is missing, or of the wrong mode
        // as well, the first file counts again.
        if (theme.outcome == Outcome::problem) return;
    }
    theme.file = file;
    theme.findings = std::move(findings);
    theme.problem = {};
    // A theme with its own background can show on either kind of terminal. Without one its colours
    // would stand on a ground of the other mode, so colours stays empty and the outcome says why.
    theme.outcome = first->background == Paint() ? Outcome::other_mode : Outcome::found;
    if (theme.outcome == Outcome::found) theme.colours = std::move(first);
}

string owner_of(const Listed& theme) {
    return theme.origin == Origin::file ? "your file"
           : theme.mod.empty()          ? "a mod"
                                        : "mod " + printable(theme.mod);
}

// Gives "your file, light" or "mod x, dark", and with a problem "mod x's file is not valid JSON".
// An unknown mode adds nothing.
string about(const Listed& theme) {
    if (theme.problem && theme.problem->kind == Kind::in_two_mods)
        return string(problem_sentence(Kind::in_two_mods));
    string text = owner_of(theme);
    if (theme.problem)
        return text + (theme.origin == Origin::mod ? "'s file " : " ") +
               string(problem_sentence(theme.problem->kind));
    return text + (theme.light ? *theme.light ? ", light" : ", dark" : "");
}

}  // namespace

// What a scan learned of each file, for the next scan to reuse. Refused files are kept with their
// problem, so they too stay unopened until their stamp changes.
struct Catalogue::Seen {
    struct File {
        FileStamp stamp;
        std::optional<bool> light;
        std::optional<Problem> problem;
        size_t ignored{};
    };
    std::map<string, File> files;  // by path
};

namespace {

// With a null before every file of a usable name is read. seen takes in only files met this time,
// so those since deleted drop out.
std::vector<Listed> scan(const Place& place, Catalogue& catalogue, const Catalogue::Seen* before,
                         Catalogue::Seen& seen) {
    std::vector<Listed> listed;
    const auto folder = Folder::open(place.folder);
    auto names = folder ? folder->names() : std::unexpected(folder.error());
    if (!names) {
        // A missing folder is no fault, just an empty list; other failures leave a trace.
        if (names.error() != "FileNotFound" && names.error() != "NotDir")
            trace("theme", "{} isn't listed: {}", place.folder, names.error().name);
        return listed;
    }
    // Sorted ahead of the cap, so the same 500 are kept whatever order the folder gives them in.
    std::ranges::sort(*names);
    for (const string& file : *names) {
        if (!file.ends_with(kEnding) || file.size() == kEnding.size()) continue;
        if (listed.size() == kMostListed) {
            trace("theme", "theme_catalog_folder_capped max={}", kMostListed);
            catalogue.capped = true;
            break;
        }
        const string name = file.substr(0, file.size() - kEnding.size());
        Listed theme{
            .name = name, .origin = place.mod.empty() ? Origin::file : Origin::mod, .mod = place.mod};
        auto refuse = [&](Kind kind, string detail = {}) {
            theme.problem =
                Problem{.kind = kind, .detail = std::move(detail), .name = name, .mod = place.mod};
        };
        // Files with a bad or reserved name are listed with that problem but not opened.
        if (!is_theme_name(name)) {
            refuse(Kind::bad_name);
            // Only the listed name is made printable; the problem keeps the name as it is on disk.
            theme.name = printable(name);
        } else if (!reserved_word(name).empty()) {
            refuse(Kind::reserved_name);
        } else {
            const string path = join_path(place.folder, file);
            const auto stamp = stamp_of(path);
            Catalogue::Seen::File now{.stamp = stamp.value_or(FileStamp())};
            const auto old =
                before ? before->files.find(path) : std::map<string, Catalogue::Seen::File>::const_iterator();
            // When before is null, old is an iterator into nothing. The tests ahead of it end the
            // condition before it is compared, so their order matters.
            if (stamp && before && old != before->files.end() && old->second.stamp == now.stamp) {
                now = old->second;
            } else {
                const ReadFile read = read_theme_file(place.folder, file, !place.mod.empty());
                if (read.colours) now.light = read.colours->light;
                now.ignored = read.findings.warnings();
                if (read.problem) {
                    // The folder listed this file a moment ago, so one that is gone by now is
                    // called unreadable.
                    refuse(*read.problem == Kind::missing_file ? Kind::unreadable : *read.problem,
                           read.findings.first_error());
                    now.problem = theme.problem;
                }
            }
            theme.light = now.light;
            theme.ignored = now.ignored;
            // Brings back the earlier problem for a reused entry; a fresh one has it already.
            // These copies must come before now is moved into seen.
            theme.problem = now.problem;
            // Without a stamp there is nothing to compare next time, so the file isn't remembered
            // and will be read again.
            if (stamp) seen.files.emplace(path, std::move(now));
        }
        theme.about = about(theme);
        listed.push_back(std::move(theme));
    }
    // Names that differ only in case keep the byte order from above: Nord before nord.
    std::ranges::stable_sort(listed, {}, [](const Listed& theme) { return lower_ascii(theme.name); });
    return listed;
}

// Needs the user's files and the shipped themes in the catalogue already, since what is there
// decides. If one mod has nord, it takes the place of a shipped nord. If two have dusk and nothing
// else does, they make one clash and one entry that can't be used.
void add_mods(Catalogue& catalogue, const std::vector<Listed>& of_mods) {
    std::vector<Listed>& themes = catalogue.themes;
    for (const Listed& theme : of_mods) {
        const auto same = [&](const Listed& other) { return other.name == theme.name; };
        const auto there = std::ranges::find_if(themes, same);
        // The user's file hides the mods' themes of its name even when it is broken, as in
        // find_theme.
        if (there != themes.end() && there->origin == Origin::file) continue;
        // Compared by address, so a name is handled once, at its first holder. theme must stay a
        // reference into of_mods for this to hold.
        const bool is_first = &*std::ranges::find_if(of_mods, same) == &theme;
        const bool named_badly = theme.problem && (theme.problem->kind == Kind::reserved_name ||
                                                   theme.problem->kind == Kind::bad_name);
        if (!is_first) continue;
        // A bad or reserved name can't be chosen anyway, so mods that share one make no clash and
        // the first is listed alone.
        if (!named_badly && std::ranges::count_if(of_mods, same) > 1) {
            Catalogue::Clash& clash = catalogue.clashes.emplace_back(Catalogue::Clash{theme.name, {}});
            for (const Listed& other : of_mods)
                if (same(other)) clash.mods.push_back(other.mod);
            if (there != themes.end()) continue;  // a shipped one
            Listed both{.name = theme.name, .origin = Origin::mod};
            both.problem = Problem{.kind = Kind::in_two_mods, .name = theme.name};
            both.about = about(both);
            themes.push_back(std::move(both));
        } else if (there != themes.end() && there->origin == Origin::shipped) {
            *there = theme;
        } else {
            themes.push_back(theme);
        }
    }
}

}  // namespace

string_view problem_word(Kind kind) { return kProblems[static_cast<size_t>(kind)].first; }
string_view problem_sentence(Kind kind) { return kProblems[static_cast<size_t>(kind)].second; }

// A path inside the state folder is shown as that folder's label and the rest; others are shown in
// full.
string shown_file(const string& folder, string_view file) {
    const string state = state_folder(), path = join_path(folder, file);
    if (state.empty() || !is_inside(path, state)) return path;
    return join_path(state_folder_label(), relative_to(state, path));
}

// The detail may quote the theme file itself, as it can for a bad type, so it is made printable
// and cut short.
string problem_text(const Problem& problem) {
    const string sentence(problem_sentence(problem.kind));
    if (problem.kind == Kind::in_two_mods) return sentence;
    string text = problem.mod.empty() ? fmt::format("{}/themes/{}.json", state_folder_label(), problem.name)
                                      : fmt::format("mod {}'s {}.json", problem.mod, problem.name);
    text = printable(text) + " " + sentence;
    if (!problem.detail.empty()) text += " (" + cut_end(printable(problem.detail), 160, "…") + ")";
    return text;
}

// problem is set exactly when colours is empty, and load_from relies on that. refuse moves read
// away, so its result has to be returned at once.
ReadFile read_theme_file(const string& folder, string_view file, bool follow_links) {
    ReadFile read;
    auto refuse = [&](Kind kind) {
        read.problem = kind;
        return std::move(read);
    };
    const string path = join_path(folder, file);
    // O_NONBLOCK keeps the open from waiting on a pipe that has no writer, and O_NOCTTY keeps a
    // terminal from becoming the controlling one.
    const Fd opened(
        ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY | (follow_links ? 0 : O_NOFOLLOW)));
    if (!opened) {
        struct stat status;
        // Saved first, because lstat below may change errno.
        const int error = errno;
        // ELOOP is also what O_NOFOLLOW gives for a link, so a link in the user's own folder ends
        // here.
        if (error == ELOOP || error == ENXIO || error == EISDIR) return refuse(Kind::not_a_file);
        if (error != ENOENT && error != ENOTDIR) return refuse(Kind::unreadable);
        // The open found nothing, so if the entry itself is there it is a link whose target is
        // gone.
        return refuse(::lstat(path.c_str(), &status) == 0 ? Kind::dangling_link : Kind::missing_file);
    }
    struct stat status;
    if (::fstat(opened.get(), &status) != 0) return refuse(Kind::unreadable);
    // Directories and pipes can be opened for reading too. The test is on the open descriptor, so
    // what is tested is what gets read.
    if (!S_ISREG(status.st_mode)) return refuse(Kind::not_a_file);
    const auto text = read_all(opened.get(), kMostBytes);
    if (!text) return refuse(text.error() == "StreamTooLong" ? Kind::too_large : Kind::unreadable);
    const string_view name = file.ends_with(kEnding) ? file.substr(0, file.size() - kEnding.size()) : file;
    ThemeFile theme = read_theme(*text, name);
    read.colours = std::move(theme.colours);
    read.findings = std::move(theme.findings);
    if (!read.colours) {
        const bool not_json =
            !read.findings.listed.empty() && read.findings.listed.front().fault == Finding::Fault::not_json;
        read.problem = not_json ? Kind::not_json : Kind::not_a_theme;
    }
    return read;
}

NamedTheme find_theme(string_view name, bool light) {
    NamedTheme theme;
    if (!is_theme_name(name)) return theme;
    // A file here ends the search even if it can't be used, so its problem is told rather than
    // covered by a mod's or a shipped theme.
    if (const string own = own_folder(); !own.empty() && is_there(own, name)) {
        theme.source = Source::file;
        theme.folder = own;
        load_from(theme, name, light);
        return theme;
    }
    size_t found = 0;
    for (Place& place : places_of_mods()) {
        // Keeps the place of the first mod that has it and goes on only to count. With two or more
        // that place is cleared below, as neither mod may win.
        if (!is_there(place.folder, name) || ++found > 1) continue;
        theme.mod = std::move(place.mod);
        theme.folder = std::move(place.folder);
    }
    if (found == 1) {
        theme.source = Source::mod;
        load_from(theme, name, light);
        return theme;
    }
    theme.mod.clear();
    theme.folder.clear();
    // Reached when no mod has the name or several do. A shipped theme settles a clash; without one
    // the clash is the answer, and a name found nowhere leaves outcome as it began.
    if (auto shipped = shipped_colours(name, light)) {
        theme.source = Source::shipped;
        theme.outcome = Outcome::found;
        theme.colours = std::move(shipped);
    } else if (found > 1) {
        theme.source = Source::two_mods;
        theme.outcome = Outcome::problem;
        theme.problem = {.kind = Kind::in_two_mods, .name = string(name)};
    }
    return theme;
}

// For nord-dark this gives nord-dark and, if its file is in the same folder, nord-light.
// other_mode is empty for the mode a name already has, so the name isn't doubled.
std::vector<string> names_of(string_view name, const NamedTheme& theme) {
    std::vector<string> names{string(name)};
    for (const bool light : {true, false})
        if (string sibling = other_mode(name, light); !sibling.empty() && is_there(theme.folder, sibling))
            names.push_back(std::move(sibling));
    return names;
}

Catalogue list_themes(const Catalogue& before) {
    Catalogue catalogue;
    auto seen = std::make_shared<Catalogue::Seen>();
    std::vector<Listed>& themes = catalogue.themes;
    themes = {{.name = "off", .about = "the terminal's own colors"},
              {.name = "zelk", .about = "zelk's own colors, the default"}};
    std::vector<Listed> own;
    // Scanned ahead of the shipped themes, so that one whose name the user's folder also has can
    // be left out.
    if (const string folder = own_folder(); !folder.empty())
        own = scan({{}, folder}, catalogue, before.seen.get(), *seen);
    for (const Shipped& shipped : shipped_themes())
        if (std::ranges::find(own, shipped.name, &Listed::name) == own.end())
            themes.push_back(
                {.name = string(shipped.name), .origin = Origin::shipped, .about = string(shipped.about)});
    std::ranges::move(own, std::back_inserter(themes));
    std::vector<Listed> of_mods;
    for (const Place& place : places_of_mods())
        std::ranges::move(scan(place, catalogue, before.seen.get(), *seen), std::back_inserter(of_mods));
    add_mods(catalogue, of_mods);
    // Themes with a problem go to the end; within both groups the order stays.
    std::ranges::stable_partition(themes, [](const Listed& theme) { return !theme.problem; });
    catalogue.seen = std::move(seen);
    return catalogue;
}

string choices(const Catalogue& catalogue) {
    constexpr size_t kMostNamed = 20;
    std::vector<string> names{"off", "zelk", "light", "dark"};
    size_t more = 0;
    for (const Listed& theme : catalogue.themes) {
        if (theme.origin == Origin::keyword || theme.problem) continue;
        // The 4 are the words names starts with. With 23 usable themes, 20 are named and the text
        // ends in "or one of 3 more that /theme lists".
        if (names.size() < kMostNamed + 4)
            names.push_back(theme.name);
        else
            ++more;
    }
    string text;
    // The last name gets the "or", unless a count follows that brings its own.
    for (size_t i = 0; i < names.size(); ++i)
        text += (i == 0 ? "" : i + 1 == names.size() && !more ? ", or " : ", ") + names[i];
    if (more) text += fmt::format(", or one of {} more that /theme lists", more);
    return text;
}

// The field after the last semicolon is the background's palette number: "15;0" is dark and "0;15"
// light. Anything but a number up to 255 there gives no answer.
std::optional<bool> light_by_environment() {
    const string_view value = environment_variable("COLORFGBG");
    const size_t last = value.rfind(';');
    // Lets through three digits at most, so number stays under 1000 and can't overflow. In "0;15"
    // last is 1, and 4 - 1 = 3 passes.
    if (last == value.npos || last + 1 == value.size() || value.size() - last > 4) return std::nullopt;
    int number = 0;
    for (char c : value.substr(last + 1)) {
        if (c < '0' || c > '9') return std::nullopt;
        number = number * 10 + c - '0';
    }
    return number > 255 ? std::nullopt : std::optional(number >= 8);
}

// The closing advice follows the source: a value from ZELK_THEME is answered with unsetting it,
// one from settings.json with /theme.
string unusable_text(string_view value, bool from_environment, const NamedTheme& theme) {
    const bool broken = theme.outcome == Outcome::problem;
    string text =
        fmt::format("{} names {}, but ", from_environment ? "ZELK_THEME" : "settings.json", printable(value));
    if (broken)
        text += theme.problem.kind == Kind::in_two_mods ? "more than one mod has it"
                                                        : problem_text(theme.problem);
    else
        text += "no theme has that name";
    text += ", so zelk uses its own colors · ";
    if (from_environment)
        return text + (broken ? "fix the file, or unset ZELK_THEME"
                              : "unset ZELK_THEME, or set it to a theme /theme lists");
    return text + (broken ? "fix the file, or pick another with /theme"
                          : "pick one with /theme, or run zelk config set theme zelk");
}

}  // namespace zelk::config::themes
