#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "engine/conversation/tool_facts.h"

namespace zelk::tools {

// What a call is about, from its arguments; they may be missing while the model still writes them.
struct CallSubject {
    CallKind kind = CallKind::other;
    std::string text;     // the path, command, pattern, address or name
    std::string action;   // of a shell or subagent call
    std::string session;  // that a terminal call goes on with
    bool types{};         // it sends input there
    std::string message;  // to a subagent
    std::string source;   // whose output is read on, where that is known: a command, a path
    std::string query;    // what is looked for in it
};
CallSubject subject_of(const ToolCall& call);

// What a call was about whose record from before a compaction is read again.
struct RecordedCall {
    std::string_view kind;  // "read", "run"…
    std::string target;
};
std::optional<RecordedCall> recorded_call(std::string_view record);

// The arguments of a call, without what some models wrap them in.
class CallArguments {
public:
    explicit CallArguments(const std::string& arguments_json);
    bool are_readable() const { return root_.is(json::Kind::object); }
    json::Value object() const { return root_; }
    std::string text(std::string_view name) const;  // trimmed; empty when there is none

private:
    json::Document document_, inner_;
    json::Value root_;
};

// "run", "interact", "stop": also of a call whose other fields say it and which will be refused.
std::string shell_action(const CallArguments& arguments);

}  // namespace zelk::tools
