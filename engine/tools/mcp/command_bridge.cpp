/*
 * Lets shell commands list, search and call the session's MCP tools through a Unix socket. admit
 * starts the listener when first needed and gives a command a pass with the socket's path and a
 * token. One thread accepts connections and starts another for each; that one reads a JSON line in
 * serve, and answer checks the token before look or call does the work. A call is judged by the
 * policy first, then waits in run for room. The end of a pass or of the bridge cancels what still
 * runs under it.
 */
#include "engine/tools/mcp/command_bridge.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <list>
#include <map>
#include <mutex>

#include "base/contains.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/folder.h"
#include "base/files/path.h"
#include "base/json/writer.h"
#include "base/net/unix_socket.h"
#include "base/process/environment.h"
#include "base/sync/thread.h"
#include "base/test_switches.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/hex.h"
#include "base/text/number.h"
#include "base/text/take_start.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/calls/call_result.h"
#include "engine/extensions/mcp/catalog/tool_search.h"
#include "engine/policy/target.h"
#include "engine/tools/argument_types.h"
#include "engine/tools/mcp/schema_summary.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;

constexpr size_t kMostRequestBytes = (1 << 20) + 4096, kMostReplyBytes = 16 << 20, kMostAtOnce = 64;
constexpr size_t kNameBytes = 256, kLineBytes = 160, kHelpBytes = 2000, kArgumentBytes = 200,
                 kMostArguments = 64, kColumnBytes = 40;
constexpr std::string_view kCallPrefix = "command-";
// kRequestMs bounds the reading of a whole request, kServersMs a lookup of tools, and kRoomMs all
// the waiting of one call in run. Between tries at a full server the pause grows from
// kFirstPauseMs to kLongestPauseMs.
constexpr int64_t kPauseMs = 50, kRequestMs = 10'000, kServersMs = 60'000, kRoomMs = 120'000,
                  kFirstPauseMs = 250, kLongestPauseMs = 2000;
constexpr std::chrono::milliseconds kStall{30'000};

using ServerKeys = std::map<std::string, std::string>;  // their launches, by name
ServerKeys keys_of(Catalog& catalog) {
    ServerKeys keys;
    for (const ServerState& server : catalog.servers().states()) keys[server.entry.name] = server.key;
    return keys;
}
// Whether one that was there has gone, or is another one now. What came since doesn't matter.
bool have_changed(const ServerKeys& before, Catalog& catalog) {
    const ServerKeys now = keys_of(catalog);
    // With {a: k1} before, {a: k1, b: k2} now is no change, while {a: k3} or {b: k2} is one.
    return std::ranges::any_of(before, [&](const auto& server) {
        const auto found = now.find(server.first);
        return found == now.end() || found->second != server.second;
    });
}
// So many calls of commands run at once in this process, whichever agents' they are; the others wait in turn.
class Room {
public:
    static constexpr size_t kPlaces = 16;
    // Each caller draws a number and gets in once it stands first and fewer than kPlaces run, so a
    // later one can't overtake. Every success needs one leave, or the place is lost for the life
    // of the process.
    Result<void> enter(Deadline until, const Cancel& cancel) {
        std::unique_lock lock(mutex_);
        const uint64_t number = next_++;
        waiting_.push_back(number);
        auto entered = wait_until(lock, changed_, until, cancel,
                                  [&] { return running_ < kPlaces && waiting_.front() == number; });
        // Also after a timeout or a cancel: a number left at the front would hold up everyone
        // behind it.
        std::erase(waiting_, number);
        running_ += entered.has_value();
        // The next in line may fit as well when several places are free, and it learns only here
        // that it is first now.
        changed_.notify_all();
        return entered;
    }
    void leave() {
        std::lock_guard lock(mutex_);
        --running_;
        changed_.notify_all();
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<uint64_t> waiting_;
    uint64_t next_ = 0;
    size_t running_ = 0;
};
Room& room() {
    // Never destroyed, so a thread still running while the process exits finds a working mutex.
    static auto& room = *new Room;
    return room;
}

constexpr std::string_view kFolder = "zelk-mcp-", kSocket = "s", kLive = "live";

// The path of a socket may not be long.
std::string temporary_folder() {
    // At most 59 bytes, then "/zelk-mcp-", 16 hex digits and "/s" make 87, which fits the 108
    // bytes that Linux has for a socket's path.
    constexpr size_t kLongest = 60;
    const std::string_view wished = environment_variable("TMPDIR");
    // "/var/tmp//" becomes "/var/tmp". An unset variable, or one of slashes alone, gives an empty
    // path here, since npos + 1 is 0, and so ends at /tmp.
    const std::string_view path = wished.substr(0, wished.find_last_not_of('/') + 1);
    return path.starts_with('/') && path.size() < kLongest ? std::string(path) : "/tmp";
}

bool is_left_folder(const Folder& temporary, const std::string& name) {
    std::string_view digits = name;
    if (!take_start(digits, kFolder) || !is_hex(digits, 16)) return false;
    const auto status = temporary.status(name);
    if (!status || status->st_uid != ::geteuid() || (status->st_mode & 077)) return false;
    const auto folder = temporary.folder(name);
    const auto socket = folder ? folder->status(kSocket) : std::unexpected(folder.error());
    // A living process holds the lock, so taking it without waiting succeeds only when its owner
    // has ended. A folder without a socket is passed over: its owner may be just setting it up.
    return socket && S_ISSOCK(socket->st_mode) && FileLock::take(*folder, kLive, Deadline::in_ms(0));
}

// Of processes that ended without a chance to remove them.
void remove_left_folders(const std::string& path) {
    const auto temporary = Folder::open(path);
    const auto names = temporary ? temporary->names() : std::unexpected(temporary.error());
    if (!names) return;
    for (const std::string& name : *names)
        if (is_left_folder(*temporary, name))
            if (auto removed = temporary->remove_tree(name); !removed)
                trace("mcp", "{} stays: {}", name, removed.error().name);
}

int64_t room_wait_ms() {
    // The switch counts only when it holds a number above zero; otherwise the wait is kRoomMs.
    const auto wish = read_number<uint32_t>(test_switch(TestSwitch::mcp_room_wait_ms));
    return wish.value_or(0) ? *wish : kRoomMs;
}

std::string time_words(int64_t ms) {
    // 120'000 is told in minutes, 90'000 as "90 s" and 1500 as "1500 ms".
    if (ms % 60'000 == 0) return counted(static_cast<uint64_t>(ms / 60'000), "minute");
    return ms % 1000 ? fmt::format("{} ms", ms) : fmt::format("{} s", ms / 1000);
}

std::string not_available(std::string_view what) {
    return printable(what) +
           " is not available to this work: the session's MCP servers changed after it began. Work that "
           "starts later sees the current servers.";
}

// What serve writes back. status and reason are views that are read after the method that made the
// reply has returned, so they must point to text that lives on, such as literals.
struct Reply {
    std::string_view status = "ok";
    std::string body;
    std::string_view reason = {};
    bool too_large = false;
};
Reply refused(std::string_view reason, std::string body) { return {"refused", std::move(body), reason}; }
Reply failed(std::string body) { return {"failed", std::move(body)}; }

// Line by line, as far as there is room.
std::string description_lines(std::string_view description) {
    std::string text;
    size_t left = kHelpBytes;
    for (const std::string_view line : split(trim(description), '\n')) {
        if (!left) return text + "...\n";
        const std::string some = short_line(line, left);
        text += some + "\n";
        // Measured against the line with its white space collapsed, so that dropped spaces alone
        // don't pass for a cut.
        if (some.size() < collapse_white_space(line).size()) return text;  // it was cut
        // The one is for the line break. A line that fills the room exactly would take one byte
        // more than is left and wrap the unsigned number around, hence the min; the next line then
        // ends the text with dots.
        left -= std::min(left, some.size() + 1);
    }
    return text;
}

std::string help_text(const CatalogTool& tool, std::string_view instructions) {
    std::string description = tool.entry.description;
    if (!instructions.empty()) description.append("\n\nServer instructions: ").append(instructions);
    std::string text = short_line(tool.name, kNameBytes) + "\n" + description_lines(description);
    auto schema = json::Document::parse(tool.entry.input_schema);
    const json::Value properties = schema ? (*schema)["properties"] : json::Value();
    if (properties.size() == 0) return text + "\nArguments: none; pass {} or nothing.\n";
    text += "\nArguments, as one JSON object:\n";
    std::vector<std::pair<std::string, std::string>> arguments;
    size_t width = 0;
    for (const json::Member& member : properties.members()) {
        if (arguments.size() == kMostArguments) break;
        arguments.emplace_back(property_name(member.key) +
                                   (is_required(schema->root(), member.key) ? ": " : "?: ") +
                                   schema_summary(member.value),
                               short_line(member.value["description"].text(), kArgumentBytes));
        // The column is as wide as the longest argument, but at most kColumnBytes: with 12, 20 and
        // 90 bytes it is 40. The long one runs over without pushing the other descriptions to the
        // right.
        width = std::max(width, std::min(arguments.back().first.size(), kColumnBytes));
    }
    for (const auto& [argument, about] : arguments)
        text += about.empty() ? fmt::format("  {}\n", argument)
                              : fmt::format("  {:<{}}  {}\n", argument, width, about);
    // Of 70 properties 64 are shown, and this line tells of 6 more.
    if (properties.size() > kMostArguments)
        text += fmt::format("  … and {} more\n", properties.size() - kMostArguments);
    return text;
}

bool is_well_formed(json::Value request) {
    // Any integer passes as version here, since serve compares it afterwards and has an answer of
    // its own for a wrong one. The token need only be a string; whether it is valid is for answer
    // to find out.
    if (!request["v"].integer() || !request["token"].string()) return false;
    const std::string_view op = request["op"].text();
    auto has = [&](std::string_view member) { return !request[member].text().empty(); };
    if (op == "call") return has("tool") && request["arguments"].is(json::Kind::object);
    return op == "help" ? has("tool") : op == "list" ? has("server") : op == "search" && has("query");
}

}  // namespace

// Weak, so that a pass may outlive its bridge: its destructor then finds no state and has nothing
// to withdraw.
struct CommandBridge::Pass::Held {
    std::weak_ptr<State> state;
    std::string token;
};

struct CommandBridge::State {
    // The constructor sets these three before any thread starts, and they are only read
    // afterwards, so they need no lock.
    std::shared_ptr<CommandCalls> leave;
    std::shared_ptr<FolderServers> servers;
    bool slash_commands;

    std::mutex mutex;  // for all below
    struct Granted {
        Cancel over;         // requested once the command has ended
        ServerKeys servers;  // as they were when it began
        std::string call;    // the agent's that runs it
    };
    std::map<std::string, Granted> passes;  // by token
    std::vector<std::string> own_tools;
    struct Serving {
        Thread thread;
        bool done = false;
    };
    // A list, because each thread keeps a reference to its own slot while others are added and
    // erased around it.
    std::list<Serving> serving;
    std::string folder, path;
    std::optional<FileLock> live;
    Fd listener;
    Cancel stop;
    Thread thread;

    Result<void> listen();
    void accept();
    void serve(Connection& connection);
    Reply answer(json::Value request);
    std::string refuse_name(Catalog& catalog, std::string_view name);
    Reply call(Catalog& catalog, json::Value request, const Granted& granted);
    Reply run(Catalog& catalog, const CatalogTool& tool, const std::string& arguments, const Cancel& cancel);
    Reply look(Catalog& catalog, json::Value request, const Granted& granted);
    // The rules hide some from the agent altogether.
    bool sees(const CatalogTool& tool) const {
        return !leave->is_denied(
            policy::describe_mcp({.id = {}, .name = tool.name}, {tool.server, tool.entry.name, {}}));
    }
};

Result<void> CommandBridge::State::listen() {
    const std::string temporary = temporary_folder();
    remove_left_folders(temporary);
    const std::string made = join_path(temporary, std::string(kFolder) + random_hex(8));
    if (::mkdir(made.c_str(), 0700) != 0) return fail_errno(errno);  // for this user alone
    // Set as soon as the folder exists, so the destructor removes it even if a later step fails.
    // admit starts listening only while this is empty: after a failed mkdir it tries again, after
    // a later failure it doesn't.
    folder = made;
    path = join_path(folder, kSocket);
    const Folder opened = TRY(Folder::open(folder));
    // The lock comes before the socket. The other way round, another process starting now could
    // see a socket without a holder of the lock and remove the folder as a leftover.
    live = TRY(FileLock::take(opened, kLive, Deadline::in_ms(0), stop));
    listener = TRY(listen_unix(path));
    // Last, since the thread uses the listener at once.
    thread = TRY(Thread::start("mcp-calls", [this] { accept(); }));
    return {};
}

void CommandBridge::State::accept() {
    for (;;) {
        auto connection = accept_unix(listener, {}, stop);
        if (stop.requested()) return;
        if (!connection) {  // without a free descriptor, mostly
            // A lack of descriptors can last, and without the pause the loop would spin until one
            // is free.
            stop.wait(Deadline::in_ms(kPauseMs));
            continue;
        }
        auto uid = peer_uid(*connection);
        if (!uid || *uid != ::getuid()) continue;
        // Held until the slot has its thread. The new thread needs the same lock to set done, so a
        // slot can't be marked finished, and then erased, before it is complete.
        std::lock_guard lock(mutex);
        std::erase_if(serving, [](const Serving& each) { return each.done; });
        Serving& slot = serving.emplace_back();
        auto started = Thread::start(
            "mcp-call", [this, &slot, peer = std::make_shared<Connection>(*std::move(connection))] {
                serve(*peer);
                std::lock_guard end(mutex);
                slot.done = true;
            });
        if (started)
            slot.thread = *std::move(started);
        else
            serving.pop_back();
    }
}

void CommandBridge::State::serve(Connection& connection) {
    // One deadline for the whole request, so a peer that sends a byte now and then can't stretch
    // it.
    const Deadline end = Deadline::in_ms(kRequestMs);
    std::string text;
    while (!text.ends_with('\n') && text.size() <= kMostRequestBytes) {
        char buffer[4096];
        auto got = connection.read(buffer, sizeof buffer, end, stop);
        // A timeout leaves the loop with what has come, and the peer still gets a reply. One that
        // closed the connection or broke it gets none.
        if (!got && got.error() == "Timeout") break;  // it never said what it wants
        if (!got || *got == 0) return;
        text.append(buffer, *got);
    }
    Reply reply;
    // Asked before the text is moved into the parser. The loop stops after the first piece beyond
    // the limit, so the text is never more than 4096 bytes over it.
    const bool too_large = text.size() > kMostRequestBytes;
    auto request = json::Document::parse(std::move(text), {.max_depth = 160, .secret = true});
    if (too_large)
        reply = refused("too_large", "The request is over 1 MiB. Pass smaller arguments.");
    else if (!request || !is_well_formed(request->root()))
        reply =
            refused("malformed",
                    "The request was not a zelk mcp call request. Send requests with the zelk that started "
                    "the session.");
    else if ((*request)["v"].integer() != 1)
        reply =
            refused("unsupported_version",
                    "This zelk mcp call is from another zelk version than the running session. Run the zelk "
                    "that started the session, or restart the session with this one.");
    else
        reply = answer(request->root());
    // The reply is one line of JSON followed by the body as it is. The line gives the body's
    // length in bytes, so the body needs no escaping and may hold line breaks.
    std::string head;
    json::Writer out(head);
    out.begin_object().member("v", 1).member("status", reply.status);
    if (!reply.reason.empty()) out.member("reason", reply.reason);
    if (reply.too_large) out.member("too_large", true);
    out.member("bytes", reply.body.size()).end_object();
    (void)connection.write(head + "\n", reply.body, kStall, {}, stop);
}

Reply CommandBridge::State::answer(json::Value request) {
    Granted granted;
    {
        // Only for the lookup: a call can wait for minutes, and until the lock is free no
        // connection is accepted and no pass given or withdrawn.
        std::lock_guard lock(mutex);
        auto pass = passes.find(std::string(request["token"].text()));
        if (pass == passes.end())
            return refused("unauthorized",
                           "This command was not started by zelk's shell tool, or it has ended.");
        // This request has its own slot in the list already, so 64 pass and the 65th is turned
        // away.
        if (serving.size() > kMostAtOnce)
            return refused(
                "busy",
                "zelk already has 64 zelk mcp call requests open in this process, the most it takes at "
                "once. Nothing ran; run it again when one finishes.");
        // A copy, as the pass may be erased while the request is still being answered.
        granted = pass->second;
    }
    const auto catalog = servers->catalog();
    if (!catalog) return failed("MCP is not available in this session.");
    return request["op"].text() == "call" ? call(*catalog, request, granted)
                                          : look(*catalog, request, granted);
}

// Why no command can call a tool by that name.
std::string CommandBridge::State::refuse_name(Catalog& catalog, std::string_view name) {
    {
        // Built-in tools are named first, because the catalog knows only those of MCP servers, and
        // set_own_tools may replace the list at any time.
        std::lock_guard lock(mutex);
        if (contains(own_tools, name))
            return printable(name) + " is a built-in tool; zelk mcp call runs MCP tools only.";
    }
    const std::string why = catalog.why_unavailable(name, slash_commands);
    return why.empty() ? fmt::format(
                             "No MCP tool named {} is available to this agent. Find tool names with "
                             "zelk mcp call search.",
                             printable(name))
                       : why;
}

Reply CommandBridge::State::look(Catalog& catalog, json::Value request, const Granted& granted) {
    const Cancel& cancel = granted.over;
    const bool changed = have_changed(granted.servers, catalog);
    if (request["op"].text() == "help") {
        const std::string_view name = request["tool"].text();
        auto tool = catalog.look_up(name, Deadline::in_ms(kServersMs), cancel);
        // Two levels: an error means that the lookup was cancelled, an empty pointer that there is
        // no such tool.
        if (!tool) return failed("The lookup was cancelled.");
        if (changed && name.starts_with("mcp_")) return failed(not_available(name));
        // A tool that the rules hide goes on to refuse_name, just like one that isn't there.
        if (*tool && sees(**tool)) {
            const auto known = catalog.servers().known_tools((*tool)->server);
            return {.body = help_text(**tool, known ? std::string_view(known->instructions) : "")};
        }
        return failed(refuse_name(catalog, name));
    }
    if (changed) return failed(not_available("MCP search"));
    const bool list = request["op"].text() == "list";
    // Serves both remaining requests: list must name a server and gets all its tools, search must
    // have words and gets at most 20.
    auto found = search_tools(catalog,
                              {.words = {.text = request["query"].text(),
                                         .server = request["server"].text(),
                                         .limit = list ? SIZE_MAX : 20},
                               .interactive = slash_commands,
                               .visible = [this](const CatalogTool& tool) { return sees(tool); },
                               .until = Deadline::in_ms(kServersMs)},
                              cancel);
    if (!found) return failed(fmt::format("zelk can't search for that: {}.", found.error().name));
    if (found->trouble == ToolsFound::Trouble::no_such_server)
        return failed("No MCP server by that name is available to this agent.");
    if (found->trouble == ToolsFound::Trouble::needs_variable)
        return failed(
            fmt::format("MCP server '{}' needs {} set before zelk starts.", found->server, found->why));
    if (found->trouble != ToolsFound::Trouble::none) return failed(found->why);
    // Nothing found while some servers couldn't be asked is a failure. An empty success would read
    // as if no such tool existed.
    if (found->tools.empty() && !found->unavailable.empty()) return failed(join(found->unavailable, " "));
    Reply reply;
    for (const CatalogToolRef& tool : found->tools)
        reply.body += short_line(tool->name, kNameBytes) + "\t" +
                      short_line(tool->entry.description, kLineBytes) + "\n";
    return reply;
}

Reply CommandBridge::State::call(Catalog& catalog, json::Value request, const Granted& granted) {
    const Cancel& cancel = granted.over;
    const std::string_view name = request["tool"].text();
    auto tool = catalog.look_up(name, Deadline::in_ms(kServersMs), cancel);
    if (!tool) return failed("The call was cancelled before it was sent. Nothing ran.");
    // Asked after the lookup, which may take up to a minute, so that servers replaced during it
    // are noticed too.
    if (have_changed(granted.servers, catalog)) return failed(not_available(name));
    if (!*tool) return failed(refuse_name(catalog, name));
    const CatalogTool& found = **tool;
    // The prefix in the id is what is_commands_call later knows these calls by. The arguments are
    // fitted to the tool's schema before the policy sees them, so what is judged is also what is
    // sent.
    const ToolCall call = with_typed_arguments({.id = std::string(kCallPrefix) + random_hex(8),
                                                .name = found.name,
                                                .arguments_json = std::string(request["arguments"].raw())},
                                               found.entry.input_schema);
    using Decision = policy::Verdict::Decision;
    const policy::Action action =
        policy::describe_mcp(call, {found.server, found.entry.name, "zelk mcp call"});
    // This can wait for a turn of the agent, so a timeout and the end of the command get answers
    // of their own. Whatever else goes wrong falls through to "denied": without a clear decision
    // to run, nothing is sent.
    auto verdict = leave->judge(action, cancel);
    if (!verdict && verdict.error() == "Timeout")
        return refused(
            "unauthorized",
            "This call needs a person's approval, and the agent that ran this command had no turn in 2 "
            "minutes to ask. Nothing ran; run it again while the agent works on a prompt.");
    if (!verdict && cancel.requested())
        return refused("closed",
                       "The command that ran this call ended while the call waited for a turn of its agent. "
                       "Nothing ran.");
    if (!verdict || verdict->decision != Decision::run)
        return {"denied", verdict && !verdict->message.empty()
                              ? verdict->message
                              : "Neither the permission rules nor the user allowed it."};
    const CommandCalls::Called called{action, granted.call};
    // Told only once the call is allowed, and always followed by one closing step below. A
    // requested cancel counts as cancelled there, even if the reply arrived in time.
    leave->tell(called, CommandCalls::Step::begins);
    Reply reply = run(catalog, found, call.arguments_json, cancel);
    leave->tell(called, cancel.requested()     ? CommandCalls::Step::cancelled
                        : reply.status == "ok" ? CommandCalls::Step::done
                                               : CommandCalls::Step::failed);
    return reply;
}

// Once there is room for it, here and at its server.
Reply CommandBridge::State::run(Catalog& catalog, const CatalogTool& tool, const std::string& arguments,
                                const Cancel& cancel) {
    const int64_t patience = room_wait_ms();
    // Set once for all tries, so waiting here and waiting for the server share it: after 100 s in
    // the queue, 20 of the 120 remain for a full server.
    const Deadline until = Deadline::in_ms(patience);
    CallOutcome outcome;
    // The pauses are 250, 500, 1000 and then 2000 ms each time.
    for (int64_t pause = kFirstPauseMs;; pause = std::min(2 * pause, kLongestPauseMs)) {
        if (auto entered = room().enter(until, cancel); !entered) {
            if (entered.error() == "Timeout")
                return refused("busy",
                               fmt::format("zelk already runs {} zelk mcp call requests at once in this "
                                           "process, and this one waited {} for one to finish. Nothing ran; "
                                           "run it again when they finish.",
                                           Room::kPlaces, time_words(patience)));
            return refused(
                "closed",
                "The command that ran this call ended while the call waited for room. Nothing ran.");
        }
        trace("mcp", "a command calls {}", tool.name);
        outcome = catalog.servers().call(tool.server, tool.entry.name, arguments, {.agent = this}, cancel);
        // Given back before the pause, so that calls waiting for one full server don't keep places
        // from calls to others. The next try queues again at the end.
        room().leave();
        // Only a full server is tried again, since there the call hasn't run. Repeating after
        // another failure could run it twice.
        if (outcome.kind != CallOutcome::Kind::failure || outcome.why != CallOutcome::Why::server_full) break;
        if (until.passed())
            return {"denied",
                    fmt::format("The MCP server of {} already runs as many calls as it takes at once, "
                                "and this call waited {} for room. Nothing ran; run it again when its "
                                "other calls finish.",
                                printable(tool.name), time_words(patience))};
        // Others' calls fill it too, in other processes: no event tells when one ends.
        if (cancel.wait(until.or_earlier(Deadline::in_ms(pause))))
            return failed("The call was cancelled while it waited for room on its MCP server. Nothing ran.");
    }
    auto text =
        render_call(outcome, {.server = tool.server,
                              .tool = tool.entry.name,
                              .most_bytes = kMostReplyBytes,
                              .as_record = false,
                              .sign_in = slash_commands ? SignInHint::slash_command : SignInHint::command,
                              .sign_in_reason = {}});
    // By now the call was sent, so unlike the earlier refusals this one can't promise that nothing
    // ran.
    if (!text) return failed("The call was cancelled. It may have run.");
    // An error that the tool itself reports keeps a status of its own, apart from calls that
    // failed as such. A result over kMostReplyBytes is failed too, with the flag that serve adds
    // to the first line.
    switch (text->kind) {
        case CallText::Kind::ok: return {.body = std::move(text->text)};
        case CallText::Kind::tool_error: return {"tool_error", std::move(text->text)};
        case CallText::Kind::failed: return failed(std::move(text->text));
        case CallText::Kind::too_large: return {"failed", std::move(text->text), {}, true};
    }
    return failed({});
}

bool is_commands_call(std::string_view call_id) { return call_id.starts_with(kCallPrefix); }

CommandBridge::CommandBridge(std::shared_ptr<CommandCalls> leave, std::shared_ptr<FolderServers> servers,
                             bool slash_commands)
    : state_(std::make_shared<State>()) {
    state_->slash_commands = slash_commands;
    state_->leave = std::move(leave);
    state_->servers = std::move(servers);
}

CommandBridge::~CommandBridge() {
    {
        // First every running call is told to end, then the threads are awaited without the lock,
        // because each needs it to mark its slot as done.
        std::lock_guard lock(state_->mutex);
        for (auto& [token, granted] : state_->passes) granted.over.request();
    }
    state_->stop.request();
    // Before the others, as it alone adds to serving; afterwards the list stands still and can be
    // walked without the lock.
    state_->thread.join();
    for (State::Serving& each : state_->serving) each.thread.join();
    if (!state_->folder.empty()) remove_path_tree(state_->folder);
}

void CommandBridge::set_own_tools(const ToolSet& tools) {
    std::lock_guard lock(state_->mutex);
    state_->own_tools.clear();
    for (const Tool& tool : *tools) state_->own_tools.push_back(tool.definition.name);
}

std::shared_ptr<const CommandBridge::Pass> CommandBridge::admit(std::string call) {
    // No pass means that the command runs without a way to call tools.
    if (!state_->servers || !state_->servers->catalog()) return nullptr;
    std::lock_guard lock(state_->mutex);
    if (state_->folder.empty())
        if (auto listens = state_->listen(); !listens)
            trace("mcp", "commands can't call: {}", listens.error().name);
    if (!state_->thread.running()) return nullptr;
    auto pass = std::make_shared<Pass>();
    pass->socket = state_->path;
    pass->token = random_hex(32);
    pass->held_ = std::make_shared<Pass::Held>(Pass::Held{state_, pass->token});
    // The servers are recorded now, as the command begins, and each later request compares the
    // catalog with them.
    state_->passes[pass->token] = {
        .over = {}, .servers = keys_of(*state_->servers->catalog()), .call = std::move(call)};
    return pass;
}

CommandBridge::Pass::~Pass() {
    // The pass has to live as long as its command: from here on its token is unknown to answer.
    const auto state = held_ ? held_->state.lock() : nullptr;
    if (!state) return;
    std::lock_guard lock(state->mutex);
    auto pass = state->passes.find(token);
    if (pass == state->passes.end()) return;
    // Before the erase, since requests under way hold only their copies and must learn that the
    // command has ended.
    pass->second.over.request();
    state->passes.erase(pass);
}

}  // namespace zelk::tools
