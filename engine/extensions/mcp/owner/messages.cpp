/*
 * Turns the messages between an engine and the owner into JSON texts and back. write_message
 * visits the variant with WriteEngine or WriteOwner, which build one object through Out; the
 * readers parse a text, choose by its word in "t" and take the members through In. In notes a
 * fault and reads on, and read_message_with drops the whole message at the end if there was one.
 * Member names stand separately in writer and reader, so a change to one needs the same change in
 * the other.
 */
#include "engine/extensions/mcp/owner/messages.h"

#include <algorithm>
#include <limits>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"

namespace zelk::extensions::mcp {
namespace {

// Out writes it into each message as "v", and read_message_with accepts no other number.
constexpr int kVersion = 2;
// Bounds the keys of one Peek when it is read; writing doesn't check it.
constexpr size_t kMostPeeked = 256;

// The same table serves writing and reading. The words on the wire needn't match the enumerators:
// `retrying` goes out as "backoff".
constexpr auto kPhases = enum_words<ServerPhase>({{ServerPhase::idle, "idle"},
                                                  {ServerPhase::connecting, "connecting"},
                                                  {ServerPhase::ready, "ready"},
                                                  {ServerPhase::retrying, "backoff"},
                                                  {ServerPhase::failed, "failed"}});
using Refusal = Refused::Why;
constexpr auto kRefusals = enum_words<Refusal>({{Refusal::not_held, "not_registered"},
                                                {Refusal::too_many_servers, "too_many_keys"},
                                                {Refusal::too_many_calls, "too_many_calls"}});
using Outcome = CallOutcome::Kind;
constexpr auto kOutcomes = enum_words<Outcome>(
    {{Outcome::result, "result"}, {Outcome::error, "error"}, {Outcome::failure, "failure"}});
using Why = CallOutcome::Why;
// An outcome's `why` is written and needed whatever its kind, so each value that may be sent has
// to have its word here.
constexpr auto kWhy = enum_words<Why>({{Why::server_gone, "lost"},
                                       {Why::connection_failed, "transport_failed"},
                                       {Why::cancelled, "cancelled"},
                                       {Why::input_loop, "rounds_exceeded"},
                                       {Why::input_unavailable, "unsupported_input"},
                                       {Why::malformed_answer, "malformed"},
                                       {Why::needs_sign_in, "needs_auth"},
                                       {Why::sign_in_unreachable, "auth_unavailable"},
                                       {Why::unknown_server, "unknown_server"},
                                       {Why::server_full, "server_full"}});
using Asks = Question::Kind;
constexpr auto kQuestions =
    enum_words<Asks>({{Asks::form, "form"}, {Asks::link, "url"}, {Asks::again, "again"}});

// Builds one message as a JSON object. The constructor opens it with version and kind, the setters
// add members and return the same object for chaining, and end() closes it.
class Out {
public:
    explicit Out(std::string_view kind) { writer_.begin_object().member("v", kVersion).member("t", kind); }
    template <typename T>
    Out& set(std::string_view name, const T& value) {
        writer_.member(name, value);
        return *this;
    }
    // Whatever bytes it has: an environment need not be UTF-8.
    Out& bytes(std::string_view name, std::string_view text) {
        writer_.key(name);
        put(text);
        return *this;
    }
    // Leaves an empty text out altogether. In::some reads a missing member as an empty text, so
    // nothing is lost; a member read with In::text must not be written this way.
    Out& some(std::string_view name, std::string_view text) {
        return text.empty() ? *this : bytes(name, text);
    }
    // `each` has to write one value for its item, through put() or writer().
    template <typename Items, typename Each>
    Out& list(std::string_view name, const Items& items, Each each) {
        writer_.key(name).begin_array();
        for (const auto& item : items) each(item);
        writer_.end_array();
        return *this;
    }
    // Text in UTF-8 becomes a JSON string; other bytes become an array holding one base64 string.
    // The single byte 0xFF is written as ["/w=="]. The array is what tells In::bytes that it has
    // to decode, so a text that merely looks like base64 stays as it is.
    void put(std::string_view text) {
        if (is_utf8(text))
            writer_.value(text);
        else
            writer_.begin_array().value(base64(text)).end_array();
    }
    json::Writer& writer() { return writer_; }
    // Moves the text out, so it comes last and once.
    std::string end() {
        writer_.end_object();
        return std::move(text_);
    }

private:
    // Declared before writer_, which is built on it and writes into it.
    std::string text_;
    json::Writer writer_{text_};
};

// Members as they are needed; any that is missing or of another kind spoils the message.
class In {
public:
    // Holds the object and one flag for the whole message. Reading never stops early: a bad member
    // gives a default value and clears the flag, so a caller must look at good() before it uses
    // what was read.
    explicit In(json::Value value) : value_(value) {}

    // The member must be there, but it may be empty.
    std::string text(std::string_view name) { return bytes(value_[name], true); }
    // A missing member gives an empty text, yet one of the wrong kind still spoils the message.
    std::string some(std::string_view name) { return bytes(value_[name], false); }
    bool flag(std::string_view name) { return need(value_[name].boolean()); }
    // Reads 64 bits first and then checks the range: for a uint32_t, 4294967296 would be cut to 0,
    // so it spoils the message instead.
    template <typename T = uint32_t>
    T number(std::string_view name) {
        const uint64_t read = need(value_[name].unsigned_());
        good_ &= read <= std::numeric_limits<T>::max();
        return static_cast<T>(read);
    }
    // Missing is fine and gives nothing; present but no integer spoils the message. An exit code
    // of 0 thus stays different from none.
    template <typename T>
    std::optional<T> maybe(std::string_view name) {
        return value_[name] ? std::optional(static_cast<T>(need(value_[name].integer()))) : std::nullopt;
    }
    // A word that isn't in the table spoils the message, rather than passing for the first
    // enumerator.
    template <typename Words>
    auto word(std::string_view name, const Words& words) {
        return need(words.find(value_[name].text()));
    }
    // The array itself is needed, though it may be empty. Its items may each be a string or the
    // base64 form, as Out::put writes them.
    std::vector<std::string> texts(std::string_view name) {
        std::vector<std::string> all;
        good_ &= value_[name].is(json::Kind::array);
        for (json::Value item : value_[name].items()) all.push_back(bytes(item, true));
        return all;
    }
    std::vector<uint32_t> numbers(std::string_view name) {
        std::vector<uint32_t> all;
        for (json::Value item : value_[name].items())
            all.push_back(static_cast<uint32_t>(need(item.unsigned_())));
        return all;
    }
    json::Value operator[](std::string_view name) const { return value_[name]; }
    // Turns a failed read into T() and a cleared flag, which lets the readers below fill whole
    // structs without a test after each member.
    template <typename T>
    T need(std::optional<T> value) {
        good_ &= value.has_value();
        return value.value_or(T());
    }
    // For rules that reach beyond one member, such as an even count; once cleared, the flag isn't
    // set again.
    void expect(bool so) { good_ &= so; }
    bool good() const { return good_; }

private:
    // The counterpart of Out::put: an array means that its first item is base64, a string is taken
    // as it stands. `needed` decides just one case, whether a missing member is a fault.
    std::string bytes(json::Value value, bool needed) {
        if (value.is(json::Kind::array)) return need(from_base64(value[0].text()));
        good_ &= value.is(json::Kind::string) || (!needed && !value);
        return std::string(value.text());
    }

    json::Value value_;
    bool good_ = true;
};

// --- an engine's ---

constexpr std::string_view kHello = "hello", kHold = "register", kLetGo = "unregister", kWantTools = "need",
                           kStartCall = "call", kCancelCall = "cancel", kAnswer = "answer", kPeek = "peek";

// One overload for each alternative of EngineMessage. std::visit doesn't compile if one is absent,
// but read_engine has no such check and has to be extended by hand.
struct WriteEngine {
    std::string operator()(const Hello& hello) const { return Out(kHello).set("pid", hello.pid).end(); }
    std::string operator()(const Hold& hold) const {
        const Launch& launch = hold.launch;
        Out out(kHold);
        out.bytes("name", launch.name).some("mod", launch.mod).some("cwd", launch.folder);
        out.list("argv", launch.command, [&](const std::string& word) { out.put(word); });
        // Names and values go one after the other in a flat array: A=1 and B=2 become
        // ["A","1","B","2"]. As members of an object the names would have to be strings, and put()
        // could not give them its base64 form.
        std::vector<std::string> pairs;
        for (const auto& [name, value] : launch.environment) pairs.insert(pairs.end(), {name, value});
        out.list("env", pairs, [&](const std::string& text) { out.put(text); });
        // These three are always written, zeros too, since read_launch needs them.
        out.set("start_ms", launch.start_ms).set("idle_ms", launch.idle_ms).set("hard_ms", launch.hard_ms);
        return out.set("ask_form", hold.forms).set("ask_url", hold.links).end();
    }
    std::string operator()(const LetGo& let) const { return Out(kLetGo).set("key", let.server).end(); }
    std::string operator()(const WantTools& want) const {
        return Out(kWantTools).set("key", want.server).end();
    }
    std::string operator()(const StartCall& call) const {
        // The arguments travel as one text within the message, not as nested JSON, so the parser's
        // depth limit for messages doesn't count their levels.
        return Out(kStartCall)
            .set("key", call.server)
            .set("id", call.id)
            .set("tool", call.tool)
            .set("arguments", call.arguments)
            .end();
    }
    std::string operator()(const CancelCall& cancel) const {
        return Out(kCancelCall).set("id", cancel.id).end();
    }
    std::string operator()(const AnswerQuestion& answer) const {
        return Out(kAnswer)
            .set("n", answer.question)
            .set("action", answer.action)
            .set("content", answer.content)
            .end();
    }
    std::string operator()(const Peek& peek) const {
        Out out(kPeek);
        return out.list("keys", peek.servers, [&](const std::string& key) { out.put(key); }).end();
    }
};

// Undoes the writing of a Hold's launch. It gives back a Launch even when something was wrong; the
// fault stays in `in`, where read_message_with finds it.
Launch read_launch(In& in) {
    Launch launch{.name = in.text("name"),
                  .mod = in.some("mod"),
                  .command = in.texts("argv"),
                  .folder = in.some("cwd"),
                  .start_ms = in.number("start_ms"),
                  .idle_ms = in.number("idle_ms"),
                  .hard_ms = in.number("hard_ms")};
    // A launch without even a program to start is no launch.
    in.expect(!launch.command.empty());
    const std::vector<std::string> pairs = in.texts("env");
    in.expect(pairs.size() % 2 == 0);
    // With an odd count the message is spoilt already, and `i + 1` keeps the loop within the
    // vector: of three texts just the first two are taken. If a name comes twice, the later value
    // wins.
    for (size_t i = 0; i + 1 < pairs.size(); i += 2) launch.environment[pairs[i]] = pairs[i + 1];
    return launch;
}

// Nothing means an unknown kind. A known kind with bad members still gives a message, and `in` has
// the fault.
std::optional<EngineMessage> read_engine(std::string_view kind, In& in) {
    if (kind == kHello) return Hello{in.number("pid")};
    if (kind == kHold) return Hold{read_launch(in), in.flag("ask_form"), in.flag("ask_url")};
    if (kind == kLetGo) return LetGo{in.text("key")};
    if (kind == kWantTools) return WantTools{in.text("key")};
    if (kind == kStartCall)
        return StartCall{in.number("id"), in.text("key"), in.text("tool"), in.text("arguments")};
    if (kind == kCancelCall) return CancelCall{in.number("id")};
    if (kind == kAnswer)
        return AnswerQuestion{in.number<uint64_t>("n"), in.text("action"), in.text("content")};
    if (kind != kPeek) return std::nullopt;
    Peek peek{in.texts("keys")};
    // 256 keys pass, 257 spoil the message.
    in.expect(peek.servers.size() <= kMostPeeked);
    return peek;
}

// --- the owner's ---

constexpr std::string_view kWelcome = "welcome", kRefused = "refused", kPeeked = "peeked", kStatus = "status",
                           kSameTools = "same_tools", kTools = "tools", kCalled = "called",
                           kProgress = "progress", kAsks = "question", kWithdrawn = "elicit_withdrawn",
                           kLinkOver = "elicitation_complete";

// One overload for each alternative of OwnerMessage, under the same condition as WriteEngine: a
// new alternative also needs its branch in read_owner.
struct WriteOwner {
    std::string operator()(const Welcome& welcome) const {
        return Out(kWelcome).set("owner", welcome.pid).end();
    }
    std::string operator()(const Refused& refused) const {
        // Server and call are both written, whichever the refusal is about; a call of 0 stands for
        // none.
        return Out(kRefused)
            .set("reason", kRefusals[refused.why])
            .set("key", refused.server)
            .set("call", refused.call)
            .end();
    }
    std::string operator()(const Peeked& peeked) const {
        Out out(kPeeked);
        out.set("key", peeked.server).set("held", peeked.held).set("phase", kPhases[peeked.phase]);
        // Left out when not known, so that a server with 0 tools can be told from one whose tools
        // nobody has listed.
        if (peeked.tools) out.set("tools", *peeked.tools);
        return out.end();
    }
    std::string operator()(const SameTools& same) const {
        return Out(kSameTools).set("key", same.server).end();
    }
    // Without its tools, which are told when they change.
    std::string operator()(const ServerChanged& changed) const {
        const ServerStatus& status = changed.status;
        Out out(kStatus);
        out.set("key", changed.server).set("phase", kPhases[status.phase]).some("version", status.version);
        out.some("last_error", status.last_failure).some("stderr_tail", status.stderr_tail);
        // Exit code and signal are written if they are set, even when 0.
        if (status.exit_code) out.set("exit_code", *status.exit_code);
        if (status.exit_signal) out.set("exit_signal", *status.exit_signal);
        out.some("stray_line", status.stray_line).some("list_refusal", status.list_failure);
        return out.set("was_ready", status.has_been_ready).end();
    }
    std::string operator()(const ToolsKnown& known) const {
        Out out(kTools);
        out.set("key", known.server).set("ok", known.tools != nullptr);
        // Without a list the message ends after "ok": false, and read_tools stops at the same
        // place.
        if (!known.tools) return out.end();
        out.some("instructions", known.tools->instructions);
        std::vector<std::string_view> pairs;
        // Views are enough here, as known.tools keeps the strings until the message is written.
        for (const ListedTool& tool : known.tools->tools) pairs.insert(pairs.end(), {tool.name, tool.text});
        out.list("tools", pairs, [&](std::string_view text) { out.put(text); });
        // One count for each place of left_out, zeros included, because the reader insists on the
        // same number of them.
        out.list("dropped", known.tools->left_out, [&](uint32_t count) { out.writer().value(count); });
        return out.end();
    }
    std::string operator()(const CallEnded& ended) const {
        const CallOutcome& outcome = ended.outcome;
        Out out(kCalled);
        // `why` is written for a good result too, since the reader needs it for each outcome.
        out.set("id", ended.call).set("outcome", kOutcomes[outcome.kind]).set("why", kWhy[outcome.why]);
        out.some("content", outcome.content).some("structured", outcome.structured);
        out.set("is_error", outcome.is_error).set("code", outcome.code).some("message", outcome.message);
        out.some("data", outcome.data).some("detail", outcome.detail);
        out.set("maybe_ran", outcome.may_have_run).set("timed_out", outcome.timed_out);
        return out.set("oversized", outcome.too_large).set("restarted", outcome.restarted).end();
    }
    std::string operator()(const CallMoved& moved) const {
        Out out(kProgress);
        out.set("id", moved.call).set("progress", moved.progress.progress);
        // The total is left out when the server gave none, rather than written as 0.
        if (moved.progress.total) out.set("total", *moved.progress.total);
        return out.some("message", moved.progress.message).end();
    }
    std::string operator()(const ServerAsks& asks) const {
        const Question& question = asks.question;
        Out out(kAsks);
        out.set("key", asks.server).set("n", question.number).set("call", question.call);
        // The params use bytes() and not some(): they are needed by the reader even when empty.
        out.set("mode", kQuestions[question.kind]).bytes("params", question.params);
        out.some("link", question.link_id).some("version", question.version);
        out.list("calls", asks.calls, [&](uint32_t call) { out.writer().value(call); });
        return out.end();
    }
    std::string operator()(const Withdrawn& withdrawn) const {
        return Out(kWithdrawn).set("n", withdrawn.question).end();
    }
    std::string operator()(const LinkOver& over) const {
        return Out(kLinkOver).set("key", over.server).bytes("link", over.link_id).end();
    }
};

// A null list in the result is a valid message and means that there are no tools to be had.
// Otherwise the list is built here in full and then shared as const.
ToolsKnown read_tools(In& in) {
    ToolsKnown known{in.text("key"), nullptr};
    if (!in.flag("ok")) return known;
    auto list = std::make_shared<ToolList>();
    list->instructions = in.some("instructions");
    std::vector<std::string> pairs = in.texts("tools");
    // Name and text of a tool come as a pair, so an odd count spoils the message.
    in.expect(pairs.size() % 2 == 0);
    for (size_t i = 0; i + 1 < pairs.size(); i += 2)
        list->tools.push_back({std::move(pairs[i]), std::move(pairs[i + 1])});
    const std::vector<uint32_t> dropped = in.numbers("dropped");
    in.expect(dropped.size() == list->left_out.size());
    // left_out has a fixed size, and `dropped` is as long as the peer made it. Copying just when
    // the sizes agree, which good() includes, keeps the copy within the array.
    if (in.good()) std::ranges::copy(dropped, list->left_out.begin());
    known.tools = std::move(list);
    return known;
}

// Undoes WriteOwner, with nothing for an unknown kind. Optional texts are read with some(), as the
// writer leaves them out when empty.
std::optional<OwnerMessage> read_owner(std::string_view kind, In& in) {
    if (kind == kWelcome) return Welcome{in.number("owner")};
    if (kind == kRefused) return Refused{in.word("reason", kRefusals), in.some("key"), in.number("call")};
    if (kind == kPeeked)
        return Peeked{in.text("key"), in.flag("held"), in.word("phase", kPhases),
                      in.maybe<uint32_t>("tools")};
    // The status comes without its tools, so they are null here; OwnerLink::hear puts in the list
    // it knows.
    if (kind == kStatus)
        return ServerChanged{in.text("key"),
                             {.phase = in.word("phase", kPhases),
                              .version = in.some("version"),
                              .last_failure = in.some("last_error"),
                              .stray_line = in.some("stray_line"),
                              .stderr_tail = in.some("stderr_tail"),
                              .exit_code = in.maybe<int>("exit_code"),
                              .exit_signal = in.maybe<int>("exit_signal"),
                              .list_failure = in.some("list_refusal"),
                              .sign_in = {},
                              .has_been_ready = in.flag("was_ready"),
                              .tools = nullptr}};
    if (kind == kSameTools) return SameTools{in.text("key")};
    if (kind == kTools) return read_tools(in);
    if (kind == kCalled)
        return CallEnded{in.number("id"),
                         {.kind = in.word("outcome", kOutcomes),
                          .content = in.some("content"),
                          .structured = in.some("structured"),
                          .is_error = in.flag("is_error"),
                          .code = in.need(in["code"].integer()),
                          .message = in.some("message"),
                          .data = in.some("data"),
                          .why = in.word("why", kWhy),
                          .detail = in.some("detail"),
                          .may_have_run = in.flag("maybe_ran"),
                          .timed_out = in.flag("timed_out"),
                          .too_large = in.flag("oversized"),
                          .restarted = in.flag("restarted")}};
    // The progress must be a number. The total doesn't go through need(), so a missing one leaves
    // the message good.
    if (kind == kProgress)
        return CallMoved{in.number("id"),
                         {.progress = in.need(in["progress"].number()),
                          .total = in["total"].number(),
                          .message = in.some("message")}};
    if (kind == kAsks)
        return ServerAsks{.server = in.text("key"),
                          .question = {.number = in.number<uint64_t>("n"),
                                       .call = in.number("call"),
                                       .kind = in.word("mode", kQuestions),
                                       .params = in.text("params"),
                                       .link_id = in.some("link"),
                                       .version = in.some("version")},
                          .calls = in.numbers("calls")};
    if (kind == kWithdrawn) return Withdrawn{in.number<uint64_t>("n")};
    if (kind == kLinkOver) return LinkOver{in.text("key"), in.text("link")};
    return std::nullopt;
}

// Shared by both directions; `read` makes the message from kind and members. The strings in the
// message are copies made by In, so it can outlive the parsed document.
template <typename Message, typename Read>
Result<Message> read_message_with(std::string text, Read read) {
    auto document = json::Document::parse(std::move(text), {.max_depth = 64});
    if (!document) return fail("Malformed", document.error().text);
    const auto version = (*document)["v"].integer();
    // Comes before the members are looked at, so a message with version 3 is called
    // UnsupportedVersion even if its members are strange to us. One with no version at all goes on
    // and ends as Malformed below.
    if (version && *version != kVersion) return fail("UnsupportedVersion");
    In in(document->root());
    auto message = read((*document)["t"].text(), in);
    // The one place where the flag in `in` is looked at for the whole message; a reader that
    // skipped it would pass on default values as if they had been sent.
    if (!version || !message || !in.good()) return fail("Malformed");
    return *std::move(message);
}

}  // namespace

std::string write_message(const EngineMessage& message) { return std::visit(WriteEngine(), message); }
std::string write_message(const OwnerMessage& message) { return std::visit(WriteOwner(), message); }

Result<EngineMessage> read_engine_message(std::string text) {
    return read_message_with<EngineMessage>(std::move(text), read_engine);
}
Result<OwnerMessage> read_owner_message(std::string text) {
    return read_message_with<OwnerMessage>(std::move(text), read_owner);
}

}  // namespace zelk::extensions::mcp
