/*
 * Turns a ServerState into what people and programs read: a phrase, a single word, and whether
 * somebody should look at it. The three functions weigh things in the same order: what holds the
 * server back comes first, then a needed login, then the phase of its connection, and an earlier
 * one hides the later ones. Apart from that, it sums up how many tools of a list were left out and
 * why. Nothing is remembered between calls.
 */
#include "engine/extensions/mcp/runtime/status_words.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text/counted.h"
#include "base/text/enum_words.h"

namespace zelk::extensions::mcp {
namespace {

// A missing list counts as zero tools, so a ready server without a list or a list failure is shown
// with a count of zero.
std::string count_phrase(const ServerStatus& status) {
    const size_t count = status.tools ? status.tools->tools.size() : 0;
    return fmt::format(" · {}", counted(count, "tool"));
}

// These are endings for "needs login" and bring their own separator; none adds nothing.
constexpr auto kLoginProblems =
    enum_words<LoginProblem>({{LoginProblem::none, ""},
                              {LoginProblem::login_refused, " · login refused"},
                              {LoginProblem::renewal_refused, " · renewal refused"},
                              {LoginProblem::more_access_needed, " · more access needed"}});

// Goes by the text of the failure. Without "HTTP" in it the list counts as refused, otherwise as
// unavailable, and 503 or 429 is named where found; 503 wins if both occur. `newer` means that an
// earlier list is still held, so just its renewal failed.
std::string_view refused_list(const ServerStatus& status, bool newer) {
    const std::string& why = status.list_failure;
    if (why.find("HTTP") == std::string::npos)
        return newer ? " · newer list refused" : " · tool list refused";
    if (why.find("503") != std::string::npos)
        return newer ? " · newer list unavailable (HTTP 503)" : " · tool list unavailable (HTTP 503)";
    if (why.find("429") != std::string::npos)
        return newer ? " · newer list unavailable (HTTP 429)" : " · tool list unavailable (HTTP 429)";
    return newer ? " · newer list unavailable" : " · tool list unavailable";
}

}  // namespace

std::string status_phrase(const ServerState& server, bool compact) {
    const ServerStatus& status = server.status;
    // Both forms begin with a space, to follow "needs" or "can't use" directly: a variable TOKEN
    // gives "needs $TOKEN", an unnamed one "needs a variable".
    const std::string variable = server.entry.variable.empty() ? " a variable" : " $" + server.entry.variable;
    switch (server.entry.held) {
        case Held::disabled: return "disabled";
        case Held::waiting_for_approval: return "waiting for approval";
        case Held::rejected: return "rejected";
        case Held::not_supported: return "not supported";
        case Held::missing_variable: return "needs" + variable;
        case Held::unusable_variable: return "can't use" + variable;
        case Held::no: break;
    }
    // Comes before the phase, so that a server which failed for want of a login says what the
    // person can do about it.
    if (status.needs_sign_in) return "needs login" + std::string(kLoginProblems[status.login_problem]);
    switch (status.phase) {
        case ServerPhase::connecting: return "connecting";
        case ServerPhase::retrying: return "retrying";
        case ServerPhase::failed: return "failed";
        case ServerPhase::ready: {
            if (status.list_failure.empty()) return "ready" + count_phrase(status);
            // With no list at all there is nothing to count. With an older one the count stays,
            // followed by the trouble: "ready · 12 tools · newer list refused".
            if (!status.tools) return "ready" + std::string(refused_list(status, false));
            return "ready" + count_phrase(status) + std::string(refused_list(status, true));
        }
        case ServerPhase::idle: break;
    }
    // Tools known from before still count while it is idle. In full this can become "idle · 12
    // tools · starts on demand · saved login"; compact ends after the count.
    std::string phrase = "idle";
    if (status.tools) phrase += count_phrase(status);
    if (compact) return phrase;
    if (server.entry.transport == Transport::stdio) phrase += " · starts on demand";
    if (status.signed_in) phrase += " · saved login";
    return phrase;
}

// The words are fixed for programs and differ from the phrases: a missing variable is
// "missing_env" here. The views point to literals, so they stay valid after the ServerState is
// gone.
std::string_view status_word(const ServerState& server) {
    static constexpr auto kHeld = enum_words<Held>({{Held::no, ""},
                                                    {Held::disabled, "disabled"},
                                                    {Held::waiting_for_approval, "waiting_for_approval"},
                                                    {Held::rejected, "rejected"},
                                                    {Held::not_supported, "not_supported"},
                                                    {Held::missing_variable, "missing_env"},
                                                    {Held::unusable_variable, "invalid_env"}});
    static constexpr auto kPhases = enum_words<ServerPhase>({{ServerPhase::idle, "idle"},
                                                             {ServerPhase::connecting, "connecting"},
                                                             {ServerPhase::ready, "ready"},
                                                             {ServerPhase::retrying, "retrying"},
                                                             {ServerPhase::failed, "failed"}});
    if (server.entry.held != Held::no) return kHeld[server.entry.held];
    return server.status.needs_sign_in ? "needs_login" : kPhases[server.status.phase];
}

bool needs_attention(const ServerState& server) {
    const Held held = server.entry.held;
    // Disabled, rejected and unsupported servers don't call for attention; the three others wait
    // for something that a person can supply.
    if (held != Held::no)
        return held == Held::waiting_for_approval || held == Held::missing_variable ||
               held == Held::unusable_variable;
    const ServerStatus& status = server.status;
    if (status.needs_sign_in || status.phase == ServerPhase::failed) return true;
    const bool tries = status.phase == ServerPhase::connecting || status.phase == ServerPhase::retrying;
    // While it still tries, a failure counts only if it has never been ready. One that worked
    // before may reconnect without alarming anybody.
    return tries && !status.last_failure.empty() && !status.has_been_ready;
}

LeftOut left_out(const ToolList& tools) {
    // Stands in the order of the counters in ToolList::left_out. The index isn't checked, so a new
    // counter there needs its reason here at the same place.
    static constexpr std::string_view kReasons[] = {
        "a name or schema is missing",  "a name is written with an escape",
        "a field is written twice",     "a name is used by two tools",
        "an x-mcp-header is not valid", "a limit on size or nesting is passed",
        "a definition can't be used"};
    LeftOut all;
    for (size_t i = 0; i < tools.left_out.size(); ++i) {
        if (!tools.left_out[i]) continue;
        // Must come before the count is added: a count of zero marks the first reason found.
        // Counters of 2, 0 and 1 give first the reason at index 0, then "more than one reason",
        // with a count of 3.
        all.reason = all.count ? "more than one reason" : kReasons[i];
        all.count += tools.left_out[i];
    }
    return all;
}

std::string left_out_phrase(const ToolList& tools) {
    const LeftOut all = left_out(tools);
    return all.count ? fmt::format("{}: {}", counted(all.count, "tool"), all.reason) : std::string();
}

}  // namespace zelk::extensions::mcp
