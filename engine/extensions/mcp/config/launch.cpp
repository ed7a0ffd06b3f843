/*
 * Turns configured servers into entries that either carry a complete launch or say why they are
 * held. What the configuration alone decides comes first; only then is a launch filled in, as a
 * command with its environment and folder or as an address with its headers and sign-in data.
 * Variables are looked up on the way, and a lookup that fails writes its reason into the entry,
 * whose launch then stays empty. The other functions put an entry into words for people and hash a
 * launch to its key.
 */
#include "engine/extensions/mcp/config/launch.h"

#include <algorithm>

#include "base/files/home.h"
#include "base/net/loopback_url.h"
#include "base/test_switches.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "engine/config/connection_checks.h"

// A sign-in to Slack needs the number of a client that Slack knows, and a server may ask for a document that
// describes us: a build that has them sets them on the compiler's command line.
#ifndef ZELK_SLACK_CLIENT_ID
#define ZELK_SLACK_CLIENT_ID ""
#endif
#ifndef ZELK_CLIENT_METADATA_URL
#define ZELK_CLIENT_METADATA_URL ""
#endif

namespace zelk::extensions::mcp {
namespace {

// The least that a whole call may take: an operation timeout of 300'000 leaves the limit at
// 600'000, one of 900'000 raises it to 900'000.
constexpr uint32_t kHardMs = 600'000;
constexpr uint16_t kSlackPort = 3118;
constexpr std::string_view kSlackOrigin = "https://mcp.slack.com";
constexpr std::string_view kSlackScopes =
    "channels:history channels:read channels:write chat:write emoji:read files:write groups:history "
    "groups:read im:history im:read mpim:history mpim:read search:read.im search:read.mpim "
    "search:read.private search:read.public search:read.users users:read";

// Words with blanks, quotes, a dollar sign, a backslash or a backtick go into single quotes. An
// empty word becomes '' so that it stays visible.
std::string command_line(const std::vector<std::string>& words) {
    std::string line;
    for (const std::string& word : words) {
        if (!line.empty()) line += ' ';
        if (!word.empty() && word.find_first_of("\t\n \"$'\\`") == std::string::npos) {
            line += word;
            continue;
        }
        line += '\'';
        for (char c : word) {
            if (c == '\'') {
                // Nothing can be escaped within single quotes, so they are closed, an escaped
                // quote follows, and they open again: it's becomes 'it'\''s'.
                line += "'\\''";
            } else {
                line += c;
            }
        }
        line += '\'';
    }
    return line;
}

// A server sees these of our environment and what its entry gives it, no more. An exported function is code
// that a shell would run.
std::map<std::string, std::string> child_environment(const ServerConfig& server, const Variables& variables) {
    std::map<std::string, std::string> environment;
    // A variable that isn't set is left out, not passed on as an empty one.
    for (const char* name : {"HOME", "LOGNAME", "PATH", "SHELL", "TERM", "USER"})
        if (const char* value = variables(name); value && !std::string_view(value).starts_with("()"))
            environment[name] = value;
    // The entry's own pairs come last, so a PATH given there replaces ours.
    for (const NameValue& pair : server.environment) environment[pair.name] = pair.value;
    return environment;
}

// The origin must be followed by a slash or by nothing. Without that test, a longer host name that
// merely begins with the same letters would match, too.
bool is_at(std::string_view url, std::string_view origin) {
    return !origin.empty() && url.starts_with(origin) &&
           (url.size() == origin.size() || url[origin.size()] == '/');
}

// Empty if the switch isn't set or names anything but a loopback origin, so callers have to take
// empty as "no test".
std::string slack_test_origin(const Variables& variables) {
    const char* origin = variables(test_switch_name(TestSwitch::slack_origin));
    return origin && is_loopback_origin(origin) ? origin : "";
}

// Slack has no registration: its sign-ins need our client's number there, and a fixed port to come back to.
void fill_in_slack(Launch& launch, const Variables& variables) {
    const std::string_view origin = kSlackOrigin, client = ZELK_SLACK_CLIENT_ID;
    // With an empty client number the launch stays as it was configured.
    if (client.empty()) return;
    if (launch.client_id.empty() && is_at(launch.url, origin)) launch.client_id = client;
    // An entry that brings another client's number keeps its own sign-in settings untouched.
    if (launch.client_id != client) return;
    const std::string test = slack_test_origin(variables);
    // Our number isn't filled in for a test server, so such an entry gets this far only if it
    // names that number itself. Its address must be the test origin with "/mcp" after it, nothing
    // longer.
    if (!is_at(launch.url, origin) && (test.empty() || launch.url != test + "/mcp")) return;
    launch.localhost_callback = true;
    // From here on only gaps are filled: a port, scopes or a resource from the entry stay as they
    // are.
    if (!launch.callback_port) launch.callback_port = kSlackPort;
    if (launch.scopes.empty())
        for (std::string_view scope : split(kSlackScopes, ' ')) launch.scopes.emplace_back(scope);
    if (launch.resource.empty()) {
        // The search starts behind "://", so it finds the slash that ends the host. An address
        // without one is taken whole, as substr accepts npos; either way the resource ends in a
        // single slash.
        const size_t slash = launch.url.find('/', launch.url.find("://") + 3);
        launch.resource = launch.url.substr(0, slash) + "/";
    }
}

// Looks up variables for one entry and, on failure, writes the reason into that entry, so callers
// only have to stop. It holds references: both objects must outlive it.
struct Lookup {
    const Variables& variables;
    ServerEntry& entry;

    // Null means that the entry is already held. A variable that is set but empty counts as found.
    const char* value(const std::string& name) {
        const char* found = variables(name.c_str());
        if (!found) hold(Held::missing_variable, name);
        return found;
    }
    // Adds a header only if its complete text, with what goes before the value, can be sent. A
    // false result has already put the entry on hold.
    bool header(Launch& launch, const std::string& name, const std::string& variable,
                std::string_view before = {}) {
        const char* found = value(variable);
        if (!found) return false;
        std::string text = std::string(before) + found;
        if (!config::is_header_name(name) || !is_header_value(text))
            return hold(Held::unusable_variable, variable);
        launch.headers.push_back({name, std::move(text)});
        return true;
    }
    // Returns false so that a caller can hold the entry and give up in one statement.
    bool hold(Held why, const std::string& variable) {
        entry.held = why;
        entry.variable = redact_secrets(variable);  // the key may stand in its place
        return false;
    }
};

// False means that the entry is held and the launch only partly filled: the caller must drop it.
bool fill_in_remote(const ServerConfig& server, const Variables& variables, ServerEntry& entry,
                    Launch& launch) {
    Lookup lookup{variables, entry};
    launch.url = server.url;
    launch.headers = server.headers;
    for (const NameValue& header : server.header_env)
        if (!lookup.header(launch, header.name, header.value)) return false;
    if (!server.bearer_token_env.empty() &&
        !lookup.header(launch, "Authorization", server.bearer_token_env, "Bearer "))
        return false;
    // An entry without sign-in settings is treated like one whose settings are all empty.
    const OAuthConfig oauth = server.oauth.value_or(OAuthConfig{});
    // The configuration holds only the name of the variable; the secret itself enters the launch
    // here.
    if (!oauth.client_secret_env.empty()) {
        const char* secret = lookup.value(oauth.client_secret_env);
        if (!secret) return false;
        launch.client_secret = Secret(secret);
    }
    launch.client_id = oauth.client_id;
    launch.client_metadata_url =
        oauth.client_metadata_url.empty() ? ZELK_CLIENT_METADATA_URL : oauth.client_metadata_url;
    launch.resource = oauth.resource;
    launch.scopes = oauth.scopes;
    launch.callback_port = oauth.callback_port;
    // Has to come after the entry's own values, because it takes whatever is still empty as not
    // configured.
    fill_in_slack(launch, variables);
    return true;
}

// The order picks the reason when several apply: a disabled project server that nobody has
// approved counts as disabled, and an undecided one with an unsupported transport as waiting.
// Approval matters for project servers alone.
Held held_by_config(const ServerConfig& server) {
    if (!server.enabled) return Held::disabled;
    if (server.source == Source::project && server.approval == Approval::undecided)
        return Held::waiting_for_approval;
    if (server.source == Source::project && server.approval == Approval::rejected) return Held::rejected;
    return server.transport == Transport::sse || server.acp_type ? Held::not_supported : Held::no;
}

// Who is to approve it sees the variables, too: they decide what a command does as much as its words, and
// carry the person's keys to an address.
void tell_what_it_is_given(const ServerConfig& server, ServerEntry& entry) {
    // The variables go before the command as in a shell: MODE with the value "a b" and the command
    // "run" give 'MODE=a b' run.
    if (server.url.empty()) {
        std::vector<std::string> words;
        for (const NameValue& variable : server.environment)
            words.push_back(variable.name + "=" + variable.value);
        words.insert(words.end(), server.command.begin(), server.command.end());
        entry.target = command_line(words);
        return;
    }
    for (const NameValue& header : server.headers) entry.sends.push_back(header.name + ": " + header.value);
    // These show the variable's name, not its value, so no key from the environment gets into the
    // text.
    for (const NameValue& header : server.header_env)
        entry.sends.push_back(header.name + ": ${" + header.value + "}");
    if (!server.bearer_token_env.empty())
        entry.sends.push_back("Authorization: Bearer ${" + server.bearer_token_env + "}");
    if (server.oauth && !server.oauth->client_secret_env.empty())
        entry.sends.push_back("client secret ${" + server.oauth->client_secret_env + "}");
}

// Each text with its length before it, so that no two launches look alike.
class KeyBytes {
public:
    // Without the lengths, "ab" and "c" would feed the hash the same bytes as "a" and "bc".
    void text(std::string_view text) {
        number(text.size());
        hash_.add(text);
    }
    void number(uint64_t value) {
        // Eight bytes, the lowest first, whatever the machine's own order: 258 becomes 2, 1 and
        // six zeros. The key has to be the same in another process.
        char bytes[8];
        for (char& byte : bytes) {
            byte = static_cast<char>(value & 0xff);
            value >>= 8;
        }
        hash_.add({bytes, sizeof bytes});
    }
    Digest finish() { return hash_.finish(); }

private:
    Sha256 hash_;
};

}  // namespace

// The order of the fields and their encoding are part of the key: a change to either gives the
// same launch another key.
Digest launch_key(const Launch& launch) {
    KeyBytes key;
    for (std::string_view text :
         {std::string_view(launch.name), std::string_view(launch.mod), std::string_view(launch.folder),
          std::string_view(launch.url), std::string_view(launch.project), std::string_view(launch.client_id),
          std::string_view(launch.client_metadata_url), std::string_view(launch.resource),
          launch.client_secret.reveal()})
        key.text(text);
    // The count keeps words from sliding from one list into the next: a command of "a" and "b"
    // without scopes differs from the command "a" with the scope "b".
    for (const auto* texts : {&launch.command, &launch.scopes}) {
        key.number(texts->size());
        for (const std::string& text : *texts) key.text(text);
    }
    key.number(launch.environment.size());
    // The map is sorted by name, so the order in which variables were configured doesn't change
    // the key. Headers are a list, and their order does.
    for (const auto& [name, value] : launch.environment) {
        key.text(name);
        key.text(value);
    }
    key.number(launch.headers.size());
    for (const NameValue& header : launch.headers) {
        key.text(header.name);
        key.text(header.value);
    }
    // No port counts as 0, which read_oauth refuses as a port, so the two can't be confused.
    key.number(launch.callback_port.value_or(0));
    for (uint32_t limit : {launch.start_ms, launch.idle_ms, launch.hard_ms}) key.number(limit);
    return key.finish();
}

std::string words_for_held(const ServerEntry& server) {
    const std::string variable = server.variable.empty() ? "a variable" : server.variable;
    switch (server.held) {
        case Held::no: return {};
        case Held::disabled: return "the server is disabled";
        case Held::waiting_for_approval: return "the project server is waiting for approval";
        case Held::rejected: return "the project server was rejected";
        case Held::not_supported:
            return server.transport == Transport::sse ? "HTTP+SSE servers are not supported"
                                                      : "servers of \"type\": \"acp\" are not supported: ACP "
                                                        "v1 defines stdio, HTTP, and SSE";
        case Held::missing_variable: return variable + " is not set";
        case Held::unusable_variable:
            return variable + " holds a line break or another character a header can't carry";
    }
    return {};
}

// The same quoting serves for the headers: "Authorization: Bearer ${KEY}" has blanks and a dollar
// sign, so it appears in single quotes, and one header can be told from the next.
std::string what_it_does(const ServerEntry& server) {
    std::string text = (server.transport == Transport::stdio ? "runs: " : "connects to: ") + server.target;
    if (!server.sends.empty()) text += " and sends " + command_line(server.sends);
    return whole_line(text);
}

// An entry that its configuration holds is finished before any variable is looked up, so the
// default variables don't show in it.
std::vector<ServerEntry> servers_as_written(const std::string& project, const std::string& workspace) {
    return resolve_servers(read_project_servers(project, {}).servers, workspace);
}

std::vector<ServerEntry> resolve_servers(const std::vector<ServerConfig>& servers,
                                         const std::string& workspace, const Variables& variables) {
    std::vector<ServerEntry> entries;
    for (const ServerConfig& server : servers) {
        // The reference is good only until the next entry is added, as the vector may move its
        // elements then.
        ServerEntry& entry = entries.emplace_back(ServerEntry{.name = server.name,
                                                              .mod = server.mod,
                                                              .source = server.source,
                                                              .transport = server.transport,
                                                              .held = held_by_config(server)});
        // For a command that still needs approval, the next step replaces this with a line that
        // has the variables in it; an address stays and gets the list of what is sent.
        entry.target = server.url.empty() ? command_line(server.command) : server.url;
        if (entry.held == Held::waiting_for_approval || entry.held == Held::rejected)
            tell_what_it_is_given(server, entry);
        // Set before the held ones are skipped, so they carry it as well.
        entry.always_loaded = server.source == Source::client && server.always_loaded;
        if (entry.held != Held::no) continue;

        // Built apart from the entry and moved in at the very end: a lookup that fails on the way
        // leaves the entry's own launch empty.
        Launch launch{.name = server.name,
                      .mod = server.mod,
                      .start_ms = server.startup_timeout_ms,
                      .idle_ms = server.operation_timeout_ms,
                      .hard_ms = std::max(server.operation_timeout_ms, kHardMs)};
        if (server.transport != Transport::stdio) {
            if (server.source == Source::project) launch.project = workspace;
            if (!fill_in_remote(server, variables, entry, launch)) continue;
        } else {
            entry.shared = server.shared && server.source != Source::client;
            launch.command = server.command;
            launch.environment = child_environment(server, variables);
            launch.folder = server.folder;
            // A configured folder wins. Otherwise a project's server and one that isn't shared
            // start in the workspace, while a shared one from elsewhere starts in the home folder,
            // since it isn't tied to one workspace.
            if (launch.folder.empty())
                launch.folder = server.source == Source::project || !entry.shared ? workspace : home_folder();
        }
        entry.launch = std::move(launch);
    }
    return entries;
}

}  // namespace zelk::extensions::mcp
