/*
 * Passes one call from a shell command to the running zelk session and turns the answer into
 * output and an exit status. run_call checks the arguments and the socket and token from the
 * environment before it connects. It then sends the single line that request_text builds, and
 * read_reply takes back a JSON head line followed by as many body bytes as the head announces. A
 * successful body goes to standard output; messages go to standard error through say.
 */
#include <fmt/format.h>
#include <unistd.h>

#include "base/files/file.h"
#include "base/json/writer.h"
#include "base/net/unix_socket.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/hex.h"
#include "engine/cli/console.h"
#include "engine/cli/mcp/context.h"
#include "engine/cli/mcp/result_summary.h"

namespace zelk::cli::mcp {
namespace {

using Call = Words::Call;

// The body's limit is 16 MiB and 64 KiB, 16,842,752 bytes.
constexpr size_t kMostArgumentBytes = 1 << 20, kMostHeadBytes = 4096,
                 kMostBodyBytes = (16 << 20) + (64 << 10);
// Limits the connecting and is handed to the write. The reading of the reply doesn't get it.
constexpr std::chrono::milliseconds kStall{30'000};

// Gives back the status it was handed, so callers can return its result directly; only a failed
// write turns into an error.
Result<int> say(int status, const std::string& text) {
    TRY(write_err("zelk mcp call: " + text + (text.ends_with('\n') ? "" : "\n")));
    return status;
}

// What the session answers: a head and what it announces.
struct Reply {
    std::string status, reason, body;
    bool too_large{};
};
Result<Reply> read_reply(Connection& connection) {
    std::string text;
    auto more = [&]() -> Result<void> {
        char buffer[16384];
        const size_t got = TRY(connection.read(buffer, sizeof buffer, {}, Cancel::never()));
        if (got == 0) return fail("ConnectionLost");
        text.append(buffer, got);
        return {};
    };
    size_t line = 0;
    // A read can bring more than the head: what follows the newline stays in `text` as the start
    // of the body.
    while ((line = text.find('\n')) == text.npos) {
        if (text.size() > kMostHeadBytes) return fail("MalformedReply");
        if (!more()) return fail("ConnectionLost");
    }
    auto head = json::Document::parse(text.substr(0, line), {.max_depth = 64});
    // A head without a version is malformed, one with another version is unsupported. This is
    // settled before the other fields are looked at, as their meaning depends on the version.
    if (!head || !(*head)["v"].integer()) return fail("MalformedReply");
    if ((*head)["v"].integer() != 1) return fail("UnsupportedReply");
    // A missing size becomes -1 and is refused with the negative ones, before the cast to unsigned
    // could make it huge.
    const auto size = (*head)["bytes"].integer().value_or(-1);
    if (size < 0 || static_cast<uint64_t>(size) > kMostBodyBytes) return fail("MalformedReply");
    text.erase(0, line + 1);
    while (text.size() < static_cast<size_t>(size))
        if (!more()) return fail("ConnectionLost");
    // Bytes beyond the announced size are dropped.
    text.resize(static_cast<size_t>(size));
    return Reply{.status = std::string((*head)["status"].text()),
                 .reason = std::string((*head)["reason"].text()),
                 .body = std::move(text),
                 .too_large = (*head)["too_large"].boolean().value_or(false)};
}

std::string request_text(const Words& words, std::string_view token, const std::string& arguments) {
    // Indexed by Words::Call, so the rows must keep that enum's order. A search for "x" gives
    // "op":"search","query":"x".
    static constexpr std::pair<std::string_view, std::string_view> kForms[] = {
        {"call", "tool"}, {"list", "server"}, {"search", "query"}, {"help", "tool"}};
    const auto [op, field] = kForms[static_cast<size_t>(words.call)];
    std::string text;
    json::Writer out(text);
    out.begin_object().member("v", 1).member("token", token).member("op", op).member(field, words.name);
    // Put in unchanged, so run_call must already have checked that it is one JSON object and
    // removed its line breaks: the request ends at its first newline.
    if (words.call == Call::tool) out.key("arguments").raw(arguments);
    out.end_object();
    return text + "\n";
}

}  // namespace

Result<int> run_call(const Words& words) {
    std::string arguments = words.arguments.value_or("{}");
    if (words.call == Call::tool && arguments == "-") {
        auto read = read_all(STDIN_FILENO, kMostArgumentBytes);
        if (!read && read.error() == "StreamTooLong")
            return say(2,
                       fmt::format("the arguments on stdin are larger than {} bytes.", kMostArgumentBytes));
        if (!read && has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
        arguments = TRY(std::move(read));
    }
    // Parsed only as a check; the text itself is what gets sent.
    auto object = json::Document::parse(arguments, {.max_depth = 128});
    if (!object && object.error() == "TooDeep") return say(2, "the arguments nest deeper than 128 levels.");
    if (!object || !object->root().is(json::Kind::object))
        return say(2, "the arguments must be one JSON object, such as '{\"team\":\"ENG\"}'.");
    for (char& c : arguments)
        if (c == '\n' || c == '\r') c = ' ';  // between its parts: in a text none can stand

    const std::string socket(environment_variable("ZELK_MCP_CALL_SOCKET")),
        token(environment_variable("ZELK_MCP_CALL_TOKEN"));
    if (socket.empty() || !is_any_hex(token, 64, 64))
        return say(
            3,
            "no running zelk shell command to reach. It works only in a command that zelk's shell tool runs, "
            "until that command ends.");
    auto connection = connect_unix(socket, Deadline::in(kStall), Cancel::never());
    if (!connection)
        return say(
            3, fmt::format(
                   "cannot reach zelk ({}). The command that ran this call has ended, or zelk has exited.",
                   connection.error().name));
    auto sent = connection->write(request_text(words, lower_ascii(token), arguments), {}, kStall, {},
                                  Cancel::never());
    // A failed write is treated like a lost reply: part of the request may have arrived, so the
    // message below can't say that the call didn't run.
    auto reply = sent ? read_reply(*connection) : fail("ConnectionLost");
    if (!reply && reply.error() == "UnsupportedReply")
        return say(
            3,
            "the running zelk session is another zelk version. Run the zelk that started the session, or "
            "restart the session with this one.");
    if (!reply)
        return say(1,
                   fmt::format(
                       "the connection to zelk was lost ({}). The call may have run; check its effect before "
                       "running it again.",
                       reply.error().name));

    // These are for messages on standard error. The result itself is written below as it came, so
    // that a program can read it.
    const std::string name = printable(words.name), text = printable(reply->body, Keep::lines_and_tabs);
    if (reply->status == "ok") {
        TRY(write_out(reply->body));
        // When the output goes to a file or a pipe, the person still gets a summary on standard
        // error.
        if (words.call == Call::tool && !is_terminal(STDOUT_FILENO))
            return say(0, result_summary(reply->body));
        return 0;
    }
    if (reply->status == "tool_error") return say(6, name + " returned an error:\n" + text);
    if (reply->status == "denied") return say(5, name + " did not run. " + text);
    // A refusal gives 4 when the session is busy, 2 when the request was at fault, and 3 for other
    // reasons.
    if (reply->status == "refused")
        return say(reply->reason == "busy"                                        ? 4
                   : reply->reason == "malformed" || reply->reason == "too_large" ? 2
                                                                                  : 3,
                   text);
    // A status that isn't named above also ends here, with 1 unless the head says the result was
    // too large.
    return say(reply->too_large ? 7 : 1, text);
}

}  // namespace zelk::cli::mcp
