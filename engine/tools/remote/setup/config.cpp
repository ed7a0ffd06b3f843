/*
 * Reads the sandbox settings from JSON into a SandboxConfig and decides from them where a command
 * runs. Parsing is strict: an unknown key, a wrong type or a value out of range ends it with one
 * error that names the place. Profiles are read before rules and workspaces, because a runner such
 * as isolated:net must name a profile that is already there. decide_place then weighs the
 * workspace folder, the command rules and the caller's wish, and relies on the folders having one
 * spelling.
 */
#include "engine/tools/remote/setup/config.h"

#include <algorithm>
#include <set>

#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/glob.h"
#include "engine/tools/remote/runner_words.h"

namespace zelk::tools::remote {
namespace {

using json::Kind;
using json::Value;
using std::string;
using std::string_view;

// A key that parse() learns to read must be added here too, or it is refused as unknown before it
// is looked at.
constexpr string_view kMembers[] = {"profiles", "provider",   "provider_args", "grace_ms",
                                    "rules",    "workspaces", "env",           "remote",
                                    "include",  "bring_back", "vcpus"};
constexpr string_view kTokens[] = {"BRANTEL_TOKEN", "BRANTEL_AUTH_TOKEN", "BRANTEL_OIDC_TOKEN"};
// Trims both the commands of the rules and the command to be placed, so blanks around either can't
// spoil a match.
constexpr string_view kBlank = " \t\n\v\f\r";

string quote(string_view text) { return "\"" + string(text) + "\""; }
// Names the place of a fault: an index gives rules[0], a key gives workspaces["~/x"].
string at(string_view list, size_t index) { return string(list) + "[" + std::to_string(index) + "]"; }
string at(string_view list, string_view key) { return string(list) + "[" + quote(key) + "]"; }

// `what` brings its own colon, so env[1] and a text about a duplicate join into one message
// without further glue.
std::unexpected<Error> wrong(string_view where, string_view what) {
    return fail("InvalidSandboxConfig", string(where).append(what));
}

bool is_profile_name(string_view name) {
    return !name.empty() && name.size() <= 40 && std::ranges::all_of(name, [](char c) {
        return is_lower(static_cast<unsigned char>(c)) || is_digit(static_cast<unsigned char>(c)) ||
               c == '_' || c == '-';
    });
}

// Works on views: the JSON document behind root_ and the text behind home_ must outlive it. Each
// step writes to config_, which parse() moves out at the end, so a parser serves for one call.
class Parser {
public:
    Parser(Value root, string_view home) : root_(root), home_(home) {}

    Result<SandboxConfig> parse() {
        for (const auto [name, value] : root_.members())
            if (!contains(kMembers, name)) return wrong(name, ": unknown key");
        // TRY returns at the first error, so the order of these lines decides which fault is told
        // when there are several. profiles() must stay ahead of rules() and workspaces(), since
        // runner() looks names up in config_.profiles.
        TRY(profiles());
        TRY(provider());
        TRY(texts("provider_args", config_.provider_args));
        TRY(grace());
        TRY(rules());
        TRY(workspaces());
        TRY(env());
        TRY(remote());
        TRY(folder_paths("include", config_.include));
        TRY(folder_paths("bring_back", config_.bring_back));
        if (const Value size = root_["vcpus"]) {
            // A value that isn't an integer becomes 0, which isn't in the list, and so gets the
            // same message as a wrong size.
            const int64_t count = size.integer().value_or(0);
            if (!contains(std::initializer_list<int64_t>{1, 2, 4, 6, 8}, count))
                return wrong("vcpus", ": must be 1, 2, 4, 6, or 8");
            config_.vcpus = static_cast<uint32_t>(count);
        }
        return std::move(config_);
    }

private:
    // `into` must be empty at the start, since its size serves as the index in the message: in
    // ["a", 3] one text is stored when the 3 is met, so the fault is at [1]. An empty array is
    // fine.
    Result<void> texts_of(Value list, const string& where, Texts& into) {
        if (!list.is(Kind::array)) return wrong(where, ": must be an array of strings");
        for (const Value item : list.items()) {
            if (!item.string()) return wrong(at(where, into.size()), ": must be a string");
            into.emplace_back(item.text());
        }
        return {};
    }
    // A missing key isn't a fault and leaves the list as it was.
    Result<void> texts(const string& name, Texts& into) {
        return root_[name] ? texts_of(root_[name], name, into) : Result<void>();
    }

    Result<void> profiles() {
        const Value profiles = root_["profiles"];
        if (!profiles) return {};
        if (!profiles.is(Kind::object)) return wrong("profiles", ": must be an object");
        for (const auto [name, words] : profiles.members()) {
            const string where = at("profiles", name);
            if (!is_profile_name(name))
                return wrong(where, ": name must be 1 to 40 characters of a-z, 0-9, _, or -");
            SandboxConfig::Profile profile{string(name), {}};
            TRY(texts_of(words, where, profile.words));
            config_.profiles.push_back(std::move(profile));
        }
        return {};
    }

    // With the home folder /home/a/ the path ~/x becomes /home/a/x: the slashes at the end of home
    // go, and the one behind the tilde stays. A home of / is cut to nothing and gives /x. Other
    // paths come back unchanged, so a lone ~ is left to the caller's checks.
    Result<string> in_home(string_view path, const string& where) const {
        if (!path.starts_with("~/")) return string(path);
        if (home_.empty()) return wrong(where, ": ~/ needs a home folder");
        string_view home = home_;
        while (home.ends_with('/')) home.remove_suffix(1);
        return string(home).append(path.substr(1));
    }

    Result<void> provider() {
        Texts& words = config_.provider;
        if (!root_["provider"]) return {};
        TRY(texts("provider", words));
        // Empty words are refused first and then an empty list, so that words[0] exists and has
        // text when it is expanded. Leaving the key out is allowed, but an empty array isn't.
        for (size_t i = 0; i < words.size(); ++i)
            if (words[i].empty()) return wrong(at("provider", i), ": must not be empty");
        if (words.empty()) return wrong("provider", ": must name a program");
        words[0] = TRY(in_home(words[0], "provider[0]"));
        if (words[0].ends_with('/')) return wrong("provider[0]", ": must name a program");
        // A bare name such as tool passes, and so does a path from the root. bin/tool is refused,
        // as its meaning would depend on the working folder. The home folder is put in before this
        // test, so ~/bin/tool counts as absolute.
        if (words[0].contains('/') && !words[0].starts_with('/'))
            return wrong("provider[0]", ": must be an absolute path or a bare program name");
        return {};
    }

    Result<void> grace() {
        const Value grace = root_["grace_ms"];
        if (!grace) return {};
        if (!grace.integer()) return wrong("grace_ms", ": must be an integer");
        // Both ends are allowed. The test comes before the cast, so a negative or huge number
        // can't wrap into a valid one.
        if (*grace.integer() < 1000 || *grace.integer() > 60'000)
            return wrong("grace_ms", ": must be from 1000 to 60000");
        config_.grace_ms = static_cast<uint32_t>(*grace.integer());
        return {};
    }

    // Turns a runner word of a rule or a workspace into a placement, with a profile name where one
    // is given. `where` is used for the message alone.
    Result<RunnerChoice> runner(string_view word, const string& where) const {
        if (word == "local") return RunnerChoice{Placement::local};
        if (word == "remote") return RunnerChoice{Placement::remote};
        if (word == "isolated") return RunnerChoice{Placement::isolated};
        if (!word.starts_with("isolated:")) return wrong(where, ": unknown runner " + quote(word));
        // The prefix has 9 characters, so isolated:net leaves net. With nothing behind the colon
        // the name is empty and fails the name test.
        const string_view name = word.substr(9);
        if (!is_profile_name(name))
            return wrong(
                where, ": profile name " + quote(name) + " must be 1 to 40 characters of a-z, 0-9, _, or -");
        // isolated:default means the same as isolated: no name is stored, and no entry in profiles
        // is needed.
        if (name == "default") return RunnerChoice{Placement::isolated};
        if (!contains(config_.profiles, name, &SandboxConfig::Profile::name))
            return wrong(where, ": profile " + quote(name) + " is not in profiles");
        return RunnerChoice{Placement::isolated, string(name)};
    }

    Result<void> rules() {
        const Value rules = root_["rules"];
        if (!rules) return {};
        if (!rules.is(Kind::array)) return wrong("rules", ": must be an array");
        for (const Value rule : rules.items()) {
            // Each rule that passes is stored and a bad one ends the parse, so the number stored
            // so far is the index of this one.
            const string where = at("rules", config_.rules.size());
            if (!rule.is(Kind::object)) return wrong(where, ": must be an object");
            for (const auto [name, value] : rule.members())
                if (name != "command" && name != "runner")
                    return wrong(where + "." + string(name), ": unknown key");
            const auto text = [&](string_view name) -> Result<string_view> {
                const Value value = rule[name];
                if (!value) return wrong(where + "." + string(name), ": required");
                if (!value.string()) return wrong(where + "." + string(name), ": must be a string");
                return value.text();
            };
            // The pattern is stored without the blanks around it, and one made of blanks alone
            // counts as empty. The views point into the JSON document until the rule is stored as
            // a string.
            const string_view written = TRY(text("command")), command = trim(written, kBlank);
            if (command.empty()) return wrong(where + ".command", ": must not be empty");
            const string_view word = TRY(text("runner"));
            RunnerChoice choice = TRY(runner(word, where + ".runner"));
            config_.rules.push_back({string(command), std::move(choice)});
        }
        return {};
    }

    // Absolute, and written in one way.
    Result<string> folder(string_view written, const string& where) const {
        const string path = TRY(in_home(written, where));
        if (!path.starts_with('/')) return wrong(where, ": folder must be absolute or start with ~/");
        string normal;
        for (const string_view part : split(path, '/')) {
            if (part.empty() || part == ".") continue;
            if (part == "..") return wrong(where, ": folder must not contain .. segments");
            normal.append("/").append(part);
        }
        return normal.empty() ? string("/") : normal;
    }

    Result<void> workspaces() {
        const Value workspaces = root_["workspaces"];
        if (!workspaces) return {};
        if (!workspaces.is(Kind::object)) return wrong("workspaces", ": must be an object");
        for (const auto [name, word] : workspaces.members()) {
            const string where = at("workspaces", name);
            string path = TRY(folder(name, where));
            // Compares the finished path, so ~/x and /home/a/x are told as duplicates when the
            // home folder is /home/a.
            if (contains(config_.workspaces, path, &SandboxConfig::Rule::what))
                return wrong(where, ": duplicate folder");
            if (!word.string()) return wrong(where, ": must be a runner string");
            RunnerChoice choice = TRY(runner(word.text(), where));
            config_.workspaces.push_back({std::move(path), std::move(choice)});
        }
        return {};
    }

    Result<void> env() {
        Texts& names = config_.env;
        TRY(texts("env", names));
        // The texts are already stored at this point; a bad name ends the parse, so the list isn't
        // handed out.
        for (size_t i = 0; i < names.size(); ++i) {
            const string &name = names[i], where = at("env", i);
            if (name.size() > 64) return wrong(where, ": longer than 64 characters");
            const bool is_name = !name.empty() && !is_digit(static_cast<unsigned char>(name[0])) &&
                                 std::ranges::all_of(name, [](char c) {
                                     return is_letter_or_digit(static_cast<unsigned char>(c)) || c == '_';
                                 });
            if (!is_name) return wrong(where, ": " + quote(name) + " is not an environment variable name");
            if (contains(kTokens, name))
                return wrong(where, ": " + quote(name) + " is a Brantel token name, and env refuses it");
            // Searches only the names before this one, so the fault is told at the repetition: in
            // ["A", "A"] it is env[1].
            if (std::find(names.begin(), names.begin() + static_cast<std::ptrdiff_t>(i), name) !=
                names.begin() + static_cast<std::ptrdiff_t>(i))
                return wrong(where, ": duplicate " + quote(name));
        }
        return {};
    }

    Result<void> remote() {
        const Value remote = root_["remote"];
        if (!remote) return {};
        if (!remote.is(Kind::object)) return wrong("remote", ": must be an object");
        RemoteTarget target;
        string backend;
        // One table serves to know the keys, to demand them and to store them. `backend` is tested
        // but not kept, and being first it is checked before the ids.
        const std::pair<string_view, string*> members[] = {{"backend", &backend},
                                                           {"team_id", &target.team_id},
                                                           {"team_slug", &target.team_slug},
                                                           {"project_id", &target.project_id},
                                                           {"project_name", &target.project_name},
                                                           {"user_id", &target.user_id},
                                                           {"confirmed_at", &target.confirmed_at}};
        for (const auto [name, value] : remote.members())
            if (!contains(members, name, &std::pair<string_view, string*>::first))
                return wrong("remote." + string(name), ": unknown key");
        for (const auto& [name, into] : members) {
            if (!remote[name]) return wrong("remote." + string(name), ": required");
            if (!remote[name].string()) return wrong("remote." + string(name), ": must be a string");
            *into = remote[name].text();
            if (name == "backend" && backend != "brantel")
                return wrong("remote.backend", ": must be \"brantel\"");
        }
        // Set after all seven members have passed, so a config has a whole target or none.
        config_.remote = std::move(target);
        return {};
    }

    // Used for include and bring_back alike. The list belongs to one folder, so the limit of 50
    // and the index in the messages count within that folder.
    Result<void> folder_paths(const string& name, std::vector<SandboxConfig::FolderPaths>& into) {
        const Value folders = root_[name];
        if (!folders) return {};
        if (!folders.is(Kind::object)) return wrong(name, ": must be an object");
        for (const auto [key, paths] : folders.members()) {
            const string where = at(name, key);
            string path = TRY(folder(key, where));
            SandboxConfig::FolderPaths one{std::move(path), {}};
            if (contains(into, one.folder, &SandboxConfig::FolderPaths::folder))
                return wrong(where, ": duplicate folder");
            TRY(texts_of(paths, where, one.paths));
            if (one.paths.size() > 50) return wrong(where, ": must have at most 50 entries");
            // The runner's reader applies the same function to --include and --bring-back, so a
            // path that passes here won't be refused there.
            for (size_t i = 0; i < one.paths.size(); ++i)
                if (const string_view fault = relative_path_fault(one.paths[i]); !fault.empty())
                    return wrong(at(where, i), fault);
            into.push_back(std::move(one));
        }
        return {};
    }

    Value root_;
    string_view home_;
    SandboxConfig config_;
};

}  // namespace

// The document stays alive here while the parser reads its views. The config holds copies of the
// texts, so it can outlive both the document and `text`.
Result<SandboxConfig> parse_sandbox_config(const string& text, string_view home) {
    const auto document = json::Document::parse(text);
    if (!document) return wrong("config", ": not valid JSON");
    if (!document->root().is(Kind::object)) return wrong("config", ": must be a JSON object");
    return Parser(document->root(), home).parse();
}

// The order of weight is: an isolated folder, then a matching rule, then the wish, then the
// folder's runner, then the default choice. A wish that loses is told through against_wish, which
// names the folder or the pattern that won.
PlaceDecision decide_place(const SandboxConfig& config, const Texts& workspace, string_view command,
                           std::optional<Placement> wished) {
    command = trim(command, kBlank);
    const SandboxConfig::Rule* folder = nullptr;
    // The longest folder that holds one of the workspace folders wins, which for nested ones is
    // the innermost: with /src and /src/app set, /src/app/lib falls under /src/app. At equal
    // length the earlier entry stays.
    for (const SandboxConfig::Rule& rule : config.workspaces)
        if ((!folder || rule.what.size() > folder->what.size()) &&
            std::ranges::any_of(workspace, [&](const string& name) { return is_inside(name, rule.what); }))
            folder = &rule;
    // Nothing gets out of a folder that is to be isolated.
    const bool isolated = folder && folder->runner.where == Placement::isolated;
    const SandboxConfig::Rule* rule = nullptr;
    // The first match wins, so the order in the config matters. In an isolated folder the rules
    // for other placements are passed over, but one with isolated:net can still choose the
    // profile.
    for (const SandboxConfig::Rule& one : config.rules)
        if (!rule && (!isolated || one.runner.where == Placement::isolated) &&
            wildcard_match(one.what, command))
            rule = &one;
    PlaceDecision decision{rule ? rule->runner : isolated ? folder->runner : RunnerChoice()};
    if (isolated) {
        // Told for whatever was wished, even for isolated, since the wish had no say here.
        if (wished) decision.against_wish = folder->what;
        decision.of_folder = true;
    } else if (rule) {
        const bool remote = rule->runner.where == Placement::remote;
        // Compares only whether both sides are remote. A wish for local against an isolated rule
        // isn't told, while a wish for local against a remote rule is. The rule's runner stays in
        // both cases.
        if (wished && (*wished == Placement::remote) != remote) decision.against_wish = rule->what;
    } else if (wished) {
        decision.runner = {*wished};
    } else if (folder) {
        // Here the folder's runner is local or remote, since the isolated case was dealt with
        // above. It gives way to a rule or a wish.
        decision.runner = folder->runner;
    }
    return decision;
}

}  // namespace zelk::tools::remote
