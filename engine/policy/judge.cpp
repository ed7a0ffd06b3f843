#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/policy/action.h"
#include "engine/policy/approval.h"
#include "engine/policy/direct_plan.h"
#include "engine/policy/each_time.h"
#include "engine/policy/outcomes.h"
#include "engine/policy/places.h"
#include "engine/policy/readable_files.h"
#include "engine/policy/remembered.h"
#include "engine/policy/review/reviewer.h"
#include "engine/policy/routine_commands.h"
#include "engine/policy/rules.h"
#include "engine/policy/target.h"

namespace zelk::policy {
namespace {

using enum PermissionSource;
using Rule = PermissionRule::Decision;

constexpr std::string_view kUnsafeGit =
    "zelk did not run this git command. It could not run git here with every program this repository's "
    "config names turned off, and plain git could start them. Inspect files with read_file, glob_files or "
    "grep_files, or ask the user to run git themselves.";

Verdict run(PermissionSource source) { return {.decision = Verdict::Decision::run, .source = source}; }

Verdict refuse(PermissionOutcome outcome, std::string_view message = {}) {
    return {.decision = Verdict::Decision::refuse, .outcome = outcome, .message = std::string(message)};
}

Verdict ask() { return {.decision = Verdict::Decision::ask}; }

Verdict ask_by_rule() { return {.decision = Verdict::Decision::ask, .asked_by_rule = true}; }

// What no rule decides, and a person or in auto mode a reviewer must look at.
Verdict undecided(PermissionMode mode) {
    Verdict verdict = ask();
    if (mode == PermissionMode::auto_) verdict.review = ReviewOutcomeCode::reviewer_unconfigured;
    return verdict;
}

class Judge {
public:
    Judge(const Action& action, const Permissions& permissions, const Places& places, const Cancel& cancel)
        : action_(action),
          permissions_(permissions),
          places_(places),
          mode_(permissions.mode),
          cancel_(cancel) {
        if (!permissions.folders.empty()) workspace_ = permissions.folders[0];
    }

    Result<Verdict> decide(Hearing::Hook said) const {
        Verdict verdict = TRY(decide_by_rules());
        if (verdict.decision == Verdict::Decision::refuse || verdict.asked_by_rule) return verdict;
        // What a person must see each time is no rule's, hook's or reviewer's to allow.
        if (reaches_own_files(action_, permissions_, places_)) return ask();
        const bool open = verdict.decision == Verdict::Decision::ask;
        return open && said == Hearing::Hook::allow ? policy::run(hook) : verdict;
    }

private:
    Result<Verdict> decide_by_rules() const {
        if (is_tool_denied(permissions_.rules, action_)) return refuse(PermissionOutcome::policy_denied);
        if (auto* change = std::get_if<FileMutation>(&action_.detail)) return decide_change(*change);
        std::optional<Rule> of_lines;
        if (auto* typed = std::get_if<TypedInput>(&action_.detail)) of_lines = rule_of_lines(*typed);
        if (of_lines == Rule::deny) return refuse(PermissionOutcome::policy_denied);
        if (auto* command = std::get_if<CommandAction>(&action_.detail);
            command && command->plan && std::ranges::any_of(command->plan->reads, [&](auto& read) {
                return rule_to_read(read.real) == Rule::deny;
            }))
            return refuse(PermissionOutcome::policy_denied);

        // Every target must be allowed, and there must be one: what names nothing is undecided.
        bool asked = false, allowed = !action_.targets.empty(), by_grant = false;
        for (const std::string& target : action_.targets) {
            auto rule = rule_of(action_, target);
            if (rule == Rule::deny) return refuse(PermissionOutcome::policy_denied);
            if (of_lines == Rule::ask) rule = of_lines;
            if (rule == Rule::allow) continue;
            const bool granted = is_granted_now(action_, target);
            by_grant |= granted;
            allowed &= granted;
            asked |= rule == Rule::ask && !granted;
        }
        if (auto verdict = remembered()) return *verdict;
        if (asked) return ask_by_rule();
        if (allowed) return run(by_grant ? session_grant : configured_rule);
        if (action_.read_only) return may_read() ? run(configured_rule) : undecided(mode_);
        if (auto* command = std::get_if<CommandAction>(&action_.detail)) return decide_command(*command);
        return undecided(mode_);
    }

    std::optional<Rule> rule_of(const Action& action, std::string_view target) const {
        return rule_decision(permissions_.rules, action, target, {.workspace = workspace_});
    }

    // The program may be a shell, and the text a command.
    std::optional<Rule> rule_of_lines(const TypedInput& typed) const {
        const Action command{.tool = action_.tool, .kind = "bash"};
        std::string lines = typed.text;  // enter and other keys stand between commands
        std::ranges::replace_if(lines, [](unsigned char c) { return c < ' ' && c != '\t'; }, '\n');
        std::optional<Rule> strictest;
        for (std::string_view line : split(lines, '\n')) {
            if (trim(line).empty()) continue;
            const auto rule = rule_of(command, trim(line));
            if (rule == Rule::deny) return rule;
            if (rule == Rule::ask) strictest = rule;
        }
        return strictest;
    }

    bool is_granted_now(const Action& action, std::string_view target) const {
        auto* command = std::get_if<CommandAction>(&action.detail);
        if ((command && command->reload) || permissions_.grants.empty()) return false;
        // That yes was to another script.
        if (command && !command->unseen.empty() && mode_ == PermissionMode::auto_) return false;
        // A yes for a folder wasn't one for the keys in it.
        const bool is_key =
            action.read_only && target.starts_with('/') && places_.to_read(target) != Guard::none;
        return is_granted(permissions_.grants, action, target, is_key ? GrantScope::itself : GrantScope::any);
    }

    std::optional<Verdict> remembered() const {
        if (!permissions_.remembered) return std::nullopt;
        auto refused = permissions_.remembered->refused(action_);
        if (!refused) return std::nullopt;
        return *refused ? refuse(PermissionOutcome::policy_denied) : run(session_state);
    }

    bool is_in_folders(std::string_view path) const {
        return std::ranges::any_of(permissions_.folders,
                                   [&](const std::string& folder) { return is_inside(path, folder); });
    }

    // The session's folders are there to be read; a path elsewhere takes a yes, and so do keys. That they are
    // there is none.
    bool may_read() const {
        const bool only_names = action_.kind == "glob";
        return !action_.targets.empty() &&
               std::ranges::all_of(action_.targets, [&](const std::string& target) {
                   return !target.starts_with('/') ||
                          (is_in_folders(target) && (only_names || places_.to_read(target) == Guard::none));
               });
    }

    Result<Verdict> decide_command(const CommandAction& command) const {
        if (command.plan) {
            if (!may_show(*command.plan, command.cwd)) return undecided(mode_);
            return run(command.plan->routine ? auto_mode : configured_rule);
        }
        if (mode_ != PermissionMode::auto_) return ask();
        if (command.unsafe_git) return refuse(PermissionOutcome::policy_denied, kUnsafeGit);
        const bool plain_run =
            command.run == CommandAction::Run::foreground || command.run == CommandAction::Run::tty;
        if (command.reload || !plain_run || command.placement != CommandAction::Placement::local)
            return undecided(mode_);
        // Another project's scripts aren't this one's.
        const bool is_near = is_in_folders(real_path(command.cwd).value_or(command.cwd));
        return is_near && command.unseen.empty() && is_routine_command(command.command, command.cwd)
                   ? run(auto_mode)
                   : undecided(mode_);
    }

    // Only what the session may read without a question: its folders, but for what a rule keeps. Names and
    // history of the repository around them are no secret from who works in it; what lies beside them is.
    bool may_show(const DirectPlan& plan, const std::string& folder) const {
        auto fits = [&](const std::string& path) { return is_in_folders(path) && may_read_file(path); };
        auto may_see = [&](const std::string& path) {
            return fits(path) && places_.to_read(path) == Guard::none;
        };
        if (!std::ranges::all_of(plan.shows, fits)) return false;
        if (!plan.repository.empty() && !may_read_file(plan.repository)) return false;
        if (!std::ranges::all_of(plan.reads, may_see, &DirectPlan::Read::real)) return false;
        if (!std::ranges::all_of(plan.reads, [&](auto& read) { return may_read_all(read.real); }))
            return false;
        auto files = files_in_differences(plan, folder, cancel_);
        return files && std::ranges::all_of(*files, may_see);
    }

    // Where it is a folder, all that is below. Who has more to look at than that is looked at himself.
    bool may_read_all(const std::string& path) const {
        constexpr size_t kMost = 50'000;
        struct stat status;
        if (::stat(path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return true;
        const ReadableFiles readable = ReadableFiles(permissions_).below(path);
        size_t seen = 0;
        Texts folders{path};
        while (!folders.empty()) {
            const std::string folder = std::move(folders.back());
            folders.pop_back();
            std::error_code error;
            for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
                 entry.increment(error)) {
                if (++seen > kMost || cancel_.requested() || !readable.contains(entry->path().native()))
                    return false;
                std::error_code gone;
                if (entry->is_directory(gone) && !entry->is_symlink(gone)) folders.push_back(entry->path());
            }
            if (error && error != std::errc::permission_denied) return false;
        }
        return true;
    }

    Verdict decide_change(const FileMutation& change) const {
        Texts folders = action_.targets;  // the names that links lead here from
        for (const ScopeEntry& entry : change.entries)
            if (entry.prefix_length < change.path.size())
                folders.push_back(change.path.substr(0, entry.prefix_length));
        const auto rule = rule_decision(permissions_.rules, action_, change.path,
                                        {.workspace = workspace_, .folders = folders});
        const bool is_protected =
            places_.to_write(change.path) != Guard::none ||
            std::ranges::any_of(action_.targets, [&](const std::string& target) {
                return target.starts_with('/') && places_.to_write(target) != Guard::none;
            });
        const bool granted = !is_protected && is_granted_now(action_, change.path);
        if (rule == Rule::deny) return refuse(PermissionOutcome::policy_denied);
        if (auto verdict = remembered()) return *verdict;
        if (rule == Rule::ask && !granted) return ask_by_rule();

        // A write tells what the file held, if only that it was the same.
        const bool must_ask_to_read = change.preimage && !may_read_file(change.path);
        // A change that changes nothing has nothing to review: that it was asked for is the question.
        const Verdict open = change.unchanged ? ask() : undecided(mode_);
        if (must_ask_to_read) return open;
        const bool is_near = is_in_folders(change.path);
        const bool tells_nothing = change.unchanged && is_near && places_.to_read(change.path) == Guard::none;
        if (rule == Rule::allow || tells_nothing) return run(configured_rule);
        if (granted) return run(session_grant);
        if (mode_ == PermissionMode::auto_ && is_near && !is_protected) return run(auto_mode);
        return open;
    }

    static Action reading(const std::string& path) {
        return {.tool = "read_file", .kind = "read", .targets = {path}, .read_only = true};
    }
    std::optional<Rule> rule_to_read(const std::string& path) const { return rule_of(reading(path), path); }
    bool may_read_file(const std::string& path) const {
        const auto rule = rule_to_read(path);
        return rule != Rule::deny && (rule != Rule::ask || is_granted_now(reading(path), path));
    }

    const Action& action_;
    const Permissions& permissions_;
    const Places& places_;
    PermissionMode mode_;
    const Cancel& cancel_;
    std::string_view workspace_;
};

}  // namespace

std::string_view source_word(PermissionSource source) {
    static constexpr auto kWords =
        enum_words<PermissionSource>({{PermissionSource::configured_rule, "configured_rule"},
                                      {PermissionSource::session_state, "session_state"},
                                      {PermissionSource::session_grant, "session_grant"},
                                      {PermissionSource::interactive_once, "interactive_once"},
                                      {PermissionSource::interactive_always, "interactive_always"},
                                      {PermissionSource::auto_mode, "auto_mode"},
                                      {PermissionSource::auto_classifier, "auto_classifier"},
                                      {PermissionSource::yolo, "yolo"},
                                      {PermissionSource::js_host, "js_host"},
                                      {PermissionSource::hook, "hook"}});
    return kWords[source];
}

Result<Verdict> judge(const Action& action, const Permissions& permissions, const Hearing& hearing,
                      const Cancel& cancel) {
    using Hook = Hearing::Hook;
    if (permissions.mode == PermissionMode::full_access) return hearing.hook == Hook::ask ? ask() : run(yolo);
    const Places places(permissions);
    auto decide = [&](const Action& part) {
        return Judge(part, permissions, places, cancel).decide(hearing.hook);
    };
    Verdict verdict = TRY(decide(action));
    // The strictest word on any part of the call is the word on the call.
    auto weight = [](const Verdict& one) {
        if (one.decision == Verdict::Decision::ask) return one.review ? 1 : 2;
        return one.decision == Verdict::Decision::run ? 0 : 3;
    };
    for (const Action& part : action.more) {
        Verdict other = TRY(decide(part));
        if (weight(other) > weight(verdict)) verdict = std::move(other);
    }
    if (hearing.hook == Hook::ask && weight(verdict) < 2) return ask();
    if (weight(verdict) == 1) return hearing.rules_only ? verdict : review(action, hearing, cancel);
    if (verdict.decision == Verdict::Decision::run)
        trace("permission", "{} {} runs: {}", action.tool, action.call_id, source_word(verdict.source));
    return verdict;
}

Verdict settle(const ApprovalAnswer& answer, const Verdict& asked) {
    switch (answer.choice) {
        case ApprovalAnswer::Choice::once: return run(interactive_once);
        case ApprovalAnswer::Choice::always: return run(interactive_always);
        case ApprovalAnswer::Choice::deny: return refuse(PermissionOutcome::user_denied, answer.refusal);
        case ApprovalAnswer::Choice::policy_denied: return refuse(PermissionOutcome::policy_denied);
        case ApprovalAnswer::Choice::permission_required: break;
    }
    if (!asked.review) return refuse(PermissionOutcome::permission_required);
    Verdict held = refuse(PermissionOutcome::review_unavailable);
    held.review = asked.review;
    return held;
}

}  // namespace zelk::policy
