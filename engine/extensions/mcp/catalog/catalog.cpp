/*
 * Turns the tool lists that servers report into tools under model-facing names, and words the
 * reasons why a server's tools can't be used. tools() is the base of the lookups: it takes a
 * snapshot of the server states, then under mutex_ has known() rebuild the entry of a server whose
 * list changed. find() scans that result without asking a server, while look_up() and refresh()
 * wake servers first and then wait for their lists. mutex_ guards known_, left_out_ and untold_;
 * the name table belongs to the process and is shared by its catalogs.
 */
#include "engine/extensions/mcp/catalog/catalog.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/sync/thread.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/letters.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/runtime/failure_words.h"

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kMostKeywords = 16;
constexpr int kNameColumns = 160;

// mutex_ does not guard this table: candidates() and why_unavailable() reach it without that lock.
ToolNames& tool_names() {
    static ToolNames names;  // of the process: a name never changes its meaning
    return names;
}

// Splits at whatever is not a letter, digit, hyphen or underscore: "my.server" gives "my" and
// "server", while "git_hub" stays one word. The limit counts what the vector already holds, so
// words added earlier can crowd out later ones.
void add_keywords(std::vector<std::string>& keywords, std::string_view text) {
    std::string word;
    auto add = [&] {
        word = lower_ascii(word);
        if (!word.empty() && keywords.size() < kMostKeywords &&
            std::ranges::find(keywords, word) == keywords.end())
            keywords.push_back(word);
        // Also needed for a word that was dropped, or the next one would be glued to it.
        word.clear();
    };
    for (char c : text) {
        if (is_letter_or_digit(static_cast<unsigned char>(c)) || c == '-' || c == '_')
            word += c;
        else
            add();
    }
    // The last word has no separator after it to trigger this.
    add();
}

// Each part is preceded by its length, so text can't move between neighbouring fields unnoticed:
// "ab", "c" gives 2:ab1:c but "a", "bc" gives 1:a2:bc. The order of the parts counts too; changing
// it changes every fingerprint.
Digest fingerprint_of(const CatalogTool& tool) {
    std::string all;
    const ToolEntry& entry = tool.entry;
    for (std::string_view part :
         {std::string_view(entry.name), std::string_view(tool.name), std::string_view(entry.title),
          std::string_view(entry.description), std::string_view(entry.input_schema),
          std::string_view(entry.output_schema), std::string_view(entry.icons),
          std::string_view(entry.annotations), std::string_view(entry.meta)})
        all.append(std::to_string(part.size())).append(":").append(part);
    return sha256(all);
}

}  // namespace

Catalog::Catalog(std::shared_ptr<Servers> servers, std::vector<std::string> reserved)
    : servers_(std::move(servers)), reserved_(reserved.begin(), reserved.end()) {}

// The caller must hold mutex_, and must be done with the returned reference before releasing it.
// `servers` matters just when the list is rebuilt; a change in the set of servers alone renames
// nothing.
const Catalog::Known& Catalog::known(const std::string& server, const std::shared_ptr<const ToolList>& list,
                                     const std::vector<std::string>& servers) {
    Known& known = known_[server];
    // Comparing pointers is enough, since known.list keeps the old list alive and its address
    // can't be reused by a new one. A new entry holds null, so a server without a list returns
    // here with no tools.
    if (known.list == list) return known;
    // Drops the tools of the old list; whoever still holds a CatalogToolRef keeps that tool alive.
    known = {.list = list};
    if (!list) return known;
    for (const ListedTool& listed : list->tools) {
        auto entry = read_tool_entry(listed.text);
        // Folds both steps into one result: an entry that can't be read passes its error on, and
        // naming is tried just for one that was read.
        auto name = entry
                        ? tool_names().name(server, entry->name, servers,
                                            [&](std::string_view other) { return reserved_.contains(other); })
                        : Result<std::string>(std::unexpected(entry.error()));
        if (!name) {  // one bad tool costs no other
            trace("mcp", "a tool of {} is left out: {}", server, name.error().name);
            if (name.error() == "McpToolNameTaken") leave_out(server, entry->name);
            continue;
        }
        auto tool = std::make_shared<CatalogTool>(
            CatalogTool{.server = server, .name = *std::move(name), .entry = *std::move(entry)});
        // Must come before the fingerprint, which covers the description as the model gets it,
        // filled in or not.
        if (trim(tool->entry.description).empty()) tool->entry.description = "MCP tool";
        // Takes the first of the 16 places, leaving 15 for the words of the server and then the
        // tool.
        tool->keywords.push_back("mcp");
        add_keywords(tool->keywords, server);
        add_keywords(tool->keywords, tool->entry.name);
        tool->fingerprint = fingerprint_of(*tool);
        known.tools.push_back(std::move(tool));
    }
    return known;
}

// Runs under the mutex_ that tools() took. A changed list is read afresh and meets the same clash
// again; left_out_ keeps the notices already given, so only a new one is added to untold_.
void Catalog::leave_out(const std::string& server, const std::string& tool) {
    std::string notice = fmt::format(
        "zelk left out {}'s tool {}: the name zelk would give it already names another tool, so the model "
        "can't use it.",
        one_line(server, kNameColumns), one_line(tool, kNameColumns));
    if (left_out_.insert(notice).second) untold_ += (untold_.empty() ? "" : "\n") + notice;
}

std::string Catalog::take_left_out() {
    (void)tools();  // also what came since somebody looked
    // Locked only after tools() has returned, because that locks the same mutex and std::mutex
    // can't be taken twice by one thread.
    std::lock_guard lock(mutex_);
    return std::exchange(untold_, {});
}

std::vector<CatalogToolRef> Catalog::tools() {
    const ServerStates states = servers_->states();
    std::vector<std::string> names;
    // Names are chosen with all servers in view, also those skipped below, so that a held or
    // locked server still counts when names could clash.
    for (const ServerState& state : *states) names.push_back(state.entry.name);
    std::vector<CatalogToolRef> all;
    std::lock_guard lock(mutex_);
    for (const ServerState& state : *states) {
        // A skipped server keeps its entry in known_, which is used again if it comes back with
        // the same list.
        if (state.entry.held != Held::no || state.status.is_locked()) continue;
        const Known& known = this->known(state.entry.name, state.status.tools, names);
        all.insert(all.end(), known.tools.begin(), known.tools.end());
    }
    return all;
}

CatalogToolRef Catalog::find(std::string_view name) {
    for (CatalogToolRef& tool : tools())
        if (tool->name == name) return tool;
    return nullptr;
}

// The servers that may have a tool of that name: the one that had it before, or all that it could stem from.
std::vector<std::string> Catalog::candidates(std::string_view name) const {
    // A name given out before in this process points to exactly one server. Without an owner,
    // several servers may fit, such as "git" and "git_hub", and all of them are returned.
    const auto owner = tool_names().owner(name);
    std::vector<std::string> servers;
    for (const ServerState& state : servers_->states())
        if (state.entry.held == Held::no &&
            (owner ? state.entry.name == owner->server : may_belong_to(name, state.entry.name)))
            servers.push_back(state.entry.name);
    return servers;
}

void Catalog::wake(std::string_view name) {
    for (const std::string& server : candidates(name)) servers_->wake(server);
}

// Apart from cancelling, a server's failure is not returned: the next candidate is still asked,
// and why_unavailable() can word the reason afterwards.
Result<CatalogToolRef> Catalog::look_up(std::string_view name, Deadline deadline, const Cancel& cancel) {
    if (CatalogToolRef tool = find(name)) return tool;
    const std::vector<std::string> servers = candidates(name);
    // All are woken before the first wait, because one deadline covers them all and time spent on
    // the first is lost to the rest.
    for (const std::string& server : servers) servers_->wake(server);
    for (const std::string& server : servers) {
        auto asked = servers_->tools(server, deadline, cancel);
        if (!asked && asked.error() == "Cancelled") return std::unexpected(std::move(asked).error());
        if (CatalogToolRef tool = find(name)) return tool;
    }
    return CatalogToolRef();
}

// An empty `server` means all that are not held; a name that fits none succeeds without asking.
// Failures and timeouts of single servers are passed over, and the new lists enter known_ at the
// next tools().
Result<void> Catalog::refresh(std::string_view server, Deadline deadline, const Cancel& cancel) {
    std::vector<std::string> servers;
    for (const ServerState& state : servers_->states())
        if (state.entry.held == Held::no && (server.empty() || state.entry.name == server))
            servers.push_back(state.entry.name);
    for (const std::string& name : servers) servers_->wake(name);  // all start at once
    for (const std::string& name : servers) {
        auto asked = servers_->tools(name, deadline, cancel);
        if (!asked && asked.error() == "Cancelled") return std::unexpected(std::move(asked).error());
    }
    return {};
}

// Unlike candidates(), this also counts held servers, as a missing variable is itself a reason to
// report.
std::string Catalog::why_unavailable(std::string_view name, bool interactive) {
    const auto owner = tool_names().owner(name);
    const ServerStates states = servers_->states();
    const ServerState* blamed = nullptr;
    for (const ServerState& state : *states) {
        if (owner ? state.entry.name != owner->server : !may_belong_to(name, state.entry.name)) continue;
        // With two servers that fit, blaming either could be wrong, so none is named.
        if (blamed) return {};
        blamed = &state;
    }
    return blamed ? server_unavailable(*blamed, interactive) : std::string();
}

namespace {

// Starts in lower case to fit after "Ask the user to"; login_step() capitalizes it to stand alone.
std::string login_action(std::string_view server, SignInHint hint) {
    switch (hint) {
        case SignInHint::slash_command: return fmt::format("run /mcp login {}", server);
        case SignInHint::command: return fmt::format("run zelk mcp login {} in a terminal", server);
        case SignInHint::editor: break;
    }
    return fmt::format("add an Authorization header for {} in the editor's MCP server settings", server);
}

// An entry from the client is fixed in the editor's settings, so that source decides before
// `interactive` does.
SignInHint hint_for(const ServerEntry& entry, bool interactive) {
    return entry.source == Source::client ? SignInHint::editor
           : interactive                  ? SignInHint::slash_command
                                          : SignInHint::command;
}

}  // namespace

// The stored reason has no final period: "It refused" becomes "It refused. Run /mcp login x".
std::string login_step(const ServerState& server, bool interactive) {
    const std::string action =
        capitalized(login_action(server.entry.name, hint_for(server.entry, interactive)));
    return server.status.sign_in.empty() ? action : server.status.sign_in + ". " + action;
}

// A reason must bring its own closing period, since the next sentence follows it directly.
std::string login_needed(std::string_view server, SignInHint hint, std::string_view reason) {
    const std::string action = login_action(server, hint);
    if (reason.empty())
        return fmt::format("MCP server '{}' needs a login. Ask the user to {}, then try again.", server,
                           action);
    return fmt::format("MCP server '{}' needs a login: {} Ask the user to {}, then try again.", server,
                       reason, action);
}

// The checks go from what keeps a server from being used at all to what went wrong while it ran;
// the first that applies is the one told.
std::string server_unavailable(const ServerState& server, bool interactive) {
    const ServerEntry& entry = server.entry;
    const std::string variable = entry.variable.empty() ? "a variable" : entry.variable;
    if (entry.held == Held::missing_variable)
        return fmt::format("MCP server '{}' needs {} set before zelk starts.", entry.name, variable);
    if (entry.held == Held::unusable_variable)
        return fmt::format(
            "MCP server '{}' can't use {}: its value holds a line break or another character a header "
            "can't carry. Fix it, then restart zelk.",
            entry.name, variable);
    if (entry.held != Held::no) return {};
    if (server.status.is_locked()) {
        const std::string& reason = server.status.sign_in;
        // An empty reason stays empty rather than becoming ".", so that login_needed() picks the
        // wording without one.
        return login_needed(entry.name, hint_for(entry, interactive), reason.empty() ? reason : reason + ".");
    }
    const bool down =
        server.status.phase == ServerPhase::retrying || server.status.phase == ServerPhase::failed;
    // A server that is not down can still have failed to list its tools, which leaves the model
    // without them just the same.
    if (!down && server.status.list_failure.empty()) return {};
    const std::string why = describe_unavailable(server.status);
    return fmt::format("MCP server '{}' is unavailable: {}", entry.name,
                       why.empty() ? "it did not start" : why);
}

}  // namespace zelk::extensions::mcp
