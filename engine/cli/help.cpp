/*
 * Builds what the command line prints about itself: the main help screen, the help of one command,
 * usage lines and the version. The main screen comes from the constant tables below and
 * launch_flags(); a Page wraps their texts to the terminal's width, colours them where wanted and
 * hands over the whole text at the end. Help for a single command is put together from its
 * CommandSpec, without colour or wrapping. Nothing is printed before the text is complete.
 */
#include "engine/cli/help.h"

#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/text/width.h"
#include "base/version.h"
#include "engine/cli/console.h"
#include "engine/cli/launch_flags.h"
#include "engine/config/early_settings.h"
#include "engine/config/language/language.h"
#include "engine/config/service.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

using config::translated;

// kPlain sets the default text colour. It isn't an empty style, so styled() still puts kReset
// behind the text.
constexpr std::string_view kReset = "\x1b[0m", kBold = "\x1b[1m", kGrey = "\x1b[38;5;243m",
                           kPlain = "\x1b[39m", kUnderlined = "\x1b[4m";

using Row = HelpRow;

// A row either describes itself or names the command whose summary description_of() looks up, so a
// changed summary shows here too. main_help() knows the first group by this table's address.
constexpr Row kFirst[] = {{"ask <prompt>", "", "ask"}};
constexpr Row kGitHub[] = {{"pr [context]", "", "pr"}, {"issue [context]", "", "issue"}};
constexpr Row kSessions[] = {
    {"sessions", "", "sessions"},
    {"session <last|id>", "", "session"},
    {"session resume [last|id|folder]", "Resume the latest workspace session or a session by id"},
    {"session fork <last|id>", "Copy a saved or live session into a new session"},
    {"session recover <id>", "Copy a recoverable corrupt session"}};
constexpr Row kModels[] = {{"login [provider] [--api-key]", "Sign in to a model provider"},
                           {"logout [provider] [--disconnect]", "Sign out of a model provider"},
                           {"provider <name>", "Choose the active model provider"},
                           {"models", "", "models"}};
constexpr Row kAccount[] = {{"teams", "Choose a Brantel Sorvane team"},
                            {"credits|balance", "Show Brantel Sorvane credits"}};
constexpr Row kUsage[] = {{"usage [--period <today|7d|month>]", "Show your provider's usage and spend"}};
constexpr Row kOthers[] = {{"status", "", "status"},
                           {"doctor <area...|--all>", "", "doctor"},
                           {"mcp <command> ...", "", "mcp"},
                           {"hook <command> ...", "", "hook"},
                           {"mod|mods <command> ...", "", "mod"},
                           {"slack <install|status|refresh>", "", "slack"},
                           {"permissions", "", "permissions"},
                           {"workspace", "", "workspace"},
                           {"config", "", "config"},
                           {"theme", "", "theme"},
                           {"upgrade|update", "Upgrade zelk on the selected release channel"},
                           {"acp", "", "acp"},
                           {"completion <shell>", "", "completion"},
                           {"help", "", "help"}};
constexpr Row kBeside[] = {
    {"tides <command> ...", "", "tides"},          {"crew <command> ...", "", "crew"},
    {"memory [command] ...", "", "memory"},        {"import [scan|all|<agent>]", "", "import"},
    {"telegram-send <text>", "", "telegram-send"}, {"remote-serve", "", "remote-serve"}};
// The order here is the order on the screen, with a blank line between groups. A table that isn't
// listed here isn't shown.
constexpr std::span<const Row> kGroups[] = {kFirst,   kGitHub, kSessions, kModels,
                                            kAccount, kUsage,  kOthers,   kBeside};

// Beside those of a launch: they stand alone, or anywhere.
constexpr Row kFlags[] = {
    {"-c, --continue", "Resume the remembered workspace session"},
    {"-r, --resume [last|<id>|<folder>]",
     "Pick a saved session, or resume the latest or an exact ID. A session's folder works too."},
    {"--gui", "Open the window"},
    {"--lang <code>",
     "Show zelk in a language: en, zh, zh-TW, ja, ko, ar, he, fa, fr, es, de, nl, pl, pt-BR, ru, uk, it, tr, "
     "hi, id, or vi"},
    {"-h, --help", "Display this help and exit"},
    {"-v, --version", "Print the zelk version and exit"}};

constexpr Row kExamples[] = {
    {"zelk", "Start a fresh interactive session"},
    {"zelk \"Fix the failing login test\"", "Start a session with a first prompt"},
    {"zelk ask \"Explain the changes in this repository\"", "Run one request and exit"},
    {"zelk session resume last", "Continue the latest session for this workspace"},
    {"zelk status --json", "Inspect the current configuration as JSON"}};

// Chinese and Japanese, which have no blanks to break a line at.
bool is_unspaced(std::string_view word) {
    // One character from these ranges is enough, so a word that mixes Latin letters with Chinese
    // counts as well. Hangul is left out, as Korean has blanks between its words.
    for (size_t at = 0; at < word.size();) {
        const Utf8Step next = utf8_step(word, at);
        const char32_t c = next.character;
        if ((c >= 0x3000 && c <= 0x30ff) || (c >= 0x3400 && c <= 0x4dbf) || (c >= 0x4e00 && c <= 0x9fff) ||
            (c >= 0xf900 && c <= 0xfaff) || (c >= 0xff00 && c <= 0xff60))
            return true;
        at += next.size;
    }
    return false;
}

// Writes texts that are wrapped between words.
class Page {
public:
    Page(int width, bool colour) : width_(width), colour_(colour) {}

    void heading(std::string_view text) { out_ += "\n" + styled(kBold, translated(text)) + "\n"; }
    std::string styled(std::string_view style, std::string_view text) const {
        if (!colour_ || style.empty()) return std::string(text);
        return std::string(style).append(text).append(kReset);
    }
    // The text behind its label; further lines are indented. A word wider than the line stays whole.
    void row(std::string_view label, size_t indent, std::string_view text, std::string_view style = {}) {
        // At a width of 20, a label of two blanks leaves 18 columns: `zelk [flags]` takes 12, and
        // `"<prompt>"` would make it 23 with its blank, so it goes to the next line behind
        // `indent` blanks. The room is at least 1, however narrow the terminal or wide the label.
        out_ += label;
        std::string lines;
        int room = std::max(width_ - display_width(label), 1), used = 0;
        // The first piece of a line always fits. Otherwise a word wider than the room would leave
        // an empty line in front of it.
        auto fits = [&](std::string_view piece, int blank) {
            return used == 0 || used + blank + display_width(piece) <= room;
        };
        auto add = [&](std::string_view piece, int blank) {
            if (!fits(piece, blank)) {
                // The style ends with each line and starts again on the next, so that an underline
                // doesn't run beneath the indent.
                out_ += styled(style, lines) + "\n" + std::string(indent, ' ');
                lines.clear();
                room = std::max(width_ - static_cast<int>(indent), 1);
                used = 0;
            }
            if (used > 0 && blank) lines += ' ';
            used += display_width(piece) + (used > 0 ? blank : 0);
            lines += piece;
        };
        for (std::string_view word : split(text, ' ')) {
            if (word.empty()) continue;
            // On an empty line fits() says yes to anything, so the width is compared directly
            // there. An unspaced word that is too wide starts on the current line and is broken
            // inside. With 6 of 10 columns used, four Chinese characters of 2 columns each would
            // need 15; if each is a piece, the first ends at column 9 and the second starts a new
            // line.
            const bool whole = used > 0 ? fits(word, 1) : display_width(word) <= room;
            if (whole || !is_unspaced(word)) {
                add(word, 1);
                continue;
            }
            // The blank belongs before the word's first piece alone; those that follow join
            // without one. Each piece has to be at least one byte long, or the loop wouldn't end.
            for (int blank = 1; !word.empty(); blank = 0) {
                const std::string_view piece = unbreakable_start(word);
                add(piece, blank);
                word.remove_prefix(piece.size());
            }
        }
        // The last line is still in `lines` here. An empty text gets its label and line end all
        // the same.
        out_ += styled(style, lines) + "\n";
    }
    void table_row(std::string_view name, size_t column, std::string_view description) {
        // `column` must not be smaller than the name, since the subtraction is unsigned. With a
        // column of 17, "teams" gets 12 blanks, and the description starts at 19, where its
        // further lines are indented to as well.
        std::string label = "  " + styled(kPlain, name) + std::string(column - name.size(), ' ');
        row(label, 2 + column, translated(description));
    }
    void blank_line() { out_ += '\n'; }
    void text(std::string_view text) { out_ += text; }
    // Moves the text out, so it is the last call on a page.
    std::string take() { return std::move(out_); }

private:
    int width_;
    bool colour_;
    std::string out_;
};

// The longest text and two blanks: "teams" and "credits|balance" give 15 + 2 = 17. The count is in
// bytes, which suits forms written in ASCII.
size_t column_of(std::span<const Row> rows) {
    size_t column = 0;
    for (const Row& row : rows) column = std::max(column, row.text.size() + 2);
    return column;
}

// A command that isn't in the table gives an empty description, not an error.
std::string_view description_of(const Row& row) {
    if (!row.description.empty()) return row.description;
    const CommandSpec* command = find_command(row.command);
    return command ? command->summary : std::string_view();
}

// The terminal on standard output is asked first. When that is a pipe or a file, or the terminal
// reports 0 columns, COLUMNS counts if it is a number above 0, else the width is 80. The cap of 1
// << 20 keeps a huge number within an int.
int terminal_width() {
    winsize size{};
    if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col != 0) return size.ws_col;
    if (const char* columns = std::getenv("COLUMNS")) {
        auto width = config::parse_count(trim(columns, " \t"));
        if (width && *width > 0) return static_cast<int>(std::min<uint64_t>(*width, 1 << 20));
    }
    return 80;
}

// The screen of `zelk help`, for a terminal of that width.
std::string main_help(int width, bool colour) {
    Page page(width, colour);
    page.text(page.styled(kBold, "zelk") + " " + page.styled(kGrey, "v" ZELK_VERSION) + "\n");
    page.row({}, 0, translated("Fast, native coding agent for the terminal."), kGrey);
    page.blank_line();
    page.row(
        {}, 0,
        translated("zelk starts an interactive session by default. Use `zelk ask` to run one noninteractive "
                   "request."),
        kGrey);

    page.heading("Usage:");
    for (std::string_view usage :
         {"zelk [flags]", "zelk [flags] \"<prompt>\"", "zelk <command> [...flags] [...args]"})
        page.row("  ", 2, usage, kPlain);

    page.heading("Commands:");
    // The row for `mod` depends on a setting. It is tested when measuring as well as when
    // printing, so a row left out doesn't widen the column.
    auto shown = [](const Row& row) { return row.command != "mod" || config::mods_enabled(); };
    size_t column = 0;
    for (auto group : kGroups) {
        for (const Row& row : group) {
            if (shown(row)) column = std::max(column, row.text.size() + 2);
        }
    }
    for (auto group : kGroups) {
        if (group.data() != kFirst) page.blank_line();
        for (const Row& row : group) {
            if (shown(row)) page.table_row(row.text, column, description_of(row));
        }
    }

    page.heading("Flags:");
    std::vector<std::pair<std::string, std::string_view>> flags;
    // A flag without a description is another form of the one before it, and joins that entry as
    // "first, second". So the first flag that isn't hidden needs a description, as back() must
    // have an entry to return.
    for (const LaunchFlag& flag : launch_flags()) {
        if (flag.spec.hidden) continue;
        if (flag.spec.description.empty())
            flags.back().first.append(", ").append(flag.spec.form);
        else
            flags.emplace_back(flag.spec.form, flag.spec.description);
    }
    for (const Row& row : kFlags) flags.emplace_back(row.text, row.description);
    // Measured anew, since flags and commands each have a column of their own.
    column = 0;
    for (const auto& [text, description] : flags) column = std::max(column, text.size() + 2);
    for (const auto& [text, description] : flags) page.table_row(text, column, description);

    page.heading("Examples:");
    for (const Row& row : kExamples) {
        page.row("  ", 2, row.text, kPlain);
        page.row("      ", 6, translated(row.description), kGrey);
        page.blank_line();
    }
    page.row({}, 0, translated("Run `zelk <command> --help` for command-specific usage and options."), kGrey);
    page.row({}, 0, translated("Run `/help` inside an interactive session for slash commands."), kGrey);
    page.blank_line();
    const std::string_view more = translated("Learn more about zelk:"),
                           problem = translated("Report a problem:");
    // Measured in display columns, not bytes, as the labels are translated. In English they take
    // 22 and 17 columns, so 2 and 7 blanks follow and both values start in the same place.
    const int labels = std::max(display_width(more), display_width(problem));
    auto link = [&](std::string_view label, std::string_view value, std::string_view style) {
        const std::string blanks(static_cast<size_t>(labels - display_width(label) + 2), ' ');
        page.row(page.styled(kBold, label) + blanks, 2, value, style);
    };
    link(more, config::kHomePage, kUnderlined);
    link(problem, translated("run `/feedback` inside zelk"), kPlain);
    return page.take();
}

}  // namespace

std::span<const HelpRow> standalone_flags() { return kFlags; }

std::string command_help(const CommandSpec& command) {
    std::string text = "zelk ";
    text.append(command.title.empty() ? command.name : command.title);
    text.append("\n\n").append(translated(command.summary)).append("\n\n");
    text.append(translated("Usage:")) += '\n';
    // A usage may have several lines, and those that don't start with "zelk " get it put in front:
    // "teams" becomes "  zelk teams".
    for (std::string_view line : split(command.usage, '\n')) {
        line = trim(line);
        text.append(line.starts_with("zelk ") ? "  " : "  zelk ").append(line) += '\n';
    }
    // With no rows the heading is left out too, so a command without subcommands or flags has no
    // empty section.
    auto add_rows = [&](std::string_view heading, std::span<const Row> rows) {
        if (rows.empty()) return;
        text.append("\n").append(translated(heading)) += '\n';
        size_t column = column_of(rows);
        for (const Row& row : rows) {
            text.append("  ").append(row.text).append(column - row.text.size(), ' ');
            text.append(row.description) += '\n';
        }
    };
    std::vector<Row> rows;
    for (const SubcommandSpec& subcommand : command.subcommands)
        rows.push_back({subcommand.form, subcommand.description});
    add_rows("Commands:", rows);
    rows.clear();
    for (const FlagSpec& flag : command.flags) {
        // A flag that names another to use instead is left out, just as a hidden one is.
        if (!flag.hidden && flag.use_instead.empty()) rows.push_back({flag.form, flag.description});
    }
    add_rows("Options:", rows);
    if (!command.notes.empty()) text += '\n';
    for (std::string_view note : command.notes) text.append(translated(note)) += '\n';
    return text;
}

std::string usage_line(const CommandSpec& command) {
    return "usage: zelk " + std::string(command.usage) + "\n";
}

bool wants_colour(int fd) {
    // An empty NO_COLOR counts as not set. A pipe or a file gets no colour, whatever TERM says.
    return environment_variable("NO_COLOR").empty() && environment_variable("TERM") != "dumb" &&
           is_terminal(fd);
}

Result<int> run_help(const Invocation& invocation) {
    // Only the first word counts. One that names no command leads to the main screen, still with
    // status 0.
    const CommandSpec* command = invocation.words.empty() ? nullptr : find_command(invocation.words[0]);
    TRY(write_out(command ? command_help(*command)
                          : main_help(terminal_width(), wants_colour(STDOUT_FILENO))));
    return 0;
}

Result<int> run_version(const Invocation& invocation) {
    // Version takes no words; any gives the usage line on standard error and status 2.
    if (!invocation.words.empty()) {
        TRY(write_err(usage_line(invocation.command)));
        return 2;
    }
    TRY(write_out("zelk " ZELK_VERSION "\n"));
    return 0;
}

}  // namespace zelk::cli
