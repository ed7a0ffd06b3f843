/*
 * Fuzzes a Session with the input's lines as a server's messages, and hands what comes out to the
 * code that reads it. The first byte's low three bits choose a remote or local server, the newer
 * or older opening, and whether lines are tied to a request. A call and a tool list are asked for
 * before the rest is heard. After each line the steps are taken, the clock moves on, and the steps
 * are taken again.
 */
#include <cstdint>

#include "base/text/utf8.h"
#include "engine/extensions/mcp/auth/challenge.h"
#include "engine/extensions/mcp/calls/call_result.h"
#include "engine/extensions/mcp/catalog/tool_entry.h"
#include "engine/extensions/mcp/connection/session.h"
#include "engine/extensions/mcp/questions/question.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::extensions::mcp;

// What comes out of the session, as those take it whom it is for.
static void use(Session& session, int64_t now) {
    for (const SessionStep& step : session.take()) {
        if (auto* out = std::get_if<Outgoing>(&step)) {
            require(json::Document::parse(out->text).has_value());
            // One message is one line: a newline may only be its last character. With no newline
            // find() gives npos, which passes too.
            require(out->text.find('\n') >= out->text.size() - 1);
        } else if (auto* listed = std::get_if<Listed>(&step)) {
            if (!listed->tools) continue;
            for (const ListedTool& tool : listed->tools->tools) {
                (void)read_tool_entry(tool.text);
                param_headers(tool.text, R"({"a":{"b":"c"},"d":1})");
            }
        } else if (auto* ended = std::get_if<CallEnded>(&step)) {
            for (bool as_record : {false, true})
                if (auto text =
                        render_call(ended->outcome, {.server = "s", .tool = "t", .as_record = as_record}))
                    require(is_utf8(text->text));
        } else if (auto* asked = std::get_if<Asked>(&step)) {
            const Question& question = asked->question;
            if (question.kind != Question::Kind::again) {
                const FormLevel level = form_level(question.version);
                auto read = read_question(question.params, level);
                require(read.has_value());
                (void)check_answer(*read, level, R"({"action":"accept","content":{"a":"b","c":1}})");
            }
            // The loop runs over a vector that take() moved out, so the steps that this answer
            // adds go into a new one and wait for the next use().
            session.answer(question.number, "accept", "{}", now);
        }
    }
}

// A server that says whatever it likes, a line at a time, while a call and the list of its tools are waited
// for. The first byte says how it began, so that the rest need not find out.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    read_challenge(text.substr(0, text.find('\n')));

    uint64_t questions = 0;
    int64_t now = 0;
    Session session({.remote = data[0] % 2 != 0, .forms = true, .links = true}, questions);
    auto hear = [&](std::string_view line) {
        auto document = json::Document::parse(std::string(line));
        auto message = document ? read_message(*std::move(document)) : std::unexpected("not JSON");
        // Request 3 is the call's after either opening: discovery takes 1, and initialize or the
        // subscription takes 2.
        const std::optional<uint64_t> about = data[0] & 4 ? std::optional<uint64_t>(3) : std::nullopt;
        if (message)
            session.receive(*std::move(message), about, 200, now);
        else
            session.unreadable(line, message.error(), about, now);
        use(session, now);
    };
    session.begin(now);
    if (data[0] & 2) {
        hear(R"({"jsonrpc":"2.0","id":1,"result":{"supportedVersions":["2026-07-28"]}})");
    } else {
        hear(R"({"jsonrpc":"2.0","id":1,"error":{"code":-32601,"message":"m"}})");
        hear(R"({"jsonrpc":"2.0","id":2,"result":{"protocolVersion":"2025-11-25"}})");
    }
    session.call(1, "t", R"({"a":{"b":"c"}})", now);
    session.want_tools(now);
    use(session, now);
    // The last line may have no newline, hence the cap: "a\nb" first drops two characters, then
    // min(2, 1), which is one.
    for (size_t end; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
        end = std::min(text.find('\n'), text.size());
        hear(text.substr(0, end));
        // A second for each line lets a long input reach the session's time limits without real
        // waiting.
        now += 1000;
        session.tick(now);
        use(session, now);
    }
    return 0;
}
