/*
 * Turns the JSON arguments of a subagent call into a checked SubagentRequest, or into a refusal
 * with a code and a text that tells the model what to send instead. read_subagent_request parses
 * the document and hands its root to Reader, which unwraps it, finds the action, checks the field
 * names, then reads and checks the values; each step leans on the one before. The first refusal is
 * the one kept. The rest builds what goes back: answer_json writes answers and failures alike, and
 * answered_about reads the names back out of such an answer.
 */
#include "engine/tools/subagent/request.h"

#include <algorithm>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/tools/answer.h"

namespace zelk::tools {
namespace {

using Action = SubagentRequest::Action;

// The bytes of a message or of instructions, and the entries of one agents list. The refusal texts
// spell out both numbers, so a change here must reach them too.
constexpr size_t kMostText = 65536, kMostNames = 256;

// Serves both ways: read_action finds an action by its word, and word() gives the word back. A new
// action also needs its case in takes, read_fields and check, and a place in the texts that list
// the actions.
constexpr auto kActions = enum_words<Action>({{Action::message, "message"},
                                              {Action::wait, "wait"},
                                              {Action::status, "status"},
                                              {Action::stop, "stop"},
                                              {Action::close, "close"},
                                              {Action::approve, "approve"},
                                              {Action::deny, "deny"}});
constexpr auto kReportRules = enum_words<ReportRule>(
    {{ReportRule::final, "final"}, {ReportRule::every_turn, "every_turn"}, {ReportRule::never, "never"}});

constexpr std::string_view kBadName =
    "agent must be a name of 1 to 64 characters: lowercase letters, digits, \"_\" or \"-\", starting with a "
    "letter or digit.";
constexpr std::string_view kNotParent =
    "stop, close, approve, and deny take the name of a subagent you started. \"parent\" is the agent that "
    "started you and works only with message.";

// Compares plain character ranges, so neither "V2" nor "é" passes. Empty text fails too, which
// lets is_agent_name call front() afterwards.
bool is_lower_word(std::string_view text) {
    return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
    });
}

// Reads one call; the first thing that is wrong stays.
class Reader {
public:
    explicit Reader(json::Value root) : fields_(root) {}

    // Each step runs only while nothing is refused: check_fields needs the action that read_action
    // found, and check needs what read_fields filled in. The request or the refusal is moved out,
    // so a Reader is good for one read.
    std::variant<SubagentRequest, SubagentRefusal> read() {
        if (!fields_.is(json::Kind::object))
            refuse("invalid_field_type", "subagent arguments must be a JSON object.");
        else if (fields_["request"])
            unwrap();
        if (!refusal_) read_action();
        if (!refusal_) check_fields();
        if (!refusal_) read_fields();
        if (!refusal_) check();
        if (!refusal_) return std::move(request_);
        trace("subagent", "refused: {}", refusal_->code);
        return *std::move(refusal_);
    }

private:
    // Keeps the first refusal, so callers may go on checking after one without hiding it. The code
    // is held as a view: pass a string literal, or something that lives as long as the refusal.
    void refuse(std::string_view code, std::string text) {
        if (!refusal_) refusal_ = SubagentRefusal{code, std::move(text)};
    }

    // Some models put all that they have to say into one more object.
    void unwrap() {
        // Fields beside request are refused, not merged:
        // {"request":{"action":"wait"},"action":"wait"} would leave two places to look for the
        // action.
        for (auto [key, value] : fields_.members())
            if (key != "request")
                return refuse("unknown_field",
                              std::string(key) +
                                  " cannot sit beside request. Put every field at the top level without "
                                  "request.");
        // From here on, every lookup goes to the inner object. Only one layer comes off; a further
        // request inside it is a field like others.
        fields_ = fields_["request"];
        if (!fields_.is(json::Kind::object))
            refuse("invalid_field_type",
                   "request must be an object. Put the fields at the top level instead.");
    }

    void read_action() {
        const json::Value action = fields_["action"];
        if (!action)
            return refuse("missing_field",
                          "action is required: \"message\" with agent and message, \"wait\", \"status\", or "
                          "\"stop\" or \"close\" or \"approve\" or \"deny\" with agent.");
        if (!action.string()) return refuse("invalid_field_type", "action must be a string.");
        // The word must match exactly: "Message" is refused.
        const auto known = kActions.find(action.text());
        if (!known)
            return refuse(
                "invalid_enum",
                "action must be \"message\", \"wait\", \"status\", \"stop\", \"close\", \"approve\", "
                "or \"deny\".");
        request_.action = *known;
    }

    // Depends on the action, so read_action must have run. agent is accepted for each action, even
    // wait, which drops it later. Both check_fields and text ask here, so what is allowed and what
    // is read cannot drift apart.
    bool takes(std::string_view field) const {
        if (field == "action" || field == "agent") return true;
        switch (request_.action) {
            case Action::message: return field != "agents" && is_message_field(field);
            case Action::close: return field == "agents";
            case Action::deny: return field == "message";
            default: return false;
        }
    }
    static bool is_message_field(std::string_view field) {
        constexpr std::string_view kFields[] = {"agent", "instructions", "message", "report",
                                                "model", "effort",       "profile"};
        return std::ranges::find(kFields, field) != std::end(kFields);
    }

    void check_fields() {
        for (auto [key, value] : fields_.members()) {
            // An empty string or false counts as a field left blank. value_or(true) keeps a value
            // that is no boolean from passing as false.
            const bool is_blank =
                (value.string() && value.text().empty()) || value.boolean().value_or(true) == false;
            // Blanks are let through only in the fields of message: stop with "report":false
            // passes, stop with "message":"why" does not, and an unknown "colour":"" is refused
            // although it is blank.
            if (takes(key) || (is_message_field(key) && is_blank)) continue;
            return refuse(
                "unknown_field",
                std::string(key) + " does not apply to " + std::string(word(request_.action)) +
                    ". message takes agent, message, instructions, report, model, effort, and profile; wait "
                    "and status take an optional agent; stop and approve take agent; close takes agent or "
                    "agents; deny takes agent and an optional message.");
        }
    }

    // A field that the action does not take reads as empty, so the blanks that check_fields let
    // through, a false among them, never reach the type test. null is not refused for its type.
    std::string text(std::string_view field) {
        const json::Value value = takes(field) ? fields_[field] : json::Value();
        if (value && !value.string() && !value.is(json::Kind::null))
            refuse("invalid_field_type", std::string(field) + " must be a string.");
        return std::string(value.text());
    }
    // Looks at the fields as sent, without asking takes. It does not judge the value: an empty
    // name is left for check_name to turn down.
    bool has(std::string_view field) const { return static_cast<bool>(fields_[field]); }
    void need(bool there, std::string_view text) {
        if (!there) refuse("missing_field", std::string(text));
    }

    void read_fields() {
        request_.agent = text("agent");
        request_.message = text("message");
        const bool named = !request_.agent.empty();
        switch (request_.action) {
            case Action::message:
                // A failed need does not leave the function. The fields below are still read, and
                // refuse keeps this first complaint.
                need(has("agent") && has("message"), "message needs agent and message.");
                request_.instructions = text("instructions");
                request_.model = text("model");
                request_.effort = text("effort");
                request_.profile = text("profile");
                // Kept as a word until check_new_message, which has to tell a word that is no rule
                // from no word at all; request_.report alone would be unset in both cases.
                report_ = text("report");
                break;
            case Action::wait:
                if (named)
                    trace("subagent",
                          "wait ignored agent=\"{}\": wait returns the next report from any subagent",
                          request_.agent);
                // Since the name is dropped before check, a badly formed one does not get a wait
                // refused. A number still does, because text has already tested the type.
                request_.agent.clear();
                break;
            case Action::status: break;
            case Action::stop: need(has("agent"), "stop needs agent."); break;
            case Action::approve: need(has("agent"), "approve needs agent."); break;
            case Action::deny: need(has("agent"), "deny needs agent."); break;
            case Action::close: read_names(); break;
        }
    }

    // Where agents is absent, request_.agents stays empty and the single name remains in
    // request_.agent. check tells the two forms of close apart by that.
    void read_names() {
        const json::Value names = fields_["agents"];
        if (names && fields_["agent"])
            return refuse("conflicting_fields", "close takes either agent or agents, not both.");
        if (!names) return need(has("agent"), "close needs agent or agents.");
        if (!names.is(json::Kind::array))
            return refuse("invalid_field_type", "agents must be a list of strings.");
        size_t count = 0;
        for (json::Value name : names.items()) {
            if (!name.string()) return refuse("invalid_field_type", "agents must be a list of strings.");
            ++count;
            // count includes repeats, while the list keeps each name once, in the order given:
            // ["a","a","b"] counts 3 and keeps a and b. Storing stops at 257 names, as a list that
            // long is refused below anyway. 300 copies of one name are refused too, for their
            // count.
            if (!contains(request_.agents, name.text()) && request_.agents.size() <= kMostNames)
                request_.agents.emplace_back(name.text());
        }
        if (count == 0)
            refuse("invalid_agent", "close with agents needs at least one subagent name.");
        else if (count > kMostNames)
            refuse("invalid_agent",
                   "close takes at most 256 subagent names at once. Split the list and try again.");
    }

    // "parent" is itself a well-formed name, so it needs a test of its own. Callers allow it for
    // message and status, and not for actions on a subagent that was started.
    void check_name(std::string_view name, bool may_be_parent) {
        if (!is_agent_name(name)) return refuse("invalid_agent", std::string(kBadName));
        if (name == kParentAgent && !may_be_parent) refuse("invalid_agent", std::string(kNotParent));
    }
    void check_message() {
        if (!is_message_text(request_.message))
            refuse("invalid_message",
                   "message must be 1 to 65536 bytes of valid text with no NUL character. Send it again "
                   "within that limit.");
    }

    void check() {
        switch (request_.action) {
            case Action::wait: return;
            case Action::status:
                if (!request_.agent.empty()) check_name(request_.agent, true);
                return;
            case Action::close:
                // One bad name refuses the whole call, so a list is never passed on in part.
                for (const std::string& name : request_.agents) check_name(name, false);
                if (request_.agents.empty()) check_name(request_.agent, false);
                return;
            case Action::deny:
                check_name(request_.agent, false);
                // A denial needs no reason, but one that is given keeps to the limits of a
                // message.
                if (!request_.message.empty()) check_message();
                return;
            case Action::stop:
            case Action::approve: return check_name(request_.agent, false);
            case Action::message: return check_new_message();
        }
    }

    void check_new_message() {
        check_name(request_.agent, true);
        // Settings for a child are refused here before their values are judged: "report":"often"
        // sent to parent gives invalid_parent_message, not invalid_report. The return keeps the
        // checks below for subagents.
        if (request_.agent == kParentAgent) {
            if (!request_.instructions.empty() || !report_.empty() || !request_.model.empty() ||
                !request_.effort.empty() || !request_.profile.empty())
                refuse("invalid_parent_message",
                       "A message to \"parent\" takes only message. Send it without instructions, report, "
                       "model, effort or profile.");
            return check_message();
        }
        if (!request_.instructions.empty() && !is_message_text(request_.instructions))
            refuse("invalid_instructions",
                   "instructions must be 1 to 65536 bytes of valid text with no NUL character. Leave the "
                   "field out if you have none.");
        check_message();
        // Also runs where no report was given. The empty word names no rule, so report stays
        // unset, which means that the present rule holds; only a word that is there and unknown is
        // refused.
        request_.report = kReportRules.find(report_);
        if (!report_.empty() && !request_.report)
            refuse("invalid_report",
                   "report must be \"final\", \"every_turn\", or \"never\". Leave the field out to keep the "
                   "rule it has, which is final until you change it.");
        if (!request_.model.empty() && !config::is_model_id(request_.model))
            refuse("invalid_model",
                   "model must be 1 to 1024 bytes of valid text with no control character and no space at "
                   "either end. Leave the field out to use the default.");
        if (!request_.effort.empty()) {
            auto effort = config::parse_effort(request_.effort);
            if (!effort)
                refuse("invalid_effort",
                       "effort must be one word of up to 64 letters, digits, \"-\", \"_\" or \".\", such as "
                       "low, medium or high. Leave the field out to use the default.");
            // The parsed form replaces what was sent. After a failed parse the empty text goes
            // nowhere, because read then returns the refusal and not the request.
            request_.effort = effort.value_or("");
        }
        if (!request_.profile.empty() && !is_profile_name(request_.profile))
            refuse("invalid_profile",
                   "profile must be 1 to 64 characters: lowercase letters, digits, \"-\" or \"_\". Leave the "
                   "field out to start in the main profile.");
    }

    json::Value fields_;
    SubagentRequest request_;
    std::string report_;
    std::optional<SubagentRefusal> refusal_;
};

// ok, result and error_code are written for success and failure alike; delivery appears only for a
// queued message, and subagents only when there are names. answered_about looks for that last key,
// so the two must change together.
std::string answer_json(bool ok, std::string_view result, std::string_view code, bool queued = false,
                        const Texts& about = {}) {
    std::string out;
    json::Writer writer(out, json::Writer::Style::store);
    writer.begin_object().member("ok", ok).member("result", result);
    write_or_null(writer, "error_code", code);
    if (queued) writer.member("delivery", "queued");
    if (!about.empty()) {
        writer.key("subagents").begin_array();
        for (const std::string& name : about) writer.value(name);
        writer.end_array();
    }
    writer.end_object();
    return out;
}

}  // namespace

std::string_view word(Action action) { return kActions[action]; }
std::string_view word(ReportRule rule) { return kReportRules[rule]; }

// The order matters: is_lower_word turns down empty text, on which front() would be undefined.
bool is_agent_name(std::string_view name) {
    return is_lower_word(name) && name.front() != '_' && name.front() != '-';
}
bool is_profile_name(std::string_view name) { return is_lower_word(name); }
// The limit counts bytes, not characters: 65536 letters "a" pass, while 32769 letters of two bytes
// each make 65538 and fail.
bool is_message_text(std::string_view text) {
    return !text.empty() && text.size() <= kMostText && !text.contains('\0') && is_utf8(text);
}

// Reader finishes while document is still alive and copies each text into a string, so the request
// does not depend on the JSON it came from.
std::variant<SubagentRequest, SubagentRefusal> read_subagent_request(const std::string& arguments_json) {
    auto document = json::Document::parse(arguments_json);
    if (!document)
        return SubagentRefusal{"invalid_json",
                               "The arguments are not valid JSON. Send one JSON object with \"action\" and "
                               "the fields that action takes."};
    return Reader(document->root()).read();
}

// Does not go through Reader, so the text is not checked here; a caller that needs the limits
// tests is_message_text itself. action keeps its initial value, which is message, the first
// enumerator.
SubagentRequest message_to_parent(std::string text) {
    SubagentRequest request;
    request.agent = kParentAgent;
    request.message = std::move(text);
    return request;
}

ToolOutput subagent_answer(std::string_view result, bool queued) {
    return answer(answer_json(true, result, {}, queued));
}
ToolOutput subagent_answer(std::string_view result, const Texts& about) {
    return answer(answer_json(true, result, {}, false, about));
}
// Copies the names out before document goes away. Text that does not parse as JSON gives no names,
// not an error.
Texts answered_about(std::string_view answer) {
    Texts names;
    if (auto document = json::Document::parse(std::string(answer))) {
        const json::Value about = document->root()["subagents"];
        for (json::Value name : about.items()) names.emplace_back(name.text());
    }
    return names;
}
ToolOutput subagent_failure(const SubagentRefusal& refusal) {
    // The refusal's text goes where a success has its result, so a reader tells the two apart by
    // ok and error_code.
    return failure(answer_json(false, refusal.text, refusal.code));
}

}  // namespace zelk::tools
