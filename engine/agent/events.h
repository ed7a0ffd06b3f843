#pragma once
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/extensions/mcp/server_question.h"
#include "engine/policy/action.h"
#include "engine/sessions/inbox.h"

namespace zelk::agent {

// What was wrong with a model request, as far as the person or the next try is concerned. Stored by number.
enum class TurnFailureKind : int {
    offline = 1,
    dropped,
    server,
    rate_limited,
    too_long,
    rejected,
    sign_in,
    quota,
    daily_limit,
    content_filter,
    unreadable,
    refused
};
struct PromptHeld {  // until hooks have heard it: PromptBegun comes only then
    UserContent prompt;
};
struct PromptBegun {
    bool resumes{};  // a turn that was interrupted
    UserContent prompt;
    Texts skills;
    std::string ref{};  // of the mail that it was
    bool refused{};     // by a hook, or it was stopped before they let it pass: no model may read it
};
struct SessionText {
    enum class Kind {
        thought,
        answer_started,
        answer_continued,  // the same one: what follows can be withdrawn alone
        answer,
        answer_withdrawn,
        answer_ended,
        user_feedback,
        notice,
        aside,  // a notice that the terminal shows only in the whole conversation
        attention,
        error
    } kind{};
    std::string text, label, detail;
};
struct ToolActivity {  // one card per call, closed once
    enum class Stage { announced, started, progress, completed, denied, cancelled, failed, deferred } stage{};
    ToolCall call;
    std::string title, text;
    std::shared_ptr<const ToolResult> result;  // once it ended
    policy::CommandAction::Placement placement{};
};
struct CommandOutput {
    std::string call_id, bytes;
    bool to_stderr{}, complete{};
};
struct TurnState {  // waits and retries
    enum class State { waiting, retrying, need_user, recovered, failed, interrupted, cleared } state{};
    uint64_t attempt{};
    std::optional<TurnFailureKind> cause, need;
    std::string message, short_message;
    bool on_plan{};  // of a daily limit: an API key would do
};
struct TokenUpdate {
    TokenProgress tokens;
    std::optional<uint64_t> context_tokens, context_window;
};
enum class TurnPhase { working, thinking, generating, reviewing, running };
struct ContextCompaction {
    enum class State { started, noting, done, failed } state{};
    std::string text;
    unsigned percent{};  // of noting: how much of the notes is written
    bool changed{};      // of done: there was something to compact
};
struct TurnEnd {
    enum class Outcome { completed, interrupted, failed, paused } outcome{};
    bool delivered{};  // it came to its end: with an answer, or where a tool wanted it
    std::string finish_reason;
    std::shared_ptr<const HistoryEntry> turn;
    UsageRecord usage;
    uint64_t steps{};
    std::optional<providers::ModelFailure> model_failure;
    std::optional<Error> error, save_error;  // save_error: the turn is in memory only
    std::vector<sessions::Mail> unread;      // that was for this turn alone
    std::optional<UserContent> unrecorded;   // its prompt, which no turn holds
};
struct AtRest {};      // the agent's worker has nothing left to do
struct QuietCommand {  // it has printed nothing for long
    std::string command;
    uint64_t ms{};
    bool uses_cpu{}, writes_files{};
};
struct LeaveChanged {};  // of a subagent: what it waits for leave for is more, or less
using SessionEvent =
    std::variant<PromptHeld, PromptBegun, sessions::Mail /* as the turn reads it */, SessionText,
                 ToolActivity, CommandOutput, TurnState, TokenUpdate, TurnPhase, ContextCompaction,
                 policy::Grant, ModelChoice, ModelCallRecord, CredentialSource, TurnEnd, AtRest,
                 extensions::ServerNews, QuietCommand, LeaveChanged>;

}  // namespace zelk::agent
