/*
 * Puts the questions of MCP servers to the client as "elicitation/create" requests and reads the
 * replies back as accept, decline or cancel. `ask` first builds and checks the params, then notes
 * a link in `links_`, sends the request, and drops the link again unless it was accepted. An
 * accepted link stays until `take` hears that it is done, which the client is then told, or that
 * its call has ended. `links_` is read and changed under `mutex_`, which `ask` doesn't hold while
 * it waits for the client.
 */
#include "engine/server/server_questions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "engine/extensions/mcp/questions/question.h"

namespace zelk::server {
namespace {

using namespace extensions::mcp;
using extensions::ServerAnswer;
using extensions::ServerNews;
using extensions::ServerQuestion;

constexpr size_t kMostLinks = 32;
constexpr int kMostValues = 4096;

// The schema without what only some clients understand. False: it is too large.
bool write_schema(json::Writer& out, json::Value value, int& values_left) {
    // The whole recursion shares one count, and containers cost as much as leaves:
    // {"type":"object","properties":{}} takes 3. On false the brackets stay open in `out`, so the
    // caller has to drop the text.
    if (--values_left < 0) return false;
    if (value.is(json::Kind::array)) {
        out.begin_array();
        for (json::Value item : value.items())
            if (!write_schema(out, item, values_left)) return false;
        out.end_array();
    } else if (value.is(json::Kind::object)) {
        out.begin_object();
        for (auto [name, member] : value.members()) {
            if (name == "$schema" || name == "enumNames") continue;
            out.key(name);
            if (!write_schema(out, member, values_left)) return false;
        }
        out.end_object();
    } else {
        out.raw(json::compact(value));
    }
    return true;
}

// The server is named so that the person can tell its words from our own; for a link the host is
// named too, before they open it.
std::string message_of(const ServerQuestion& question, std::string_view host) {
    if (question.server.empty()) return question.message;  // our own
    if (question.url.empty())
        return fmt::format("zelk received a form request from MCP server {}. {}", question.server,
                           question.message);
    return fmt::format("zelk received a URL request from MCP server {} for host {}. {}", question.server,
                       host.empty() ? "unknown" : host, question.message);
}

Result<std::string> params_of(const ServerQuestion& question, const std::string& session_id,
                              const std::string& link_id) {
    const json::Document asked = TRY(json::Document::parse(question.meta_json));
    const json::Value meta = asked["_meta"];
    if (meta && !meta.is(json::Kind::object)) return fail("InvalidRequest");
    std::string host;
    if (!question.url.empty())
        host = TRY(read_question(question.meta_json, form_level(question.version))).host;
    std::string params;
    json::Writer out(params);
    out.begin_object().member("sessionId", session_id);
    if (!question.call_id.empty()) out.member("toolCallId", question.call_id);
    out.member("mode", question.url.empty() ? "form" : "url").member("message", message_of(question, host));
    if (question.url.empty()) {
        const json::Document schema = TRY(json::Document::parse(question.schema_json));
        int left = kMostValues;
        // A schema with more than 4096 values fails here; exactly 4096 still pass, as the count
        // then ends at 0.
        if (!write_schema(out.key("requestedSchema"), schema.root(), left)) return fail("LimitExceeded");
    } else {
        out.member("url", question.url).member("elicitationId", link_id);
    }
    if (meta) out.key("_meta").raw(json::compact(meta));
    out.end_object();
    return params;
}

Result<ServerAnswer> read_reply(const Result<rpc::Frame>& reply, const QuestionText& sent) {
    // Too many open requests are told like a client that can't show the question; other errors go
    // on as they are.
    if (!reply && reply.error() == "TooManyRequests") return fail("UnsupportedMode");
    if (!reply) return std::unexpected(reply.error());
    if (reply->error || !reply->result) return fail("QuestionFailed");
    const json::Value action = reply->result["action"], content = reply->result["content"];
    // Of a link nothing comes back but whether it was opened.
    const bool is_link = !sent.link.empty();
    // For a link just the action is checked: {"action":"accept","content":{}} is looked at as
    // {"action":"accept"}. Without an action the whole result goes to the check.
    TRY(check_answer(sent, FormLevel::client,
                     is_link && action ? R"({"action":)" + std::string(action.raw()) + "}"
                                       : std::string(reply->result.raw())));
    using Action = ServerAnswer::Action;
    ServerAnswer answer{.action = action.text() == "accept"    ? Action::accept
                                  : action.text() == "decline" ? Action::decline
                                                               : Action::cancel,
                        .content_json = {}};
    if (answer.action == Action::accept && !is_link) answer.content_json = json::compact(content);
    return answer;
}

}  // namespace

// Hold `mutex_` when calling this, and while using the iterator. Two servers may use the same id,
// so the server has to match too.
std::vector<ServerQuestions::Link>::iterator ServerQuestions::find(const ServerQuestion& question) {
    const std::string id = json::quoted(question.link_id);
    return std::ranges::find_if(
        links_, [&](const Link& link) { return link.server == question.server && link.id == id; });
}

Result<void> ServerQuestions::remember(const ServerQuestion& question) {
    if (question.link_id.empty()) return {};
    std::lock_guard lock(mutex_);
    // A second link with the same server and id is refused, as `find` could not tell the two
    // apart.
    if (find(question) != links_.end() || links_.size() == kMostLinks) return fail("UnsupportedMode");
    links_.push_back({question.call_id, question.server, json::quoted(question.link_id), {}});
    return {};
}

void ServerQuestions::name(const ServerQuestion& question, const std::string& known_as) {
    std::lock_guard lock(mutex_);
    if (auto link = find(question); link != links_.end()) link->known_as = known_as;
}

void ServerQuestions::forget(const ServerQuestion& question) {
    std::lock_guard lock(mutex_);
    if (auto link = find(question); link != links_.end()) links_.erase(link);
}

Result<ServerAnswer> ServerQuestions::ask(const ServerQuestion& question, const Cancel& withdrawn) {
    // Whether the person is through with a page, which not every server tells: any client can ask that.
    if (question.server.empty()) return fail("McpInputRequired");
    const bool is_link = !question.url.empty();
    if (is_link ? !abilities_.links : !abilities_.forms) return fail("UnsupportedMode");

    // Nothing goes out that the client couldn't take.
    const std::string tried = TRY(params_of(question, session_id_, "zelk-0"));
    const QuestionText sent = TRY(read_question(tried, FormLevel::client));
    if (is_link) TRY(remember(question));
    auto reply = client_.ask(
        "elicitation/create",
        [&](int64_t number) {
            // Request 7 makes the link "zelk-7". The name is stored before the params are handed
            // over for sending, so `take` can use it as soon as the client knows it.
            const std::string link_id = fmt::format("zelk-{}", number);
            if (is_link) name(question, link_id);
            return params_of(question, session_id_, link_id).value_or(tried);
        },
        withdrawn, question.until);
    auto answer = read_reply(reply, sent);
    // An accepted page is still open at this point, so its link is kept for `take`; after a
    // refusal or an error nobody waits for its end.
    if (is_link && (!answer || answer->action != ServerAnswer::Action::accept)) forget(question);
    return answer;
}

void ServerQuestions::take(const ServerNews& news) {
    std::vector<std::string> done;
    {
        // The ids are gathered under the lock and written after it, so a slow client doesn't hold
        // up others that need `links_`.
        std::lock_guard lock(mutex_);
        std::erase_if(links_, [&](const Link& link) {
            if (link.call_id != news.call_id || link.server != news.server) return false;
            // `link.id` is JSON text with its quotes, so `news.text` has to be that too. `ended`
            // drops what is left of the call without a word to the client.
            const bool is_done = news.kind == ServerNews::Kind::link_done && link.id == news.text;
            if (is_done) done.push_back(link.known_as);
            return is_done || news.kind == ServerNews::Kind::ended;
        });
    }
    for (const std::string& link : done)
        (void)client_.write(rpc::notification_line("elicitation/complete",
                                                   R"({"elicitationId":)" + json::quoted(link) + "}"));
}

}  // namespace zelk::server
