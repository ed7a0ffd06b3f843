#include "background/cli_bridge/cli_failure.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/text/characters.h"
#include "base/text/cut.h"

namespace zelk::background {
namespace {

enum class Trouble { outdated, model, too_long, sign_in, limit, billing, busy };
struct Phrases {
    Trouble trouble;
    std::vector<std::string_view> any;  // in lower case
};

// The first that matches says what is wrong.
const std::vector<Phrases>& known_phrases() {
    static const std::vector<Phrases> all = {
        {Trouble::outdated, {"unknown option", "flag provided but not defined", "unknown flag"}},
        {Trouble::model,
         {"model_not_found", "issue with the selected model", "invalid model selection",
          "not recognized as a known model"}},
        {Trouble::too_long, {"prompt is too long", "context_length", "context window", "maximum context"}},
        {Trouble::sign_in,
         {"authentication_failed", "not logged in", "authentication required", "invalid api key", "/login",
          "oauth token", "not signed in", "sign in to", "unauthenticated"}},
        {Trouble::limit,
         {"rate_limit", "rate limit", "usage limit", "session limit", "weekly limit", "hit your limit",
          "quota", "resource_exhausted", "resource exhausted"}},
        {Trouble::billing, {"billing_error", "account_on_hold", "credit balance"}},
        {Trouble::busy, {"overloaded", "server_error"}}};
    return all;
}

std::string first_lines(std::string_view text) {
    constexpr size_t kLines = 4, kCharacters = 400;
    std::vector<std::string> lines;
    for (std::string_view line : split(trim(text), '\n')) {
        if (lines.size() == kLines) break;
        lines.emplace_back(without_return(line));
    }
    return truncate_chars(trim(join(lines, " ")), kCharacters);
}

}  // namespace

std::string truncate_chars(std::string_view text, size_t most) {
    const std::string_view kept = first_characters(text, most);
    return kept.size() == text.size() ? std::string(text) : std::string(kept) + "…";
}

CliFailure classify_cli_failure(CliKind kind, std::string_view model, std::string_view reported,
                                std::string_view diagnostic) {
    const auto& [label, program, family] = names_of(kind);
    const std::string said = lower_ascii(std::string(reported) + " " + std::string(diagnostic)),
                      detail = first_lines(diagnostic);
    const auto known = std::ranges::find_if(known_phrases(), [&](const Phrases& phrases) {
        return std::ranges::any_of(phrases.any, [&](std::string_view one) { return said.contains(one); });
    });
    if (known == known_phrases().end()) {
        if (!detail.empty()) return {fmt::format("{} stopped: {}", label, detail), "cli_failed"};
        return {fmt::format("{} stopped without an answer. Run `{}` in a terminal to see what is wrong.",
                            label, program),
                "cli_failed"};
    }
    switch (known->trouble) {
        case Trouble::outdated:
            return {fmt::format("This version of {} is too old for Zelk. Run `{} update` in a terminal, then "
                                "send again.",
                                label, program),
                    "cli_outdated"};
        case Trouble::model:
            return {fmt::format("{} can't use the model {}. Pick another model, or run `{} update` in a "
                                "terminal if it is new.",
                                label, model, program),
                    "model_not_found"};
        case Trouble::too_long:
            return {
                fmt::format("This conversation is too long for {}. Compact it or start a new one.", model),
                "context_length_exceeded"};
        case Trouble::sign_in:
            return {fmt::format("{} isn't signed in. {}", label,
                                kind == CliKind::antigravity
                                    ? "Run `agy login` in a terminal to sign in, then send again."
                                    : "Run `claude` once in a terminal to sign in, then send again."),
                    "cli_not_signed_in"};
        case Trouble::limit:
            return {fmt::format("{} reached its usage limit. Wait for it to reset or pick another model. It "
                                "said: {}",
                                label, detail),
                    "cli_usage_limit"};
        case Trouble::billing:
            return {fmt::format("{} reports a billing problem on your account: {}", label, detail),
                    "cli_billing"};
        case Trouble::busy: break;
    }
    return {fmt::format("{} is busy right now. Send again in a minute. It said: {}", label, detail),
            "cli_overloaded"};
}

}  // namespace zelk::background
