#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/conversation/choices.h"

namespace zelk::extensions {

enum class HookEvent : int;
struct HookField {
    std::string key, json;
};
struct HookEventRecord {
    HookEvent event{};
    std::optional<std::string> session_id, child_session_id, agent_name;
    std::optional<uint64_t> turn_id, agent_id;
    std::string cwd;
    PermissionMode permission_mode{};  // as it is now
    Surface surface{};
    std::string match_target, permission_name, mcp_server;  // the tool; the others for MCP
    std::vector<HookField> fields;                          // in the order of 16.180
};
struct HookNotice {
    enum class Kind { message, failed, cut, not_accepted, trust_changed } kind{};
    std::string label, text;
};
struct HookRunResult {
    enum class Decision { none, allow, ask, deny } decision{};
    std::string decided_by, reason;
    std::optional<std::string> replacement_input, replacement_output, added_context, continue_text,
        stop_reason;
    bool retry{}, cancelled{};
    unsigned ran{}, skipped{};  // both 0: nothing else is set
    std::vector<HookNotice> notices;

    // Whether the decision is that of a hook that didn't run, since it changed after somebody had seen it.
    bool by_changed_hook() const;
};
class HookRuntime {  // any thread; hooks run on the caller's
public:
    HookRuntime();
    ~HookRuntime();
    bool listens(HookEvent) const;  // cheap
    Result<HookRunResult> run(const HookEventRecord&, const Cancel&);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::extensions
