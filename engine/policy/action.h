#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/files/folder.h"
#include "engine/config/settings.h"
#include "engine/conversation/turn.h"
#include "engine/policy/command_line.h"
#include "engine/providers/provider.h"

namespace zelk::extensions {
class HookFiles;
}

namespace zelk::policy {

struct DirectPlan;
// A change of a file that ran without a person's yes or a review.
struct UnseenChange {
    std::string path;
    std::shared_ptr<const CommittedFilePresentation> change;
    bool operator==(const UnseenChange&) const = default;
};
struct CommandAction {
    CommandLine command;
    std::string cwd, shell_path, every, until, placement_profile, placement_provider;
    enum class Env { clean, user, unset } env{};
    enum class Run { foreground, tty, monitor_stream, monitor_scheduled } run{};
    enum class Placement { local, remote, isolated } placement{};
    bool reload{};  // no grant covers it
    // When there is one, the command runs by it and by no shell: that is why nobody is asked.
    std::shared_ptr<const DirectPlan> plan;
    bool unsafe_git{};  // git would start programs that the repository names
    // Of files that decide about what it runs: a yes to the command is one to these.
    std::vector<UnseenChange> unseen;
};
struct ScopeEntry {
    size_t prefix_length{};
    enum class Relation { target_entry, existing_parent, create_parent } relation{};
    std::optional<FileIdentity> identity;  // none: wasn't there
};
struct FileMutation {
    std::string path, workspace_root;  // absolute, links resolved
    bool edit{}, unchanged{};
    std::vector<ScopeEntry> entries;  // the target and every folder it relies on
    std::optional<Digest> preimage;
    Digest content{};
    std::shared_ptr<const CommittedFilePresentation> preview;
};
struct McpIdentity {
    std::string server, tool, selected_by;
};
struct TypedInput {            // what is typed into a terminal that runs
    std::string terminal;      // its id
    std::string command, cwd;  // that it was started with
    std::string text, screen;  // as it is sent, and what a person would see there before
};
struct Action {  // exactly what will run
    std::string call_id, tool, arguments_json;
    std::string kind;  // the rules' word: read, edit, bash…
    Texts targets;     // what rules compare; none: undecided
    std::variant<std::monostate, CommandAction, FileMutation, McpIdentity, TypedInput> detail;
    bool read_only{}, host_tool{};
    std::string bound;         // what a yes for good holds for besides the targets
    std::vector<Action> more;  // what the same call does as well: it runs when all of it may
};
using config::PermissionRule;
struct Grant {  // what a person allowed for this session
    std::string tool, value;
    uint64_t generation{};  // of the shell's environment
    std::string bound{};    // what else must be as it was, such as a command's folder and shell
    bool below{};           // for all that the folder in its value holds
    bool operator==(const Grant&) const = default;
};
class RememberedDecisions;
struct Permissions {
    std::vector<PermissionRule> rules;  // the settings': the last that matches decides
    std::vector<Grant> grants;
    std::shared_ptr<const RememberedDecisions> remembered;
    Texts folders;                                       // workspace and added
    std::shared_ptr<const extensions::HookFiles> hooks;  // of the workspace; null: none
    std::vector<UnseenChange> unseen;                    // in their order
    PermissionMode mode{};
};
enum class ReviewOutcomeCode : int;  // outcomes.h
struct Hearing {                     // who is heard besides rules, grants and memory; by default nobody
    // What hooks say of this call. Allow counts where nothing else decides; ask asks even with full access.
    enum class Hook { none, allow, ask } hook{};
    // Sends what the safety review of auto mode asks, to whichever model that is; any thread. None: a person
    // decides, and reads why there is no review.
    std::function<providers::ModelResult(const providers::ModelRequest&, const Cancel&)> reviewer;
    ReviewOutcomeCode no_reviewer{};
    std::string_view persons_words;              // all that it may trust
    std::span<const ModelMessage> conversation;  // before the answer that holds the call
    std::function<Result<std::string>(std::string_view handle)> saved_output;  // of results that were cut
    const ToolDefinition* tool{};
    std::atomic<unsigned>* reviews_left{};  // of the turn
    bool by_subagent{};
    // Nobody reviews now: what is to be reviewed comes back as a question with a code.
    bool rules_only{};
};
enum class PermissionSource {
    configured_rule,  // or nobody had to be asked
    session_state,    // remembered from before
    session_grant,
    interactive_once,
    interactive_always,
    auto_mode,
    auto_classifier,  // the safety review
    yolo,             // full access
    js_host,
    hook
};
enum class PermissionOutcome {
    user_denied,
    auto_denied,
    review_caution,
    review_evidence_incomplete,
    review_unavailable,
    policy_denied,
    permission_required
};
struct Verdict {
    enum class Decision { ask, run, refuse } decision{};
    PermissionSource source{};    // of run
    PermissionOutcome outcome{};  // of refuse
    std::optional<ReviewOutcomeCode> review;
    std::string message;  // in place of the outcome's words; on ask a note
    std::string advice;   // of the safety review that held the action: why
    bool asked_by_rule{};
};
struct ApprovalRequest {
    Action action;
    std::string title;                           // of its call, in one printable line
    std::string reason, subagent, always_label;  // always_label: none, not offered
    Texts notes;                                 // risk, network: never part of the command
    bool takes_note{}, asked_by_rule{};
    bool review_failed{};  // this time: where nobody can be asked the turn goes on without the call
};
struct ApprovalAnswer {
    enum class Choice { permission_required, once, always, deny, policy_denied } choice{};
    std::string note;     // permission feedback
    std::string refusal;  // of a deny that isn't the person's: what the model is told in place of their no
};
std::string_view source_word(PermissionSource source);

// Any thread, many at once. Who prepares a call and has it judged uses the same permissions for both.
Result<Verdict> judge(const Action&, const Permissions&, const Hearing&, const Cancel&);

// What follows from the answer to the question that `asked` was. After "always" the caller gives the
// grants_for_session() to the agent's Access.
Verdict settle(const ApprovalAnswer&, const Verdict& asked);

}  // namespace zelk::policy
