/*
 * Turns the JSON text of a hook file into a list of hook definitions and a list of problems, each
 * with the path to its place. FileReader goes down from the file to events, groups and handlers,
 * and a mistake costs just the part it is in, so the rest is still read. Every accepted hook gets
 * a digest of what it does and an id that is unique in the file. digest_of_hooks then makes one
 * digest of all hooks from one source, which changes when any of them does.
 */
#include "engine/extensions/hooks/hook_file.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "base/text/shell_quote.h"

namespace zelk::extensions {
namespace {

// Counted over the whole file, with its part for the workspace. The message in read_handler names
// the number too.
constexpr size_t kMostHooks = 256;
// Ten minutes; the message about the timeout says it as 600 seconds.
constexpr uint32_t kLongestMs = 600000;

// Known, but for other kinds of hooks.
constexpr std::string_view kHandlerKeys[] = {
    "type", "command",       "args",   "timeout", "on_failure",     "onFailure",      "async", "id",
    "url",  "asyncRewake",   "shell",  "if",      "once",           "headers",        "model", "prompt",
    "tool", "statusMessage", "server", "input",   "allowedEnvVars", "continueOnBlock"};
// These are known in every file, though two of them have an effect in the profile's alone.
constexpr std::string_view kFileKeys[] = {"hooks", "workspaces", "claude_settings", "$schema"};

std::string quoted_word(std::string_view word) { return "\"" + std::string(word) + "\""; }
bool has_nul(std::string_view text) { return text.contains('\0'); }

bool is_id(std::string_view text) { return is_plain_name(text, 128, "-."); }

// The parts have a zero byte behind them, and hold none.
Digest digest_of(const HookDefinition& hook) {
    // Covers what decides when and how the hook runs. Its id, path and source stay out: the id may
    // itself be made from this digest, and moving a hook within the file doesn't change what it
    // does.
    Sha256 hash;
    auto add = [&](std::string_view part) {
        hash.add(part);
        // The length is given because a view made from "\0" alone would be empty. Without the zero
        // byte, the arguments "ab", "c" and "a", "bc" would give the same digest.
        hash.add(std::string_view("\0", 1));
    };
    add(event_name(hook.event));
    add(hook.matcher_text);
    // Keeps a shell line apart from a program of the same text that runs without a shell.
    add(hook.command.shell ? "shell" : "argv");
    for (const std::string& part : hook.command.argv) add(part);
    add(std::to_string(hook.timeout_ms));
    hash.add(hook.block_on_failure ? "block" : "proceed");
    return hash.finish();
}

std::optional<std::vector<std::string>> strings_of(json::Value list) {
    // An empty list is a valid answer, unlike no list at all. One item that isn't a string spoils
    // the whole list.
    if (!list.is(json::Kind::array)) return std::nullopt;
    std::vector<std::string> strings;
    for (json::Value item : list.items()) {
        if (!item.string()) return std::nullopt;
        strings.emplace_back(item.text());
    }
    return strings;
}

// Reads one file and is then used up, as read() moves the result out. It keeps a view of the
// workspace's name, which must outlive it.
class FileReader {
public:
    FileReader(HookSource source, std::string_view workspace) : source_(source), workspace_(workspace) {}

    ParsedHookFile read(json::Value root) {
        if (!root.is(json::Kind::object)) {
            problem("", "the file must hold a JSON object");
            return std::move(file_);
        }
        // The file's own hooks come before those of the workspace, so they are first to count
        // towards the limit, and they keep an id that both use.
        if (json::Value hooks = root["hooks"]) read_hooks(hooks, source_, "hooks");
        if (json::Value workspaces = root["workspaces"]) read_workspaces(workspaces);
        if (json::Value import = root["claude_settings"]) {
            if (source_ != HookSource::profile)
                strict_problem("claude_settings", "claude_settings is read only from the profile hook file");
            else if (!import.boolean())
                problem("claude_settings", "claude_settings must be true or false");
            else
                file_.claude_settings = *import.boolean();
        }
        check_keys(root, kFileKeys, "");
        return std::move(file_);
    }

private:
    void problem(std::string path, std::string message) {
        file_.problems.push_back({{}, std::move(path), std::move(message)});
    }
    // In files that others write for another agent, what zelk doesn't know is no mistake.
    bool strict() const {
        return source_ != HookSource::imported_user && source_ != HookSource::imported_workspace;
    }
    void strict_problem(std::string path, std::string message) {
        if (strict()) problem(std::move(path), std::move(message));
    }
    void check_keys(json::Value object, std::span<const std::string_view> known, const std::string& prefix) {
        if (!strict()) return;
        // An unknown key is reported, but what holds it is still read.
        for (json::Member member : object.members())
            if (!contains(known, member.key))
                problem(prefix + std::string(member.key), "unknown key " + quoted_word(member.key));
    }

    void read_workspaces(json::Value workspaces) {
        if (source_ != HookSource::profile)
            return strict_problem("workspaces", "workspaces is read only from the profile hook file");
        if (!workspaces.is(json::Kind::object)) return problem("workspaces", "workspaces must be an object");
        // With no workspace open, no key is looked up. Entries for other workspaces aren't checked
        // at all, so a mistake in them shows when theirs is opened.
        const json::Value ours = workspace_.empty() ? json::Value() : workspaces[workspace_];
        if (!ours) return;
        if (!ours.is(json::Kind::object)) return problem("workspaces", "a workspace must be an object");
        const std::string prefix = "workspaces[" + quoted_word(workspace_) + "].";
        // These get a source of their own, so that digest_of_hooks can tell them from the
        // profile's general hooks, though both stand in one file.
        if (json::Value hooks = ours["hooks"])
            read_hooks(hooks, HookSource::profile_workspace, prefix + "hooks");
        constexpr std::string_view kKeys[] = {"hooks"};
        check_keys(ours, kKeys, prefix);
    }

    // Serves the top of the file and a workspace's part; `prefix` makes the difference in the
    // paths, such as hooks.Stop[0].hooks[1].
    void read_hooks(json::Value events, HookSource source, const std::string& prefix) {
        if (!events.is(json::Kind::object)) return problem(prefix, "hooks must be an object");
        for (json::Member member : events.members()) {
            const std::string path = prefix + "." + std::string(member.key);
            const auto event = find_hook_event(member.key);
            if (!event) {
                problem(path, "unknown event " + quoted_word(member.key));
            } else if (!member.value.is(json::Kind::array)) {
                problem(path, std::string(member.key) + " must be a list");
            } else {
                size_t i = 0;
                // Groups that are turned down are counted too, so the number in the path is the
                // place in the file.
                for (json::Value group : member.value.items())
                    read_group(group, *event, source, path + "[" + std::to_string(i++) + "]");
            }
        }
    }

    void read_group(json::Value group, HookEvent event, HookSource source, const std::string& path) {
        if (!group.is(json::Kind::object)) return problem(path, "a hook group must be an object");
        if (json::Value matcher = group["matcher"]; matcher && !matcher.string())
            return problem(path, "matcher must be a string");
        // A pattern for the group's hooks: the matcher, event and source are filled in once, and
        // each handler gets its own copy to complete.
        HookDefinition hook{
            .matcher_text = std::string(group["matcher"].text()), .event = event, .source = source};
        std::string& text = hook.matcher_text;
        // A zero byte ends each part in digest_of, so none may stand within one.
        if (has_nul(text)) return problem(path, "matcher holds a NUL character");
        // The group is kept and its hooks run each time the event happens. `text` refers to the
        // field in `hook`, so clearing it also keeps the ignored matcher out of the digest.
        if (rules_of(event).subject == EventRules::Subject::none && !text.empty() && text != "*") {
            problem(path, std::string(event_name(event)) + " has no matcher; this matcher is ignored");
            text.clear();
        }
        // Compiled after the text may have been cleared, so an ignored matcher can't make the
        // group fail.
        auto matcher = NameMatcher::compile(text);
        if (!matcher)
            return problem(path, matcher.error() == "MatcherTooLong"
                                     ? "matcher is longer than 1024 bytes"
                                     : "matcher " + quoted_word(text) + " is not valid");
        hook.matcher = *std::move(matcher);
        const json::Value handlers = group["hooks"];
        if (!handlers.is(json::Kind::array)) return problem(path, "a hook group needs a \"hooks\" list");
        constexpr std::string_view kKeys[] = {"matcher", "hooks"};
        check_keys(group, kKeys, path + ".");
        size_t i = 0;
        for (json::Value handler : handlers.items()) {
            const std::string place = path + ".hooks[" + std::to_string(i++) + "]";
            // A handler that can't be used is reported at its own place, and the next one is still
            // tried.
            if (std::string why = read_handler(handler, hook, place); !why.empty())
                problem(place, std::move(why));
        }
    }

    // Why there is no such hook; empty when there is one, or when enough was said.
    std::string read_handler(json::Value handler, HookDefinition hook, const std::string& path) {
        // Checked first, so nothing more is said of handlers beyond the limit. The exchange
        // returns the old flag, so the message comes once: for the 257th hook, but not for the
        // 258th.
        if (file_.hooks.size() >= kMostHooks)
            return std::exchange(too_many_, true)
                       ? ""
                       : "this file has more than 256 hooks; zelk reads the first 256";
        if (!handler.is(json::Kind::object)) return "a hook must be an object";
        const std::string_view type = handler["type"].text();
        // Named apart from the error below, so that a type zelk knows of doesn't look like a
        // misspelling.
        if (is_one_of(type, {"http", "prompt", "agent", "mcp_tool"}))
            return "type " + quoted_word(type) + " is not supported yet";
        if (type != "command") return "type must be \"command\"";
        if (std::string why = read_command(handler, hook.command); !why.empty()) return why;
        if (json::Value timeout = handler["timeout"]) {
            const double seconds = timeout.number().value_or(0);
            // A value that isn't a number became 0 above and is refused here too. Written with
            // `!`, the test would also catch a NaN, which compares false with everything.
            if (!(seconds > 0)) return "timeout must be a number of seconds above 0";
            if (seconds * 1000 > kLongestMs) problem(path, "timeout is above 600 seconds; zelk uses 600");
            // 1.5 seconds become 1500 ms and 700 seconds become 600000. The lower bound is for
            // tiny values: 0.0001 seconds would round to 0 ms. The clamp also keeps the number
            // within what uint32_t holds.
            hook.timeout_ms =
                static_cast<uint32_t>(std::clamp<double>(std::round(seconds * 1000), 1, kLongestMs));
        }
        // Empty until one of the two spellings is found, so that a second can be compared with the
        // first.
        std::optional<bool> blocks;
        for (std::string_view key : {"on_failure", "onFailure"}) {
            const json::Value value = handler[key];
            if (!value) continue;
            if (!is_one_of(value.text(), {"block", "continue", "proceed"}))
                return "on_failure must be \"block\" or \"continue\"";
            // "continue" and "proceed" mean the same, so one under each key is no contradiction;
            // "block" beside either of them is.
            const bool now = value.text() == "block";
            if (blocks && *blocks != now) return "on_failure and onFailure disagree";
            blocks = now;
        }
        hook.block_on_failure = blocks.value_or(false);
        // Only a remark: the hook is still added, and runs like any other.
        if (handler["async"].boolean().value_or(false))
            problem(path, "async hooks are not supported yet; this hook runs and zelk waits for it");
        const json::Value id = handler["id"];
        if (id && !is_id(id.text()))
            return "id must be 1 to 128 letters, digits, dots, dashes, or underscores";
        // Comes after the checks that refuse a handler, so one that is dropped by them isn't also
        // blamed for its keys.
        check_keys(handler, kHandlerKeys, path + ".");
        // Every field that the digest covers must be set by now. The timeout goes in as rounded
        // and limited, so 600 and 700 seconds give the same digest.
        hook.digest = digest_of(hook);
        // Twelve hex digits stand for the first six bytes of the digest. An id made this way
        // changes whenever the hook does, while a written one stays.
        hook.id = id ? std::string(id.text()) : hex(hook.digest).substr(0, 12);
        // Also catches two equal hooks without ids, as their digests are the same. The first one
        // stays.
        if (contains(file_.hooks, hook.id, &HookDefinition::id))
            return "id " + quoted_word(hook.id) + " is used twice; this hook is skipped";
        hook.path = path;
        file_.hooks.push_back(std::move(hook));
        return {};
    }

    static std::string read_command(json::Value handler, HookCommand& command) {
        const json::Value value = handler["command"], more = handler["args"];
        // A string is one line for the shell; a list is a program and its arguments, run without
        // one.
        if (value.string())
            command = {.argv = {std::string(value.text())}, .shell = true};
        else
            command.argv = strings_of(value).value_or(std::vector<std::string>());
        // A value that is neither a string nor a list of strings has left argv empty, so it ends
        // here too. What `args` adds comes later and may hold empty strings.
        if (command.argv.empty() || contains(command.argv, ""))
            return "command must be a non-empty string or a list of strings";
        if (more) {
            const auto arguments = strings_of(more);
            if (!arguments) return "args must be a list of strings";
            if (!command.shell) return "args needs a command string";
            // With `args`, the string is the program's name as a whole: "ls -l" with ["a"] runs a
            // program called "ls -l", and nothing is split. An empty `args` list is enough to turn
            // the shell off.
            command.shell = false;
            command.argv.insert(command.argv.end(), arguments->begin(), arguments->end());
        }
        // Checked last, so that it covers the added arguments as well.
        return std::ranges::any_of(command.argv, has_nul) ? "command holds a NUL character" : "";
    }

    const HookSource source_;
    const std::string_view workspace_;
    ParsedHookFile file_;
    // Set once the message about the limit was given.
    bool too_many_ = false;
};

}  // namespace

std::string_view layer_name(HookSource source) {
    switch (source) {
        case HookSource::profile: return "profile";
        case HookSource::profile_workspace: return "workspace";
        case HookSource::workspace: return "project";
        case HookSource::imported_user: return "claude_user";
        // Leaves the switch for the return below it. With no default, a compiler can warn when a
        // new source has no case here.
        case HookSource::imported_workspace: break;
    }
    return "claude_project";
}

std::string command_text(const HookCommand& command) {
    // The first element is there for each hook that was read, as read_command refuses an empty
    // command.
    return command.shell ? command.argv[0] : shell_join(command.argv);
}

ParsedHookFile parse_hook_file(std::string text, HookSource source, std::string_view workspace) {
    auto document = json::Document::parse(std::move(text));
    // A file that can't be parsed gives no hooks and one problem without a path.
    if (!document)
        return {.hooks = {}, .problems = {{{}, {}, "not valid JSON: " + error_notice(document.error())}}};
    return FileReader(source, workspace).read(document->root());
}

Digest digest_of_hooks(const std::vector<HookDefinition>& hooks, HookSource source) {
    Sha256 hash;
    for (const HookDefinition& hook : hooks) {
        // The order of the hooks counts, and so do their ids. A source with no hooks gives the
        // digest of nothing, whichever source it is.
        if (hook.source != source) continue;
        std::string size(8, '\0');
        // The id's length goes first, lowest byte first on every machine: 12 is a byte of 12 and
        // seven zeros. It marks where the id ends and the hook's digest begins; the digest needs
        // no length, as its size is fixed.
        for (size_t i = 0; i < 8; ++i) size[i] = static_cast<char>(uint64_t(hook.id.size()) >> (8 * i));
        hash.add(size);
        hash.add(hook.id);
        hash.add(bytes_of(hook.digest));
    }
    return hash.finish();
}

}  // namespace zelk::extensions
