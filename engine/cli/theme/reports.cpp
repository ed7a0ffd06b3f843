/*
 * Builds the reports on terminal themes, each as text or as JSON, and the sentences about a theme
 * value that is being saved. Checking goes from look_at through check_file to a list of
 * complaints, while showing and listing start from wish_of, which works out the theme that was
 * asked for and who asked. Findings from theme files become Complaint values first, and line_of
 * and write turn those into text or JSON, so both forms tell the same things. Nothing is kept
 * between calls: each one looks the theme up again.
 */
#include "engine/cli/theme/reports.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/nearest_name.h"
#include "engine/config/themes/find_theme.h"
#include "engine/config/words.h"

namespace zelk::cli::theme {
namespace {

using namespace config::themes;
using Outcome = NamedTheme::Outcome;
using Source = NamedTheme::Source;
using std::string, std::string_view;

// Limit for a reason or a file path in the text reports. The JSON ones carry both uncut.
constexpr size_t kMostWhy = 20480;

// One thing to tell about a theme or its file. It counts as an error unless the maker says
// otherwise, and what stays unset is written as null in JSON and left out of a text line.
struct Complaint {
    std::optional<string> file{}, key{};
    bool error = true;
    string why{};
    std::optional<string> issue{}, value{}, suggestion{};
};

// The cut comes after printable, so the limit applies to the text as it is shown and not to the
// raw input.
string shown_name(string_view text) { return cut_end(printable(text), 259, "…"); }

// Finds the known key nearest to a mistyped one, among the keys allowed at that place. For
// "colors.bakground" the names come from the colour slots, and for "colors.x.bld" from fg, bg,
// bold and italic, as the part above the last dot is "colors.x". Empty means that no name came
// close.
string_view suggestion(string_view path) {
    const size_t dot = path.rfind('.');
    // Without a dot, npos + 1 wraps round to 0, so the key is the whole path.
    const string_view above = dot == path.npos ? "" : path.substr(0, dot), key = path.substr(dot + 1);
    std::vector<string_view> names;
    if (above.empty())
        names = {"$schema", "type", "name", "background", "colors", "syntax"};
    else if (above == "colors" || above == "syntax")
        for (const Slot& slot : all_slots()) {
            // The slots of both sections stand in one list, and their code flag says which belong
            // under "syntax".
            if (slot.code == (above == "syntax")) names.push_back(slot.key);
        }
    else
        names = {"fg", "bg", "bold", "italic"};
    // Added apart from the slots, and only for "colors".
    if (above == "colors") names.push_back(kForeground.key);
    return nearest_name(key, names);
}

// Turns a finding of the theme reader into a complaint about the given file. The key and value
// come out of the theme file, so they pass through shown_name before they are kept.
Complaint complaint_of(const Finding& finding, const string& file) {
    Complaint made{.file = file, .error = finding.is_error(), .issue = string(fault_word(finding.fault))};
    made.why = fault_text(finding.fault);
    // A finding without a key concerns the file as a whole: the reason gets "the file" as its
    // subject and the key stays null.
    if (finding.key.empty())
        made.why = "the file " + made.why;
    else
        made.key = shown_name(finding.key);
    if (finding.value) made.value = shown_name(*finding.value);
    // Errors get no suggestion; a warning gets one only where a near name exists.
    if (!finding.is_error())
        if (const string_view meant = suggestion(finding.key); !meant.empty())
            made.suggestion = string(meant);
    return made;
}

// Gives, for example: colors.bakground "#fff" why; did you mean background? Each part is cut on
// its own, so a very long key or value can't push the reason out of the line.
string line_of(const Complaint& complaint) {
    string text;
    if (complaint.key) text = cut_printable(*complaint.key, 256) + " ";
    if (complaint.value) text += '"' + cut_printable(*complaint.value, 256) + "\" ";
    text += cut_printable(complaint.why, kMostWhy);
    if (complaint.suggestion) text += "; did you mean " + *complaint.suggestion + "?";
    return text;
}

// The members and their order are the same for each complaint, so a program can rely on the shape.
void write(json::Writer& out, const Complaint& complaint) {
    out.begin_object();
    write_or_null(out, "file", complaint.file);
    write_or_null(out, "key", complaint.key);
    out.member("level", complaint.error ? "error" : "warning").member("why", complaint.why);
    write_or_null(out, "issue", complaint.issue);
    write_or_null(out, "value", complaint.value);
    write_or_null(out, "suggestion", complaint.suggestion);
    out.end_object();
}

// What was found in one theme file. An unset light means that no colours could be read from it,
// and look_at and remark take that as the sign that the file does not load.
struct CheckedFile {
    string file, mod;
    std::optional<bool> light;
    std::vector<Complaint> complaints;
    size_t left_out{}, errors{}, warnings{};
};

// The folder and file say what is read, while shown is only the name that people see. An empty mod
// means that the file belongs to no mod, and the reader is told which case it is.
CheckedFile check_file(const string& folder, string_view file, string shown, const string& mod) {
    const ReadFile read = read_theme_file(folder, file, !mod.empty());
    CheckedFile checked{.file = printable(shown), .mod = mod};
    if (read.colours) checked.light = read.colours->light;
    checked.left_out = read.findings.left_out;
    checked.errors = read.findings.errors();
    checked.warnings = read.findings.warnings();
    // A problem with the file is told only where no finding is an error already, so one cause
    // isn't reported twice. The reader's count doesn't include it, hence the extra step: no
    // errors, two warnings and a problem end as one error and two warnings.
    if (read.problem && !checked.errors) {
        checked.complaints.push_back({.file = checked.file,
                                      .why = fmt::format("the file {}", problem_sentence(*read.problem)),
                                      .issue = string(problem_word(*read.problem))});
        ++checked.errors;
    }
    for (const Finding& finding : read.findings.listed)
        checked.complaints.push_back(complaint_of(finding, checked.file));
    return checked;
}

// The answer for one target. Its outcome is a view, so it has to point at a string literal, as it
// does throughout look_at.
struct Checked {
    string_view outcome;
    string summary;
    std::vector<CheckedFile> files;
    bool missing{};  // nothing is there to check
};

// A theme name can stand for more than one file, so each name that names_of gives is checked.
std::vector<CheckedFile> check_files(string_view name, const NamedTheme& theme) {
    std::vector<CheckedFile> files;
    for (const string& one : names_of(name, theme))
        files.push_back(
            check_file(theme.folder, one + ".json", shown_file(theme.folder, one + ".json"), theme.mod));
    return files;
}

bool is_from_file(const NamedTheme& theme) {
    return theme.source == Source::file || theme.source == Source::mod;
}

// Decides what the target is, in a fixed order: a reserved word, then a path, then a theme name.
// Reserved words come first because they have no file, and they must not be reported as missing.
Checked look_at(const string& target) {
    const string shown = shown_name(target);
    Checked checked;
    if (!reserved_word(target).empty())
        return {"reserved", shown + " is one of zelk's own theme values, with no file to check", {}};
    // So "mine.json" and "themes/mine" are read as paths from the current folder, while "mine" is
    // looked up by name.
    if (target.contains('/') || (target.size() >= 5 && target.ends_with(".json"))) {
        // Where the current folder is unknown, a relative path is taken from the root. The target
        // itself stays the shown name, so the report repeats what was typed.
        const string path = normal_path(current_folder().value_or("/"), target);
        checked.files.push_back(check_file(string(parent_path(path)), file_name(path), target, {}));
    } else {
        const NamedTheme theme = find_theme(target, false);
        if (is_from_file(theme)) {
            checked.files = check_files(target, theme);
        } else if (theme.source == Source::shipped) {
            return {"shipped", shown + " is a theme zelk ships, with no file to check", {}};
        } else if (theme.source == Source::two_mods) {
            return {.outcome = "in_two_mods",
                    .summary = "more than one enabled mod has " + shown +
                               ", so neither loads · disable or remove one of those mods",
                    .files = {},
                    .missing = true};
        } else if (home_folder().empty() && state_folder().empty()) {
            // Asked before the general case, since without these folders "no theme is named" would
            // hide the real cause.
            return {.outcome = "missing",
                    .summary = "HOME is not set to an absolute path, so zelk can't look for " + shown +
                               " in its themes folder",
                    .files = {},
                    .missing = true};
        } else {
            return {.outcome = "missing",
                    .summary = "no theme is named " + shown + " · themes: " + choices(list_themes()),
                    .files = {},
                    .missing = true};
        }
    }
    size_t errors = 0, warnings = 0;
    for (const CheckedFile& file : checked.files) errors += file.errors, warnings += file.warnings;
    // One file without colours is enough to make the whole theme "broken"; warnings alone don't.
    // With one error in one file and two warnings in another, the summary counts both files: one
    // error, two warnings.
    const bool loads =
        std::ranges::all_of(checked.files, [](const CheckedFile& file) { return file.light.has_value(); });
    checked.outcome = loads ? "loads" : "broken";
    checked.summary = shown + (loads ? " loads" : " does not load: ");
    if (!loads)
        checked.summary += counted(errors, "error") + ", " + counted(warnings, "warning");
    else if (warnings)
        checked.summary += ", with " + counted(warnings, "warning") + " for keys zelk ignores";
    return checked;
}

// What the settings, or the environment before them, ask for.
struct Wish {
    string value;  // "zelk" where nobody asked
    // The order matters: kFrom in as_text and kOrigins in as_json are indexed by these values.
    enum class From { fallback, environment, user, workspace } from{};
    std::optional<bool> light;  // of the terminal, by COLORFGBG
    NamedTheme named;           // of a theme with a name of its own
};
// Reads the theme setting and, unless it is a reserved word, looks the theme up for the terminal's
// mode. All reports on the current theme start here, so they agree on what was asked for.
Wish wish_of(const config::LoadedSettings& settings) {
    Wish wish{.value = settings.settings.theme, .light = light_by_environment(), .named = {}};
    using config::Source;
    switch (settings.source_of("theme")) {
        case Source::default_: break;
        case Source::environment: wish.from = Wish::From::environment; break;
        case Source::workspace: wish.from = Wish::From::workspace; break;
        // Every source not named above counts as the user's own settings.
        default: wish.from = Wish::From::user; break;
    }
    // An empty value counts as nobody having asked, so the source falls back to the default too,
    // even if the environment or the workspace set it.
    if (wish.value.empty()) wish = {.value = "zelk", .light = wish.light, .named = {}};
    if (const string_view word = reserved_word(wish.value); !word.empty())
        wish.value = word;
    else
        wish.named = find_theme(wish.value, wish.light.value_or(false));
    return wish;
}

string_view mode_word(bool light) { return light ? "light" : "dark"; }

// Two lowercase digits for each part: 255, 128, 0 gives #ff8000.
string hex(const Paint& paint) { return fmt::format("#{:02x}{:02x}{:02x}", paint.r, paint.g, paint.b); }

// The theme that is set, and what shows for it.
struct Shown {
    Wish wish;
    bool pinned{};  // to light or dark
    string value, shown{};
    // Stays so when the theme can't be used as well, because zelk's own colours show then.
    string_view source = "reserved";
    std::optional<string> file{}, mod{}, background{};
    std::optional<bool> terminal{};  // whether it is light
    bool light{};
    std::vector<Complaint> complaints{};
    size_t left_out{};
};

// Sets what was asked for beside what is shown. If "ocean" is set but can't be used, value stays
// "ocean", shown becomes "zelk" and a complaint says why.
Shown look_at_theme(const config::LoadedSettings& settings) {
    const Wish wish = wish_of(settings);
    const NamedTheme& theme = wish.named;
    Shown now{.wish = wish,
              .pinned = wish.value == "light" || wish.value == "dark",
              .value = shown_name(wish.value)};
    const bool reserved = !reserved_word(wish.value).empty(), found = theme.outcome == Outcome::found;
    now.shown = reserved || found ? now.value : "zelk";
    if (found) {
        now.source = theme.source == Source::file ? "file" : theme.source == Source::mod ? "mod" : "shipped";
        if (!theme.file.empty()) now.file = printable(theme.file);
        if (!theme.mod.empty()) now.mod = theme.mod;
        // A Paint equal to the default one means that the theme sets no background, and the member
        // stays unset.
        if (theme.colours->background != Paint()) now.background = hex(theme.colours->background);
        for (const Finding& finding : theme.findings.listed)
            now.complaints.push_back(complaint_of(finding, now.file.value_or("")));
        now.left_out = theme.findings.left_out;
    } else if (!reserved && theme.outcome == Outcome::other_mode) {
        now.complaints.push_back({.error = false,
                                  .why = fmt::format("{} has no {} theme, so zelk uses its own colors",
                                                     now.value, mode_word(wish.light.value_or(false)))});
    } else if (!reserved) {
        Complaint why{.why = unusable_text(wish.value, wish.from == Wish::From::environment, theme)};
        // The path is given only for a file that belongs to no mod.
        if (theme.outcome == Outcome::problem && theme.source == Source::file) why.file = theme.file;
        now.complaints.push_back(std::move(why));
    }
    // A value of "light" or "dark" wins over COLORFGBG. If neither says anything, this stays unset
    // and the next line falls back to dark.
    now.terminal = now.pinned ? wish.value == "light" : wish.light;
    // A theme that was found decides the mode by its own colours, so a dark theme on a light
    // terminal gives mode dark and terminal light.
    now.light = found ? theme.colours->light : now.terminal.value_or(false);
    return now;
}

// The labels are padded to ten columns so that the values line up. Names and paths are cut here
// and not in Shown, which leaves the JSON form with the longer text.
string as_text(const Shown& now) {
    static constexpr string_view kFrom[] = {", the default", ", from ZELK_THEME", ", from settings.json",
                                            ", from this workspace in settings.json"};
    string text = fmt::format("theme     {}{}\nshows     {}", cut_end(now.value, 128),
                              kFrom[size_t(now.wish.from)], cut_end(now.shown, 128));
    // A file's path is preferred; the mod is named only where there is no path to give.
    if (now.file)
        text += ", " + cut_end(*now.file, kMostWhy);
    else if (now.mod)
        text += ", from mod " + cut_end(*now.mod, 128);
    text += fmt::format("\nmode      {}", mode_word(now.light));
    if (now.background) text += ", with background " + *now.background;
    text += "\nterminal  ";
    text += !now.terminal ? "unknown: nothing says whether it is light or dark, so zelk shows dark colors"
                          : fmt::format("{}, {}", mode_word(*now.terminal),
                                        now.pinned ? "fixed by the theme value" : "from COLORFGBG");
    text += '\n';
    for (const Complaint& one : now.complaints)
        text += (one.error ? "problem   " : "note      ") + line_of(one) + '\n';
    if (now.left_out) text += fmt::format("note      and {} more\n", now.left_out);
    return text;
}

// Tells the same as as_text for programs. Unknown values are written as null, except "variable",
// which is present only where the environment set the theme.
string as_json(const Shown& now) {
    static constexpr string_view kOrigins[] = {"default", "env", "global", "workspace"};
    string text;
    json::Writer out(text);
    out.begin_object().member("kind", "theme").member("value", now.value);
    out.member("origin", kOrigins[size_t(now.wish.from)]);
    if (now.wish.from == Wish::From::environment) out.member("variable", "ZELK_THEME");
    out.member("shown", now.shown).member("source", now.source);
    write_or_null(out, "file", now.file);
    write_or_null(out, "mod", now.mod);
    out.member("mode", mode_word(now.light));
    write_or_null(out, "background", now.background);
    write_or_null(out, "terminal_mode",
                  now.terminal ? std::optional(string(mode_word(*now.terminal))) : std::nullopt);
    // Pinned is asked first, because a pinned theme has a terminal mode too, though COLORFGBG
    // didn't give it.
    out.member("terminal_mode_from", now.pinned ? "pin" : now.terminal ? "colorfgbg" : "unknown");
    out.member("left_out", now.left_out).key("problems").begin_array();
    for (const Complaint& one : now.complaints) write(out, one);
    out.end_array().end_object();
    return text;
}

}  // namespace

Report check(const string& target, bool json) {
    const Checked checked = look_at(target);
    // A reserved word or a shipped theme has no file to check, and that is no failure.
    Report report{.text = {}, .failed = is_one_of(checked.outcome, {"missing", "in_two_mods", "broken"})};
    if (!json) {
        for (const CheckedFile& file : checked.files) {
            report.text += cut_printable(file.file, kMostWhy);
            if (file.light) report.text += fmt::format(", {}", mode_word(*file.light));
            report.text += '\n';
            for (const Complaint& one : file.complaints)
                report.text += (one.error ? "  error    " : "  warning  ") + line_of(one) + '\n';
            if (file.left_out) report.text += fmt::format("  and {} more\n", file.left_out);
        }
        report.text += cut_printable(checked.summary, 4096) + '\n';
        return report;
    }
    // A target that isn't there has no file to count errors in, so it counts as one error itself.
    // The matching problem is written below with the summary as its reason, which keeps the count
    // and the list in step.
    size_t errors = checked.missing, warnings = 0;
    for (const CheckedFile& file : checked.files) errors += file.errors, warnings += file.warnings;
    json::Writer out(report.text);
    out.begin_object().member("kind", "theme_check").member("target", shown_name(target));
    out.member("outcome", checked.outcome).member("summary", checked.summary);
    out.member("errors", errors).member("warnings", warnings).key("files").begin_array();
    // Files and problems are two flat lists; a problem names its file in its own "file" member.
    for (const CheckedFile& file : checked.files) {
        out.begin_object().member("file", file.file);
        write_or_null(out, "mod", file.mod);
        write_or_null(out, "mode", file.light ? std::optional(string(mode_word(*file.light))) : std::nullopt);
        out.member("left_out", file.left_out).end_object();
    }
    out.end_array().key("problems").begin_array();
    if (checked.missing) write(out, {.why = checked.summary, .issue = string(checked.outcome)});
    for (const CheckedFile& file : checked.files)
        for (const Complaint& one : file.complaints) write(out, one);
    out.end_array().end_object();
    return report;
}

// Lists the themes and marks the one in use. When the theme that is set can't be shown, none is
// marked, not even zelk's own that appears in its place.
Report list(const config::LoadedSettings& settings, bool json) {
    const Wish wish = wish_of(settings);
    const Catalogue catalogue = list_themes();
    const bool shows = !reserved_word(wish.value).empty() || wish.named.outcome == Outcome::found;
    auto current = [&](const Listed& theme) { return shows && !theme.problem && theme.name == wish.value; };
    Report report;
    if (!json) {
        int width = 0;
        for (const Listed& theme : catalogue.themes) width = std::max(width, display_width(theme.name));
        // One long name must not push all descriptions to the right.
        width = std::min(width, 32);
        for (const Listed& theme : catalogue.themes) {
            // With a width of 32, a name of 10 columns gets 24 spaces and one of 40 gets 2: the
            // lower bound of 0 keeps the gap from going negative, which would ask for a huge
            // string.
            const int gap = std::max(width - display_width(theme.name), 0) + 2;
            report.text += fmt::format("{}{}{}{}\n", current(theme) ? "* " : "  ", theme.name,
                                       string(gap, ' '), cut_end(collapse_white_space(theme.about), 240));
        }
        if (catalogue.capped)
            report.text +=
                "zelk lists at most 500 files from each themes folder, so some files are left out\n";
        return report;
    }
    json::Writer out(report.text);
    out.begin_object().member("kind", "theme_list").member("count", catalogue.themes.size());
    out.member("capped", catalogue.capped).key("themes").begin_array();
    // Indexed by Listed::Origin, so the order has to follow that enum.
    static constexpr string_view kOrigins[] = {"reserved", "shipped", "file", "mod"};
    for (const Listed& theme : catalogue.themes) {
        // Only these get a path, built from the name; for a theme from a mod the "mod" member
        // tells where it is from.
        const bool own = theme.origin == Listed::Origin::file;
        out.begin_object().member("name", theme.name).member("source", kOrigins[size_t(theme.origin)]);
        // A theme with a problem has no mode to tell. One without a fixed mode is listed as
        // "both".
        write_or_null(out, "mode",
                      theme.problem ? std::nullopt
                                    : std::optional(string(theme.light ? mode_word(*theme.light) : "both")));
        out.member("about", theme.about);
        write_or_null(out, "file",
                      own ? std::optional(fmt::format("{}/themes/{}.json", state_folder_label(), theme.name))
                          : std::nullopt);
        write_or_null(out, "mod", theme.mod);
        write_or_null(out, "problem",
                      theme.problem ? std::optional(problem_text(*theme.problem)) : std::nullopt);
        out.member("current", current(theme)).end_object();
    }
    out.end_array().end_object();
    return report;
}

// Never marks the report as failed: a theme that can't be used is told in the text, and the
// command still ends with 0.
Report show(const config::LoadedSettings& settings, bool json) {
    const Shown now = look_at_theme(settings);
    return {.text = json ? as_json(now) : as_text(now)};
}

// Empty and reserved values can be saved without a lookup. So can a theme that lacks the mode
// asked for here, since it may suit another terminal; only a missing theme or one with a problem
// is refused.
string refusal(const string& value) {
    if (value.empty() || !reserved_word(value).empty()) return {};
    const NamedTheme theme = find_theme(value, false);
    if (theme.outcome == Outcome::missing)
        return fmt::format("invalid value for theme: {} (use {})", printable(value), choices(list_themes()));
    if (theme.outcome == Outcome::problem)
        return fmt::format(
            "invalid value for theme: {0} ({1}; zelk theme check {0} says where, or use another theme)",
            printable(value), problem_text(theme.problem));
    return {};
}

// Checks all files of the theme, where refusal makes a single lookup for the dark mode. That way a
// broken file for the other mode is told even though the value was accepted.
string remark(const string& value) {
    if (value.empty() || !reserved_word(value).empty()) return {};
    const NamedTheme theme = find_theme(value, false);
    if (!is_from_file(theme)) return {};
    size_t ignored = 0;
    for (const CheckedFile& file : check_files(value, theme)) {
        // The first file that does not load decides the remark, and ignored keys are not mentioned
        // then. Otherwise the warnings are added up: one and two in a pair of files make three.
        if (!file.light)
            return fmt::format(
                "{0} is saved, but {1} does not load, so a terminal in its mode shows zelk's own "
                "colors · zelk theme check {0} says where",
                value, file.file);
        ignored += file.warnings;
    }
    if (!ignored) return {};
    return fmt::format("{0} loads, but zelk ignores {1} of its keys · zelk theme check {0} names them", value,
                       ignored);
}

}  // namespace zelk::cli::theme
