/*
 * Finds the MCP servers of a folder in two stages. ConfigTexts::read first takes the raw texts,
 * the choices and the mods, and keeps a failure to read as a value. load_servers then works on
 * those: it parses the texts, joins the lists in order of rank, drops names already taken and only
 * then puts variables in. A ServerSet is filled along the way, with good servers in one list and
 * what went wrong in the other. The steps can't be swapped, because rank is nothing but the place
 * in the list.
 */
#include "engine/extensions/mcp/config/config_files.h"

#include <algorithm>
#include <cstdlib>
#include <map>

#include "base/crypto/hash.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "base/trace/trace.h"
#include "engine/config/mods/installed.h"
#include "engine/extensions/mcp/config/approvals.h"
#include "engine/extensions/mcp/config/mod_servers.h"

namespace zelk::extensions::mcp {
namespace {

using Kind = ConfigProblem::Kind;

// No state folder and no file both mean that nothing is configured, which isn't an error. Link
// loops, files that aren't plain and files over the limit get names starting with McpConfig, by
// which words_for_config_error knows to name the file. Others, such as AccessDenied, pass through
// unchanged.
Result<std::optional<std::string>> read_user_file() {
    if (state_folder().empty()) return std::nullopt;
    auto text = read_file(state_path("mcp.json"), kMostConfigBytes);
    if (text) return *std::move(text);
    const Error error = std::move(text).error();
    if (error == "FileNotFound") return std::nullopt;
    trace("mcp", "mcp.json can't be read: {}", error.name);
    if (error == "SymLinkLoop") return fail("McpConfigLinkLoop");
    if (error == "DurablePathUnsafe" || error == "IsDir") return fail("McpConfigNotPlainFile");
    if (error == "StreamTooLong") return fail("McpConfigTooLarge");
    return std::unexpected(error);
}

// A stranger may have written this one: it is never followed to another file.
Result<std::optional<std::string>> read_project_file(const std::string& workspace) {
    // A workspace that is gone or isn't a directory counts as one without the file. The check and
    // the read below both go through this one open folder, not through the path again.
    auto folder = Folder::open(workspace);
    if (!folder && (folder.error() == "FileNotFound" || folder.error() == "NotDir")) return std::nullopt;
    if (!folder) return std::unexpected(std::move(folder).error());
    auto status = folder->status(".mcp.json");
    if (!status && status.error() == "FileNotFound") return std::nullopt;
    // A link count above 1 means the file has another name, perhaps outside the project, so it is
    // refused like a link. A status error other than FileNotFound isn't answered here: the read
    // below decides. The file may also change in between, so the read's errors are sorted once
    // more.
    if (status && (!S_ISREG(status->st_mode) || status->st_nlink != 1)) return fail("ConfigNotRegularFile");
    auto text = read_file(*folder, ".mcp.json", kMostConfigBytes);
    if (text) return *std::move(text);
    if (text.error() == "FileNotFound") return std::nullopt;
    if (text.error() == "StreamTooLong") return fail("ConfigTooLarge");
    if (text.error() == "SymLinkLoop" || text.error() == "DurablePathUnsafe")
        return fail("ConfigNotRegularFile");
    return fail("UnreadableConfig");
}

// The length in front keeps neighbours apart: "ab", "c" gives "2:ab1:c", while "a", "bc" gives
// "1:a2:bc".
void add_part(std::string& all, std::string_view part) {
    all += std::to_string(part.size());
    all += ':';
    all += part;
}
// The first digit tells the state, so that no file ("00:") and an empty file ("10:") differ, and
// an error's name can't pass for a file's text.
void add_text(std::string& all, const Result<std::optional<std::string>>& text) {
    all += !text ? '2' : *text ? '1' : '0';
    add_part(all, !text ? text.error().name : *text ? std::string_view(**text) : std::string_view());
}

// Sorts each entry into servers or problems, in the order of the file. The choices matter only for
// the project's source; the user's file passes empty ones.
void read_entries(ServerSet& set, json::Value servers, Source source, const config::McpChoices& choices) {
    auto among = [](const std::vector<std::string>& names, std::string_view name) {
        return std::ranges::find(names, name) != names.end();
    };
    for (auto [name, entry] : servers.members()) {
        Approval approval{};
        // A rejection is looked up first, so it beats both enable_all and a yes for the same name.
        if (source == Source::project)
            approval = among(choices.disabled, name)                        ? Approval::rejected
                       : choices.enable_all || among(choices.enabled, name) ? Approval::approved
                                                                            : Approval::undecided;
        auto server = read_server_entry(name, entry, source, approval);
        // The name is judged only when the entry is otherwise good, so an entry with two faults is
        // told with its own one.
        if (server && !is_printable_name(name)) server = std::unexpected(EntryFault::name);
        if (server) {
            set.servers.push_back(*std::move(server));
        } else {
            set.problems.push_back({.kind = Kind::invalid_entry,
                                    .source = source,
                                    .server = std::string(name),
                                    .fault = server.error()});
        }
    }
}

// --- references to the environment ---

constexpr size_t kMostExpandedBytes = 1 << 20;

struct Expansion {
    const Variables& variables;
    // Literal text counts too, not just values. Servers early in the set draw on it first, and
    // what a failed server used isn't given back.
    size_t left = kMostExpandedBytes;  // for all servers together
    std::string missing;

    // Nothing, or what went wrong.
    std::optional<Kind> expand(std::string& text) {
        // The result is built apart, so a text that fails keeps its old words.
        std::string out;
        auto write = [&](std::string_view piece) {
            if (piece.size() > left) return false;
            left -= piece.size();
            out += piece;
            return true;
        };
        for (size_t at = 0; at < text.size();) {
            const size_t open = text.find("${", at);
            const std::string_view rest = std::string_view(text).substr(at);
            if (open == std::string::npos) {
                if (!write(rest)) return Kind::environment_expansion_limit_exceeded;
                break;
            }
            // With "$${TOKEN}", open is 1 and the "$" before it is left out; "${" is written and
            // the search goes on behind it, so "TOKEN}" is copied as plain text. The test open >
            // at keeps a "$" that was already consumed from counting.
            if (open > at && text[open - 1] == '$') {  // "$${" stands for "${"
                if (!write(rest.substr(0, open - 1 - at)) || !write("${"))
                    return Kind::environment_expansion_limit_exceeded;
                at = open + 2;
                continue;
            }
            // The first "}" ends the reference, so defaults don't nest: "${MISSING:-${B}}" has the
            // default "${B", and the last "}" follows as plain text.
            const size_t close = text.find('}', open);
            if (close == std::string::npos) return Kind::invalid_entry;
            const std::string inner = text.substr(open + 2, close - open - 2);
            const size_t colon = inner.find(":-");
            const std::string name = inner.substr(0, colon);
            if (!is_variable_name(name)) return Kind::invalid_entry;
            const char* value = variables(name.c_str());
            if (!value && colon == std::string::npos) {
                missing = name;
                return Kind::missing_environment_variable;
            }
            // The default stands in only for a variable that isn't set. One that is set but empty
            // gives nothing, unlike ":-" in a shell. Values are written as they are and not
            // searched for further references.
            if (!write(rest.substr(0, open - at)) || !write(value ? value : inner.substr(colon + 2)))
                return Kind::environment_expansion_limit_exceeded;
            at = close + 1;
        }
        text = std::move(out);
        return std::nullopt;
    }
};

// Stops at the first problem, which leaves the server half filled; the caller must then drop it.
// Since expand does nothing once there is a problem, the later loops end at once and field keeps
// naming the place where it went wrong.
std::optional<ConfigProblem> expand_server(ServerConfig& server, Expansion& expansion) {
    std::string_view field = "command";
    std::optional<Kind> problem;
    auto expand = [&](std::string& text) {
        if (!problem) problem = expansion.expand(text);
        return !problem;
    };
    for (std::string& word : server.command) {
        if (!expand(word)) break;
        // The first word is the program; from the second on, a missing variable is told as an
        // argument's.
        field = "argument";
    }
    if (!problem) field = "environment";
    for (NameValue& pair : server.environment)
        if (!expand(pair.value)) break;
    if (!problem) field = "http_header";
    for (NameValue& pair : server.headers)
        if (!expand(pair.value)) break;
    // Checked after the values are in, since a value may hold what a header can't carry. Such a
    // failure is told as EntryFault::variable, like a malformed reference.
    if (!problem && !check_headers(server.headers)) problem = Kind::invalid_entry;
    if (!problem) return std::nullopt;
    ConfigProblem told{.kind = *problem, .source = server.source, .server = server.name, .mod = server.mod};
    if (*problem == Kind::invalid_entry) told.fault = EntryFault::variable;
    if (*problem == Kind::missing_environment_variable) {
        told.variable = redact_secrets(expansion.missing);  // the key may stand in its place
        told.field = field;
    }
    return told;
}

}  // namespace

const char* process_variable(const char* name) { return std::getenv(name); }

ConfigTexts ConfigTexts::read(const std::string& workspace) {
    ConfigTexts texts{read_user_file(), read_project_file(workspace), config::load_mcp_choices(workspace),
                      config::mods::enabled_mods()};
    // Needs the choices and the project's text, so it can't run until both were read.
    if (texts.choices && texts.project && *texts.project)
        withdraw_changed(*texts.choices, workspace, **texts.project);
    return texts;
}

// Errors go in by name, so a file that becomes unreadable changes the result as well. The count
// before each list keeps enabled and disabled apart: "a" enabled gives "11:a0", "a" disabled gives
// "011:a".
uint64_t ConfigTexts::fingerprint() const {
    std::string all;
    add_text(all, user);
    add_text(all, project);
    if (!choices) {
        add_part(all, choices.error().name);
    } else {
        all += choices->enable_all ? "all" : "";
        for (const auto* names : {&choices->enabled, &choices->disabled}) {
            all += std::to_string(names->size());
            for (const std::string& name : *names) add_part(all, name);
        }
    }
    if (mods) add_part(all, std::to_string(mods->fingerprint));
    return stable_hash(all);
}

// For DuplicateMember the error's text is the repeated key, which comes from the file and so is
// shortened for display.
std::string json_fault(const Error& error) {
    if (error != "DuplicateMember") return error_notice(error);
    return '"' + short_line(error.text, 60) + "\" stands there twice";
}

Result<ServerSet> read_user_servers(std::string text) {
    auto document = json::Document::parse(std::move(text), {.refuse_duplicates = true});
    if (!document) return fail("McpConfigInvalidJson", json_fault(document.error()));
    const json::Value root = document->root();
    if (!root.is(json::Kind::object)) return fail("McpConfigRootMustBeObject");

    ServerSet set;
    const json::Value ours = root["mcp"], alias = root["mcpServers"];
    // "mcp" wins whole over "mcpServers"; the two are never merged. With neither, the set stays
    // empty and the search for a misspelled key may tell why.
    if (json::Value servers = ours ? ours : alias) {
        if (!servers.is(json::Kind::object)) return fail("McpConfigServersMustBeObject");
        read_entries(set, servers, Source::user, {});
    }
    if (auto key = find_misspelled_servers_key(root)) {
        set.problems.push_back({.kind = Kind::misspelled_key, .key = std::move(key)});
    } else if (ours) {
        // A name under both keys is left out, because its "mcp" entry is in use. With a misspelled
        // key this isn't told at all.
        for (auto [name, entry] : alias.members())
            if (!ours[name])
                set.problems.push_back({.kind = Kind::ignored_alias, .server = std::string(name)});
    }
    return set;
}

// Unlike the user's file, this one can't fail the load: a fault of the whole file becomes a
// problem without a server name, which describe tells as the file being skipped.
ServerSet read_project_servers(std::string text, const config::McpChoices& choices) {
    ServerSet set;
    auto document = json::Document::parse(std::move(text), {.refuse_duplicates = true});
    auto problem = [&](Kind kind) {
        set.problems.push_back({.kind = kind, .source = Source::project});
        return set;
    };
    if (!document) {
        problem(Kind::invalid_json);
        set.problems.back().json_fault = json_fault(document.error());
        return set;
    }
    if (!document->root().is(json::Kind::object)) return problem(Kind::root_must_be_object);
    const json::Value servers = (*document)["mcpServers"];
    if (servers && !servers.is(json::Kind::object)) return problem(Kind::servers_must_be_object);
    read_entries(set, servers, Source::project, choices);
    return set;
}

void expand_variables(ServerSet& set, const Variables& variables) {
    Expansion expansion{variables};
    // Fills servers in place while it decides which to drop. Servers of a client, and the
    // project's without a yes, stay in the set with their "${...}" untouched. Only set.problems
    // may grow in here, as set.servers is being walked.
    std::erase_if(set.servers, [&](ServerConfig& server) {
        if (server.source == Source::client ||
            (server.source == Source::project && server.approval != Approval::approved))
            return false;
        auto problem = expand_server(server, expansion);
        if (problem) set.problems.push_back(*std::move(problem));
        return problem.has_value();
    });
}

Result<ServerSet> load_servers(const ConfigTexts& texts, std::vector<ServerConfig> of_client,
                               const Variables& variables) {
    if (!texts.user) return std::unexpected(texts.user.error());
    ServerSet set;
    if (*texts.user) set = TRY(read_user_servers(**texts.user));
    // Put in front of the user's servers, because the filter below keeps the first of each name.
    set.servers.insert(set.servers.begin(), std::make_move_iterator(of_client.begin()),
                       std::make_move_iterator(of_client.end()));
    if (texts.mods) add_mod_servers(*texts.mods, set);
    // Without the choices the project's file is left out altogether, and only the trace tells of
    // it.
    if (!texts.choices) {
        trace("mcp", "the choices about .mcp.json can't be read: {}", texts.choices.error().name);
    } else if (!texts.project) {
        const std::string_view error = texts.project.error().name;
        set.problems.push_back(
            {.kind = Kind::invalid_entry,
             .source = Source::project,
             .file_fault = error == "ConfigNotRegularFile"
                               ? "it is a directory, device, FIFO, socket, or link, not a plain file"
                           : error == "ConfigTooLarge" ? "it is larger than 1 MiB"
                                                       : "zelk can't read it"});
    } else if (*texts.project) {
        ServerSet project = read_project_servers(**texts.project, *texts.choices);
        std::ranges::move(project.servers, std::back_inserter(set.servers));
        std::ranges::move(project.problems, std::back_inserter(set.problems));
    }
    // Before the values come in: a server that another one hides is nobody's to know them.
    std::map<std::string, Source, std::less<>> taken;
    // emplace fails for a name already in the map, and that server goes. It doesn't come back if
    // the one that hid it is dropped later for a missing variable.
    std::erase_if(set.servers, [&](const ServerConfig& server) {
        return !taken.emplace(server.name, server.source).second;
    });
    expand_variables(set, variables);
    // Runs last, so a server that was dropped isn't also scolded for its keys. These servers stay
    // in the set; a restart_limit of 1 passes silently, while 0 or 2 is told.
    for (const ServerConfig& server : set.servers) {
        if (server.source == Source::client) continue;
        auto ignored = [&](const char* key) {
            set.problems.push_back({.kind = Kind::ignored_key,
                                    .source = server.source,
                                    .server = server.name,
                                    .mod = server.mod,
                                    .variable = key});
        };
        if (server.required) ignored("required");
        if (server.restart_limit != 1) ignored("restart_limit");
    }
    return set;
}

}  // namespace zelk::extensions::mcp
