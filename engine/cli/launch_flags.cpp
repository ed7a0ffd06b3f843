/*
 * Holds the table of launch flags and carries out the ones that a reader has found.
 * take_launch_flag looks up the flag's row, lets the row's own function or config::apply_run_flag
 * write into LaunchFlags, and then keeps the flag as a word for the sessions started from here.
 * The same rows yield the specs for the reader and the usage line, so a flag's name is written in
 * one place. Older placement words are noted in OlderWords on the way, to be warned about later.
 */
#include "engine/cli/launch_flags.h"

#include <algorithm>
#include <array>

#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

using config::LaunchFlags;

// Splits at the first equals sign and trims both halves. Without one, the whole text is the name
// and the value stays empty, which is refused like an empty half.
Result<void> limit_context(LaunchFlags& flags, OlderWords&, std::string_view text) {
    size_t equals = text.find('=');
    std::string_view name = trim(text.substr(0, equals));
    std::string_view value = equals == text.npos ? std::string_view() : trim(text.substr(equals + 1));
    if (name.empty() || value.empty())
        return fail("InvalidContextLimitOverride", "--context-limit takes <limit>=<bytes> or <limit>=off");
    auto limit = config::parse_context_limit_name(name);
    if (!limit) {
        return fail("UnknownContextLimit", "--context-limit names one of these limits: " +
                                               join(config::context_limit_words(), ", "));
    }
    auto bytes = config::parse_context_limit(value);
    if (!bytes) {
        return fail("InvalidContextLimitValue",
                    "--context-limit takes a whole number of bytes or off after its limit's name");
    }
    bytes->from = config::ContextLimit::From::command_line;
    // The limit's enum value is its index, so a repeated flag for the same limit replaces the
    // earlier one, while other limits keep theirs.
    flags.context_limits[static_cast<size_t>(*limit)] = *bytes;
    return {};
}

// The parser's error name is passed on unchanged and also picks the sentence: an unknown tool gets
// the list of movable ones, a bad value the two words allowed, anything else the whole form.
Result<void> place_tool(LaunchFlags& flags, OlderWords& older, std::string_view text) {
    auto placed = config::parse_tool_placement_override(text);
    if (!placed) {
        std::string_view name = placed.error().name;
        if (name == "UnknownToolPlacementTool") {
            return fail(name, "--tool-placement names a built-in tool that can move: " +
                                  join(config::movable_tools(), ", "));
        }
        return fail(name, name == "InvalidToolPlacementValue"
                              ? "--tool-placement takes always or on_demand after the tool's name"
                              : "--tool-placement takes <tool>=always or <tool>=on_demand");
    }
    // Notes which of the two older words was used. The marks are only ever set, so several flags
    // lead to one warning that covers them all.
    if (placed->placement.older_word) (placed->placement.on_demand ? older.on_demand : older.always) = true;
    flags.tool_placements.push_back({std::string(placed->tool), placed->placement.on_demand});
    return {};
}

Result<void> add_folder(LaunchFlags& flags, OlderWords&, std::string_view value) {
    if (value.empty()) return fail("MissingAddDirectoryValue", "--add-dir requires a directory path");
    flags.add_dirs.emplace_back(value);
    return {};
}

Result<void> leave_folders(LaunchFlags& flags, OlderWords&, std::string_view) {
    flags.no_additional_dirs = true;
    return {};
}

Result<void> choose_profile(LaunchFlags& flags, OlderWords&, std::string_view value) {
    if (value.empty()) return fail("MissingProfileValue", "--profile requires a profile name");
    // At most 64 characters, and neither a slash, a dot nor a capital among them.
    if (value.size() > 64 ||
        value.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_-") != std::string_view::npos) {
        return fail("InvalidProfileName", "--profile names use lowercase letters, digits, '-', or '_'");
    }
    flags.profile = value;
    return {};
}

Result<void> count_instances(LaunchFlags& flags, OlderWords&, std::string_view value) {
    // Text that is no number leaves the optional empty; zero is a readable number and needs its
    // own test.
    flags.instances = config::parse_count(value);
    if (!flags.instances || *flags.instances == 0)
        return fail("InvalidInstancesValue", "--instances takes a whole number of at least 1");
    return {};
}

Result<void> choose_control_folder(LaunchFlags& flags, OlderWords&, std::string_view value) {
    // Trimmed before the test, so a value of blanks counts as missing. An empty control_dir also
    // means that the flag was not given, which the check of the pair relies on.
    flags.control_dir = trim(value);
    if (flags.control_dir.empty())
        return fail("MissingControlDirValue", "--control-dir requires a directory path");
    return {};
}

Result<void> take_control_key(LaunchFlags& flags, OlderWords&, std::string_view value) {
    flags.control_key_fd = read_number<int>(value);
    // An unreadable number counts as 0 here and is refused together with 0, 1 and 2, the standard
    // streams.
    if (flags.control_key_fd.value_or(0) < 3) {
        return fail("InvalidControlKeyFdValue",
                    "--control-key-fd takes a file descriptor number of at least 3");
    }
    return {};
}

using For = LaunchFlag::For;

// In the order of the help.
constexpr LaunchFlag kLaunchFlags[] = {
    {.spec = {"--context-limit <spec>", "Set name=bytes|off; repeatable"}, .take = limit_context},
    {.spec = {"--add-dir <path>", "Add a workspace directory; repeatable"},
     .concerns = For::folders,
     .take = add_folder},
    {.spec = {"--no-additional-dirs", "Ignore saved additional directories"},
     .concerns = For::folders,
     .take = leave_folders},
    {.spec = {"--tool-placement <spec>",
              "Offer a built-in tool always or on demand: tool=always or tool=on_demand; repeatable"},
     .take = place_tool},
    {{"--provider <name>",
      "Override the model provider for an interactive session (gateway, google, codex, grok, or a configured "
      "name), and keep it for the session's later runs",
      "gateway google codex grok"},
     For::run_model},
    {{"--provider-order <a,b,...>", "Prefer these gateway providers in order for an interactive session"},
     For::run_order},
    {{"--provider-strict",
      "Restrict an interactive session to the providers in --provider-order, or clear the restriction"},
     For::run_order},
    {{"--no-provider-strict"}, For::run_order},
    {{"--model <id>",
      "Override the model for an interactive session, and keep it for the session's later runs"},
     For::run_model},
    {{"--effort <level>",
      "Override the reasoning effort for an interactive session, and keep it for the session's later runs"},
     For::run_model},
    {.spec = {"--profile <name>",
              "Run an interactive session in an agent profile from ~/.zelk/agents or the repository's "
              ".zelk/agents"},
     .concerns = For::session,
     .take = choose_profile},
    {.spec = {"--instances <n>",
              "Start n zelk instances in one interactive session, each with its own conversation; Down on an "
              "empty composer, Ctrl+X, or /agents lists them to switch"},
     .concerns = For::session,
     .forwarded = false,
     .take = count_instances},
    {.spec = {"--control-dir <path>",
              "Directory for opt-in external control files (wait.json, inbox/, acks/) in an interactive "
              "session; needs --control-key-fd"},
     .concerns = For::session,
     .forwarded = false,
     .take = choose_control_folder},
    {.spec =
         {"--control-key-fd <n>",
          "Inherited Unix socket fd that zelk reads the control dir's signing key from once at startup: 64 "
          "hex digits"},
     .concerns = For::session,
     .forwarded = false,
     .take = take_control_key},
    {{"--fast",
      "Turn Fast mode on or off for an interactive session, and keep it for the session's later runs"},
     For::run_model},
    {{"--no-fast"}, For::run_model},
    {{"--ultrafast",
      "Request Ultrafast mode on or off for an interactive session, and keep it for the session's later "
      "runs"},
     For::run_model},
    {{"--no-ultrafast"}, For::run_model},
    {{"--permission-mode <mode>",
      "Set the permission mode for an interactive session: ask, auto, or full-access",
      "ask auto full-access"},
     For::run_mode},
    {{"--ask", "Shortcuts for each permission mode; --yolo means --full-access"}, For::run_mode},
    {{"--auto"}, For::run_mode},
    {{"--full-access"}, For::run_mode},
    {{.form = "--yolo", .hidden = true}, For::run_mode}};

// The specs alone, copied from the rows at compile time, because the reader wants them side by
// side in memory. A new row shows up here by itself.
constexpr auto kSpecs = [] {
    std::array<FlagSpec, std::size(kLaunchFlags)> specs;
    std::ranges::transform(kLaunchFlags, specs.begin(), &LaunchFlag::spec);
    return specs;
}();

// The flag as one word, for the sessions that this one starts: they may run in another folder.
std::string forwarded_word(const FlagSpec& spec, std::string_view value) {
    // Name and value are joined by an equals sign, so that a value with blanks or a leading dash
    // stays one word: --model and x become --model=x.
    std::string word(spec.name());
    if (!spec.takes_value()) return word;
    word += '=';
    // A relative folder is made absolute: src given in /work is passed on as --add-dir=/work/src.
    // If the current folder can't be found, the value goes on as it was typed.
    if (spec.name() == "--add-dir" && !value.starts_with('/'))
        if (const auto here = current_folder()) return word + join_path(*here, value);
    return word.append(value);
}

}  // namespace

std::span<const LaunchFlag> launch_flags() { return kLaunchFlags; }
std::span<const FlagSpec> launch_flag_specs() { return kSpecs; }

std::string OlderWords::warning() const {
    const std::string said = text();
    return said.empty() ? "" : "zelk: --tool-placement: " + said + "\n";
}

std::string OlderWords::text() const {
    if (!on_demand && !always) return {};
    std::string text;
    if (on_demand) text += "toolbox is now on_demand";
    if (on_demand && always) text += ", and ";
    if (always) text += "direct is now always";
    return text + "; zelk 0.0.24 stops taking the older word" + (on_demand && always ? "s" : "");
}

Result<void> take_launch_flag(LaunchFlags& flags, OlderWords& older, const FlagReader::Item& item) {
    // The result of the search is used without a test for the end, so the item must come from a
    // reader that was given launch_flag_specs() and must carry a flag; a prompt's item has an
    // empty one and may not be passed.
    const LaunchFlag& flag =
        *std::ranges::find(kLaunchFlags, item.flag, [](const LaunchFlag& row) { return row.spec.name(); });
    // A row without a function of its own is a setting of the agent's run and goes into
    // flags.overrides. Its error is passed on as it came, except for the model and the effort,
    // which get their sentences here.
    if (flag.take) {
        TRY(flag.take(flags, older, item.value));
    } else if (auto taken = config::apply_run_flag(flags.overrides, item.flag, item.value); !taken) {
        if (item.flag == "--model") return fail("MissingModelValue", "--model requires a model id");
        if (item.flag == "--effort")
            return fail("InvalidEffortValue", "--effort value is not a valid reasoning effort");
        return std::unexpected(taken.error());
    }
    // Reached only when the flag was accepted, so a refused value is never passed on. Rows with
    // forwarded off, such as --instances, stay with this session.
    if (flag.forwarded) flags.forwarded.push_back(forwarded_word(flag.spec, item.value));
    return {};
}

std::string launch_usage_line() {
    std::string line = "usage: zelk ";
    // The table is walked twice, first for the rows of every other kind, then for those of a
    // session; within each pass the order of the table holds.
    for (const bool session : {false, true}) {  // an interactive session's own come last
        std::string_view before;
        for (const LaunchFlag& flag : kLaunchFlags) {
            if ((flag.concerns == For::session) != session) continue;
            const std::string_view name = flag.spec.name();
            // Joins a switch with its opposite when they follow each other: after --fast the line
            // ends in a bracket and a blank, which give way to a bar, so the pair reads
            // [--fast|--no-fast]. --no-additional-dirs has no such partner before it and keeps its
            // own brackets. A pair therefore has to stay adjacent in the table.
            if (!before.empty() && name.starts_with("--no-") && name.substr(5) == before.substr(2))
                line.replace(line.size() - 2, 2, "|").append(name).append("] ");
            else
                line.append("[").append(flag.spec.form).append("] ");
            before = name;
        }
    }
    return line + "<command>\n";
}

}  // namespace zelk::cli
