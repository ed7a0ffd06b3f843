#include "engine/cli/ask/arguments.h"

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/usage_error.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

std::unexpected<Error> invalid_value(std::string_view flag, std::string_view value) {
    return fail("InvalidAskArgs", "invalid value for " + std::string(flag) + ": " + printable(value));
}

Result<void> take_flag(AskOptions& options, std::string_view flag, std::string_view value) {
    if (flag == "--image") {
        options.images.emplace_back(value);
    } else if (flag == "--system") {
        options.system = value;
    } else if (flag == "--json") {
        options.output = AskOutput::json;
    } else if (flag == "--stream-events") {
        options.output = AskOutput::events;
    } else if (flag == "--prompt-permissions") {
        options.prompt_permissions = true;
    } else if (flag == "--no-save") {
        options.no_save = true;
    } else if (flag == "--no-color") {
        options.no_color = true;
    } else if (flag == "--timeout") {
        auto seconds = config::parse_count(value);
        if (!seconds || *seconds > UINT64_MAX / 1000) return invalid_value(flag, value);
        options.command_limit_ms = *seconds * 1000;
    } else if (flag == "--resume") {
        if (trim(value).empty()) return invalid_value(flag, value);
        options.resume = trim(value);
    } else {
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
    if (quiet && options.output == AskOutput::text) options.output = AskOutput::quiet;
    if (options.no_save && options.resume)
        return fail("InvalidAskArgs", "--no-save cannot be used with --resume");
    options.prompt = join(prompt, " ");
    return options;
}

}  // namespace zelk::cli
