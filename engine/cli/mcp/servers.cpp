/*
 * Runs the commands that list, show, approve, reject, add and remove MCP servers. Listing starts
 * no server: look_at puts the states together from saved logins and from what a running owner
 * tells. Showing starts the one server and waits for its tools. Both hand a ServerState to writers
 * for JSON or for people. Approving, adding and removing change files first and report success
 * afterwards; adding may go on to a login, for which it loads the config anew.
 */
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/mcp/command.h"
#include "engine/cli/mcp/context.h"
#include "engine/config/write_settings.h"
#include "engine/extensions/mcp/auth/credentials.h"
#include "engine/extensions/mcp/catalog/tool_entry.h"
#include "engine/extensions/mcp/config/approvals.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/extensions/mcp/owner/find_owner.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "engine/extensions/mcp/runtime/registry.h"
#include "engine/extensions/mcp/runtime/status_words.h"

namespace zelk::cli::mcp {
namespace {

using namespace extensions::mcp;

constexpr size_t kShownBytes = 240;
// Comes on top of the server's own start time: with a start_ms of 30000 the deadline is 90 seconds
// away.
constexpr int64_t kListMs = 60'000;

Deadline listing_deadline(const ServerEntry& entry) {  // some take minutes to start, as configured
    return Deadline::in_ms(entry.launch.start_ms + kListMs);
}

std::string shown(std::string_view text) { return short_line(text, kShownBytes); }

std::string source_text(const ServerEntry& entry) {
    if (entry.source == Source::mod) return "mod " + (entry.mod.empty() ? "unknown" : shown(entry.mod));
    return config_file_label(entry.source);
}
std::string_view transport_text(Transport transport) {
    return transport == Transport::stdio ? "stdio" : transport == Transport::http ? "http" : "sse";
}

// Adds members to an object that the caller has opened and leaves it open, since run_list and
// described_json each put their own members after these.
void write_server(json::Writer& out, const ServerState& server, const Context& context) {
    const ServerEntry& entry = server.entry;
    const ServerStatus& status = server.status;
    const bool mod = entry.source == Source::mod;
    out.member("name", entry.name);
    out.member("source", mod ? "mod" : entry.source == Source::project ? "project" : "profile");
    if (mod) write_or_null(out, "mod", entry.mod);
    out.member("file", mod ? state_path("mods/" + (entry.mod.empty() ? "unknown" : entry.mod) + "/mod.json")
                       : entry.source == Source::project ? join_path(context.workspace, ".mcp.json")
                                                         : state_path("mcp.json"));
    out.member("transport", transport_text(entry.transport)).member("status", status_word(server));
    const bool saved = status.signed_in && !status.needs_sign_in && status.phase == ServerPhase::idle;
    write_or_null(out, "login", saved ? "saved" : "");
    write_or_null(out, "error", describe_error(status));
    write_or_null(out, "tools_error", status.list_failure);
    const LeftOut left = status.tools ? left_out(*status.tools) : LeftOut{};
    out.key("tools_left_out");
    if (!left.count)
        out.null();
    else
        out.begin_object().member("count", left.count).member("reason", left.reason).end_object();
}

// Pads by screen columns, not bytes, and adds two spaces as a gap: a text of 3 columns at width 8
// gets 7 spaces. The min keeps the subtraction from wrapping around where a text is wider than the
// width.
std::string padded(std::string_view text, size_t width) {
    const auto columns = static_cast<size_t>(display_width(text));
    return std::string(text) + std::string(width + 2 - std::min(columns, width), ' ');
}

// Goes to stderr, so that the JSON on stdout can still be read by a program.
Result<void> write_notes(const Context& context) {
    for (const ConfigProblem& problem : context.problems) TRY(write_err("note: " + describe(problem) + "\n"));
    return {};
}

// Nothing is started for it: a running session may have some of them.
std::vector<ServerState> look_at(const std::vector<ServerEntry>& entries) {
    std::vector<ServerState> servers;
    std::vector<std::string> shared;
    for (const ServerEntry& entry : entries) {
        ServerState& server = servers.emplace_back(ServerState{.entry = entry, .status = {}, .key = {}});
        if (entry.held != Held::no) continue;
        // The key is noted in two places: the list goes to the owner, and server.key later matches
        // the answer to its server.
        if (entry.shared) shared.push_back(server.key = key_text(entry.launch));
        if (!entry.launch.remote()) continue;
        const auto login = load_sign_in(sign_in_key(entry.launch));
        // A store that can't be read counts as no login, and the listing goes on. A lost sign-in
        // is looked up only where there is no login now.
        server.status.signed_in = login && *login;
        const auto lost = server.status.signed_in ? std::nullopt : lost_sign_in(sign_in_key(entry.launch));
        server.status.needs_sign_in = lost.has_value();
        if (lost) server.status.login_problem = lost->problem;
    }
    if (shared.empty()) return servers;
    // Two entries with the same key both get the answer, so the inner loop goes on after a match.
    // An answer that isn't held is passed over, and the server keeps the state it has from above.
    for (const Peeked& seen : peek_at_owner(state_folder(), std::move(shared)))
        for (ServerState& server : servers) {
            if (server.key != seen.server || !seen.held) continue;
            server.status.phase = seen.phase;
            if (!seen.tools) continue;
            auto tools = std::make_shared<ToolList>();  // only their number is told
            tools->tools.resize(*seen.tools);
            server.status.tools = std::move(tools);
        }
    return servers;
}

// The first line of what a server says of its tool.
std::string_view summary_line(std::string_view description) {
    // Trimmed before the search, as a text that begins with a newline would have an empty first
    // line: "\nFinds pages.\nMore" gives "Finds pages.". Without a newline, find gives npos and
    // the whole text is taken.
    return trim(trim(description).substr(0, trim(description).find('\n')));
}

using ToolSummaries = std::vector<std::pair<std::string, std::string>>;  // names and first words

std::string described_json(const Context& context, const ServerState& server, const ToolSummaries& tools) {
    // The target is a url or a command, depending on the transport. Both members are handed over
    // either way, one of them with an empty text.
    const bool remote = server.entry.transport != Transport::stdio;
    std::string text;
    json::Writer out(text);
    out.begin_object();
    write_server(out, server, context);
    write_or_null(out, "version", server.status.version);
    write_or_null(out, "url", remote ? server.entry.target : "");
    write_or_null(out, "command", remote ? "" : server.entry.target);
    out.key("tools").begin_array();
    for (const auto& [tool, summary] : tools) {
        out.begin_object().member("name", tool);
        write_or_null(out, "description", summary);
        out.end_object();
    }
    out.end_array().end_object();
    return text + "\n";
}

std::string tool_list_text(const ServerStatus& status) {
    // Expects a list_failure that isn't empty. "HTTP 503" without an older list gives
    // "unavailable: HTTP 503"; a text without HTTP in it is put down as refused.
    const std::string_view kind = status.list_failure.contains("HTTP") ? "unavailable" : "refused";
    const size_t older = status.tools ? status.tools->tools.size() : 0;
    if (older == 0) return fmt::format("{}: {}", kind, status.list_failure);
    return fmt::format("newer list {}: {}. zelk still uses the older list of {}.", kind, status.list_failure,
                       counted(older, "tool"));
}

std::string described(const Context& context, const ServerState& server, const ToolSummaries& tools) {
    const ServerEntry& entry = server.entry;
    const ServerStatus& status = server.status;
    std::string text = shown(entry.name) + "\n";
    // Leaves out a line whose value is empty, so most calls below needn't check. Labels are padded
    // to 9, the length of the longest, "tool list" and "transport".
    auto line = [&](std::string_view label, std::string_view value) {
        if (!value.empty()) text += fmt::format("  {:<9}  {}\n", label, value);
    };
    line("status", status_phrase(server));
    if (!status.list_failure.empty()) line("tool list", tool_list_text(status));
    if (status.tools) line("left out", left_out_phrase(*status.tools));
    line("version", shown(status.version));
    line("transport", transport_text(entry.transport));
    // Whole where somebody may say yes to it next.
    const bool waits = entry.held == Held::waiting_for_approval;
    line(entry.transport == Transport::stdio ? "command" : "url",
         waits ? whole_line(entry.target) : shown(entry.target));
    for (const std::string& header : entry.sends) line("sends", whole_line(header));
    line("source", source_text(entry));
    line("error", shown(describe_error(status)));
    if (status.needs_sign_in) line("next", fmt::format("{} login {}", context.prefix(), entry.name));
    if (waits) line("next", fmt::format("{} approve {}", context.prefix(), entry.name));
    if (!tools.empty()) line("tools", std::to_string(tools.size()));
    // Measured on the printable form, as that's what is written; the raw name could have another
    // width and put the summaries out of line.
    size_t width = 0;
    for (const auto& [tool, summary] : tools)
        width = std::max(width, static_cast<size_t>(display_width(printable(tool))));
    for (const auto& [tool, summary] : tools)
        text += "    " +
                (summary.empty() ? printable(tool) : padded(printable(tool), width) + shown(summary)) + "\n";
    return text;
}

}  // namespace

Result<int> run_list(const Context& context, bool json) {
    TRY(write_notes(context));
    const std::vector<ServerState> servers = look_at(context.entries);
    if (json) {
        std::string text;
        json::Writer out(text);
        out.begin_object().key("servers").begin_array();
        for (const ServerState& server : servers) {
            out.begin_object();
            write_server(out, server, context);
            out.key("tools");
            const ServerStatus& status = server.status;
            // The number is given only for a ready or idle server that doesn't want a login. So
            // null means that it isn't known, and 0 that the list is empty.
            const bool known = status.tools && !status.needs_sign_in &&
                               (status.phase == ServerPhase::ready || status.phase == ServerPhase::idle);
            known ? out.value(status.tools->tools.size()) : out.null();
            out.end_object();
        }
        out.end_array().end_object();
        TRY(write_out(text + "\n"));
        return 0;
    }
    if (servers.empty()) {
        TRY(write_out(
            fmt::format("No MCP servers configured. Add one with: {} add NAME URL\n", context.prefix())));
        return 0;
    }
    std::vector<std::array<std::string, 4>> rows{{"NAME", "SOURCE", "TRANSPORT", "STATUS"}};
    for (const ServerState& server : servers)
        rows.push_back({shown(server.entry.name), source_text(server.entry),
                        std::string(transport_text(server.entry.transport)), status_phrase(server)});
    std::array<size_t, 3> widths{};
    for (const auto& row : rows)
        for (size_t i = 0; i < widths.size(); ++i)
            widths[i] = std::max(widths[i], static_cast<size_t>(display_width(row[i])));
    std::string text;
    for (const auto& row : rows)
        text +=
            padded(row[0], widths[0]) + padded(row[1], widths[1]) + padded(row[2], widths[2]) + row[3] + "\n";
    TRY(write_out(text));
    return 0;
}

// Unlike run_list it starts the server, and its exit code tells how that went: 0 only if the
// server is ready and needs no login. A held server isn't asked for its tools, just described.
Result<int> run_show(const Context& context, const std::string& name, bool json) {
    TRY(write_notes(context));
    const ServerEntry* entry = context.find(name);
    if (!entry) {
        TRY(write_err(
            fmt::format("No MCP server named {}. {} list shows them.\n", shown(name), context.prefix())));
        return 1;
    }
    auto servers = TRY(Servers::start({*entry}, context.options()));
    if (entry->held == Held::no) {
        // The answer itself isn't used: the tools are read from the server's state afterwards.
        // After a timeout that state is shown as far as it got, while other errors end the
        // command.
        const auto asked = servers->tools(name, listing_deadline(*entry), Cancel::never());
        if (!asked && asked.error() != "Timeout") return std::unexpected(asked.error());
    }
    const ServerState server = servers->states()->front();
    const ServerStatus& status = server.status;
    ToolSummaries tools;
    if (status.tools)
        for (const ListedTool& tool : status.tools->tools) {
            // A tool whose text doesn't parse is still listed, without a summary. The pair holds
            // strings of its own, as summary_line points into the document, which ends with this
            // round.
            auto document = json::Document::parse(tool.text);
            tools.emplace_back(tool.name, document ? summary_line((*document)["description"].text()) : "");
        }
    TRY(write_out(json ? described_json(context, server, tools) : described(context, server, tools)));
    return status.phase == ServerPhase::ready && !status.needs_sign_in ? 0 : 1;
}

Result<int> run_approval(const Context& context, const Words& words) {
    const bool approve = words.verb == Words::Verb::approve;
    std::vector<const ServerEntry*> chosen;
    // With all, servers that were rejected stay so, and those approved already are chosen again. A
    // name picks its project server whatever its state, so a rejection can be taken back.
    for (const ServerEntry& entry : context.entries)
        if (entry.source == Source::project &&
            (words.all ? entry.held != Held::rejected : entry.name == words.name))
            chosen.push_back(&entry);
    if (chosen.empty()) {
        const auto used = std::ranges::find(context.entries, words.name, &ServerEntry::name);
        if (approve && used != context.entries.end() && used->source == Source::user) {
            TRY(write_err(fmt::format("{} is the server in {}, which needs no approval.\n", shown(words.name),
                                      config_file_label(Source::user))));
            return 1;
        }
        TRY(write_err(words.all
                          ? "No project servers are waiting for approval.\n"
                          : fmt::format("No project server named {} in .mcp.json.\n", shown(words.name))));
        return 1;
    }
    // Those that are approved already have their variables' values.
    const std::vector<ServerEntry> written = servers_as_written(context.project, context.workspace);
    // Describes the server as written, before variables get their values, so the text is the same
    // before and after an approval. An entry that isn't found there is described as loaded.
    auto deed = [&](const ServerEntry& entry) {
        const auto found = std::ranges::find(written, entry.name, &ServerEntry::name);
        return what_it_does(found == written.end() ? entry : *found);
    };
    const std::string_view seen = environment_variable(kSeen);
    // kSeen holds the hash of a description shown before. If the server does something else by
    // now, the hashes differ and nothing is saved. Whoever sets it must hash the very text that
    // deed gives. Without it the check is left out.
    if (approve && !seen.empty() && seen != sha256_hex(deed(*chosen[0]))) {
        TRY(write_err(fmt::format("{} has changed since it was shown, so it isn't approved. It now {}\n",
                                  shown(words.name), deed(*chosen[0]))));
        return 1;
    }
    auto refused = [](const Error& error) -> Result<int> {
        TRY(write_err(fmt::format("Couldn't save that choice: {}.\n", words_for_config_error(error))));
        return 1;
    };
    // Noted for all names before any approval is written to the settings, so a failure here leaves
    // the settings as they were.
    if (approve) {
        std::vector<std::string> names;
        for (const ServerEntry* entry : chosen) names.push_back(entry->name);
        if (auto noted = note_approved(context.workspace, context.project, names); !noted)
            return refused(noted.error());
    }
    for (const ServerEntry* entry : chosen) {
        using Action = config::McpChange::Action;
        auto saved =
            config::write_settings(config::McpChange{.workspace = context.workspace,
                                                     .action = approve ? Action::approve : Action::reject,
                                                     .server = entry->name});
        if (!saved) return refused(saved.error());
    }
    for (const ServerEntry* entry : chosen) {
        const std::string name = printable(entry->name);
        TRY(write_out(approve ? fmt::format("Approved {}, which {}\n", name, deed(*entry))
                              : fmt::format("Rejected {}. zelk won't start it in this project.\n", name)));
    }
    return 0;
}

// Once the entry is written, a login that is missing or refused doesn't change the exit code 0.
// Errors that TRY passes on still end the command.
Result<int> run_add(const Context& context, const Words& words) {
    const ConfigFile file = words.project ? project_config_file(context.workspace) : user_config_file();
    const ConfigFile other = words.project ? user_config_file() : project_config_file(context.workspace);
    auto label = [](const ConfigFile& which) {
        return config_file_label(which.project ? Source::project : Source::user);
    };
    auto added = add_server(file, words.server);
    // Two things can go wrong: trouble with the file comes as an error, a refusal to add the
    // server as a value. Success is a value with nothing in it.
    if (!added || *added) {
        const std::string why =
            added ? words_for(**added) : words_for_file_error(added.error().name, file.path);
        TRY(write_err(fmt::format("Couldn't add {} to {}: {}.\n", words.name, label(file), why)));
        return 1;
    }
    TRY(write_out(fmt::format("Added {} to {}.\n", words.name, label(file))));
    if (TRY(has_server(other, words.name)))
        TRY(write_out(fmt::format("{} is also in {}; the one in {}/mcp.json is used.\n", words.name,
                                  label(other), state_folder_label())));
    if (!words.sign_in || words.project || words.server.url.empty()) return 0;

    // The context in hand was loaded before the server was added, so it can't be used to find the
    // new entry.
    const Context now = TRY(Context::load(context.workspace, context.in_session));
    const ServerEntry* entry = now.find(words.name);
    if (!entry || entry->held != Held::no) return 0;
    auto servers = TRY(Servers::start({*entry}, now.options()));
    auto tools = servers->tools(words.name, listing_deadline(*entry), Cancel::never());
    // With neither a list nor a call to sign in, it stays open whether a login is needed. The
    // server is added all the same, so this ends in 0.
    if (!tools || (!tools->list && !tools->needs_sign_in)) {
        const std::string why = tools ? tools->why : "it didn't answer in time";
        TRY(write_err(fmt::format("Couldn't check whether {} needs a login: {}. {} login {} signs in.\n",
                                  words.name, shown(why), now.prefix(), words.name)));
        return 0;
    }
    if (!tools->needs_sign_in) return 0;
    // run_login would wait for a pasted address here; adding ends instead and names the command to
    // run.
    if (!may_open_browser()) {
        TRY(write_out(fmt::format("{} needs a login. Sign in with: {} login {}\n", words.name, now.prefix(),
                                  words.name)));
        return 0;
    }
    TRY(write_out(fmt::format("{} needs a login.\n", words.name)));
    // run_login has told why it failed, so this only adds that the server stays configured.
    if (TRY(run_login(now, words.name, true)) != 0)
        TRY(write_err(fmt::format("{} is added. Sign in later with: {} login {}\n", words.name, now.prefix(),
                                  words.name)));
    return 0;
}

Result<int> run_remove(const Context& context, const Words& words) {
    const ConfigFile user = user_config_file(), project = project_config_file(context.workspace);
    const std::string name = shown(words.name), user_label = config_file_label(Source::user);
    // Without a scope both files are searched, with --project only .mcp.json, with --global only
    // the user's. The && skips a file that isn't wanted, so trouble with reading it can't stop the
    // command.
    const bool in_user = !(words.scope_given && words.project) && TRY(has_server(user, words.name));
    const bool in_project = (!words.scope_given || words.project) && TRY(has_server(project, words.name));
    // Exit code 2 sets the unclear call apart from the 1 of a failure; nothing has been removed
    // yet.
    if (in_user && in_project) {
        TRY(write_err(
            fmt::format("{} is in both {} and .mcp.json. Add --global or --project.\n", name, user_label)));
        return 2;
    }
    if (!in_user && !in_project) {
        const std::string where = !words.scope_given ? user_label + " or .mcp.json"
                                  : words.project    ? ".mcp.json"
                                                     : user_label;
        TRY(write_err(fmt::format("No MCP server named {} in {}.\n", name, where)));
        if (words.scope_given && words.project) return 1;
        if (auto key = find_misplaced_server(words.name))
            TRY(write_err(fmt::format("{} is in {}, but {}.\n", name, user_label, words_for(Refusal(*key)))));
        return 1;
    }
    const ConfigFile& file = in_project ? project : user;
    const std::string label = in_project ? ".mcp.json" : user_label;
    auto removed = remove_server(file, words.name);
    if (!removed || removed->refusal) {
        const std::string why =
            removed ? words_for(*removed->refusal) : words_for_file_error(removed.error().name, file.path);
        TRY(write_err(fmt::format("Couldn't remove {} from {}: {}.\n", name, label, why)));
        return 1;
    }
    std::string_view login;
    // A login is found only under the same name, url and workspace it was saved with: the
    // workspace is set for a project server and empty for the user's. The url comes from the entry
    // just removed, as the file no longer has it; a server without one has no login to delete.
    if (!removed->url.empty()) {
        auto deleted = remove_sign_in({.name = words.name,
                                       .url = removed->url,
                                       .workspace = in_project ? context.workspace : "",
                                       .mod = {}});
        if (!deleted) {
            TRY(write_err(fmt::format(
                "Removed {} from {}, but couldn't delete its saved login: {}. Once that's "
                "fixed, add it back and run {} logout {} to delete it.\n",
                name, label, words_for_store_error(deleted.error().name), context.prefix(), name)));
            return 1;
        }
        // False means that there was no login to delete, and the message then says nothing of one.
        if (*deleted) login = ", and deleted its login";
    }
    TRY(write_out(fmt::format("Removed {} from {}{}.\n", name, label, login)));
    return 0;
}

}  // namespace zelk::cli::mcp
