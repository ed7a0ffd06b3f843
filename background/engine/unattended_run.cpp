/*
 * Runs one engine process for an order and sums up how it ended. command_of turns the order into
 * words and variables, and the prompt follows on standard input. While the caller waits, the
 * child's callbacks fill a Listener with events, error lines and the exit, guarded by its mutex.
 * The child must be gone before the outcome is taken, since its callbacks refer to the listener on
 * the caller's stack.
 */
#include "background/engine/unattended_run.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>

#include "background/engine/launch.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file_kind.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/process/json_lines_child.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/take_start.h"
#include "engine/conversation/tool_facts.h"

namespace zelk::background {
namespace {

constexpr size_t kErrorBytes = 8192;
constexpr std::chrono::milliseconds kAtOnce{0}, kGrace{1500};

// Goes by the ending in any case, so "A.PNG" passes, and by the file being there. The content
// isn't looked at.
bool is_image(const std::string& path) {
    return is_one_of(lower_ascii(file_ending(path)), {"png", "jpg", "jpeg", "gif", "webp"}) && is_file(path);
}

// As many as a variable can hold.
std::string lines_of(const std::vector<std::string>& paths) {
    // Linux takes at most 128 KiB for one variable. A path that doesn't fit is left out, but a
    // shorter one after it may still get in. With its newline the text reaches 100000 bytes at
    // most.
    constexpr size_t kMost = 100'000;
    std::string lines;
    for (const std::string& path : paths)
        if (lines.size() + path.size() < kMost) lines.append(path).append("\n");
    return lines;
}

// The prompt comes on standard input: it may be longer than an argument.
Command command_of(const RunOrder& order, const AppStore& store) {
    std::vector<std::string> words{"ask", "--stream-events"};
    std::vector<std::pair<std::string, std::string>> set;
    // A read-only order is always in mode "ask", whatever mode it names.
    const std::string_view mode = order.read_only ? std::string_view("ask") : order.permission_mode;
    if (!order.saved) words.emplace_back("--no-save");
    if (!mode.empty()) set.emplace_back("ZELK_PERMISSION_MODE", mode);
    if (order.read_only) set.emplace_back("ZELK_READ_ONLY", "1");
    if (!order.helps.empty()) set.emplace_back("ZELK_HELPS_SESSION", order.helps);
    if (!order.readable.empty()) set.emplace_back("ZELK_READABLE_FILES", lines_of(order.readable));
    // Tested for presence, not for being empty: an empty text is still passed on. It also marks an
    // order that came from an agent, which run_unattended looks at after a stop.
    if (order.persons_words) set.emplace_back("ZELK_PERSONS_WORDS", *order.persons_words);
    if (order.system) set.emplace_back("ZELK_SYSTEM_TEXT", *order.system);
    if (!order.unseen.empty()) set.emplace_back("ZELK_UNSEEN_FILES", lines_of(order.unseen));
    // engine_command puts these variables behind the budget's, so this number wins over the steps
    // of the budget.
    if (order.most_steps > 0) set.emplace_back("ZELK_MAX_AGENT_STEPS", std::to_string(order.most_steps));
    if (order.command_seconds > 0)
        words.insert(words.end(), {"--timeout", std::to_string(order.command_seconds)});
    for (std::string& word : model_words(order.model)) words.push_back(std::move(word));
    if (!order.effort.empty()) words.insert(words.end(), {"--effort", order.effort});
    for (const std::string& image : order.images)
        if (is_image(image)) words.insert(words.end(), {"--image", image});
    Command command = engine_command(store, words, set);
    command.cwd = order.folder;
    return command;
}

// Why it failed, as the engine names it; nothing: it didn't.
std::optional<std::string> failure_of(json::Value event) {
    // Either sign is enough: a nonzero exit code or an error text. {"exit_code":1} alone gives
    // "error", while {"exit_code":0,"error":"X"} gives "X".
    const bool failed = event["exit_code"].integer().value_or(0) != 0;
    const auto error = event["error"].string();
    if (!failed && !error) return std::nullopt;
    // An auth failure hides the error's own name, so that failure_words can point to the settings.
    // The member may be there as null, which doesn't count.
    const json::Value auth = event["auth_failure"];
    if (auth && !auth.is(json::Kind::null)) return "auth";
    return std::string(error.value_or("error"));
}

// The action that nobody could allow, by the engine's own lines.
std::string blocked_action(std::string_view error_output) {
    // The first such line counts: "zelk ask: blocked action: Running ls" gives "Running ls", cut
    // to 200 characters.
    constexpr std::string_view kBlocked = "zelk ask: blocked action: ";
    for (const std::string_view line : split(error_output, '\n'))
        if (line.starts_with(kBlocked))
            return std::string(first_characters(trim(line.substr(kBlocked.size())), 200));
    return translate("an action");
}

// Looks for the best reason in turn: a refused sign-in, then a line of what was told, then the
// failure's name, and at last a fixed sentence.
std::string failure_words(std::string_view failure, std::string_view told) {
    constexpr std::string_view kBefore = "zelk ask: ";
    if (failure == "auth")
        return translate("The model provider refused the sign-in. Check it in Settings, Providers.");
    std::string_view reason;  // what it said last on its own behalf; lines on its work stand before that
    for (std::string_view line : split(told, '\n')) {
        line = trim(line);
        // The first line that isn't blank is kept until one with the prefix comes, and each later
        // one with it takes over. From "Reading notes.txt" and "zelk ask: content too large" the
        // second is left.
        if (reason.empty() || line.starts_with(kBefore)) reason = line;
    }
    // A loop, because the prefix can stand there more than once.
    while (take_start(reason, kBefore)) {}
    if (!reason.empty()) return std::string(first_characters(reason, 400));
    // "error" is what failure_of returns when it has no name, so it is no use to a reader.
    const bool is_named = !failure.empty() && failure != "error";
    return is_named ? error_notice(failure) : "The engine stopped without a reason.";
}

// What the run's events have said so far. The child's thread writes, ours waits.
class Listener {
public:
    explicit Listener(const std::function<void(const ToolActivity&)>& on_activity)
        : on_activity_(on_activity) {}

    void hear(const json::Document& event) {
        const std::string_view type = event["type"].text();
        has_begun_ = true;
        // Leaves before the lock is taken: hear_tool locks the same mutex, which can't be locked
        // twice by one thread.
        if (type == "tool_start" || type == "tool_end") return hear_tool(event, type == "tool_end");
        std::lock_guard lock(mutex_);
        if (type == "turn_start") error_output_.clear();  // nothing in there kept it from its work
        if (type != "result") return;
        run_.all = trim(event["output"].text());
        run_.last = trim(event["final_output"].text());
        // Each text fills in for the other when it is missing: an "output" of "Looking." alone
        // makes both `last` and `all` "Looking.".
        if (run_.last.empty()) run_.last = run_.all;
        if (run_.all.empty()) run_.all = run_.last;
        for (const json::Value path : event["unseen_changes"].items()) run_.changed.emplace_back(path.text());
        run_.tokens_in = event["usage"]["input_tokens"].unsigned_().value_or(0);
        run_.tokens_out = event["usage"]["output_tokens"].unsigned_().value_or(0);
        failure_ = failure_of(event.root());
        if (const json::Value notices = event["notices"]; notices.size() > 0)
            last_notice_ = notices[notices.size() - 1]["text"].text();
        has_result_ = true;
    }
    // A notice goes straight to the caller as an activity without a name and isn't kept as a
    // reason. Without a callback it is treated like other lines. Until the first event comes every
    // such line is kept, so an engine that dies at its start still leaves its reason.
    void hear_error(std::string_view line) {
        // Such as that it is offline, and tries again for some minutes.
        if (std::string_view news = line; on_activity_ && take_start(news, "[notice] "))
            return on_activity_({.call_id = {}, .name = {}, .target = std::string(news)});
        // Once it works it tells of that, too. What went wrong begins with its name.
        if (has_begun_ && !line.starts_with("zelk")) return;
        std::lock_guard lock(mutex_);
        error_output_.append(line).append("\n");
        // Drops the oldest bytes: of 8200 the first 8 go. The end matters most, since the last
        // reason wins.
        if (error_output_.size() > kErrorBytes) error_output_.erase(0, error_output_.size() - kErrorBytes);
    }
    void hear_end(const ChildEnd& end) {
        std::lock_guard lock(mutex_);
        end_ = end;
        changed_.notify_all();
    }

    bool wait_for_end(const Cancel& stop) {  // false: it is to be stopped
        std::unique_lock lock(mutex_);
        // The exit is set under the same lock that this check holds, so its signal can't get lost
        // between the check and the wait.
        return wait_until(lock, changed_, {}, stop, [&] { return end_.has_value(); }).has_value();
    }

    // Call it once, after the child is gone: it moves the collected run out.
    RunEnd take(bool stopped) {
        using How = RunEnd::How;
        std::lock_guard lock(mutex_);
        // All four must hold. An engine that sends a good result and then crashes has still
        // failed.
        const bool finished = has_result_ && !failure_ && end_ && end_->ok();
        const bool blocked = failure_ == "NonInteractivePermissionRequired";
        // The order matters: a stop by the caller goes before whatever the engine made of it, and
        // a missing permission before a plain failure.
        run_.how = stopped ? How::stopped : finished ? How::done : blocked ? How::blocked : How::failed;
        if (run_.how == How::blocked) run_.why = blocked_action(error_output_);
        // A notice in the result tells better what cut the run short than the error lines, so
        // those are used only without one.
        if (run_.how == How::failed)
            run_.why =
                failure_words(failure_.value_or(""), last_notice_.empty() ? error_output_ : last_notice_);
        return std::move(run_);
    }

private:
    void hear_tool(const json::Document& event, bool ended) {
        ToolActivity activity{.call_id = std::string(event["call_id"].text()),
                              .name = std::string(event["name"].text()),
                              .target = std::string(event["target"].text()),
                              .ended = ended,
                              .completed = ended && event["status"].text() == "completed"};
        {
            // The lock ends with this block, so the caller's function below runs without it and
            // can't hold up whoever waits.
            std::lock_guard lock(mutex_);
            if (!ended) {
                // Remembers the index and not a pointer, because the list of tools moves in memory
                // as it grows.
                pending_.emplace_back(activity.call_id, run_.tools.size());
                run_.tools.push_back({activity.name, activity.target});
            } else if (auto call =
                           std::find_if(pending_.rbegin(), pending_.rend(),
                                        [&](const auto& one) { return one.first == activity.call_id; });
                       call != pending_.rend()) {
                // Searched from the newest, so a repeated call id ends its latest open call. A
                // step that never ends keeps `ok` false, and an end without a start adds no step
                // but is still passed on.
                run_.tools[call->second].ok = activity.completed;
                // base() of a reverse iterator points one element further on, so the step by one
                // makes it name the call that was found.
                pending_.erase(std::next(call).base());
            }
        }
        if (on_activity_) on_activity_(activity);
    }

    // A reference: the caller's function has to outlive the listener.
    const std::function<void(const ToolActivity&)>& on_activity_;
    std::mutex mutex_;
    std::condition_variable changed_;
    RunEnd run_;
    // Calls that began and haven't ended, each with its place in run_.tools.
    std::vector<std::pair<std::string, size_t>> pending_;
    std::optional<std::string> failure_;
    std::string error_output_;
    std::string last_notice_;  // of the result: what cut its turn short
    std::optional<ChildEnd> end_;
    bool has_result_ = false;
    // Atomic because both hear and hear_error touch it without the mutex.
    std::atomic<bool> has_begun_ = false;
};

}  // namespace

// A tool without known facts counts as changing nothing, and so does a step that failed or never
// ended.
bool RunToolStep::changed_file() const {
    const auto* facts = conversation::facts_of(name);
    return ok && !detail.empty() && facts && facts->kind == conversation::CallKind::change;
}

RunEnd run_unattended(const RunOrder& order, const AppStore& store, const Cancel& stop,
                      const std::function<void(const ToolActivity&)>& on_activity) {
    if (stop.requested()) return {.how = RunEnd::How::stopped};
    // An empty folder is let through: only one that was named and isn't there ends the run here.
    if (auto found = find_work_folder(order.folder); !order.folder.empty() && !found)
        return {.how = RunEnd::How::failed, .why = found.error().text};
    Listener listener(on_activity);
    auto child =
        JsonLinesChild::start(command_of(order, store),
                              {.message = [&](json::Document event) { listener.hear(event); },
                               .error_line = [&](std::string_view line) { listener.hear_error(line); },
                               .other_line = [](std::string) {},
                               .ended = [&](ChildEnd end, const std::string&) { listener.hear_end(end); }},
                              {.line = 64 << 20});
    if (!child)
        return {.how = RunEnd::How::failed,
                .why = translate("The engine could not start: {error}",
                                 {{"error", translated_notice(child.error())}})};
    (void)(*child)->send(order.prompt);  // one that is gone already has told why
    (*child)->end_input();
    // Comes back at the exit or at the request to stop, and the child is stopped in both cases.
    const bool stopped = !listener.wait_for_end(stop);
    (*child)->stop(kAtOnce, kGrace);
    child->reset();  // nobody calls the listener from here on
    RunEnd run = listener.take(stopped);
    // A stopped engine may not have sent the result that lists its unseen changes, so they are
    // gathered from the steps that completed. A file changed in two steps is listed twice.
    if (stopped && order.persons_words)  // it could tell no more
        for (const RunToolStep& step : run.tools)
            if (step.changed_file()) run.changed.push_back(normal_path(order.folder, step.detail));
    return run;
}

// For a blocked "Running ls" this gives "Not done: Running ls was blocked, and can't be allowed
// from here." A failed run already holds its sentence in `why`.
std::string unfinished_words(const RunEnd& end) {
    switch (end.how) {
        case RunEnd::How::done: return {};
        case RunEnd::How::blocked:
            return translate("Not done: {action} was blocked, and can't be allowed from here.",
                             {{"action", end.why}});
        case RunEnd::How::failed: return end.why;
        case RunEnd::How::stopped: break;
    }
    return translate("Task stopped");
}

}  // namespace zelk::background
