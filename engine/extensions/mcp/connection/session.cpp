/*
 * Drives the talk with one MCP server without a clock or wire of its own: callers pass in what
 * came and the time, and what is to be done is queued in steps_. begin starts the search for a
 * protocol version, and once that is settled, the tool list and listening may start. A call goes
 * through send_call and call_answered, perhaps several rounds with questions between them, until
 * end_call reports it. requests_ keeps the time limits, which unanswered questions in asking_
 * pause in part. tick does what has come due, and due tells when that is.
 */
#include "engine/extensions/mcp/connection/session.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text/cut.h"
#include "engine/extensions/mcp/questions/question.h"

namespace zelk::extensions::mcp {
namespace {

constexpr int64_t kLongestRetryMs = 250, kLongestListenWaitMs = 30'000;
constexpr unsigned kMostRounds = 10, kMostListenFailures = 8;
constexpr size_t kMostQuestions = 16, kStrayBytes = 80, kProgressBytes = 160, kMostDataBytes = 8192;
constexpr int64_t kLinksNeeded = -32042, kVersionUnsupported = -32022, kMethodMissing = -32601,
                  kParamsInvalid = -32602;
constexpr std::string_view kSubscription = "io.modelcontextprotocol/subscriptionId";

// With nothing on offer this gives {}, with forms alone {"elicitation":{"form":{}}}. requested and
// take_inputs turn down questions of a kind that isn't offered here.
std::string capabilities_of(const Session::Options& options) {
    std::string text;
    json::Writer writer(text);
    writer.begin_object();
    if (options.forms || options.links) {
        writer.key("elicitation").begin_object();
        if (options.forms) writer.key("form").begin_object().end_object();
        if (options.links) writer.key("url").begin_object().end_object();
        writer.end_object();
    }
    writer.end_object();
    return text;
}

// An error may carry a whole dump: a start of it says enough.
std::string capped_data(json::Value data) {
    if (!data || data.is(json::Kind::null)) return {};
    const std::string_view raw = data.raw();
    if (raw.size() <= kMostDataBytes) return std::string(raw);
    // JSON cut in the middle is no longer JSON, so the start becomes a quoted string. Of 10000
    // bytes it keeps at most 8192 and names both sizes.
    return json::quoted(fmt::format("{} ... [data truncated: {} bytes, cap is {}]",
                                    cut_end(raw, kMostDataBytes, ""), raw.size(), kMostDataBytes));
}

// may_have_run is to be true wherever the tool could have begun its work, since a repeat might
// then do it twice.
CallOutcome failure(CallOutcome::Why why, bool may_have_run = false) {
    return {.why = why, .may_have_run = may_have_run};
}

// The parts are copied as raw JSON, because the values lie in the answer's document and go with
// it. Strings therefore keep their quotes.
CallOutcome outcome_of(const Message& answer) {
    const json::Value body = answer.body;
    if (answer.kind == Message::Kind::error)
        return {.kind = CallOutcome::Kind::error,
                .code = body["code"].integer().value_or(0),
                .message = std::string(body["message"].raw()),
                .data = capped_data(body["data"])};
    // isError may be absent, which means false, but if it is there it must be a boolean.
    const json::Value is_error = body["isError"];
    if (!body["content"].is(json::Kind::array) || (is_error && !is_error.boolean()))
        return failure(CallOutcome::Why::malformed_answer, true);
    return {.kind = CallOutcome::Kind::result,
            .content = std::string(body["content"].raw()),
            .structured = std::string(body["structuredContent"].raw()),
            .is_error = is_error.boolean().value_or(false)};
}

// The text is never empty, and the method answer relies on that: an empty input there means one
// still unanswered. Content goes along only with accept.
std::string answer_text(std::string_view action, std::string_view content) {
    std::string text;
    json::Writer writer(text);
    writer.begin_object().member("action", action);
    if (action == "accept" && !content.empty()) writer.key("content").raw(content);
    writer.end_object();
    return text;
}

}  // namespace

Session::Session(const Options& options, uint64_t& question_ids)
    : options_(options),
      question_ids_(question_ids),
      capabilities_(capabilities_of(options)),
      requests_(options.limits) {}

// An empty stamp makes MessageWriter leave out version, capabilities and client info, which the
// older protocol says once, in initialize.
Stamp Session::stamp() const { return older() ? Stamp{} : Stamp{detector_.version(), capabilities_}; }

// The version is passed in rather than taken from the detector, because discover and initialize
// ask with one that isn't settled yet. The writer is used up afterwards.
void Session::put_request(uint64_t id, MessageWriter& writer, std::string_view method,
                          std::string_view version, std::vector<NameValue> headers) {
    steps_.push_back(Outgoing{.kind = Outgoing::Kind::request,
                              .id = id,
                              .text = writer.finish(),
                              .method = std::string(method),
                              .version = std::string(version),
                              .headers = std::move(headers)});
}

void Session::notify(MessageWriter& writer) {
    steps_.push_back(Outgoing{.kind = Outgoing::Kind::notification,
                              .text = writer.finish(),
                              .version = std::string(detector_.version())});
}

// Tells the server too where it can be told.
void Session::give_up(uint64_t id) {
    // Only a remote server of the newer protocol gets no message. The link is told to forget the
    // request in any case, after that message. Callers have taken the request out of requests_
    // before.
    if (!options_.remote || older()) {
        MessageWriter writer("notifications/cancelled");
        writer.params().member("requestId", id);
        notify(writer);
    }
    steps_.push_back(Forget{id});
}

// --- finding out what it speaks ---

void Session::begin(int64_t now) {
    // Set before act, because discover divides the time that is left until then.
    start_over_at_ = now + options_.start_ms;
    act(detector_.begin(options_.older_first), now);
}

void Session::discover(std::string_view version, int64_t now) {
    auto id = requests_.open(Requests::Kind::discover, now);
    if (!id) return;
    MessageWriter writer("server/discover", id, {version, capabilities_});
    put_request(*id, writer, "server/discover", version);
    // Half of what is left, so that a server which says nothing to this hears the other question in time.
    probe_over_at_ = now + std::min(kProbeMs, (start_over_at_ - now) / 2);
}

// Such a request has no time limit in requests_, so start_over_at_ is what ends the wait for a
// silent server. It carries no stamp: capabilities and client info go into its params instead.
void Session::initialize(int64_t now) {
    auto id = requests_.open(Requests::Kind::initialize, now);
    if (!id) return;
    MessageWriter writer("initialize", id);
    writer.params().member("protocolVersion", kOlderVersions[0]);
    writer.params().key("capabilities").raw(capabilities_);
    write_client_info(writer.params().key("clientInfo"));
    put_request(*id, writer, "initialize", kOlderVersions[0]);
}

void Session::act(const Detector::Actions& actions, int64_t now) {
    using Kind = Detector::Action::Kind;
    for (const Detector::Action& action : actions) {
        switch (action.kind) {
            case Kind::discover: discover(action.text, now); break;
            case Kind::initialize: initialize(now); break;
            case Kind::initialized: {
                MessageWriter writer("notifications/initialized");
                notify(writer);
                break;
            }
            case Kind::settled:
                // The start is over, so tick must not report the server as unusable any more.
                // Tools wanted before this point were only noted, and are asked for now.
                start_over_at_ = kNever;
                steps_.push_back(Settled{action.text});
                if (tools_wanted_) act(pages_.want(now), now);
                // act also runs after a refused version in the middle of calls, when a listen may
                // be open already; a second one beside it would overwrite its id.
                if (!older() && !listening_) listen(now);
                break;
            case Kind::failed:
                // Without this tick would report the same failed start once more.
                start_over_at_ = probe_over_at_ = kNever;
                steps_.push_back(Unusable{action.text});
                break;
        }
    }
}

// --- the list of tools ---

void Session::want_tools(int64_t now) {
    // Kept for later too: before the protocol is settled nothing can be asked, and act looks at
    // this flag once it is.
    tools_wanted_ = true;
    if (ready()) act(pages_.want(now), now);
}

void Session::act(ToolPages::Next next, int64_t now) {
    switch (next) {
        case ToolPages::Next::nothing: break;
        case ToolPages::Next::ask: ask_page(now); break;
        case ToolPages::Next::listed: steps_.push_back(Listed{pages_.list(), {}}); break;
        case ToolPages::Next::failed: steps_.push_back(Listed{nullptr, pages_.failure()}); break;
    }
}

void Session::ask_page(int64_t now) {
    auto id = requests_.open(Requests::Kind::list, now);
    // The refusal goes back through act, so that whatever pages_ makes of it, such as a failed
    // list, is told like any other.
    if (!id) return act(pages_.refused("too many requests wait for the server"), now);
    MessageWriter writer("tools/list", id, stamp());
    // The cursor is raw JSON from the server and goes back as it came.
    if (!pages_.cursor().empty()) writer.raw("cursor", pages_.cursor());
    put_request(*id, writer, "tools/list", detector_.version());
}

// The newer protocol tells of changes only those who listen for them.
void Session::listen(int64_t now) {
    // Cleared before any return: a time in the past left here would keep due in the past and bring
    // tick back at once.
    listen_at_ = kNever;
    auto id = requests_.open(Requests::Kind::listen, now);
    if (!id) return;
    listening_ = *id;
    MessageWriter writer("subscriptions/listen", id, stamp());
    writer.params().key("notifications").begin_object().member("toolsListChanged", true).end_object();
    put_request(*id, writer, "subscriptions/listen", detector_.version());
}

void Session::listen_lost(int64_t now) {
    if (listen_failures_ == kMostListenFailures) return;
    // The waits are 1000, 2000, 4000, 8000 and 16000 ms, then 32000 cut to 30000. The shift stops
    // at 5, and after eight losses without an acknowledgement between them no further try is
    // planned.
    listen_at_ = now + std::min<int64_t>(1000ll << std::min(listen_failures_, 5u), kLongestListenWaitMs);
    ++listen_failures_;
    if (pages_.list()) pages_.changed(now);  // it may have, unheard
}

// --- what comes ---

void Session::receive(Message message, std::optional<uint64_t> about, int status, int64_t now) {
    if (message.kind == Message::Kind::request) return requested(message, about, now);
    if (message.kind == Message::Kind::notification) return notified(message, now);
    // Where the link knows which request the answer came for, one that names another number is
    // dropped. Without a number of its own, it counts as the answer to that request.
    if (about && message.id && *message.id != *about) return;
    std::optional<uint64_t> id = about ? about : message.id;
    // A server that couldn't even read the first question answers it without its number.
    if (!id && message.kind == Message::Kind::error && probe_over_at_ != kNever)
        for (uint64_t waiting : requests_.waiting())
            if (requests_.kind(waiting) == Requests::Kind::discover) id = waiting;
    if (!id) return;
    // A request that was closed has no kind any more, so an answer that comes after a timeout or a
    // cancel ends here.
    if (auto kind = requests_.kind(*id)) answered(*id, *kind, message, status, now);
}

void Session::answered(uint64_t id, Requests::Kind kind, const Message& answer, int status, int64_t now) {
    // Closed first, as the steps below may open the next request and need the room, and a second
    // answer to this id must find nobody.
    requests_.close(id);
    // The result of a call is the tool's own, so a field of that name in it says nothing about the
    // server.
    if (json::Value text = answer.body["instructions"];
        answer.kind == Message::Kind::result && text.string() && kind != Requests::Kind::call)
        pages_.set_instructions(text.text());
    switch (kind) {
        case Requests::Kind::discover:
            probe_over_at_ = kNever;
            return act(detector_.discovered(answer, status), now);
        case Requests::Kind::initialize: return act(detector_.initialized(answer), now);
        case Requests::Kind::list: return act(pages_.page(answer, !older(), now), now);
        case Requests::Kind::call:
            // No number means that the call has ended meanwhile.
            if (uint32_t number = call_of(id)) call_answered(number, answer, now);
            return;
        case Requests::Kind::listen: listening_ = 0; return;  // it doesn't do that, or is done
    }
}

void Session::unreadable(std::string_view text, std::string_view why, std::optional<uint64_t> about,
                         int64_t now) {
    if (text.empty()) return;
    stray_line_ = excerpt(text, kStrayBytes);
    const std::optional<uint64_t> id = answered_by(text);
    // The text doesn't tell whom it answers, so nothing is closed: the requests it may have been
    // meant for only get the grace time.
    if (!id) return requests_.unreadable(about, now);
    auto kind = requests_.kind(*id);
    // Dropped if nobody waits for that id, or if the link says that it came for another request.
    if (!kind || (about && *about != *id)) return;
    if (*kind == Requests::Kind::list) {
        requests_.close(*id);
        return act(pages_.refused("the answer is not a readable tool list"), now);
    }
    // The rest is treated as if the server had sent an error, so that answered handles it like any
    // other. It is written out and parsed again because a Message needs a document for its body to
    // lie in.
    const std::string said = fmt::format("invalid reply ({}): {}", why, stray_line_);
    auto document = json::Document::parse(error_message(std::to_string(*id), -32600, said));
    auto message = read_message(*std::move(document));
    if (message) answered(*id, *kind, *message, 200, now);
}

void Session::unanswered(uint64_t id, Unanswered why, int status, int64_t now) {
    auto kind = requests_.kind(id);
    if (!kind) return;
    // A child that takes nothing has ended: its link tells how in a moment.
    if (why == Unanswered::not_sent && !options_.remote && *kind != Requests::Kind::call) return;
    requests_.close(id);
    const bool sign_in = why == Unanswered::needs_sign_in || why == Unanswered::sign_in_unreachable;
    // This has a meaning only if sign_in is true; otherwise it isn't read.
    const std::string_view label = why == Unanswered::needs_sign_in ? "needs_auth" : "auth_unavailable";
    switch (*kind) {
        case Requests::Kind::discover:
            probe_over_at_ = kNever;
            if (sign_in) return steps_.push_back(Unusable{label});
            // Only a remote link gets here with not_sent. The server can't be reached, so asking
            // the other way would tell nothing about its protocol.
            if (why == Unanswered::not_sent) return steps_.push_back(Unusable{"session"});
            return act(detector_.discover_refused(), now);  // whatever came, it was no answer
        case Requests::Kind::initialize:
            if (sign_in) return steps_.push_back(Unusable{label});
            return act(detector_.initialize_failed(), now);
        case Requests::Kind::list: {
            if (sign_in) return steps_.push_back(Unusable{label});
            // Later lines overrule or extend earlier ones: 503 gives "the server answered the list
            // with HTTP 503, which is temporary", while 200 means that a body came and couldn't be
            // read.
            std::string text = "the server answered the list with an HTTP error";
            if (status) text = fmt::format("the server answered the list with HTTP {}", status);
            if (status == 200) text = "the list is not valid JSON";
            if (status == 429 || status == 503) text += ", which is temporary";
            return act(pages_.refused(text), now);
        }
        case Requests::Kind::listen:
            listening_ = 0;
            // A server that refuses to be listened to, or wants a sign-in first, isn't asked
            // again; after any other loss listen_lost plans the next try.
            return why == Unanswered::refused || sign_in ? void() : listen_lost(now);
        case Requests::Kind::call: break;
    }
    const uint32_t number = call_of(id);
    if (!number) return;
    using Why = CallOutcome::Why;
    CallOutcome outcome;
    switch (why) {
        case Unanswered::lost: outcome = failure(Why::server_gone, true); break;
        case Unanswered::refused:
            // Any status from 200 to 299. This returns before the detail is set below, since
            // naming a successful status would explain nothing.
            if (status / 100 == 2)  // it took the call, and what came back is no answer
                return end_call(number, failure(Why::malformed_answer, true), now);
            // One that fails at its work, or waits in vain for who does it, may have begun.
            outcome = failure(Why::connection_failed, status == 500 || status == 502 || status == 504);
            break;
        case Unanswered::not_sent: outcome = failure(Why::connection_failed); break;
        case Unanswered::needs_sign_in: outcome = failure(Why::needs_sign_in); break;
        case Unanswered::sign_in_unreachable: outcome = failure(Why::sign_in_unreachable); break;
        case Unanswered::too_large:
            outcome = failure(Why::malformed_answer, true);
            outcome.too_large = true;
            // A child is restarted over this, so its other calls are hit as well; over HTTP only
            // this one reply is dropped.
            outcome.restarted = !options_.remote;
            outcome.detail =
                options_.remote
                    ? "its reply was larger than zelk reads in one message, so zelk dropped it"
                    : "its reply was larger than zelk reads in one message, so zelk restarted the server";
            break;
    }
    if (why == Unanswered::refused && status)
        outcome.detail = fmt::format("it answered with HTTP {}", status);
    end_call(number, std::move(outcome), now);
}

// The new session knows none of the old one's questions. close_question erases from asking_, so
// the loop takes the first one afresh each time until none is left.
void Session::session_renewed(int64_t now) {
    while (!asking_.empty()) close_question(asking_.begin()->first, true, now);
}

void Session::notified(const Message& notification, int64_t now) {
    const json::Value params = notification.body;
    const std::string_view method = notification.method;
    if (method == "notifications/cancelled") {
        // Ids are compared as raw JSON, so "7" and 7 differ. The loop must be left right after the
        // close, which erases the entry it stands on.
        for (const auto& [question, asking] : asking_)
            if (!asking.raw_id.empty() && asking.raw_id == params["requestId"].raw())
                return close_question(question, true, now);
        // The server can end our listen this way too. No new try is planned then, unlike after a
        // loss.
        if (listening_ && read_id(params["requestId"]) == listening_) {
            requests_.close(listening_);
            listening_ = 0;
        }
    } else if (method == "notifications/subscriptions/acknowledged") {
        // Only losses without an acknowledgement between them add up to the limit in
        // listen_failures_.
        if (read_id(params["_meta"][kSubscription]) == listening_) listen_failures_ = 0;
    } else if (method == "notifications/tools/list_changed") {
        pages_.changed(now);
    } else if (method == "notifications/elicitation/complete") {
        // The raw value has its quotes, and link_id was stored quoted as well, so the two can be
        // compared as they are.
        const std::string_view link = params["elicitationId"].raw();
        for (auto& [question, asking] : asking_) {
            if (asking.link_id.empty() || asking.link_id != link) continue;
            asking.done = true;
            steps_.push_back(LinkDone{asking.link_id});
            const uint32_t call = asking.call;
            // With neither an input name nor an id of the server's, it comes from ask_links, and
            // the call waits for all its pages. Otherwise a question that was accepted stayed only
            // for this message and goes now, while an unanswered one stays, marked done, so that
            // its answer closes it at once.
            if (asking.input.empty() && asking.raw_id.empty()) return go_on_after_links(call, now);
            if (asking.opened) return close_question(question, false, now);
            return;
        }
    } else if (method == "notifications/progress") {
        const auto id = read_id(params["progressToken"]);
        const auto progress = params["progress"].number();
        const uint32_t number = call_of(id);
        // The order matters: progress runs before the number is looked at, so a request for the
        // list gets its idle time renewed too, though only calls report how far they are.
        if (!id || !progress || !requests_.progress(*id, *progress, now) || !number) return;
        steps_.push_back(CallMoved{
            number,
            {*progress, params["total"].number(), excerpt(params["message"].text(), kProgressBytes)}});
    }
}

void Session::requested(const Message& request, std::optional<uint64_t> about, int64_t now) {
    auto reply = [&](std::string text) {
        steps_.push_back(Outgoing{.kind = Outgoing::Kind::answer,
                                  .text = std::move(text),
                                  .version = std::string(detector_.version())});
    };
    if (!older()) return;  // the newer protocol has no requests of servers
    if (request.method == "ping") return reply(result_message(request.raw_id, "{}"));
    if (request.method != "elicitation/create")
        return reply(error_message(request.raw_id, kMethodMissing, "Method not found"));
    auto question = read_question(request.body, form_level(detector_.version()));
    // A question without a link is a form, and each kind needs its own option. One that can't be
    // read gets the same error.
    if (!question || !(question->link.empty() ? options_.forms : options_.links))
        return reply(error_message(request.raw_id, kParamsInvalid, "Unsupported elicitation"));
    if (asking_.size() >= kMostQuestions)
        return reply(error_message(request.raw_id, -32603, "Too many elicitations"));
    // Without a request to go by, the question is put down to a call only if exactly one is
    // running. With none or several it gets 0, and then no call's end withdraws it.
    const uint32_t call = about ? call_of(about) : calls_.size() == 1 ? calls_.begin()->first : 0;
    ask({.call = call,
         .raw_id = request.raw_id,
         .link_id = question->link_id.empty() ? "" : json::quoted(question->link_id),
         .kind = question->link.empty() ? Question::Kind::form : Question::Kind::link},
        std::string(request.body.raw()), now);
}

// --- calls ---

uint32_t Session::call_of(std::optional<uint64_t> request) const {
    // 0 stands for no call, so callers must not number one 0.
    if (!request) return 0;
    for (const auto& [number, call] : calls_)
        if (call.request == request) return number;
    return 0;
}

// The number must not belong to a running call, whose entry would be overwritten here and never be
// reported as ended.
void Session::call(uint32_t number, std::string tool, std::string arguments, int64_t now) {
    calls_[number] = {.tool = std::move(tool), .arguments = std::move(arguments)};
    send_call(number, now);
}

void Session::send_call(uint32_t number, int64_t now) {
    // Serves the first sending and every later round. The call must still be in calls_, as the
    // brackets would otherwise add an empty one.
    Call& call = calls_[number];
    call.retry_at = kNever;
    ++call.rounds;
    // Each round is a request of its own with a new id and new time limits; only the call's number
    // stays the same.
    call.request = requests_.open(Requests::Kind::call, now);
    // end_call erases the entry that call refers to, so nothing may touch it afterwards.
    if (!call.request) return end_call(number, failure(CallOutcome::Why::server_full), now);
    MessageWriter writer("tools/call", call.request, stamp());
    writer.params().member("name", call.tool);
    writer.raw("arguments", call.arguments.empty() ? "{}" : call.arguments);
    if (!call.inputs.empty()) {
        writer.params().key("inputResponses").begin_object();
        for (const auto& [name, answer] : call.inputs) writer.raw(name, answer);
        writer.params().end_object();
    }
    if (!call.state.empty()) writer.raw("requestState", call.state);
    // Inputs and state belong to one round. take_inputs counts on an empty map to notice a name
    // that comes twice.
    call.inputs.clear();
    call.state.clear();

    std::vector<NameValue> headers;
    if (options_.remote && !older()) {
        headers.push_back({"Mcp-Name", encode_header_value(call.tool)});
        // The headers for parameters are worked out from the tool's listed text, so a tool that
        // isn't in the list gets only the one with its name.
        if (auto list = pages_.list())
            for (const ListedTool& tool : list->tools)
                if (tool.name == call.tool)
                    std::ranges::move(param_headers(tool.text, call.arguments), std::back_inserter(headers));
    }
    put_request(*call.request, writer, "tools/call", detector_.version(), std::move(headers));
}

void Session::end_call(uint32_t number, CallOutcome outcome, int64_t now) {
    // A call ends once: whoever comes second finds no entry, and no second CallEnded goes out.
    if (!calls_.erase(number)) return;
    // Collected first, because close_question erases from asking_, which the loop walks through.
    // The withdrawals are queued before the end of the call.
    std::vector<uint64_t> questions;
    for (const auto& [question, asking] : asking_)
        if (asking.call == number) questions.push_back(question);
    for (uint64_t question : questions) close_question(question, true, now);
    steps_.push_back(CallEnded{number, std::move(outcome)});
}

void Session::cancel(uint32_t number, int64_t now) {
    auto found = calls_.find(number);
    if (found == calls_.end()) return;
    // Between two rounds no request is out, as the call waits for a person or for its retry time.
    // It still counts as one that may have run, since an earlier round reached the server.
    if (auto request = found->second.request) {
        requests_.close(*request);
        give_up(*request);
    }
    end_call(number, failure(CallOutcome::Why::cancelled, true), now);
}

void Session::lose(uint32_t number, Unanswered why, int64_t now) {
    auto found = calls_.find(number);
    // Between rounds there is no request to lose, so the call goes on.
    if (found != calls_.end() && found->second.request) unanswered(*found->second.request, why, 0, now);
}

void Session::call_answered(uint32_t number, const Message& answer, int64_t now) {
    Call& call = calls_[number];
    // The request is closed already. If its id stayed, a cancel during the questions would tell
    // the server to drop a request it has answered.
    call.request.reset();
    if (answer.kind == Message::Kind::error) {
        const int64_t code = answer.body["code"].integer().value_or(0);
        if (code == kVersionUnsupported && !call.sent_again && !older()) {  // so it hasn't run
            // This allows one repeat per call, so a server that refuses every version can't keep
            // it going. If no other version is settled, the call ends below with the server's
            // error.
            call.sent_again = true;
            act(detector_.version_refused(answer), now);
            if (ready()) return send_call(number, now);
        }
        // False means that there is no page to visit or that they were shown before; the error
        // then ends the call.
        if (code == kLinksNeeded && ask_links(number, answer, now)) return;
        if (code == kMethodMissing || code == kParamsInvalid)
            pages_.changed(now);  // perhaps it has another name now
        return end_call(number, outcome_of(answer), now);
    }
    const std::string_view type = answer.body["resultType"].text();
    if (type == "input_required") return take_inputs(number, answer.body, now);
    // An answer without a resultType counts as complete; any other unknown type is no answer that
    // can be used.
    if (answer.body["resultType"] && type != "complete")
        return end_call(number, failure(CallOutcome::Why::malformed_answer, true), now);
    end_call(number, outcome_of(answer), now);
}

// The server goes on with the call once it knows more, or once some time has passed.
void Session::take_inputs(uint32_t number, json::Value result, int64_t now) {
    Call& call = calls_[number];
    const json::Value requests = result["inputRequests"];
    // The first sending counts too: after the tenth the server may not ask for more.
    if (call.rounds >= kMostRounds) return end_call(number, failure(CallOutcome::Why::input_loop, true), now);
    const bool usable = !requests || (requests.is(json::Kind::object) && requests.size() <= kMostQuestions);
    // There must be something to go on with. State without questions is enough, and means to wait
    // and send it back.
    if (!usable || (!requests && !result["requestState"]))
        return end_call(number, failure(CallOutcome::Why::malformed_answer, true), now);
    call.state = result["requestState"].raw();
    if (requests.size() == 0) {
        // The waits are 50, 100 and 200 ms, then 400 cut to 250, until questions come and reset
        // the count. tick sends the call again at that time.
        call.retry_at = now + std::min<int64_t>(50ll << std::min(call.retries, 3u), kLongestRetryMs);
        ++call.retries;
        return;
    }
    call.retries = 0;
    // All questions are checked before the first is asked, so that one that can't be put ends the
    // call before a person sees any of the others.
    std::vector<std::pair<Asking, std::string>> questions;
    for (auto [name, request] : requests.members()) {
        auto question = read_question(request["params"], form_level(detector_.version()));
        const bool offered = question && (question->link.empty() ? options_.forms : options_.links);
        // The empty value reserves the name and marks it as unanswered, and a name that comes
        // twice fails to go in. An empty name is refused because an empty input in Asking means
        // that the question isn't one of these.
        if (request["method"].text() != "elicitation/create" || !offered || name.empty() ||
            !call.inputs.emplace(name, "").second)
            return end_call(number, failure(CallOutcome::Why::input_unavailable, true), now);
        questions.emplace_back(
            Asking{.call = number,
                   .input = std::string(name),
                   .kind = question->link.empty() ? Question::Kind::form : Question::Kind::link},
            std::string(request["params"].raw()));
    }
    for (auto& [asking, params] : questions) ask(std::move(asking), std::move(params), now);
}

// The call needs the person to visit a page first.
bool Session::ask_links(uint32_t number, const Message& error, int64_t now) {
    Call& call = calls_[number];
    const json::Value wanted = error.body["data"]["elicitations"];
    // Pages are shown once per call: if the same error comes after they were visited, it goes to
    // the caller.
    if (!options_.links || call.failed_for_links || !wanted.is(json::Kind::array) ||
        wanted.size() > kMostQuestions)
        return false;
    std::vector<std::pair<Asking, std::string>> questions;
    for (json::Value item : wanted.items()) {
        auto question = read_question(item, form_level(detector_.version()));
        if (!question || question->link.empty()) continue;
        questions.emplace_back(
            Asking{.call = number, .link_id = json::quoted(question->link_id), .kind = Question::Kind::link},
            std::string(item.raw()));
    }
    if (questions.empty()) return false;
    // Kept in case the person declines, as the call then ends with this error.
    call.failed_for_links = outcome_of(error);
    for (auto& [asking, params] : questions) ask(std::move(asking), std::move(params), now);
    return true;
}

void Session::go_on_after_links(uint32_t number, int64_t now) {
    // Looks whether all pages of the call are opened and done. The question of kind again is no
    // page, so it is only remembered and left out of the count.
    bool opened = true, done = true;
    uint64_t again = 0;
    std::vector<uint64_t> questions;
    for (const auto& [question, asking] : asking_) {
        if (asking.call != number) continue;
        questions.push_back(question);
        if (asking.kind == Question::Kind::again) {
            again = question;
            continue;
        }
        opened = opened && asking.opened;
        done = done && asking.done;
    }
    if (opened && done) {
        // The pages are all opened and go silently; the extra question is withdrawn if it still
        // stands unanswered. They must be gone before the call is sent, as it may come back with
        // new ones.
        for (uint64_t question : questions) close_question(question, question == again, now);
        return send_call(number, now);
    }
    // Not every server tells when its page is through: the person can.
    if (opened && !again) ask({.call = number, .kind = Question::Kind::again}, {}, now);
}

// --- questions ---

void Session::ask(Asking asking, std::string params, int64_t now) {
    const uint64_t number = ++question_ids_;
    // The step is built before asking is moved into the map, since it takes its fields from there.
    steps_.push_back(Asked{{.number = number,
                            .call = asking.call,
                            .kind = asking.kind,
                            .params = std::move(params),
                            .link_id = asking.link_id,
                            .version = std::string(detector_.version())}});
    asking_.emplace(number, std::move(asking));
    requests_.pause(true, now);
}

void Session::close_question(uint64_t question, bool withdrawn, int64_t now) {
    auto found = asking_.find(question);
    if (found == asking_.end()) return;
    // Once opened, a question is no longer before the person, so there is nothing to take back.
    if (withdrawn && !found->second.opened) steps_.push_back(Withdrawn{question});
    asking_.erase(found);
    // The entry is erased before this, or it would count as unanswered itself. Accepted links that
    // wait only for the server's word don't hold up the idle limits.
    if (std::ranges::none_of(asking_, [](const auto& each) { return !each.second.opened; }))
        requests_.pause(false, now);
}

bool Session::answer(uint64_t question, std::string_view action, std::string_view content, int64_t now) {
    auto found = asking_.find(question);
    // An accepted link stays in asking_ as opened, so a second answer to it is turned down here.
    if (found == asking_.end() || found->second.opened) return false;
    Asking& asking = found->second;
    const bool accepted = action == "accept";
    const uint32_t number = asking.call;
    // There are three ways from here. A question with the server's own id is answered at once, one
    // with an input name is collected for the next round, and the rest are pages that a failed
    // call waits for.
    if (!asking.raw_id.empty()) {
        steps_.push_back(Outgoing{.kind = Outgoing::Kind::answer,
                                  .text = result_message(asking.raw_id, answer_text(action, content)),
                                  .version = std::string(detector_.version())});
        // Its link may still be told to be done.
        asking.opened = accepted && !asking.link_id.empty() && !asking.done;
        // A question that stays doesn't go through close_question, so the pause has to be ended
        // here if no other one is unanswered.
        if (!asking.opened)
            close_question(question, false, now);
        else if (std::ranges::all_of(asking_, [](const auto& each) { return each.second.opened; }))
            requests_.pause(false, now);
        return true;
    }
    if (!asking.input.empty()) {
        Call& call = calls_[number];
        // Any action counts as an answer, a refusal too, and the server decides what to make of
        // it. With two forms asked, the first answer leaves the other input empty and the second
        // sends the call. asking is gone after close_question.
        call.inputs[asking.input] = answer_text(action, content);
        close_question(question, false, now);
        if (std::ranges::none_of(call.inputs, [](const auto& input) { return input.second.empty(); }))
            send_call(number, now);
        return true;
    }
    if (!accepted) {
        // Copied out before end_call erases the call. Without the server's error it ends as
        // cancelled, and its remaining pages are withdrawn.
        CallOutcome outcome = calls_[number].failed_for_links.value_or(failure(CallOutcome::Why::cancelled));
        close_question(question, false, now);
        end_call(number, std::move(outcome), now);
    } else if (asking.kind == Question::Kind::again) {
        asking.opened = true;
        // The person's word stands for every page of this call, whether the server reported it or
        // not.
        for (auto& [other, link] : asking_) link.done = link.done || link.call == number;
        go_on_after_links(number, now);
    } else {
        asking.opened = true;
        go_on_after_links(number, now);
    }
    return true;
}

// --- time ---

int64_t Session::due() const {
    // Every time that tick looks at has to be in here, or it would be acted on only when something
    // else comes due.
    int64_t next = std::min({requests_.due(), pages_.due(), probe_over_at_, start_over_at_, listen_at_});
    for (const auto& [number, call] : calls_) next = std::min(next, call.retry_at);
    return next;
}

void Session::tick(int64_t now) {
    if (probe_over_at_ <= now) {
        probe_over_at_ = kNever;
        // waiting returns a copy, so requests can be closed inside the loop. The link is told to
        // forget the question, but no cancellation goes to the server.
        for (uint64_t id : requests_.waiting())
            if (requests_.kind(id) == Requests::Kind::discover) {
                requests_.close(id);
                steps_.push_back(Forget{id});
            }
        act(detector_.discover_quiet(), now);
    }
    if (start_over_at_ <= now) {
        start_over_at_ = kNever;
        steps_.push_back(Unusable{older() ? "initialize_failed" : "went_quiet"});
    }
    // Taken one at a time, because ending a call or going on with the list changes requests_ in
    // between.
    while (auto over = requests_.take_over(now)) {
        if (over->kind == Requests::Kind::initialize) {
            act(detector_.initialize_failed(), now);
            continue;
        }
        const uint32_t number = call_of(over->id);
        // take_over has removed the request already, so this only tells the link and, where
        // possible, the server.
        give_up(over->id);
        if (over->kind == Requests::Kind::list) act(pages_.refused(kNotListedInTime), now);
        if (!number) continue;
        CallOutcome outcome = failure(CallOutcome::Why::malformed_answer, true);
        // Both cases end as a malformed answer, and this flag tells a server that was too slow
        // from one whose answer couldn't be read.
        outcome.timed_out = !over->unreadable;
        end_call(number, std::move(outcome), now);
    }
    act(pages_.tick(now), now);
    if (listen_at_ <= now) listen(now);
    // Collected first, because send_call ends the call when there is no room, which erases it from
    // the map the loop walks through.
    std::vector<uint32_t> again;
    for (const auto& [number, call] : calls_)
        if (call.retry_at <= now) again.push_back(number);
    for (uint32_t number : again) send_call(number, now);
}

}  // namespace zelk::extensions::mcp
