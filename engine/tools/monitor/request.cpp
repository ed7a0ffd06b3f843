#include "engine/tools/monitor/request.h"

#include <fmt/format.h>

#include <optional>

#include "base/text/cut.h"
#include "base/text/pattern_refusal.h"
#include "engine/sessions/monitor_file.h"
#include "engine/tools/arguments.h"

namespace zelk::tools::monitor {
namespace {

constexpr size_t kLongestCommand = 4096, kLongestPrompt = 4096, kLongestUntil = 1024, kLongestLabel = 48;

// Models fill in what they don't mean to send.
std::string without_null(std::optional<std::string> text) {
    return text && !equal_ignoring_case(trim(*text, " \t\r\n\v\f"), "null") ? *std::move(text)
                                                                            : std::string();
}

std::optional<std::string> refuse_start(Request& request, bool has_every) {
    if (!request.command.empty() && !request.prompt.empty())
        return "monitor start takes either command or prompt, not both.";
    if (request.command.empty() && request.prompt.empty())
        return "monitor start requires command, or every with prompt.";
    if (!request.prompt.empty() && !has_every) return "monitor field \"prompt\" requires \"every\".";
    if (!request.prompt.empty() && !request.until.empty())
        return "monitor field \"until\" is only for command monitors, not reminders.";
    if (has_every) {
        auto interval = sessions::read_interval(request.every);
        if (!interval)
            return "monitor field \"every\" must be a whole number and s, m, h, or d between 30s and 30d, "
                   "such as 5m or 1d.";
        request.every_ms = *interval;
    }
    if (request.command.size() > kLongestCommand)
        return fmt::format("monitor command is longer than {} bytes: put it in a script and run that",
                           kLongestCommand);
    if (request.prompt.size() > kLongestPrompt)
        return fmt::format("monitor field \"prompt\" is longer than {} bytes.", kLongestPrompt);
    if (request.until.size() > kLongestUntil)
        return fmt::format("monitor field \"until\" is longer than {} bytes", kLongestUntil);
    if (auto refusal = refuse_pattern(request.until)) return explain_until_refusal(request.until, *refusal);
    return std::nullopt;
}

}  // namespace

std::variant<Request, std::string> read_request(const std::string& arguments_json) {
    using Action = Request::Action;
    Arguments arguments("monitor", arguments_json);
    Request request;
    const std::string action = arguments.text("action");
    if (action == "list")
        request.action = Action::list;
    else if (action == "stop")
        request.action = Action::stop;
    else if (action != "start")
        arguments.refuse_field("action", "must be start, list, or stop");
    request.command = trim(without_null(arguments.optional_text("command")));
    const std::string label = arguments.optional_text("label").value_or("");
    request.id = arguments.optional_text("id").value_or("");
    request.until = without_null(arguments.optional_text("until"));
    const auto every = arguments.optional_text("every");
    request.every = trim(without_null(every));
    const bool has_every = every && (!request.every.empty() || trim(*every).empty());
    request.prompt = without_null(arguments.optional_text("prompt"));
    if (trim(request.prompt).empty()) request.prompt.clear();
    if (arguments.refusal()) return *arguments.refusal();

    if (request.action == Action::stop && request.id.empty())
        return "monitor stop requires the id that start returned";
    if (request.action != Action::start) return request;
    if (auto refusal = refuse_start(request, has_every)) return *std::move(refusal);
    const std::string& shown = !label.empty()             ? label
                               : !request.command.empty() ? request.command
                                                          : request.prompt;
    request.label = cut_end(collapse_white_space(shown), kLongestLabel);
    return request;
}

}  // namespace zelk::tools::monitor
