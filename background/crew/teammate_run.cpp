/*
 * Runs one engine process for a teammate's order and turns its stream of JSON events into a
 * TeammateRun. run_teammate builds the command, starts the child and waits, while the child's
 * callbacks feed a Listener from another thread. The child has to be gone before the result is
 * taken, since its callbacks refer to the Listener on the stack. describe_run_failure then finds a
 * sentence for the person in the failure's name and the error output that was kept. FolderClaims
 * stands apart from that: it makes a caller wait until no held folder overlaps the one it asks
 * for.
 */
#include "background/crew/teammate_run.h"

#include <stdlib.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>

#include "background/engine/launch.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/process/json_lines_child.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

constexpr size_t kErrorBytes = 8192;
constexpr std::chrono::milliseconds kAtOnce{0}, kGrace{1500};

// Goes by the extension and by a regular file behind the path, with links followed. The dot has to
// stand after the first character of the file's name: `/a/shot.PNG` can pass, `/a/.png` and
// `/a.png/shot` can't.
bool is_image(const std::string& path) {
    const size_t dot = path.rfind('.'), slash = path.rfind('/');
    const size_t name = slash == path.npos ? 0 : slash + 1;
    struct stat status{};
    return dot != path.npos && dot > name &&
           is_one_of(lower_ascii(path.substr(dot + 1)), {"png", "jpg", "jpeg", "gif", "webp"}) &&
           ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

// Falls back to `output` where `final_output` is blank. The text is copied, as the event it comes
// from doesn't outlive the callback.
std::string last_word(json::Value event) {
    std::string_view text = trim(event["final_output"].text());
    if (text.empty()) text = trim(event["output"].text());
    return std::string(text);
}

// Why it failed, as the engine names it; nothing: it didn't.
std::optional<std::string> failure_of(json::Value event) {
    // A missing exit code counts as 0, so without an `error` such an event is a success. Exit code
    // 1 with no `error` gives the bare word "error", which describe_run_failure treats as no name
    // at all.
    const bool failed = event["exit_code"].integer().value_or(0) != 0;
    const auto error = event["error"].string();
    if (!failed && !error) return std::nullopt;
    // Looked at only once the run has failed. It then outranks the error's own name, so that the
    // person is told of the sign-in.
    const json::Value auth = event["auth_failure"];
    if (auth && !auth.is(json::Kind::null)) return "auth";
    return std::string(error.value_or("error"));
}

// What the run's events have said so far. The child's thread writes, ours waits.
class Listener {
public:
    explicit Listener(const std::function<void(const ToolActivity&)>& on_activity)
        : on_activity_(on_activity) {}

    void hear(const json::Document& event) {
        const std::string_view type = event["type"].text();
        // Set by the first event, whatever its type; from then on hear_error drops most lines.
        // Atomic, because both functions touch it without the mutex.
        has_begun_ = true;
        if (type == "tool_start" || type == "tool_end") return hear_tool(event, type == "tool_end");
        std::lock_guard lock(mutex_);
        if (type == "turn_start") error_output_.clear();  // nothing in there kept it from its work
        if (type != "result") return;
        run_.text = last_word(event.root());
        run_.tokens_in = event["usage"]["input_tokens"].unsigned_().value_or(0);
        run_.tokens_out = event["usage"]["output_tokens"].unsigned_().value_or(0);
        failure_ = failure_of(event.root());
        const json::Value notices = event["notices"];
        if (failure_ && error_output_.empty() &&
            notices.size() > 0)  // it tells there what cut its turn short
            error_output_ = notices[notices.size() - 1]["text"].text();
        has_result_ = true;
    }
    void hear_error(std::string_view line) {
        // Once it works it tells of that, too. What went wrong begins with its name.
        if (has_begun_ && !line.starts_with("zelk")) return;
        std::lock_guard lock(mutex_);
        error_output_.append(line).append("\n");
        // Keeps the end, where the latest lines stand: 8200 bytes lose their first 8, even in the
        // middle of a line.
        if (error_output_.size() > kErrorBytes) error_output_.erase(0, error_output_.size() - kErrorBytes);
    }
    void hear_end(const ChildEnd& end) {
        std::lock_guard lock(mutex_);
        end_ = end;
        changed_.notify_all();
    }

    bool wait_for_end(const Cancel& stop) {  // false: it is to be stopped
        std::unique_lock lock(mutex_);
        return wait_until(lock, changed_, {}, stop, [&] { return end_.has_value(); }).has_value();
    }

    // To be called once, as it moves the run out. A clean exit alone is no success: without a
    // `result` event the failure's name is empty, and describe_run_failure goes by the error
    // output. A stopped run gets no error, however it ended.
    TeammateRun take(bool stopped, bool read_only) {
        std::lock_guard lock(mutex_);
        run_.stopped = stopped;
        const bool finished = has_result_ && !failure_ && end_ && end_->ok();
        if (!stopped && !finished)
            run_.error = describe_run_failure(failure_.value_or(""), error_output_, read_only);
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
            std::lock_guard lock(mutex_);
            if (!ended) {
                // Remembers where the step stands in run_.tools, so that its end can find it. The
                // index stays right because steps are only appended.
                pending_.emplace_back(activity.call_id, run_.tools.size());
                run_.tools.push_back({activity.name, activity.target});
            } else if (auto call =
                           std::find_if(pending_.rbegin(), pending_.rend(),
                                        [&](const auto& one) { return one.first == activity.call_id; });
                       call != pending_.rend()) {
                // The search goes from the back: where an id comes twice, the latest open call is
                // the one that ends. An end without an open call changes no step, but is still
                // passed on below.
                run_.tools[call->second].ok = activity.completed;
                // A reverse iterator's base is the element after the one it shows, so the base of
                // the next one is the call itself.
                pending_.erase(std::next(call).base());
            }
        }
        // Called after the mutex is released, so a slow callback doesn't hold the lock that
        // wait_for_end needs.
        if (on_activity_) on_activity_(activity);
    }

    // Only a reference: the function has to outlive the Listener.
    const std::function<void(const ToolActivity&)>& on_activity_;
    std::mutex mutex_;
    std::condition_variable changed_;
    TeammateRun run_;
    std::vector<std::pair<std::string, size_t>> pending_;
    std::optional<std::string> failure_;
    std::string error_output_;
    std::optional<ChildEnd> end_;
    bool has_result_ = false;
    std::atomic<bool> has_begun_ = false;
};

// True for the same folder and for one inside the other. A slash has to follow the shorter path:
// `/a/b` overlaps `/a/b/c`, but not `/a/bc`. One that ends in a slash itself, such as `/`, needs
// no other.
bool overlap(std::string_view a, std::string_view b) {
    if (a.size() > b.size()) std::swap(a, b);
    return b.starts_with(a) && (a.size() == b.size() || a.ends_with('/') || b[a.size()] == '/');
}

}  // namespace

Command teammate_command(const TeammateOrder& order, const AppStore& store) {
    std::vector<std::string> words{"ask", "--no-save", "--stream-events"};
    std::vector<std::pair<std::string, std::string>> set;
    // Read-only outranks the permission mode, which then isn't passed on.
    if (order.read_only) {
        words.emplace_back("--ask");
        set.emplace_back("ZELK_READ_ONLY", "1");
    } else if (!order.permission_mode.empty()) {
        set.emplace_back("ZELK_PERMISSION_MODE", order.permission_mode);
    }
    if (!order.readable.empty()) set.emplace_back("ZELK_READABLE_FILES", join(order.readable, "\n"));
    if (!order.helps.empty()) set.emplace_back("ZELK_HELPS_SESSION", order.helps);
    if (order.most_steps > 0) set.emplace_back("ZELK_MAX_AGENT_STEPS", std::to_string(order.most_steps));
    for (std::string& word : model_words(order.model.value_or(""))) words.push_back(std::move(word));
    if (order.system) words.insert(words.end(), {"--system", *order.system});
    for (const std::string& image : order.images)
        if (is_image(image)) words.insert(words.end(), {"--image", image});
    // By convention `--` ends the options, so a prompt that begins with a dash stays a prompt.
    // These two must therefore come last.
    words.insert(words.end(), {"--", order.prompt});
    Command command = engine_command(store, words, set);
    command.cwd = order.folder;
    return command;
}

TeammateRun run_teammate(const TeammateOrder& order, const AppStore& store, const Cancel& stop,
                         const std::function<void(const ToolActivity&)>& on_activity) {
    if (stop.requested()) return {.stopped = true};
    Listener listener(on_activity);
    auto child =
        JsonLinesChild::start(teammate_command(order, store),
                              {.message = [&](json::Document event) { listener.hear(event); },
                               .error_line = [&](std::string_view line) { listener.hear_error(line); },
                               .other_line = [](std::string) {},
                               .ended = [&](ChildEnd end, const std::string&) { listener.hear_end(end); }},
                              {.line = 64 << 20});
    if (!child)
        return {.error = translate("The engine could not start: {error}",
                                   {{"error", error_notice(child.error().name)}})};
    // Noted before the stop below, which a run that ended by itself reaches as well.
    const bool stopped = !listener.wait_for_end(stop);
    (*child)->stop(kAtOnce, kGrace);
    child->reset();  // nobody calls the listener from here on
    return listener.take(stopped, order.read_only);
}

std::string describe_run_failure(std::string_view failure, std::string_view error_output, bool read_only) {
    constexpr std::string_view kBlocked = "zelk ask: blocked action: ", kBefore = "zelk ask: ";
    if (failure == "auth")
        return translate("The model provider refused the sign-in. Check it in Settings, Providers.");
    std::string_view reason;  // what it said last on its own behalf; lines on its work stand before that
    std::string action = translate("an action");
    // The first line that isn't blank is the reason, until one that begins with `zelk ask: ` takes
    // its place, and so on with each later one. A blocked action ends the search: `zelk ask:
    // blocked action: rm x` gives the action `rm x`.
    for (std::string_view line : split(error_output, '\n')) {
        line = trim(line);
        if (reason.empty() || line.starts_with(kBefore)) reason = line;
        if (!line.starts_with(kBlocked)) continue;
        action = first_characters(line.substr(kBlocked.size()), 200);
        break;
    }
    if (failure == "NonInteractivePermissionRequired")
        return translate(
            read_only ? "This teammate may only read, and tried: {action}. It was blocked, so nothing "
                        "changed."_t
                      : "Your permission mode wants your approval for: {action}. A relay can't stop to "
                        "ask, so do that step in a task or change the mode."_t,
            {{"action", action}});
    while (reason.starts_with(kBefore)) reason.remove_prefix(kBefore.size());
    if (!reason.empty()) return std::string(first_characters(reason, 400));
    const bool is_named = !failure.empty() && failure != "error";
    return is_named ? error_notice(failure) : "The engine stopped without a reason.";
}

FolderClaims::Claim::~Claim() {
    // A claim that was moved from holds nothing, so only the last owner frees the folder.
    if (!claims_) return;
    std::lock_guard lock(claims_->mutex_);
    claims_->held_.erase(std::ranges::find(claims_->held_, path_));
    claims_->changed_.notify_all();
}

FolderClaims& FolderClaims::of_process() {
    static FolderClaims claims;
    return claims;
}

Result<FolderClaims::Claim> FolderClaims::take(const std::string& folder, const Cancel& stop,
                                               const std::function<void()>& waits) {
    std::string path = folder;
    // Two spellings of one folder, or a link to it, have to collide in held_. Where the path can't
    // be resolved, it is compared as given.
    if (char* real = ::realpath(folder.c_str(), nullptr)) {
        path = real;
        ::free(real);
    }
    std::unique_lock lock(mutex_);
    auto is_free = [&] {
        return std::ranges::none_of(held_, [&](const std::string& other) { return overlap(other, path); });
    };
    if (!is_free() && waits) {
        // The callback runs without the lock, so other claims can come and go meanwhile. That is
        // why the wait below asks is_free again.
        lock.unlock();
        waits();
        lock.lock();
    }
    TRY(wait_until(lock, changed_, {}, stop, is_free));
    // Added under the same lock that is_free was asked under, so no two held paths overlap.
    held_.push_back(path);
    return Claim(*this, std::move(path));
}

}  // namespace zelk::background
