/*
 * Turns the words after `zelk ask` into AskOptions. One pass collects the prompt's words and sends
 * each flag to take_flag, which fills a field, reads a session or a setting, or hands the flag to
 * the run overrides; the first error stops the pass. A second, forgiving reader finds just the
 * output mode, so that even an error can be told in the form the caller asked for.
 */
#include "engine/cli/ask/arguments.h"

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/sessions/arguments.h"
#include "engine/cli/usage_error.h"
#include "engine/config/key_table.h"
#include "engine/config/typed_value.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

std::unexpected<Error> invalid_value(std::string_view flag, std::string_view value) {
    return fail("InvalidAskArgs", "invalid value for " + std::string(flag) + ": " + printable(value));
}

// "last", an id, or the id behind a session's folder.
Result<std::string> read_session(std::string_view value) {
    // Text that doesn't begin with a slash is passed on as it is; whether such a session exists
    // isn't checked here. Only a path is looked up, since it must be turned into an id.
    std::string_view text = trim(value);
    if (text.empty()) return invalid_value("--resume", value);
    if (!text.starts_with('/')) return std::string(text);
    auto id = session_of_folder(std::string(text));
    if (!id) return fail("InvalidAskArgs", std::string(text) + " is not a session folder in this profile");
    return *id;
}

// Checks one --config pair and keeps it as typed JSON. The order matters: the key is brought to
// its current name first, so that the tests below need to know one name, and unknown keys are
// refused before the value is parsed.
Result<void> take_setting(AskOptions& options, std::string_view value) {
    // Splits at the first equals sign, so a value may hold more of them: a=b=c is key a with value
    // b=c. An empty key is refused here, an empty value is left to the parser.
    size_t equals = value.find('=');
    if (equals == 0 || equals == value.npos)
        return fail("InvalidAskArgs", "--config needs key=value, such as --config fast_mode=on");
    std::string_view key = config::current_key_name(value.substr(0, equals)), text = value.substr(equals + 1);
    if (auto unknown = config::find_unknown_part(key)) {
        std::string parent = unknown->parent.empty() ? "" : std::string(unknown->parent) + ".";
        return fail("InvalidAskArgs",
                    config::unknown_setting_text(unknown->part, unknown->candidates, parent));
    }
    // The prefix alone is 10 characters long, so this catches keys that name something behind the
    // dot.
    if (key.size() > 10 && key.starts_with("shortcuts."))
        return fail("InvalidAskArgs", "shortcuts are saved with zelk config set, never for one run");
    if (key == "experimental.mods")
        return fail("InvalidAskArgs", "this setting is saved with zelk config set, never for one run");
    if (key == "sandbox_team" || key == "sandbox_project")
        return fail("InvalidAskArgs",
                    "the sandbox destination is saved with zelk config set, never for one run");
    auto json = config::parse_typed_value(key, text);
    // A value of the wrong form and a change refused for another reason get different messages.
    if (!json && json.error() == "InvalidConfigValue")
        return fail("InvalidAskArgs", config::invalid_value_text(key, text, json.error().text));
    if (!json) return fail("InvalidAskArgs", config::refused_change_text(key, text, json.error().text));
    options.settings.push_back({std::string(key), *json});

    // Notes which older placement words were used, apart from the setting itself, which is already
    // stored by now.
    auto tool = config::placed_tool(key);
    auto placement = tool ? config::parse_tool_placement(text) : std::nullopt;
    if (placement && placement->older_word)
        (placement->on_demand ? options.older_words.on_demand : options.older_words.always) = true;
    return {};
}

Result<void> take_flag(AskOptions& options, std::string_view flag, std::string_view value) {
    if (flag == "--image") {
        options.images.emplace_back(value);
    } else if (flag == "--system") {
        options.system = value;
    } else if (flag == "--json") {
        options.mode = AskMode::json;
    } else if (flag == "--stream-events") {
        options.mode = AskMode::events;
    } else if (flag == "--prompt-permissions") {
        options.prompt_permissions = true;
    } else if (flag == "--no-save") {
        options.no_save = true;
    } else if (flag == "--no-color") {
        options.no_color = true;
    } else if (flag == "--timeout") {
        auto seconds = config::parse_count(value);
        // The bound keeps the step to milliseconds from overflowing: the largest accepted count is
        // 18,446,744,073,709,551 seconds. A timeout of 30 is stored as 30000.
        if (!seconds || *seconds > UINT64_MAX / 1000) return invalid_value(flag, value);
        options.command_limit_ms = *seconds * 1000;
    } else if (flag == "--resume") {
        options.resume = TRY(read_session(value));
    } else if (flag == "--config") {
        TRY(take_setting(options, value));
    } else {
        // Whatever isn't handled above goes to the run overrides, which supply the message when
        // they refuse it.
        auto taken = config::apply_run_flag(options.overrides, flag, value);
        if (!taken) return fail("InvalidAskArgs", taken.error().text);
    }
    return {};
}

}  // namespace

Result<AskOptions> read_ask_arguments(const CommandSpec& command, std::span<const std::string> words) {
    AskOptions options;
    bool quiet = false;
    std::vector<std::string> prompt;
    FlagReader reader(command.flags, words);
    while (auto item = reader.next()) {
        if (item->flag.empty())
            prompt.emplace_back(item->value);
        else if (item->flag == "--quiet")
            quiet = true;
        else
            TRY(take_flag(options, item->flag, item->value));
    }
    if (reader.problem()) return fail("InvalidAskArgs", flag_complaint(command, words));
    // Applied after the loop so that order doesn't count: --quiet gives way to --json and
    // --stream-events wherever it stands.
    if (quiet && options.mode == AskMode::text) options.mode = AskMode::quiet;
    // Words given separately are joined by single spaces. Without any, the prompt stays empty,
    // which tells the caller to look elsewhere.
    options.prompt = join(prompt, " ");
    return options;
}

// Reads on past errors, where read_ask_arguments stops. With an unknown flag followed by --json,
// the first reader stops at the unknown word, a new one starts behind it, and the mode is still
// json. The last mode flag wins, as it does in take_flag.
AskMode wanted_mode(const CommandSpec& command, std::span<const std::string> words) {
    AskMode mode = AskMode::text;
    for (size_t at = 0; at < words.size();) {
        FlagReader reader(command.flags, words.subspan(at));
        while (auto item = reader.next()) {
            if (item->flag == "--json") mode = AskMode::json;
            if (item->flag == "--stream-events") mode = AskMode::events;
        }
        if (!reader.problem()) break;
        at += reader.position();  // behind the word that can't be read
    }
    return mode;
}

}  // namespace zelk::cli
