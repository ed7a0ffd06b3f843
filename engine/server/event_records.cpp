/*
 * Turns the moments of an agent's run into JSON records and sends each to the client as a
 * notification. hear() is the way in: under the mutex it keeps the counters and ids, chooses the
 * record types and calls write(), which puts a common envelope around data that depends on the
 * kind of moment. Each record has its own Budget, which cuts the conversation's texts or leaves
 * them out where content isn't captured. A turn has to begin with turn_begins, which sets its ids
 * and clears the previous turn's waits.
 */
#include "engine/server/event_records.h"

#include <algorithm>
#include <vector>

#include "base/crypto/random.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "engine/providers/call_record.h"

namespace zelk::server {
namespace {

using agent::Moment;
using agent::Questions;
using extensions::ServerAnswer;
using extensions::ServerNews;
using extensions::ServerQuestion;
using json::Writer;
using Kind = Moment::Kind;

// Entries of one list, bytes of text in one record, and bytes of one tool's schema.
constexpr size_t kMostItems = 128, kMostBytes = 65'536, kMostSchemaBytes = 8192;

// What of the conversation's texts goes into one record: they share a number of bytes.
class Budget {
public:
    // Whether texts are wanted at all. take() doesn't check this, so callers ask captures() first
    // or go through text().
    explicit Budget(bool captures) : captures_(captures) {}
    bool captures() const { return captures_; }
    bool truncated() const { return truncated_; }

    // Gives as much as there is room for without splitting a character. With 10 bytes left, 25
    // bytes of ASCII come back as 10, and what follows gets empty texts. The result is a view into
    // `text`, which must live until it is written.
    std::string_view take(std::string_view text) {
        const std::string_view some = utf8_prefix(text, left_);
        left_ -= some.size();
        truncated_ |= some.size() < text.size();
        return some;
    }
    // All or nothing, for JSON that would be useless when cut. A schema of 9000 bytes is refused
    // even with the whole budget left, and costs none of it.
    bool take_whole(std::string_view text, size_t most) {
        // The assignment is meant: it sets the flag and, negated, returns false.
        if (text.size() > std::min(left_, most)) return !(truncated_ = true);
        left_ -= text.size();
        return true;
    }
    // How many of `count` entries to write. It uses up no bytes, and asking again gives the same
    // answer, so it can stand in a loop's condition.
    size_t cap(size_t count) {
        truncated_ |= count > kMostItems;
        return std::min(count, kMostItems);
    }
    // Where content isn't captured the key is missing, not empty, and nothing counts as truncated.
    void text(Writer& out, std::string_view name, std::string_view text) {
        if (captures_) out.member(name, take(text));
    }

private:
    const bool captures_;
    size_t left_ = kMostBytes;
    bool truncated_ = false;
};

// `arguments` are cut by the caller already. Nothing leaves the key out, while an empty text is
// still written as one.
void write_call(Writer& out, const ToolCall& call, std::optional<std::string_view> arguments) {
    out.begin_object().member("callId", call.id).member("name", call.name);
    out.member("provenance", call.provider_executed ? "provider_executed" : "zelk_local");
    if (arguments) out.member("argumentsJson", *arguments);
    out.end_object();
}
void write_call(Writer& out, Budget& budget, const ToolCall& call) {
    out.key("call");
    write_call(out, call, budget.captures() ? std::optional(budget.take(call.arguments_json)) : std::nullopt);
}

// --- requests to the model ---

struct InputMessage {
    // Views into the request, which has to outlive this.
    std::string_view role, content, call_id, tool_name;
    // Set for tool results only.
    std::optional<bool> failed;
    size_t images = 0;
    // Only an assistant's message has calls; null for the other roles.
    const std::vector<ToolCall>* calls = nullptr;
    std::vector<std::string_view> arguments = {};  // as far as there is room
};

InputMessage input_of(const ModelMessage& message) {
    if (auto* system = std::get_if<SystemMessage>(&message))
        return {.role = "system", .content = system->text};
    if (auto* user = std::get_if<UserMessage>(&message))
        return {.role = "user", .content = user->content.text, .images = user->content.images.size()};
    if (auto* answer = std::get_if<AssistantMessage>(&message))
        return {.role = "assistant", .content = answer->text, .calls = &answer->tool_calls};
    // The remaining kind. std::get throws on another one, so a new kind of message needs its
    // branch above.
    const auto& result = std::get<ToolResult>(message);
    return {.role = "tool",
            .content = result.output,
            .call_id = result.call_id,
            .tool_name = result.tool_name,
            .failed = result.failed,
            .images = result.images.size()};
}

// Spends the budget on the message's text first and on the arguments of its calls after that.
void fit(InputMessage& message, Budget& budget) {
    message.content = budget.take(message.content);
    if (!message.calls) return;
    for (size_t i = 0; i < budget.cap(message.calls->size()); ++i)
        message.arguments.push_back(budget.take((*message.calls)[i].arguments_json));
}

void write_messages(Writer& out, std::string_view name, const std::vector<InputMessage>& messages) {
    out.key(name).begin_array();
    for (const InputMessage& message : messages) {
        out.begin_object().member("role", message.role).member("content", message.content);
        write_or_null(out, "toolCallId", message.call_id);
        write_or_null(out, "toolName", message.tool_name);
        // Three cases: no tool result, a failed one and a good one. The empty text stands for the
        // first.
        write_or_null(out, "toolResultStatus",
                      !message.failed   ? ""
                      : *message.failed ? "failure"
                                        : "success");
        // Images are only counted; nothing of their content gets into a record.
        out.member("imageCount", message.images).key("toolCalls").begin_array();
        // fit() added one entry per call it kept, so this count, not that of `calls`, says how
        // many to write. A call whose arguments found no room is still listed, with an empty text.
        for (size_t i = 0; i < message.arguments.size(); ++i)
            write_call(out, (*message.calls)[i], message.arguments[i]);
        out.end_array().end_object();
    }
    out.end_array();
}

// Works out what fits before writing it, because the budget is spent in order of importance and
// the output has another order: messages first, then instructions, tool descriptions and schemas.
void write_request(Writer& out, Budget& budget, const Moment& moment) {
    using providers::ModelRequest;
    const ModelRequest& request = *moment.request;
    constexpr auto kChoices =
        enum_words<ModelRequest::ToolChoice>({{ModelRequest::ToolChoice::auto_, "auto"},
                                              {ModelRequest::ToolChoice::none, "none"},
                                              {ModelRequest::ToolChoice::required, "required"}});
    out.member("modelCallId", moment.number).key("parentCallId").null();
    out.member("purpose", providers::purpose_word(request.purpose)).member("model", request.model);
    out.member("toolChoice", kChoices[request.tool_choice]);
    write_or_null(out, "maxOutputTokens", request.max_output_tokens);
    // The full number, so a reader can see how many messages were left out below.
    out.member("messageCount", request.messages.size());

    // Outside the check for content, since the tools' names are written either way: 130 tools mark
    // the record as truncated even without texts.
    const size_t tools = budget.cap(request.tools.size());
    std::vector<std::string_view> descriptions;
    std::vector<bool> has_schema;
    if (budget.captures()) {
        // The newest message matters most; only what is kept of a long conversation is looked at.
        const size_t kept = budget.cap(request.messages.size());
        std::vector<InputMessage> messages, instructions;
        // Keeps the end of the conversation: of 200 messages, those from index 72 on.
        for (size_t i = request.messages.size() - kept; i < request.messages.size(); ++i)
            messages.push_back(input_of(request.messages[i]));
        // Backwards, so the newest gets room first. If it takes 60,000 bytes and the one before
        // has 10,000, that one keeps 5,536 and older ones are listed with empty texts. The test
        // comes before the decrement, so the loop ends after index 0 and an empty list is fine.
        for (size_t i = messages.size(); i-- > 0;) fit(messages[i], budget);
        const size_t texts = budget.cap(request.system.size());
        // Also keeps the last ones, but the loop after it fits them from the front, so here the
        // earlier ones get room first.
        for (size_t i = request.system.size() - texts; i < request.system.size(); ++i)
            instructions.push_back({.role = "system", .content = request.system[i].text});
        for (InputMessage& message : instructions) fit(message, budget);
        for (size_t i = 0; i < tools; ++i) descriptions.push_back(budget.take(request.tools[i].description));
        // A pass of its own after all the descriptions, so that one tool's large schema can't take
        // the room of another's description.
        for (size_t i = 0; i < tools; ++i)
            has_schema.push_back(budget.take_whole(request.tools[i].parameters, kMostSchemaBytes));
        write_messages(out, "instructions", instructions);
        write_messages(out, "messages", messages);
    }
    out.key("tools").begin_array();
    for (size_t i = 0; i < tools; ++i) {
        out.begin_object().member("name", request.tools[i].name);
        if (budget.captures()) {
            out.member("description", descriptions[i]);
            // An empty text stands for a schema that didn't fit; the other tools keep theirs.
            write_or_null(out, "inputSchemaJson", has_schema[i] ? request.tools[i].parameters : "");
        }
        out.end_object();
    }
    out.end_array();
}

// Writes the end of a request, with or without a reply. Without one the data stops after "error"
// and "cancelled", so readers can't count on usage or toolCalls being there.
void write_reply(Writer& out, Budget& budget, const Moment& moment) {
    using Stop = providers::ModelReply::Stop;
    constexpr auto kStops = enum_words<Stop>({{Stop::stop, "stop"},
                                              {Stop::length, "length"},
                                              {Stop::content_filter, "content-filter"},
                                              {Stop::tool_calls, "tool-calls"},
                                              {Stop::provider_error, "error"},
                                              {Stop::other, "other"}});
    out.member("modelCallId", moment.number);
    write_or_null(out, "error", moment.error ? moment.error->name : "");
    // Cancelling arrives as an error of that name, so such a record has both the name and this
    // flag.
    out.member("cancelled", moment.error && *moment.error == "Cancelled");
    if (!moment.reply) return;
    const providers::ModelReply& reply = *moment.reply;
    budget.text(out, "output", reply.message.text);
    write_or_null(out, "finishReason", reply.stop_reason ? kStops[*reply.stop_reason] : "");
    write_or_null(out, "generationId", reply.response_id);
    write_or_null(out, "provider", reply.served_by);
    out.key("usage").begin_object();
    write_or_null(out, "inputTokens", reply.usage.input);
    write_or_null(out, "outputTokens", reply.usage.output);
    write_or_null(out, "cacheReadTokens", reply.usage.cache_read);
    write_or_null(out, "cacheWriteTokens", reply.usage.cache_write);
    write_or_null(out, "reasoningTokens", reply.usage.reasoning);
    out.end_object().key("toolCalls").begin_array();
    const auto& calls = reply.message.tool_calls;
    // Ids and names of calls are written without captured content too; only their arguments are
    // left out. The reply's text has taken its share of the budget before them.
    for (size_t i = 0; i < budget.cap(calls.size()); ++i)
        write_call(out, calls[i],
                   budget.captures() ? std::optional(budget.take(calls[i].arguments_json)) : std::nullopt);
    out.end_array();
}

// --- what an agent waits for ---

void write_questions(Writer& out, Budget& budget, const std::vector<tools::UserQuestion>& questions) {
    // The full number, written even where the questions themselves are left out or capped.
    out.member("questionCount", questions.size());
    if (!budget.captures()) return;
    out.key("questions").begin_array();
    for (size_t i = 0; i < budget.cap(questions.size()); ++i) {
        const tools::UserQuestion& question = questions[i];
        out.begin_object().member("question", budget.take(question.question));
        // A question without options is answered by typing, one with options by choosing.
        out.member("submission", question.options.empty() ? "input" : "choice").key("options").begin_array();
        for (size_t at = 0; at < budget.cap(question.options.size()); ++at)
            out.begin_object()
                .member("label", budget.take(question.options[at].label))
                .member("description", budget.take(question.options[at].description))
                .end_object();
        out.end_array().end_object();
    }
    out.end_array();
}

// One form for three kinds of waiting: a server's question, leave for a tool call, and questions
// to the user. The first that applies decides, and what a kind doesn't have is written as empty,
// so the keys stay the same for all three.
void write_wait(Writer& out, Budget& budget, const Moment& moment) {
    const auto* server = moment.asked ? std::get_if<ServerQuestion>(moment.asked) : nullptr;
    const auto* questions =
        moment.asked ? std::get_if<std::vector<tools::UserQuestion>>(moment.asked) : nullptr;
    out.member("kind", server                    ? server->url.empty() ? "mcp_form" : "mcp_url"
                       : moment.leave != nullptr ? "approval"
                                                 : "question");
    // A server's question names its call itself; otherwise it is the moment's first call, if there
    // is one.
    write_or_null(out, "callId", server ? server->call_id : moment.calls.empty() ? "" : moment.calls[0].id);
    out.key("externalId").null();
    write_or_null(out, "server", server ? server->server : "");
    // The choice may make a temporary string. It lives until the end of this statement, and text()
    // has written it by then.
    budget.text(out, "prompt",
                server                             ? server->message
                : moment.leave                     ? moment.leave->title
                : questions && !questions->empty() ? questions->front().question
                                                   : std::string());
    budget.text(out, "schemaJson", server ? std::string_view(server->schema_json) : "");
    // Other kinds of waits pass an empty list, which gives a questionCount of 0.
    write_questions(out, budget, questions ? *questions : std::vector<tools::UserQuestion>());
}

// Works out how a wait ended. An error goes before a verdict, and a verdict before an answer; with
// none of them the outcome stays "accepted".
void write_wait_end(Writer& out, Budget& budget, const Moment& moment) {
    std::string_view outcome = "accepted";
    Texts answers;
    if (moment.error) {
        outcome = *moment.error == "Cancelled" ? "cancelled"
                  : *moment.error == "Timeout" ? "timed_out"
                                               : "failed";
    } else if (moment.verdict) {
        // A verdict other than `run` counts as denied here; decision_of() tells those apart in the
        // permission's own record.
        outcome = moment.verdict->decision == policy::Verdict::Decision::run ? "accepted" : "denied";
    } else if (const auto* server = moment.answer ? std::get_if<ServerAnswer>(moment.answer) : nullptr) {
        using Action = ServerAnswer::Action;
        outcome = server->action == Action::accept    ? "accepted"
                  : server->action == Action::decline ? "denied"
                                                      : "cancelled";
        // What was filled into a server's form is one answer, as JSON text.
        if (!server->content_json.empty()) answers.push_back(server->content_json);
    } else if (const auto* said = moment.answer ? std::get_if<Texts>(moment.answer) : nullptr) {
        answers = *said;
        // An empty list of answers means that the questions were dismissed, not that they were
        // accepted.
        if (answers.empty()) outcome = "cancelled";
    }
    out.member("outcome", outcome);
    write_or_null(out, "error", moment.error ? moment.error->name : "");
    if (!budget.captures()) return;
    out.key("answers").begin_array();
    for (size_t i = 0; i < budget.cap(answers.size()); ++i) out.value(budget.take(answers[i]));
    out.end_array();
}

// `run` gives "always" if the moment says `again`, else "once". Refusing gives "deny", other
// decisions "permission_required", and no verdict an empty text.
std::string_view decision_of(const Moment& moment) {
    if (!moment.verdict) return {};
    const policy::Verdict& verdict = *moment.verdict;
    if (verdict.decision == policy::Verdict::Decision::run) return moment.again ? "always" : "once";
    return verdict.decision == policy::Verdict::Decision::refuse ? "deny" : "permission_required";
}

std::string_view outcome_of(const agent::TurnEnd& end) {
    using Outcome = agent::TurnEnd::Outcome;
    // Without a default, so that compilers can warn of an outcome that was added and not handled.
    // The line after it is for values outside the enum.
    switch (end.outcome) {
        case Outcome::completed: return "completed";
        case Outcome::interrupted: return "cancelled";
        case Outcome::failed: return "failed";
        case Outcome::paused: return "paused";
    }
    return "failed";
}

}  // namespace

struct EventRecords::Record {
    std::string_view type;
    uint64_t id = 0;  // of a wait, or of a server's operation
};

// Has to run before the turn's first record is written, which carries the new ids. Numbers start
// over, so a wait's id means something only together with the execution id.
void EventRecords::begin_turn(std::string_view work) {
    work_id_ = work;
    execution_id_ = random_hex(16);
    step_ = operations_ = 0;
    // The keys are addresses, and a later turn's question may lie where an old one was.
    waits_.clear();
    leaves_.clear();
    server_calls_.clear();
}

// Writes one record: the envelope, then `data` by kind of moment. The type comes from `record`,
// since one moment can give two records. hear() holds the mutex meanwhile. Whether the client got
// the line isn't looked at, so a failed write doesn't disturb the turn.
void EventRecords::write(const Record& record, const Moment& moment) {
    std::string text;
    Writer out(text);
    out.begin_object().member("version", 1).member("sessionId", whose_.session_id);
    out.member("rootSessionId", whose_.root_id);
    write_or_null(out, "parentSessionId", whose_.parent_id);
    // The parent's id goes out under two names, and so does the execution id below.
    write_or_null(out, "sourceSessionId", whose_.parent_id);
    write_or_null(out, "workId", work_id_);
    out.member("turnId", execution_id_).member("executionId", execution_id_).member("stepIndex", step_);
    out.member("timestamp", wall_ms()).member("type", record.type).key("data").begin_object();
    Budget budget(with_content_);
    // Null where the moment has no result; then the output is empty and the status is "success".
    const ToolResult* result = moment.results.empty() ? nullptr : moment.results[0].get();
    switch (moment.kind) {
        case Kind::turn_begins:
            out.member("resumed", moment.again);
            budget.text(out, "input", moment.text);
            break;
        case Kind::turn_ends: {
            const Error* error = moment.end->error ? &*moment.end->error : nullptr;
            out.member("outcome", outcome_of(*moment.end));
            write_or_null(out, "error", error ? error->name : "");
            break;
        }
        case Kind::request_sent: write_request(out, budget, moment); break;
        case Kind::request_admitted:
        case Kind::answer_begins: out.member("modelCallId", moment.number); break;
        case Kind::request_ended: write_reply(out, budget, moment); break;
        case Kind::call_started:
            write_call(out, budget, moment.calls[0]);
            out.member("rerun", false);
            break;
        case Kind::call_ended:
        case Kind::call_recorded:
            write_call(out, budget, moment.calls[0]);
            budget.text(out, "output", result ? std::string_view(result->output) : "");
            out.member("status", result && result->failed ? "failure" : "success");
            // Only tool.end has this key, tool.result doesn't.
            if (moment.kind == Kind::call_ended) out.key("error").null();
            break;
        case Kind::leave_wanted:
        case Kind::question:
            // hear() writes this moment twice, as permission.start with the call and as wait.start
            // with the wait. Only the type tells which one is due.
            if (record.type == "permission.start") {
                write_call(out, budget, moment.calls[0]);
                break;
            }
            out.member("requestId", record.id);
            write_wait(out, budget, moment);
            break;
        case Kind::leave_settled:
        case Kind::question_over:
            if (record.type == "permission.end") {
                write_call(out, budget, moment.calls[0]);
                write_or_null(out, "decision", decision_of(moment));
                write_or_null(out, "error", moment.error ? moment.error->name : "");
                break;
            }
            out.member("requestId", record.id);
            write_wait_end(out, budget, moment);
            break;
        case Kind::server_news: {
            const ServerNews& news = *moment.server;
            out.member("operationId", record.id);
            if (news.kind == ServerNews::Kind::started) {
                write_or_null(out, "callId", news.call_id);
                out.member("server", news.server).member("tool", news.tool);
                write_or_null(out, "transport", news.transport);
            } else if (news.kind == ServerNews::Kind::requested) {
                out.member("requestId", news.request).member("requestIdKind", "engine");
            } else {
                // The news carries its result as a word: anything but "result" is a failure.
                out.member("status", news.text == "result" ? "success" : "failure").key("error").null();
            }
            break;
        }
        case Kind::delegation:
            // A delegation uses the moment's general fields: `purpose` holds the call's id and
            // `text` the phase.
            out.member("callId", moment.purpose).member("childSessionId", moment.child);
            out.member("workId", moment.work).key("operationId").null().member("phase", moment.text);
            break;
        default: break;
    }
    // After the data, because only then is it known whether something was cut.
    out.end_object().member("contentCaptured", with_content_).member("contentTruncated", budget.truncated());
    out.end_object();
    (void)client_.write(rpc::notification_line("libzelk/hook", text));
}

// The address of what is asked is the key, so a question's end must point to the same object as
// its start.
uint64_t EventRecords::begin_wait(const void* what) { return waits_[what] = ++operations_; }

// The lock is held until the record is written, so records go out in the order of their numbers
// even when several threads report. write() and begin_turn() rely on it and don't lock themselves.
void EventRecords::hear(const Moment& moment) {
    std::lock_guard lock(mutex_);
    switch (moment.kind) {
        case Kind::turn_begins: begin_turn(moment.work); return write({"turn.start"}, moment);
        case Kind::turn_ends: return write({"turn.end"}, moment);
        // Counted before writing, so the first step is 1 and records from before it have 0.
        case Kind::step_begins: ++step_; return write({"step.start"}, moment);
        case Kind::step_ends: return write({"step.end"}, moment);
        // Starts over for each request; request_ended looks at both flags to see what is still
        // untold.
        case Kind::request_sent: admitted_ = begun_ = false; return write({"model.start"}, moment);
        case Kind::request_admitted: admitted_ = true; return write({"model.admitted"}, moment);
        case Kind::answer_begins: begun_ = true; return write({"model.output_start"}, moment);
        // Readers get model.admitted and model.output_start before the end of each answered
        // request. If there was a reply and one of them wasn't told, it is made up here with the
        // request's number. A request without a reply gets neither.
        case Kind::request_ended:
            // An answer that came at once, as a whole.
            for (auto [kind, type, told] : {std::tuple(Kind::request_admitted, "model.admitted", admitted_),
                                            std::tuple(Kind::answer_begins, "model.output_start", begun_)})
                if (moment.reply && !told) write({type}, {.kind = kind, .number = moment.number});
            return write({"model.end"}, moment);
        case Kind::call_started: return write({"tool.start"}, moment);
        case Kind::call_ended: return write({"tool.end"}, moment);
        case Kind::call_recorded: return write({"tool.result"}, moment);
        case Kind::leave_wanted:
            write({"permission.start"}, moment);
            // The number is kept under the call's id, so wait.end finds it again. The first leave
            // of a turn, with nothing counted before, gets 1 for both. Waits and server operations
            // share one counter, so within a turn their numbers differ.
            return write({"wait.start", leaves_[moment.calls[0].id] = ++operations_}, moment);
        case Kind::leave_settled:
            // In reverse order of the start, so that the wait lies within the permission.
            write({"wait.end", leaves_[moment.calls[0].id]}, moment);
            return write({"permission.end"}, moment);
        case Kind::question: return write({"wait.start", begin_wait(moment.asked)}, moment);
        case Kind::question_over: return write({"wait.end", waits_[moment.asked]}, moment);
        case Kind::delegation: return write({"delegation"}, moment);
        case Kind::server_news: {
            const ServerNews& news = *moment.server;
            // The end of a link gives no record and must not take up a number.
            if (news.kind == ServerNews::Kind::link_done) return;
            uint64_t& operation = server_calls_[news.number];
            // A new entry in the map is 0, and numbers start at 1, so 0 means that this server
            // call has none yet. Its later news finds the same number, which ties mcp.request and
            // mcp.end to mcp.start.
            if (!operation) operation = ++operations_;
            return write({news.kind == ServerNews::Kind::started     ? "mcp.start"
                          : news.kind == ServerNews::Kind::requested ? "mcp.request"
                                                                     : "mcp.end",
                          operation},
                         moment);
        }
        // Other moments aren't reported.
        default: return;
    }
}

}  // namespace zelk::server
