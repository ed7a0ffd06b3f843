/*
 * Turns words that a command can't use into an answer for people or for programs, with exit status
 * 2. flag_complaint reads the words against the command's row and finds the fault;
 * report_usage_error calls it itself, so its callers pass only a code, and prints the complaint
 * with the usage line or as JSON through json_error_line. The limits of a number have no field of
 * their own: range_of takes them from the form in the flag's row.
 */
#include "engine/cli/usage_error.h"

#include <algorithm>
#include <optional>

#include "base/contains.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/launch_flags.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

struct Range {
    uint64_t least, most;
};

// Of "--tail <1-1000>".
std::optional<Range> range_of(std::string_view form) {
    // For "--tail <1-1000>" start is 6, dash 9 and end 14, which cuts out "1" and "1000". The
    // search for the dash begins at the bracket, so the dashes of the flag's own name don't count.
    size_t start = form.find(" <"), dash = form.find('-', start), end = form.find('>', start);
    if (start == form.npos || dash == form.npos || end == form.npos || end < dash) return std::nullopt;
    auto least = config::parse_count(form.substr(start + 2, dash - start - 2));
    auto most = config::parse_count(form.substr(dash + 1, end - dash - 1));
    if (!least || !most) return std::nullopt;
    return Range{*least, *most};
}

// Some have to stand before the command word, and a session's way to go on is another one.
std::string hint(std::string_view name, std::string_view command) {
    if (command == "ask" && is_one_of(name, {"-c", "--continue"})) return "; use --resume last";
    using For = LaunchFlag::For;
    for (const LaunchFlag& flag : launch_flags()) {
        if (flag.spec.name() == name && (flag.concerns == For::everything || flag.concerns == For::folders))
            return "; it goes before the command: zelk " + std::string(flag.spec.form) + " " +
                   std::string(command);
    }
    return {};
}

}  // namespace

std::string flag_complaint(const CommandSpec& command, std::span<const std::string> words) {
    // A row without flags gives nothing to check against, so `zelk help --anything` draws no
    // complaint.
    if (command.flags.empty()) return {};
    // Behind the first plain word of these, words are the command's own business.
    bool leading = command.name == "session" || command.name == "config" || command.name == "theme";
    FlagReader reader(command.flags, words, leading ? FlagReader::Mode::leading : FlagReader::Mode::all);
    std::string out_of_range;
    while (auto item = reader.next()) {
        auto spec = std::ranges::find(command.flags, item->flag, &FlagSpec::name);
        // A plain word has an empty flag and no row, so `spec` must not be looked into for it.
        auto range = item->flag.empty() ? std::nullopt : range_of(spec->form);
        // The first number out of range is kept, but reading goes on: a flag that the reader can't
        // take may still follow, and that complaint wins.
        if (!range || !out_of_range.empty()) continue;
        auto number = config::parse_count(item->value);
        if (number && *number >= range->least && *number <= range->most) continue;
        out_of_range = std::string(item->flag) + " takes a whole number from " +
                       std::to_string(range->least) + " to " + std::to_string(range->most) + ", not " +
                       printable(item->value);
    }
    if (!reader.problem()) return out_of_range;
    std::string complaint = problem_text(*reader.problem());
    if (reader.problem()->kind == FlagProblem::Kind::unknown)
        complaint += hint(reader.problem()->name, command.name);
    return complaint;
}

Result<int> report_usage_error(const Invocation& invocation, std::string_view code) {
    const CommandSpec& command = invocation.command;
    std::string complaint = flag_complaint(command, invocation.words);
    bool takes_json = contains(command.flags, "--json", &FlagSpec::name);
    if (takes_json && contains(invocation.words, "--json")) {
        // The flags can be fine while the words are still wrong, such as one too many; then the
        // general text stands in.
        TRY(write_out(
            json_error_line(command.name, complaint.empty() ? "invalid arguments" : complaint, code)));
        return 2;
    }
    std::string lines = usage_line(command);
    if (!complaint.empty()) lines = "zelk " + std::string(command.name) + ": " + complaint + "\n" + lines;
    TRY(write_err(lines));
    return 2;
}

std::string json_error_line(std::string_view kind, std::string_view message, std::string_view code) {
    std::string line;
    json::Writer(line)
        .begin_object()
        .member("kind", kind)
        .member("error", message)
        .member("code", code)
        .end_object();
    return line + "\n";
}

}  // namespace zelk::cli
