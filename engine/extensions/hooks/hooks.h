#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"
#include "base/sync/deadline.h"
#include "engine/conversation/choices.h"
#include "engine/extensions/hooks/event.h"

namespace zelk::config {
class ActiveSettings;
}

// The user's own commands, which run at the moments of a session and may allow, refuse, change or add.
namespace zelk::extensions {

struct HookField {
    std::string key, json;
};
struct HookEventRecord {
    HookEvent event{};
    std::optional<std::string> session_id, agent_name;
    std::string parent_id;  // a subagent's: of the session where it has that name
    std::optional<uint64_t> turn_id, agent_id;
    std::string cwd, project_dir;
    PermissionMode permission_mode{};  // as it is now
    Surface surface{};
    std::string match_target;  // what matchers look at: of a call the tool
    // A server's tool has more names: the full one, by which rules know it, and the one that another agent
    // would give it. The test tells whether a name was made of the full one by an earlier version.
    std::string permission_name, foreign_name;
    bool (*is_older_name)(std::string_view name, std::string_view full) = nullptr;
    std::function<bool(std::string_view name)> is_anothers;  // whether another tool has that name now
    std::vector<HookField> fields;
};
std::string_view surface_word(Surface surface);        // "acp"
std::string_view hook_mode_word(PermissionMode mode);  // "full-access"

struct HookNotice {
    enum class Kind { message, failed, cut, not_accepted, trust_changed } kind{};
    std::string label, text;

    bool is_warning() const { return kind != Kind::message && kind != Kind::cut; }
    std::string line() const;  // for people, printable
};
struct HookRunResult {
    enum class Decision { none, allow, ask, deny } decision{};
    std::string decided_by, reason;
    std::optional<std::string> replacement_input, replacement_output, added_context, continue_text,
        stop_reason;
    bool retry{}, cancelled{};
    unsigned ran{}, skipped{};  // both 0: nothing else is set
    std::vector<HookNotice> notices;

    bool denied() const { return decision == Decision::deny; }
    // Whether the decision is that of a hook that didn't run, since its file changed after somebody had seen
    // it.
    bool by_changed_hook() const;
    std::string why() const { return reason.empty() ? "no reason given" : reason; }
};

struct HookNews {  // about hooks that don't run; printable
    std::string text;
    bool warning{};
};

// A function that hears events as commands do, before them.
struct HookListener {
    std::string name;
    std::vector<HookEvent> events;
    std::function<HookRunResult(const HookEventRecord&)> answer;
};

// The hooks of one folder, for all agents that work there. Any thread.
struct HookSet;
class HookFiles {
public:
    explicit HookFiles(std::string workspace);
    ~HookFiles();
    const std::string& workspace() const { return workspace_; }
    void refresh();                              // looks whether a file has changed
    bool is_current() const;                     // none has since that
    std::shared_ptr<const HookSet> now() const;  // null: nobody has looked yet

private:
    const std::string workspace_;
    struct State;
    const std::unique_ptr<State> state_;
};

// The hooks as one agent meets them, with what it has begun, decided and keeps for the next request. Any
// thread; commands run on the caller's, one after the other.
class HookRuntime {
public:
    // `agent`: what all its events say.
    HookRuntime(std::shared_ptr<HookFiles> files, std::shared_ptr<const config::ActiveSettings> settings,
                HookEventRecord agent, std::vector<HookListener> listeners = {});
    ~HookRuntime();
    const std::shared_ptr<HookFiles>& files() const;

    // Once a step, and before what happens outside of turns: the only look at the disk and the settings.
    void refresh();
    bool on() const;                      // the setting
    bool listens(HookEvent event) const;  // cheap: whether some hook is for it, whatever it matches
    bool listens(const HookEventRecord& record) const;  // by all names of its target
    HookEventRecord record(HookEvent event, std::string target) const;
    HookRunResult run(const HookEventRecord& record, const Cancel& cancel, Deadline until = {});

    // The same beside everything else, one event after the other; nobody reads the answers.
    void run_beside(HookEventRecord record);

    // What the person should know of hooks that wait for them, or are broken: each thing once, until it was
    // otherwise.
    std::vector<HookNews> news();

    // Whether this is the first turn, and with that the session's start.
    bool begin();
    // Whether an end is due for it: once.
    bool end();
    // Waits for what runs beside, and ends it then. A turn that still runs goes on asking.
    void finish(Deadline until);

    // What the start hooks said goes out with each request, the rest with the next prompt alone.
    void set_start_context(std::string text);
    std::string start_context() const;
    void keep(std::string text);
    std::vector<std::string> take_kept();

    // What was decided about a version of a rules file.
    std::optional<bool> instruction_decision(std::string_view path, uint64_t stamp) const;
    void decide_instruction(std::string_view path, uint64_t stamp, bool keep);

private:
    struct State;
    const std::unique_ptr<State> state_;
};

}  // namespace zelk::extensions
