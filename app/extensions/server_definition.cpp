/*
 * Turns typed text or a catalogue's JSON into an address to connect to or a command to start, and
 * that into the arguments that add it. Typed text goes through read_typed_server, which also makes
 * up a name; JSON goes through find_definition, which tries one clue after another and gives no
 * name. Both accept an address only by way of remote_server_url, and what they return holds either
 * an address or a command, not both. The functions keep no state and start nothing themselves.
 */
#include "app/extensions/server_definition.h"

#include <algorithm>

#include "base/files/path.h"
#include "base/json/members.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "engine/config/service.h"

namespace zelk::app {
namespace {

constexpr size_t kMostName = 40;

// The result is lower case, letters and digits only, at most 40 of them. Text that has none, such
// as "--", gets the stock name, so a server is not left nameless.
std::string name_from(std::string_view source) {
    const std::string name = normalized_name(source).substr(0, kMostName);
    return name.empty() ? "mcpserver" : name;
}

std::vector<std::string> words_of(std::string_view text) {
    const std::string flat = collapse_white_space(text);
    std::vector<std::string> words;
    for (std::string_view word : split(flat, ' '))
        if (!word.empty()) words.emplace_back(word);
    return words;
}

std::string name_of_host(std::string_view url) {
    std::string_view host = url.substr(url.find("//") + 2);
    host = host.substr(0, host.find_first_of("/?:#"));
    for (std::string_view label : split(host, '.'))
        if (!label.empty() && !is_one_of(label, {"mcp", "api", "www"})) return std::string(label);
    return "mcp";
}

// Slashes go before ".git", so "owner/tool.git/" ends as "owner/tool". It is then named "tool" and
// started by "npx -y github:owner/tool". A path of slashes alone is an error.
Result<NamedServer> repository_server(std::string_view path) {
    while (path.ends_with('/')) path.remove_suffix(1);
    while (path.ends_with(".git")) path.remove_suffix(4);
    if (path.empty()) return fail("BadServer", translate("Enter a valid GitHub repository path."));
    return NamedServer{name_from(file_name(path)),
                       {.url = {}, .command = {"npx", "-y", "github:" + std::string(path)}}};
}

std::string_view github_host() { return config::kGitHubOrigin.substr(config::kGitHubOrigin.find("//") + 2); }

// Manifests

std::optional<ServerDefinition> launch(json::Value object) {
    const std::string_view program = trim_white_space(object["command"].text());
    if (program.empty()) return std::nullopt;
    std::vector<std::string> command = texts_of(object["args"]);
    // Without arguments the command may hold a whole line: "npx -y tool" becomes three words. With
    // them it stays one word in front, spaces and all, because the arguments are already apart.
    if (command.empty()) return ServerDefinition{.url = {}, .command = words_of(program)};
    command.insert(command.begin(), std::string(program));
    return ServerDefinition{.url = {}, .command = std::move(command)};
}

// Pages about a server are none.
std::optional<ServerDefinition> address(json::Value value) {
    auto url = remote_server_url(value.text());
    if (!url) return std::nullopt;
    // Looked for anywhere in the address, so one that has such a name in its path or query is
    // refused too.
    for (std::string_view site :
         {github_host(), std::string_view("lobehub.com"), std::string_view("npmjs.com")})
        if (url->contains(site)) return std::nullopt;
    return ServerDefinition{.url = *std::move(url), .command = {}};
}

// Some entries wrap the details in a "connection" object, others carry them directly. The callers
// read both forms alike through this.
json::Value connection_of(json::Value element) {
    const json::Value inside = element["connection"];
    return inside.is(json::Kind::object) ? inside : element;
}

std::optional<ServerDefinition> package(json::Value element) {
    const json::Value connection = connection_of(element);
    std::string_view name = trim_white_space(element["packageName"].text());
    if (name.empty()) name = trim_white_space(connection["packageName"].text());
    if (name.empty() || collapse_white_space(name).contains(' ')) return std::nullopt;
    // Just these three methods, in any letter case, choose uvx; a missing or unknown one means
    // npx.
    if (is_one_of(lower_ascii(element["installationMethod"].text()), {"pypi", "uvx", "uv"}))
        return ServerDefinition{.url = {}, .command = {"uvx", std::string(name)}};
    return ServerDefinition{.url = {}, .command = {"npx", "-y", std::string(name)}};
}

// Goes over the list twice, so that an address in a later element beats a command in an earlier
// one. In the second pass the first usable element wins, and its command goes before its package.
std::optional<ServerDefinition> nested(json::Value list) {
    for (json::Value element : list.items())
        for (const char* key : {"deploymentUrl", "url", "endpoint"})
            if (auto found = address(connection_of(element)[key])) return found;
    for (json::Value element : list.items()) {
        if (auto found = launch(connection_of(element))) return found;
        if (auto found = package(element)) return found;
    }
    return std::nullopt;
}

}  // namespace

std::string normalized_name(std::string_view text) {
    std::string name;
    for (char c : lower_ascii(text))
        if (is_letter_or_digit(c)) name += c;
    return name;
}

std::optional<std::string> remote_server_url(std::string_view text) {
    text = trim_white_space(text);
    // The length of the scheme is also where the host starts; 0 marks text that has neither
    // scheme.
    const size_t scheme = text.starts_with("https://") ? 8 : text.starts_with("http://") ? 7 : 0;
    if (scheme == 0 || collapse_white_space(text).contains(' ') ||
        text.substr(scheme, text.find_first_of("#/?", scheme) - scheme).empty())
        return std::nullopt;
    return std::string(text);
}

Result<NamedServer> read_typed_server(std::string_view text) {
    text = trim_white_space(text);
    const std::vector<std::string> words = words_of(text);
    if (words.empty()) return fail("BadServer", translate("Enter a valid http:// or https:// MCP URL."));
    const std::string repositories = std::string(github_host()) + "/";
    if (text.starts_with("http://") || text.starts_with("https://")) {
        // Words after the address are dropped. An address that contains the repository host
        // becomes a command for npx, not something to connect to.
        const auto url = remote_server_url(words[0]);
        if (!url) return fail("BadServer", translate("Enter a valid http:// or https:// MCP URL."));
        if (const size_t at = url->find(repositories); at != url->npos)
            return repository_server(std::string_view(*url).substr(at + repositories.size()));
        return NamedServer{name_from(name_of_host(*url)), {.url = *url, .command = {}}};
    }
    if (text.starts_with(repositories))
        return repository_server(std::string_view(words[0]).substr(repositories.size()));
    // A lone word is taken for a package: "@scope/tool" is named "tool" and run by npx.
    if (words.size() == 1)
        return NamedServer{name_from(file_name(text)), {.url = {}, .command = {"npx", "-y", words[0]}}};
    // Searches backwards for a word that is no option, leaving out the program: "npx -y
    // @scope/tool" is named "tool". In "run --stdio" no such word is left, so the program gives
    // the name.
    const auto named = std::find_if(words.rbegin(), words.rend() - 1,
                                    [](const std::string& word) { return !word.starts_with('-'); });
    return NamedServer{name_from(file_name(named == words.rend() - 1 ? words[0] : *named)),
                       {.url = {}, .command = words}};
}

std::optional<ServerDefinition> find_definition(json::Value value) {
    // Opens one envelope at most. Without the break, a "data" inside the manifest would be opened
    // as well.
    for (const char* envelope : {"manifest", "data"})
        if (value[envelope]) {
            value = value[envelope];
            break;
        }
    const json::Value addresses[] = {value["config"]["url"], value["mcp"]["url"],    value["url"],
                                     value["serverUrl"],     value["deploymentUrl"], value["endpoint"]};
    // Addresses come first, so an entry that offers both an address and a command is connected to,
    // and nothing is started here.
    for (json::Value candidate : addresses)
        if (auto found = address(candidate)) return found;
    for (const char* inner : {"config", "stdio", "mcp"})
        if (auto found = launch(value[inner])) return found;
    if (auto found = launch(value)) return found;
    for (const char* list : {"deploymentOptions", "connections"})
        if (auto found = nested(value[list])) return found;
    return package(value);
}

std::vector<std::string> words_to_add(const std::string& name, const ServerDefinition& definition) {
    std::vector<std::string> words{"mcp", "add", "--global", "--no-login", name};
    if (!definition.url.empty()) {
        words.push_back(definition.url);
    } else {
        // Ends the options of "mcp add", so that a "-y" in the command is left to the server's
        // program.
        words.emplace_back("--");
        words.insert(words.end(), definition.command.begin(), definition.command.end());
    }
    return words;
}

}  // namespace zelk::app
