/*
 * Reads the JSON arguments of a toolbox call into a ToolboxRequest, or into a sentence that tells
 * the model what to correct. Reader finds the action first and checks the other fields against it.
 * A refusal doesn't stop the reading, but the first one is kept and is returned instead of the
 * request. call_in_toolbox uses the same reading to turn a "run" into a call of the tool itself.
 */
#include "engine/tools/toolbox/request.h"

#include <utility>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"

namespace zelk::tools {
namespace {

using Action = ToolboxRequest::Action;

constexpr std::pair<Action, std::string_view> kActions[] = {
    {Action::open, "open"}, {Action::run, "run"}, {Action::search, "search"}};
constexpr auto kKinds = enum_words<ToolboxRequest::Kind>({{ToolboxRequest::Kind::skill, "skill"},
                                                          {ToolboxRequest::Kind::mcp_server, "mcp_server"},
                                                          {ToolboxRequest::Kind::tool, "tool"}});
// The refusal for a bad limit spells this number out, so the two have to change together.
constexpr uint64_t kMostFound = 20;
constexpr size_t kMostSearchBytes = 4096;

class Reader {
public:
    explicit Reader(json::Value fields) : fields_(fields) {}

    std::variant<ToolboxRequest, std::string> read() {
        // This has to come first: until an action is chosen, is() is false for all three, and any
        // field would seem out of place.
        read_action();
        const bool opens = is(Action::open), runs = is(Action::run), searches = is(Action::search);
        request_.resource = text("resource", opens, "resource goes with open",
                                 "resource must be a file name inside the skill");
        request_.server =
            text("server", searches, "server goes with search", "server must be an MCP server's name");
        // A value that isn't an integer counts as -1 and is refused along with the negative ones.
        // What is stored then doesn't matter, as the refusal is returned in place of the request.
        if (json::Value offset = field("offset", opens, "offset goes with open")) {
            if (offset.integer().value_or(-1) < 0) refuse("offset must be a non-negative integer");
            request_.offset = static_cast<uint64_t>(offset.integer().value_or(0));
        }
        if (json::Value arguments = field("arguments", runs, "arguments go with run"))
            read_arguments(arguments);
        if (json::Value kind = field("kind", opens, "kind goes with open")) {
            request_.kind = kKinds.find(kind.text());
            if (!request_.kind) refuse("kind must be skill, mcp_server, or tool");
        }
        // One comparison covers all bad values: what isn't an integer becomes 0, and -1 wraps to a
        // huge number, which is over 20. Without this field the default of 5 stands.
        if (json::Value limit = field("limit", searches, "limit goes with search")) {
            request_.limit = static_cast<uint64_t>(limit.integer().value_or(0));
            if (request_.limit < 1 || request_.limit > kMostFound)
                refuse("limit must be a whole number from 1 to 20");
        }
        request_.cursor = text("cursor", searches, "cursor goes with search",
                               "cursor must be an earlier search's next_cursor");
        if (!request_.cursor.empty() && request_.server.empty())
            refuse("cursor goes with a search of one server: pass the same server again");
        // Trimmed before it is measured, so blanks around the words don't count towards the 4096
        // bytes. An empty search is fine with a server, whose tools it then lists.
        if (searches) {
            request_.text = trim(request_.text);
            if (request_.text.empty() && request_.server.empty())
                refuse(
                    "search needs what you are looking for. To list one MCP server's tools, give its name as "
                    "server and leave search empty.");
            if (request_.text.size() > kMostSearchBytes) refuse("search is too long");
        }
        if (refusal_.empty()) return std::move(request_);
        return std::move(refusal_);
    }

private:
    // The action is open by default, so without chosen_ a call that names no action would pass as
    // an open.
    bool is(Action action) const { return chosen_ && request_.action == action; }
    void refuse(std::string_view why) {  // only the first counts
        if (refusal_.empty()) refusal_ = "toolbox " + std::string(why);
    }
    // Some models send every field, and null in those that they don't mean.
    json::Value field(std::string_view name, bool belongs, std::string_view elsewhere) {
        const json::Value value = fields_[name];
        // Null is tested before the field's place, so "limit":null beside a run is no error.
        if (value.is(json::Kind::null)) return {};
        if (value && !belongs) refuse(elsewhere);
        return value;
    }
    // A field that is absent or null gives an empty string, but one that is there with empty text
    // is refused.
    std::string text(std::string_view name, bool belongs, std::string_view elsewhere, std::string_view rule) {
        const json::Value value = field(name, belongs, elsewhere);
        if (value && value.text().empty()) refuse(rule);
        return std::string(value.text());
    }

    // Goes through the words in the order of kActions, not in that of the JSON, so the refusal for
    // a given call doesn't depend on how its members are ordered. Nulls are passed over but
    // remembered, for a clearer refusal when nothing else was chosen.
    void read_action() {
        bool is_null = false;
        for (auto [action, word] : kActions) {
            const json::Value value = fields_[word];
            if (!value) continue;
            if (value.is(json::Kind::null)) {
                is_null = true;
                continue;
            }
            if (!value.string()) refuse("open, run, and search take a string");
            // An empty search is let through here, since read() may still accept it with a server.
            if (action != Action::search && trim(value.text()).empty())
                refuse("open and run must not be empty");
            // The exchange hands back the old value, so it is true from the second action on.
            if (std::exchange(chosen_, true)) refuse("takes exactly one of open, run, or search");
            request_.action = action;
            request_.text = value.text();
        }
        if (!chosen_)
            refuse(is_null ? "open, run, and search take a string" : "needs one of open, run, or search");
    }

    // Takes an object, or a string that holds one: "{\"path\":1}" is stored as {"path":1}. The
    // stored text is parsed again to make sure that it is an object, so "[]" is refused, and a
    // string may nest less deeply than an object written directly.
    void read_arguments(json::Value arguments) {
        request_.arguments = arguments.string() ? arguments.text() : arguments.raw();
        auto object =
            json::Document::parse(request_.arguments, {.max_depth = arguments.string() ? 64u : 256u});
        if (!object || !object->root().is(json::Kind::object)) refuse("arguments must be an object");
    }

    json::Value fields_;
    ToolboxRequest request_;
    bool chosen_ = false;
    std::string refusal_;
};

}  // namespace

std::variant<ToolboxRequest, std::string> read_toolbox_request(const std::string& arguments_json) {
    auto document = json::Document::parse(arguments_json, {.max_depth = 256});
    if (!document) return "toolbox arguments must be valid JSON";
    if (!document->root().is(json::Kind::object)) return "toolbox arguments must be an object";
    // The document stays alive until read() has returned, and the request holds strings of its
    // own.
    return Reader(document->root()).read();
}

// Gives nothing for other tools, for refused arguments, and for open and search. A toolbox that
// runs itself is left out too, so what comes back is never another toolbox call.
std::optional<ToolCall> call_in_toolbox(const ToolCall& call) {
    if (call.name != kToolbox) return std::nullopt;
    auto read = read_toolbox_request(call.arguments_json);
    auto* request = std::get_if<ToolboxRequest>(&read);
    if (!request || request->action != Action::run || request->text == kToolbox) return std::nullopt;
    // Starting from a copy keeps the id and whatever else the call carries; only the name and the
    // arguments change.
    ToolCall inner = call;
    inner.name = std::move(request->text);
    inner.arguments_json = std::move(request->arguments);
    return inner;
}

}  // namespace zelk::tools
